/*
 * Runs the tab actions on a started platform with its chat records and shared state, then checks
 * both the tabs and what was stored. `show` writes tabs directly, even for ids that have no
 * record, while `store` creates real sessions with messages. Some storing and archiving goes on
 * behind the actions, so those results are polled for. Each test begins without sessions or tabs
 * in the project.
 */
import type { ChatSession } from '@zorvanta/shared-types';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startPlatform } from '../../lifeCycle/startPlatform.ts';
import { DEFAULT_SESSION_CONFIG } from '../../projects/chatSessionConfig.ts';
import { chatRepo } from '../../records/index.ts';
import { appStore } from '../../state/appStore.ts';
import { changeChatDraftAction, chatDraftOfSessionAtom, EMPTY_DRAFT } from '../sending/chatDrafts.ts';
import { uniqueChatTitle } from '../titles/chatTitles.ts';
import { type AgentOrchestrator, setAgentOrchestrator } from '../turns/chatAgents.ts';
import {
  archiveChatSessionAction,
  type ChatTabsState,
  chatLimitReachedAtom,
  chatTabsAtom,
  closeChatTabAction,
  newChatTabAction,
  openChatTabAction,
} from './chatTabs.ts';
import { reconcileChatTabsAction } from './storedTabs.ts';

const projectId = 'p1';
const removeAgent = vi.fn<AgentOrchestrator['removeAgent']>();

beforeAll(async () => {
  await startPlatform();
  setAgentOrchestrator({
    // Closing a chat needs only `removeAgent`; a test that asked for a new agent would get this
    // rejection.
    getOrCreateAgent: () => Promise.reject(new Error('not here')),
    getExistingAgent: () => null,
    removeAgent,
  });
});

beforeEach(async () => {
  await chatRepo.deleteSessionsForProject(projectId);
  appStore.set(chatTabsAtom, {});
});

const tabs = () => appStore.get(chatTabsAtom)[projectId];
const show = (openSessionIds: string[], activeSessionId: string | null, draftSessionIds: string[] = []) =>
  appStore.set(chatTabsAtom, { [projectId]: { openSessionIds, activeSessionId, draftSessionIds } });

async function store(fields: Partial<ChatSession>, messages = 0): Promise<string> {
  const session = await chatRepo.createSession(projectId, DEFAULT_SESSION_CONFIG);
  // `fields` comes last so that a test can override the kind, as the `main` chats below do.
  await chatRepo.upsertSession({ ...session, kind: 'assistant_v2', ...fields });
  for (let id = 0; id < messages; id++) {
    await chatRepo.addMessage({
      id: `m${id}`,
      sessionId: session.id,
      role: 'user',
      text: 'Hi',
      timestamp: id,
    });
  }
  return session.id;
}

test('a second request for a new chat gives the one that nobody has used yet, not even for a note', async () => {
  // With no active tab, the first call adds its chat before it waits for anything, so the second
  // one already finds an unused draft.
  const [first, again] = await Promise.all([
    appStore.set(newChatTabAction, projectId),
    appStore.set(newChatTabAction, projectId),
  ]);
  expect(again).toEqual(first);
  expect(await appStore.set(newChatTabAction, projectId)).toEqual(first);
  await expect.poll(() => chatRepo.listSessions(projectId)).toHaveLength(1);
  const stored = { title: 'New chat', kind: 'assistant_v2', config: DEFAULT_SESSION_CONFIG };
  expect(await chatRepo.getSession(first!.id)).toMatchObject(stored);

  const note = { text: 'Test the cart', attachments: [] };
  // The id stays among the drafts, but the note means that the chat no longer counts as wordless,
  // so the next request makes another one.
  appStore.set(changeChatDraftAction, { sessionId: first!.id, change: () => note });
  const second = await appStore.set(newChatTabAction, projectId);
  expect(tabs()).toEqual({
    openSessionIds: [first!.id, second!.id],
    activeSessionId: second!.id,
    draftSessionIds: [first!.id, second!.id],
  });
});

test('eight chats may be open; an unused one among them is no limit for a new chat', async () => {
  const ids = ['1', '2', '3', '4', '5', '6', '7', '8'];
  // Seven of the eight tabs are not drafts, which is below the limit for a new chat. Opening an
  // existing chat counts all eight, so '9' is refused, while '3' has its tab already.
  show(ids, '1', ['8']);
  expect(appStore.get(chatLimitReachedAtom)(projectId)).toBe(false);
  expect(appStore.set(openChatTabAction, { projectId, sessionId: '9' })).toBe(false);
  expect(appStore.set(openChatTabAction, { projectId, sessionId: '3' })).toBe(true);
  await appStore.set(newChatTabAction, projectId);
  expect(tabs()?.activeSessionId).toBe('8');

  // The message matters: with a count of 0 the active chat would itself be handed out as the
  // unused one, instead of null.
  const used = await store({}, 1);
  show([used, ...ids.slice(1)], used);
  expect(appStore.get(chatLimitReachedAtom)(projectId)).toBe(true);
  expect(await appStore.set(newChatTabAction, projectId)).toBeNull();
});

// The tab that moves into the free place is next: without B, place 1 holds C. Without C nothing is
// at place 2, so the last one, B, takes over.
test.each([
  { open: 'ABC', active: 'B', closed: 'B', next: 'C' },
  { open: 'ABC', active: 'C', closed: 'C', next: 'B' },
  { open: 'ABC', active: 'A', closed: 'C', next: 'A' },
  { open: 'A', active: 'A', closed: 'A', next: null },
])('closing $closed of $open while $active is shown leads to $next', ({ open, active, closed, next }) => {
  show([...open], active);
  appStore.set(closeChatTabAction, { projectId, sessionId: closed });
  expect(tabs()?.activeSessionId).toBe(next);
  expect(removeAgent).toHaveBeenLastCalledWith(closed);
});

test('a closed chat stays in the history when somebody wrote in it', async () => {
  const [used, drafted, unused] = [await store({}, 1), await store({}), await store({})];
  // Text that was never sent is enough to keep a chat out of the archive.
  appStore.set(changeChatDraftAction, { sessionId: drafted, change: draft => ({ ...draft, text: 'Test' }) });
  show([used, drafted, unused], used);
  for (const sessionId of [used, drafted, unused]) appStore.set(closeChatTabAction, { projectId, sessionId });
  // Closing does not wait for the archiving, hence the poll.
  await expect.poll(async () => (await chatRepo.getSession(unused))?.isArchived).toBe(true);
  expect((await chatRepo.getSession(used))?.isArchived).toBe(false);
  expect((await chatRepo.getSession(drafted))?.isArchived).toBe(false);

  show([used], used);
  const draft = { text: 'my password is tea', attachments: [] };
  appStore.set(changeChatDraftAction, { sessionId: used, change: () => draft });
  await appStore.set(archiveChatSessionAction, { projectId, sessionId: used });
  expect((await chatRepo.getSession(used))?.isArchived).toBe(true);
  // Compared by identity, because the tab actions recognise an untouched draft by being
  // `EMPTY_DRAFT` itself, not by its content.
  expect(appStore.get(chatDraftOfSessionAtom)(used)).toBe(EMPTY_DRAFT);
  expect(tabs()?.openSessionIds).toEqual([]);
});

test('a chat whose window ended before it was stored is there with what was written in it', async () => {
  // Neither id has a stored session. The note alone decides that 'lost' is stored under its old id
  // while the tab of 'unused' goes.
  show(['lost', 'unused'], 'lost', ['unused']);
  const note = { text: 'Test the cart', attachments: [] };
  appStore.set(changeChatDraftAction, { sessionId: 'lost', change: () => note });
  await appStore.set(reconcileChatTabsAction, projectId);
  expect(tabs()?.openSessionIds).toEqual(['lost']);
  await expect.poll(() => chatRepo.getSession('lost')).toMatchObject({ projectId, kind: 'assistant_v2' });
});

test('tabs follow the stored chats', async () => {
  const kept = await store({}, 1);
  const usedMain = await store({ kind: 'main' }, 1);
  // Each loses its tab for another reason: archived, a kind that is not shown, a `main` chat
  // without messages, and no record at all.
  const gone = [
    await store({ isArchived: true }, 1),
    await store({ kind: 'test_case_chat' }, 1),
    await store({ kind: 'main' }),
    'deleted',
  ];
  // The active tab and the draft flag both belong to chats that go, so neither may survive.
  show([...gone, kept, usedMain], gone[0]!, [gone[1]!]);

  // Not awaited yet, so that the next call changes the tabs in the middle of it. The result must
  // keep that tab, although 'younger' has no record.
  const reconciled = appStore.set(reconcileChatTabsAction, projectId);
  // Opened while the stored chats are being read.
  appStore.set(openChatTabAction, { projectId, sessionId: 'younger' });
  await reconciled;

  const expected: ChatTabsState = {
    openSessionIds: [kept, usedMain, 'younger'],
    activeSessionId: 'younger',
    draftSessionIds: [],
  };
  expect(tabs()).toEqual(expected);
  // A `main` chat with messages is converted, since `isUsersChat` accepts no other kind than this
  // one.
  expect((await chatRepo.getSession(usedMain))?.kind).toBe('assistant_v2');
});

// Titles are compared trimmed but with their case: 'T ' takes 'T', and 'T (2)' is taken too, which
// leaves 'T (3)', whereas 't' is free beside 'T'. A blank title stays empty even if another one
// is.
test.each([
  [' Check out ', ['Log in'], 'Check out'],
  ['T', ['T ', 'T (2)'], 'T (3)'],
  ['t', ['T'], 't'],
  ['  ', [''], ''],
])('the title %j beside %j becomes %j', (desired, taken, title) => {
  expect(uniqueChatTitle(desired, taken)).toBe(title);
});
