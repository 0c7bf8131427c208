// How chats lie in their stores. The large part of a record lies beside it under a key of its own: lists of chats
// then load no conversations, the transcript loads no page outlines, and a new title rewrites a few bytes. Records of
// older versions have everything in one piece and are read as they are.
import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import { requestToPromise } from './connection.ts';
import { LocalDataError, reportLocalDataProblem } from './localDataError.ts';
import { tolerant } from './tolerantReading.ts';
import { wholeRecord } from './wholeRecords.ts';

const traceId = (sessionId: string) => `${sessionId}#trace`;
const outlinesId = (sessionId: string) => `${sessionId}#outlines`;

export async function readSession(store: IDBObjectStore, id: string): Promise<ChatSession | null> {
  const [session, trace] = await Promise.all([
    requestToPromise<ChatSession | undefined>(store.get(id)),
    tolerant<Pick<ChatSession, 'conversationTrace'> | undefined>(store.get(traceId(id))).catch(
      tellDamagedTrace,
    ),
  ]);
  if (!session) return null;
  const whole = wholeRecord(store.name, session);
  return trace ? { ...whole, conversationTrace: trace.conversationTrace } : whole;
}

function tellDamagedTrace(cause: unknown): undefined {
  const message =
    'What the agent remembers of this chat is damaged, so it may ask again. All messages are still there.';
  reportLocalDataProblem(new LocalDataError('damaged', message, cause));
}

/** A session without the field `conversationTrace`, as lists give it, leaves the stored conversation alone. */
export async function writeSession(store: IDBObjectStore, session: ChatSession): Promise<void> {
  const { conversationTrace, ...rest } = session;
  await requestToPromise(store.put(rest));
  if ('conversationTrace' in session) {
    await requestToPromise(store.put({ id: traceId(session.id), conversationTrace }));
  }
}

export async function deleteSession(store: IDBObjectStore, id: string): Promise<void> {
  await Promise.all([id, traceId(id)].map(key => requestToPromise(store.delete(key))));
}

/** The keys of a session's messages, in the order of their ids. */
export function messagesOf(sessionId: string): IDBKeyRange {
  return IDBKeyRange.bound([sessionId], [sessionId, []]);
}

/** The keys of their page outlines. */
export function outlinesOf(sessionId: string): IDBKeyRange {
  return messagesOf(outlinesId(sessionId));
}

/**
 * When the newest messages of a chat began, `count` of them. Those of all chats lie there by their time: nothing when it
 * takes less to read the whole chat.
 */
export async function timeOfNewest(
  store: IDBObjectStore,
  sessionId: string,
  count: number,
): Promise<number | undefined> {
  for (let reach = count + 50; ; reach *= 4) {
    const [some, time] = await Promise.all([
      // To count thousands of them would take longer than to read the newest.
      requestToPromise(store.getAllKeys(messagesOf(sessionId), reach)),
      timeOfLast(store, reach),
    ]);
    if (some.length < reach) return undefined;
    const range = IDBKeyRange.lowerBound(time);
    const keys = (await requestToPromise(store.index('timestamp').getAllKeys(range))) as [string, string][];
    const own = keys.flatMap(([session], index) => (session === sessionId ? [index] : []));
    if (own.length >= count) return timeOfLast(store, keys.length - own.at(-count)!);
  }
}

/** Of all chats together, counted from the end. */
function timeOfLast(store: IDBObjectStore, place: number): Promise<number> {
  return new Promise((resolve, reject) => {
    const request = store.index('timestamp').openKeyCursor(null, 'prev');
    let isThere = place <= 1;
    request.onerror = () => reject(request.error);
    request.onsuccess = () => {
      if (isThere || !request.result) return resolve((request.result?.key as number | undefined) ?? 0);
      isThere = true;
      request.result.advance(place - 1);
    };
  });
}

export async function writeMessage(store: IDBObjectStore, message: ChatMessage): Promise<void> {
  const { a11ySnapshotText, ...rest } = message;
  const outline = { sessionId: outlinesId(message.sessionId), id: message.id };
  await Promise.all([
    requestToPromise(store.put(rest)),
    a11ySnapshotText === undefined
      ? requestToPromise(store.delete([outline.sessionId, outline.id]))
      : requestToPromise(store.put({ ...outline, a11ySnapshotText })),
  ]);
}

export async function deleteMessage(store: IDBObjectStore, sessionId: string, id: string): Promise<void> {
  const keys = [sessionId, outlinesId(sessionId)].map(session => [session, id]);
  await Promise.all(keys.map(key => requestToPromise(store.delete(key))));
}

export async function deleteMessages(store: IDBObjectStore, sessionId: string): Promise<void> {
  const ranges = [messagesOf(sessionId), outlinesOf(sessionId)];
  await Promise.all(ranges.map(range => requestToPromise(store.delete(range))));
}
