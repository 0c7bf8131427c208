import type { ChatRepo } from '@zorvanta/engine-core';
import { type ChatMessage, type ChatSession, newId, type SessionConfig } from '@zorvanta/shared-types';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import {
  deleteMessage,
  deleteMessages,
  deleteSession,
  messagesOf,
  outlinesOf,
  readSession,
  timeOfNewest,
  writeMessage,
  writeSession,
} from './chatRecords.ts';
import { requestToPromise } from './connection.ts';
import { runInStores } from './database.ts';
import { LocalDatabase } from './localDatabase.ts';
import { type RecordSelection, RecordStore, readRecords, trimmedId } from './recordStore.ts';

const sessions = new RecordStore<ChatSession>(LocalDatabase, 'chatSessions');

/** The title of a chat that nobody has given one. */
const UNNAMED_CHAT = 'New chat';

/** Older versions wrote it with other capitals. */
export function isUnnamedChat({ title }: Pick<ChatSession, 'title'>): boolean {
  return !title || title.toLowerCase() === UNNAMED_CHAT.toLowerCase();
}

/** Chats and their messages. */
export const chatRepo = {
  /**
   * Oldest first, without their `conversationTrace`: only `getSession` loads what the agent remembers. Storing a
   * session from this list keeps the conversation as it is.
   */
  async listSessions(projectId: string): Promise<ChatSession[]> {
    const found = await sessions.listBy('projectId', projectId);
    return found.sort((a, b) => (a.createdAt || 0) - (b.createdAt || 0));
  },

  async getSession(id: string): Promise<ChatSession | null> {
    const key = trimmedId(id);
    return key ? inStore('chatSessions', 'readonly', store => readSession(store, key)) : null;
  },

  upsertSession: (session: ChatSession) =>
    inStore('chatSessions', 'readwrite', store => writeSession(store, session)),

  /** Null when the session is gone. */
  updateSessionTitle: (id: string, title: string) => changeSession(id, { title }),

  async updateSessionFields(id: string, fields: Partial<ChatSession>): Promise<void> {
    await changeSession(id, fields);
  },

  /**
   * Changes how all chats of a project work, and nothing else of them: they keep their places in the history, and what
   * their agents write meanwhile.
   */
  async changeConfigs(projectId: string, changes: Partial<SessionConfig>): Promise<void> {
    const id = trimmedId(projectId);
    if (!id) return;
    await inStore('chatSessions', 'readwrite', async store => {
      const stored: ChatSession[] = await requestToPromise(store.index('projectId').getAll(id));
      const chats = stored.filter(({ isArchived }) => !isArchived);
      await Promise.all(
        chats.map(chat => requestToPromise(store.put({ ...chat, config: { ...chat.config, ...changes } }))),
      );
    });
  },

  /** With all that makes it what it is: nobody finds a chat that is half made. */
  async createSession(
    projectId: string,
    config: SessionConfig,
    fields: Partial<ChatSession> = {},
  ): Promise<ChatSession> {
    const now = Date.now();
    const session: ChatSession = {
      id: newId('chat'),
      projectId,
      title: UNNAMED_CHAT,
      createdAt: now,
      updatedAt: now,
      isArchived: false,
      status: 'idle',
      config,
      conversationTrace: [],
      activeRunId: null,
      ...fields,
    };
    await chatRepo.upsertSession(session);
    return session;
  },

  /** Nothing here but tests calls it. */
  countSessions: (projectId: string) => sessions.countBy('projectId', projectId),

  /**
   * Oldest first. The page outlines (`a11ySnapshotText`) are most of a long chat and only agents read them: screens
   * ask for the messages without. An agent that only needs the end of the chat names its length in `newest`.
   */
  async listMessages(
    sessionId: string,
    { withOutlines = true, newest }: { withOutlines?: boolean; newest?: number } = {},
  ): Promise<ChatMessage[]> {
    const read = (key: IDBKeyRange) => readRecords<ChatMessage>(LocalDatabase, 'chatMessages', { key });
    const [messages, outlines] = await Promise.all([
      newest === undefined ? read(messagesOf(sessionId)) : readNewest(sessionId, newest),
      withOutlines ? read(outlinesOf(sessionId)) : [],
    ]);
    const textById = new Map(outlines.map(({ id, a11ySnapshotText }) => [id, a11ySnapshotText]));
    return inOrder(
      messages.map(message =>
        textById.has(message.id) ? { ...message, a11ySnapshotText: textById.get(message.id) } : message,
      ),
    );
  },

  addMessage: (message: ChatMessage) =>
    inStore('chatMessages', 'readwrite', store => writeMessage(store, message)),

  /** Changes a message as it is stored at this moment. Null when it is gone. */
  changeMessage: (sessionId: string, id: string, change: (stored: ChatMessage) => ChatMessage) =>
    inStore('chatMessages', 'readwrite', async store => {
      const stored = await requestToPromise<ChatMessage | undefined>(store.get([sessionId, id]));
      if (!stored) return null;
      const changed = change(stored);
      // Its page outline lies beside it and stays.
      await requestToPromise(store.put(changed));
      return changed;
    }),

  hasMessage: ({ sessionId, id }: Pick<ChatMessage, 'sessionId' | 'id'>) =>
    inStore('chatMessages', 'readonly', async store => {
      return (await requestToPromise(store.getKey([sessionId, id]))) !== undefined;
    }),

  /** For messages that a remote engine sends again: the stored one may have been changed since. */
  insertMessageIfNew: (message: ChatMessage) =>
    inStore('chatMessages', 'readwrite', async store => {
      const stored = await requestToPromise(store.getKey([message.sessionId, message.id]));
      if (stored === undefined) await writeMessage(store, message);
    }),

  async countMessages(sessionIds: string[]): Promise<number> {
    if (sessionIds.length === 0) return 0;
    return inStore('chatMessages', 'readonly', async store => {
      const counts = await Promise.all(sessionIds.map(id => requestToPromise(store.count(messagesOf(id)))));
      return counts.reduce((sum, count) => sum + count, 0);
    });
  },

  /** Nothing here calls it: messages go with their chat, or from one on. */
  async clearMessages(sessionId: string): Promise<void> {
    const id = trimmedId(sessionId);
    if (id) await inStore('chatMessages', 'readwrite', store => deleteMessages(store, id));
  },

  /** Deletes what was written at `time` or later and answers the ids, whose screenshots are the caller's to delete. */
  async deleteMessagesFrom(sessionId: string, time: number): Promise<string[]> {
    const id = trimmedId(sessionId);
    if (!id) return [];
    return inStore('chatMessages', 'readwrite', async store => {
      const keys = await requestToPromise(store.index('timestamp').getAllKeys(IDBKeyRange.lowerBound(time)));
      const ids = (keys as [string, string][]).filter(([session]) => session === id).map(key => key[1]);
      await Promise.all(ids.map(messageId => deleteMessage(store, id, messageId)));
      return ids.sort();
    });
  },

  async deleteSessionsForProject(projectId: string): Promise<void> {
    const id = trimmedId(projectId);
    if (!id) return;
    const stores = ['chatSessions', 'chatMessages'];
    const deleted = await runInStores(LocalDatabase, stores, 'readwrite', async transaction => {
      const sessionStore = transaction.objectStore('chatSessions');
      const messageStore = transaction.objectStore('chatMessages');
      const ids = (await requestToPromise(sessionStore.index('projectId').getAllKeys(id))) as string[];
      await Promise.all(
        ids.flatMap(session => [deleteMessages(messageStore, session), deleteSession(sessionStore, session)]),
      );
      return ids;
    });
    // Only now: had the deletion failed, the chats would still show their files.
    for (const session of deleted) releaseAttachments(session);
  },
} satisfies ChatRepo & Record<string, unknown>;

/** By chat: when its newest messages began the last time that somebody asked for them. */
const knownEnds = new Map<string, number>();

async function readNewest(sessionId: string, count: number): Promise<ChatMessage[]> {
  const read = async (selection: RecordSelection) => {
    const found = await readRecords<ChatMessage>(LocalDatabase, 'chatMessages', selection);
    return { found, own: inOrder(found.filter(message => message.sessionId === sessionId)) };
  };
  const since = (time: number) => ({ index: 'timestamp', key: IDBKeyRange.lowerBound(time) });
  const keep = (own: ChatMessage[]) => {
    const newest = own.slice(-count);
    if (newest[0]) knownEnds.set(sessionId, newest[0].timestamp);
    return newest;
  };

  const knownEnd = knownEnds.get(sessionId);
  if (knownEnd !== undefined) {
    const most = count * 3;
    const { found, own } = await read({ ...since(knownEnd), count: most });
    if (own.length >= count && found.length < most) return keep(own);
  }
  const time = await inStore('chatMessages', 'readonly', store => timeOfNewest(store, sessionId, count));
  if (time === undefined) return (await read({ key: messagesOf(sessionId) })).own.slice(-count);
  return keep((await read(since(time))).own);
}

const inOrder = (messages: ChatMessage[]): ChatMessage[] =>
  messages.sort((a, b) => (a.timestamp || 0) - (b.timestamp || 0));

/** Fields that others change at the same time are kept. Null when the session is gone. */
async function changeSession(id: string, fields: Partial<ChatSession>): Promise<ChatSession | null> {
  const key = trimmedId(id);
  if (!key) return null;
  return inStore('chatSessions', 'readwrite', async store => {
    const stored = await requestToPromise<ChatSession | undefined>(store.get(key));
    if (!stored) return null;
    const changed = { ...stored, ...fields, id: stored.id, updatedAt: Date.now() };
    await writeSession(store, changed);
    return changed;
  });
}

function inStore<T>(
  name: 'chatSessions' | 'chatMessages',
  mode: 'readonly' | 'readwrite',
  work: (store: IDBObjectStore) => Promise<T>,
): Promise<T> {
  return runInStores(LocalDatabase, [name], mode, transaction => work(transaction.objectStore(name)));
}

function releaseAttachments(sessionId: string): void {
  getDesktopApi()
    ?.attachments.deleteUnreferenced(sessionId, true)
    .catch((error: unknown) => {
      console.warn('[deleteSessionsForProject] Failed to clean up attachments:', error);
    });
}
