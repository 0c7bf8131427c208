/*
 * Ends turns in a started platform and checks which notifications the user gets, with a fake
 * `Notification` class that records its instances in `shown`. `endTurn` prepares a chat, its news
 * and its findings and then reports the ending; the notification follows asynchronously, so the
 * tests poll `shown`. The tests share one store, and `beforeEach` resets only the list, the focus,
 * the permission and the preferences.
 */
import { newId } from '@zorvanta/shared-types';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startPlatform } from '../../lifeCycle/startPlatform.ts';
import { projectsAtom } from '../../projects/projects.ts';
import { chatRepo } from '../../records/index.ts';
import { appStore } from '../../state/appStore.ts';
import {
  type NotificationTarget,
  notificationClicks,
  notificationService,
} from '../../state/notifications.ts';
import { cacheChatSessionAction } from '../tabs/chatSessions.ts';
import { chatTabsAtom } from '../tabs/chatTabs.ts';
import { addNews, noteTurnEnding, showChatAction } from '../turns/turnEndings.ts';

const shown: { title: string; body?: string; onclick?: () => void }[] = [];
/**
 * The instance itself is recorded, so a click handler that is assigned after construction can
 * still be read from `shown`.
 */
class FakeNotification {
  static permission = 'granted';
  onclick?: () => void;
  readonly title: string;
  readonly body?: string;
  constructor(title: string, { body }: NotificationOptions = {}) {
    this.title = title;
    this.body = body;
    shown.push(this);
  }
  close() {}
}

beforeAll(async () => {
  await startPlatform();
  vi.stubGlobal('Notification', FakeNotification);
  // The flag is read at each call, so a test can take the focus away after this setup.
  vi.spyOn(document, 'hasFocus').mockImplementation(() => hasFocus);
  // `notify` gives up when it does not find the project, and the name ends up in the expected
  // bodies.
  appStore.set(projectsAtom, [{ id: 'p1', name: 'Shop', defaultUrl: '', createdAt: 1, updatedAt: 1 }]);
});
afterAll(() => vi.unstubAllGlobals());

let hasFocus = true;
beforeEach(() => {
  // Emptied in place, because the fake class pushes into this same array.
  shown.length = 0;
  hasFocus = true;
  FakeNotification.permission = 'granted';
  notificationService.setPreferences({ enabled: true });
});

interface Turn {
  isAsking?: boolean;
  isOnScreen?: boolean;
  title?: string;
  /** What its findings recommend. */
  recommendation?: string;
}

async function endTurn(endKind: string, turn: Turn = {}): Promise<string> {
  const { isAsking, isOnScreen, title = '', recommendation } = turn;
  const id = newId('chat');
  const times = { createdAt: 1, updatedAt: 1 };
  const config = { model: 'test:model', screenWidth: 1, screenHeight: 1 };
  const session = { id, projectId: 'p1', title, isArchived: false, status: 'idle' as const, config };
  // `notify` looks in this cache before it asks for the stored session, so the chat need not be
  // stored.
  appStore.set(cacheChatSessionAction, { ...session, ...times });
  appStore.set(showChatAction, isOnScreen ? id : null);
  // Must come before the ending: the listener looks up `isAsking` as soon as it hears of it, and
  // would otherwise tell of a finished agent.
  if (isAsking) addNews(id, { isAsking });
  // The result is read from the stored messages. There is no user message among them, so
  // `findLastIndex` gives -1, the turn starts at 0 and this card counts.
  if (recommendation) {
    const actionArgs = { type: 'findings', data: { verdict: { recommendation } } };
    const message = { id: newId('msg'), sessionId: id, role: 'model' as const, timestamp: 1 };
    await chatRepo.addMessage({ ...message, actionName: 'present_checkpoint', actionArgs });
  }
  await noteTurnEnding(newId('end'), id, { endKind });
  // What it has found is read first.
  await chatRepo.listMessages(id);
  // Where no notification is expected, an empty `shown` would match at once; the pause gives an
  // unwanted one time to appear.
  await new Promise(resolve => setTimeout(resolve, 50));
  return id;
}

// `max_iterations` and `loop_block` are guarded ends and so count as blocked, while an ending that
// is neither guarded nor `completed` is dropped before `notify` runs.
test.each([
  ['completed', {}, ['Agent Finished']],
  ['completed', { isAsking: true }, ['Agent Blocked']],
  ['max_iterations', {}, ['Agent Blocked']],
  ['loop_block', {}, ['Agent Blocked']],
  ['user_stopped', {}, []],
  ['error', {}, []],
  ['cut_off', {}, []],
  ['completed', { isOnScreen: true }, []],
])('a turn that ended as %s %j is told as %j', async (endKind, how, titles) => {
  await endTurn(endKind, how);
  await expect.poll(() => shown.map(({ title }) => title)).toEqual(titles);
});

test('who looks elsewhere is told of the open chat too, unless they want no notifications', async () => {
  hasFocus = false;
  await endTurn('completed', { isOnScreen: true });
  await expect.poll(() => shown).toHaveLength(1);
  FakeNotification.permission = 'denied';
  await endTurn('completed');
  FakeNotification.permission = 'granted';
  notificationService.setPreferences({ enabled: false });
  await endTurn('completed');
  expect(shown).toHaveLength(1);
});

test('of several chats, each is told by its name and its result', async () => {
  await endTurn('completed', { title: 'Explore lamp', recommendation: 'ship' });
  await expect.poll(() => shown).toHaveLength(1);
  // Neither open tab is the chat that ends next, so that chat has others beside it and its title
  // joins the body. The first chat had no tabs around it, and went without.
  appStore.set(chatTabsAtom, {
    p1: { openSessionIds: ['one', 'two'], activeSessionId: 'one', draftSessionIds: [] },
  });
  await endTurn('completed', { title: 'Explore lamp', recommendation: 'do_not_ship' });
  await expect.poll(() => shown).toHaveLength(2);
  await endTurn('completed', { title: 'Greeting' });
  await expect.poll(() => shown).toHaveLength(3);
  appStore.set(chatTabsAtom, {});
  expect(shown.map(({ title, body }) => [title, body])).toEqual([
    ['Agent Finished: No blockers found', 'Task completed in "Shop"'],
    ['Agent Finished: Blockers found', 'Task completed in "Shop": Explore lamp'],
    ['Agent Finished', 'Task completed in "Shop": Greeting'],
  ]);
});

test('a click leads to the very chat', async () => {
  const targets: NotificationTarget[] = [];
  notificationClicks.on('clicked', target => targets.push(target));
  const sessionId = await endTurn('completed');
  await expect.poll(() => shown).toHaveLength(1);
  shown[0]!.onclick!();
  expect(targets).toEqual([{ projectId: 'p1', sessionId }]);
});
