// A new chat shows at once and is stored behind: who asks for one writes on in the next moment, and the disk may be slow.
import { type ChatSession, newId } from '@zorvanta/shared-types';
import { DEFAULT_SESSION_CONFIG, defaultProjectSessionConfig } from '../../projects/chatSessionConfig.ts';
import { chatRepo } from '../../records/index.ts';

/** By id: chats of this window that are yet to be stored. Without a promise it has failed, or not begun. */
const unstored = new Map<string, Promise<ChatSession> | undefined>();

export const isUnstoredChat = (id: string): boolean => unstored.has(id);

export function makeChat(projectId: string): ChatSession {
  const now = Date.now();
  const id = newId('chat');
  unstored.set(id, undefined);
  // Whoever opens the chat or sends something in it hears of a failure, and tries again.
  storedChat(projectId, id).catch(() => {});
  return {
    ...{ id, projectId, title: '', createdAt: now, updatedAt: now },
    ...{ isArchived: false, status: 'idle', kind: 'assistant_v2', config: DEFAULT_SESSION_CONFIG },
    ...{ conversationTrace: [], activeRunId: null },
  };
}

/** The chat of an open tab. One that is not there is stored now: its tab must never show another chat. */
export async function storedChat(projectId: string, id: string): Promise<ChatSession> {
  const stored = isUnstoredChat(id) ? null : await chatRepo.getSession(id);
  if (stored) return stored;
  const storing = unstored.get(id) ?? store(projectId, id);
  if (isUnstoredChat(id)) unstored.set(id, storing);
  return storing;
}

async function store(projectId: string, id: string): Promise<ChatSession> {
  unstored.set(id, undefined);
  try {
    const config = { ...(await defaultProjectSessionConfig(projectId)), highlightMouse: true };
    const session = await chatRepo.createSession(projectId, config, { id, kind: 'assistant_v2' });
    unstored.delete(id);
    return session;
  } catch (error) {
    unstored.set(id, undefined);
    throw error;
  }
}
