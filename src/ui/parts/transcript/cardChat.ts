import type { AttachmentMeta, ChatMessage, ChatSession, SessionConfig } from '@zorvanta/shared-types';
import { createContext, useContext } from 'react';

export interface ChatPlace {
  projectId: string;
  sessionId: string;
}

/** The chat that a card stands in. The same object for as long as the chat is open. */
export interface CardChat extends ChatPlace {
  /** Sends it as the user's next message. What cannot be sent stands in the message box again. */
  send: (text: string, attachments?: AttachmentMeta[]) => Promise<void>;
  /** All there are at this moment, oldest first. */
  readMessages: () => readonly ChatMessage[];
  readSession: () => ChatSession | null;
  /** How the chat's agent works from its next message on. Rejects when it was not stored. */
  changeConfig: (changes: Partial<SessionConfig>) => Promise<void>;
  focusMessageBox: () => void;
}

export const CardChatContext = createContext<CardChat | undefined>(undefined);

export function useCardChat(): CardChat {
  const chat = useContext(CardChatContext);
  if (!chat) throw new Error('This card belongs inside a chat.');
  return chat;
}

/** For transcripts of runs, whose cards say nothing in the user's name. */
export const ChatPlaceContext = createContext<ChatPlace | undefined>(undefined);

/** For cards that stand in chats and in transcripts of runs. */
export function useChatPlace(): ChatPlace {
  const chat = useContext(CardChatContext);
  const place = useContext(ChatPlaceContext) ?? chat;
  if (!place) throw new Error('This card belongs inside a transcript.');
  return place;
}
