// How a turn ended is a fact of the chat, and stands in it where it happened. The page writes it down: an agent that
// was lost no longer can.
import { type ChatMessage, TURN_ENDED } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { chatRepo } from '../../records/index.ts';
import { appStore } from '../../state/appStore.ts';
import { durableRecordsAtom } from '../../state/durableRecords.ts';
import { shownChatAtom } from '../../state/shownChat.ts';
import { chatNotes } from '../messages/chatNotes.ts';

export interface TurnEnding {
  endKind: string;
  /** What went wrong, as the agent or its model's provider put it. */
  error?: string;
}

/** What a list of chats has to tell about one of them. It is forgotten when the next turn begins. */
export interface ChatNews {
  /** How the last turn ended, unless it was completed. */
  endKind?: string;
  /** The agent has asked something. */
  isAsking?: boolean;
  /** The user has not been here since the turn ended. */
  isUnread?: boolean;
}

/** By session. */
export const chatNewsAtom = durableRecordsAtom<ChatNews>('chatNews');

/** Says which chat the user looks at; null when it is none. */
export const showChatAction = atom(null, (get, set, sessionId: string | null) => {
  set(shownChatAtom, sessionId);
  if (sessionId && get(chatNewsAtom)[sessionId]?.isUnread) addNews(sessionId, { isUnread: undefined });
});

export function addNews(sessionId: string, news: ChatNews): void {
  appStore.set(chatNewsAtom, all => ({ ...all, [sessionId]: { ...all[sessionId], ...news } }));
}

export function forgetNews(sessionId: string): void {
  appStore.set(chatNewsAtom, ({ [sessionId]: _old, ...others }) => others);
}

/** Whoever stops a turn knows it, and an agent that rests has told everything before. */
const NO_NEWS = new Set(['user_stopped', 'idle_expired']);

/** Writing the same `id` again corrects what was written before. It stands below what was said at `lastSaidAt`. */
export function noteTurnEnding(
  id: string,
  sessionId: string,
  ending: TurnEnding,
  lastSaidAt = Date.now(),
): Promise<void> {
  const { endKind } = ending;
  addNews(sessionId, { endKind: endKind === 'completed' ? undefined : endKind });
  if (!NO_NEWS.has(endKind)) addNews(sessionId, { isUnread: appStore.get(shownChatAtom) !== sessionId });
  chatNotes.emit('turn:ended', { sessionId, endKind });
  if (endKind === 'completed') return Promise.resolve();
  const message: ChatMessage = {
    id,
    sessionId,
    role: 'system',
    timestamp: lastSaidAt + 1,
    actionName: TURN_ENDED,
    actionArgs: { ...ending },
  };
  chatNotes.emit('message:added', { sessionId, message });
  return chatRepo.addMessage(message);
}
