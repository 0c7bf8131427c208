/*
 * Checks which endings of an agent's turn lead to a notification, and where a click on it goes.
 * `endTurn` plays a whole ending: it caches a new chat, puts it on screen or not, and notes the
 * end. Notifications then land in `shown` instead of on the desktop. Focus, permission and
 * preferences are shared by the tests, so they are reset before each one.
 */
import { newId } from '@zorvanta/shared-types';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startPlatform } from '../lifeCycle/startPlatform.ts';
import { projectsAtom } from '../projects/projects.ts';
import { appStore } from '../state/appStore.ts';
import { type NotificationTarget, notificationClicks, notificationService } from '../state/notifications.ts';
import { cacheChatSessionAction } from './chatSessions.ts';
import { addNews, noteTurnEnding, showChatAction } from './turnEndings.ts';

const shown: { title: string; onclick?: () => void }[] = [];
class FakeNotification {
  static permission = 'granted';
  onclick?: () => void;
  readonly title: string;
  constructor(title: string) {
    this.title = title;
    // Keeps the object itself, so that an `onclick` assigned after construction can still be
    // called by a test.
    shown.push(this);
  }
  close() {}
}

beforeAll(async () => {
  await startPlatform();
  vi.stubGlobal('Notification', FakeNotification);
  // Reads the variable at each call, so a test can take the focus away later.
  vi.spyOn(document, 'hasFocus').mockImplementation(() => hasFocus);
  appStore.set(projectsAtom, [{ id: 'p1', name: 'Shop', defaultUrl: '', createdAt: 1, updatedAt: 1 }]);
});
afterAll(() => vi.unstubAllGlobals());

let hasFocus = true;
beforeEach(() => {
  shown.length = 0;
  hasFocus = true;
  FakeNotification.permission = 'granted';
  notificationService.setPreferences({ enabled: true });
});

async function endTurn(endKind: string, { isAsking = false, isOnScreen = false } = {}): Promise<string> {
  const id = newId('chat');
  const times = { createdAt: 1, updatedAt: 1 };
  const config = { model: 'test:model', screenWidth: 1, screenHeight: 1 };
  const session = { id, projectId: 'p1', title: '', isArchived: false, status: 'idle' as const, config };
  appStore.set(cacheChatSessionAction, { ...session, ...times });
  // Null also takes away the chat that an earlier call may have left on screen.
  appStore.set(showChatAction, isOnScreen ? id : null);
  // Has to come before the ending is noted: the question turns "completed" from finished into
  // blocked.
  if (isAsking) addNews(id, { isAsking });
  await noteTurnEnding(newId('end'), id, { endKind });
  return id;
}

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
  expect(shown.map(({ title }) => title)).toEqual(titles);
});

test('who looks elsewhere is told of the open chat too, unless they want no notifications', async () => {
  hasFocus = false;
  await endTurn('completed', { isOnScreen: true });
  expect(shown).toHaveLength(1);
  FakeNotification.permission = 'denied';
  await endTurn('completed');
  // Permission is given back first, so that only the preference can hold back the third
  // notification.
  FakeNotification.permission = 'granted';
  notificationService.setPreferences({ enabled: false });
  await endTurn('completed');
  expect(shown).toHaveLength(1);
});

test('a click leads to the very chat', async () => {
  const targets: NotificationTarget[] = [];
  notificationClicks.on('clicked', target => targets.push(target));
  const sessionId = await endTurn('completed');
  await endTurn('completed');
  // Clicks the older of two notifications, so a target taken from the latest chat would be
  // noticed.
  shown[0]!.onclick!();
  expect(targets).toEqual([{ projectId: 'p1', sessionId }]);
});
