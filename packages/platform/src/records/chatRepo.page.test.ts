/*
 * Runs `chatRepo` against the local database and checks what a caller gets back: order, counts,
 * deletions and changes made at the same time. Messages are written with ids that run against
 * their times, so a result in key order cannot pass for one in time order. Several tests put a
 * second chat beside the first to show that reads and deletions stay within one. Others check that
 * the parts stored beside a record, page outlines and the conversation trace, come and go with the
 * right writes.
 */
import type { ChatMessage, ChatSession, SessionConfig } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import { chatRepo } from './chatRepo.ts';
import { deleteLocalDatabase } from './localDatabase.ts';

const config: SessionConfig = { model: 'google:some-model', screenWidth: 1440, screenHeight: 900 };

/**
 * The text follows from the id, so a stored message can be compared whole with a freshly built
 * one. `more` comes last and can move the message to another chat.
 */
const message = (id: string, timestamp: number, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  sessionId: 'chat_1',
  role: 'model',
  text: `text of ${id}`,
  timestamp,
  ...more,
});

// Tests use the same chat, project and message ids again, and their counts hold only in an empty
// database.
beforeEach(deleteLocalDatabase);

test('messages come back oldest first, each with its own page outline', async () => {
  await chatRepo.addMessage(message('b', 20, { a11ySnapshotText: 'button "Pay"' }));
  await chatRepo.addMessage(message('a', 30));
  await chatRepo.addMessage(message('c', 10));
  // Messages are keyed by chat and id together, so this one must not replace the `a` above.
  await chatRepo.addMessage(message('a', 30, { sessionId: 'chat_2', text: 'same id, other chat' }));

  const listed = await chatRepo.listMessages('chat_1');
  expect(listed.map(({ id }) => id)).toEqual(['c', 'b', 'a']);
  expect(listed[1]!.a11ySnapshotText).toBe('button "Pay"');
  const shown = await chatRepo.listMessages('chat_1', { withOutlines: false });
  expect(shown.map(({ a11ySnapshotText }) => a11ySnapshotText)).toEqual([undefined, undefined, undefined]);
  // Three and one, and none for the unknown chat. The outline of `b` is a record of its own under
  // `chat_1#outlines` and must not make it five.
  expect(await chatRepo.countMessages(['chat_1', 'chat_2', 'chat_3'])).toBe(4);
});

test('the end of a chat is found among newer messages of another one, too', async () => {
  // Ids fall while times rise, from `m8` at 1 to `m3` at 6.
  for (let time = 1; time <= 6; time++) await chatRepo.addMessage(message(`m${9 - time}`, time));
  const newest = async () =>
    (await chatRepo.listMessages('chat_1', { newest: 2 })).map(({ timestamp }) => timestamp);

  expect(await newest()).toEqual([5, 6]);
  await chatRepo.addMessage(message('other', 7, { sessionId: 'chat_2' }));
  expect(await newest()).toEqual([5, 6]);
  // Asking for more than there is gives what there is.
  expect(await chatRepo.listMessages('chat_2', { newest: 2 })).toHaveLength(1);
  await chatRepo.addMessage(message('m0', 8));
  // `m0` has the lowest id and the latest time. The message at 7 lies between the two but belongs
  // to the other chat.
  expect(await newest()).toEqual([6, 8]);
  // The given time is included: 6 and 8 go, which leaves 5 as the latest.
  await chatRepo.deleteMessagesFrom('chat_1', 6);
  expect(await newest()).toEqual([4, 5]);
});

test('a message that is sent again replaces none, one that is stored again does', async () => {
  await chatRepo.addMessage(message('a', 1, { a11ySnapshotText: 'old outline' }));
  await chatRepo.insertMessageIfNew(message('a', 1, { text: 'replayed' }));
  expect((await chatRepo.listMessages('chat_1'))[0]).toMatchObject({
    text: 'text of a',
    a11ySnapshotText: 'old outline',
  });

  // Storing again replaces the whole message. This one has no outline, so the old one must go too,
  // or the comparison below would find it.
  await chatRepo.addMessage(message('a', 1, { text: 'edited' }));
  expect(await chatRepo.listMessages('chat_1')).toEqual([message('a', 1, { text: 'edited' })]);
});

test('editing an earlier message removes it and what followed, in this chat alone', async () => {
  for (const [id, time] of [
    ['d', 40],
    ['a', 10],
    ['c', 20],
    ['b', 30],
  ] as const) {
    await chatRepo.addMessage(message(id, time, { a11ySnapshotText: 'outline' }));
  }
  await chatRepo.addMessage(message('e', 50, { sessionId: 'chat_2' }));

  // The removed ids come back in the order of ids; by time it would be c, b, d.
  expect(await chatRepo.deleteMessagesFrom('chat_1', 20)).toEqual(['b', 'c', 'd']);
  expect((await chatRepo.listMessages('chat_1')).map(({ id }) => id)).toEqual(['a']);
  expect(await chatRepo.countMessages(['chat_2'])).toBe(1);
  // A blank chat id matches nothing, even from time 0 on.
  expect(await chatRepo.deleteMessagesFrom(' ', 0)).toEqual([]);
});

test('windows that change one chat at the same time keep each other’s changes', async () => {
  const session = await chatRepo.createSession('p1', config);
  expect(await chatRepo.getSession(session.id)).toEqual(session);

  const conversationTrace: ChatSession['conversationTrace'] = [{ role: 'user', parts: [{ text: 'hello' }] }];
  // Each change touches another field. One that wrote back a copy read too early would undo its
  // neighbour's.
  await Promise.all([
    chatRepo.updateSessionTitle(session.id, 'Checkout'),
    chatRepo.updateSessionFields(session.id, { conversationTrace }),
    chatRepo.updateSessionFields(session.id, { status: 'running' }),
  ]);
  expect(await chatRepo.getSession(session.id)).toMatchObject({
    title: 'Checkout',
    status: 'running',
    conversationTrace,
  });
  expect(await chatRepo.updateSessionTitle('chat_gone', 'x')).toBeNull();
});

test('storing a session from a list does not touch what the agent remembers', async () => {
  const { id } = await chatRepo.createSession('p1', config);
  // Read before the trace is stored, and lists leave out the field `conversationTrace`.
  // `writeSession` leaves the stored trace alone only when that field is missing.
  const [listed] = await chatRepo.listSessions('p1');
  const conversationTrace: ChatSession['conversationTrace'] = [{ role: 'user', parts: [{ text: 'hello' }] }];
  await chatRepo.updateSessionFields(id, { conversationTrace });

  await chatRepo.upsertSession({ ...listed!, config: { ...config, headless: true } });
  expect(await chatRepo.getSession(id)).toMatchObject({ conversationTrace, config: { headless: true } });
});

test('deleting a project’s chats takes their messages, and their files even when the host fails once', async () => {
  // The first call rejects and later ones resolve.
  const deleteUnreferenced = vi.fn(async () => 0).mockRejectedValueOnce(new Error('busy'));
  vi.stubGlobal('desktopAPI', { attachments: { deleteUnreferenced } });
  const first = await chatRepo.createSession('p1', config);
  const second = await chatRepo.createSession('p1', config);
  const other = await chatRepo.createSession('p2', config);
  for (const { id } of [first, second, other]) await chatRepo.addMessage(message('m', 1, { sessionId: id }));

  await chatRepo.deleteSessionsForProject('p1');

  expect(await chatRepo.countSessions('p1')).toBe(0);
  expect(await chatRepo.countMessages([first.id, second.id])).toBe(0);
  expect(await chatRepo.getSession(first.id)).toBeNull();
  expect(await chatRepo.countMessages([other.id])).toBe(1);
  // The failed call and one more; the rejection did not reach the caller either, since the
  // deletion above resolved.
  expect(deleteUnreferenced.mock.calls).toHaveLength(2);
  vi.unstubAllGlobals();
});

test('changes of one message at the same time all stay, and so does its page outline', async () => {
  const { id: sessionId } = await chatRepo.createSession('p1', config);
  await chatRepo.addMessage(message('m', 1, { sessionId, a11ySnapshotText: 'button "Buy"' }));
  // The edit builds on the message it is handed. Both names survive only if the second edit is
  // given the result of the first.
  const note = (name: string) =>
    chatRepo.changeMessage(sessionId, 'm', stored => ({
      ...stored,
      actionArgs: { ...stored.actionArgs, [name]: true },
    }));
  await Promise.all([note('first'), note('second')]);
  expect(await chatRepo.listMessages(sessionId)).toMatchObject([
    { actionArgs: { first: true, second: true }, a11ySnapshotText: 'button "Buy"' },
  ]);
  expect(await chatRepo.changeMessage(sessionId, 'gone', stored => stored)).toBeNull();
});
