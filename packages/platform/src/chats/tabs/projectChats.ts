// What every view of a project's chats has to agree on.
import type { ChatSession } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { chatRepo } from '../../records/index.ts';
import { appStore } from '../../state/appStore.ts';
import { showToast } from '../../state/toasts.ts';
import { outgoingOfSessionAtom } from '../sending/outgoingMessages.ts';
import { chatActivityOf } from '../turns/chatActivity.ts';
import { type ChatTabRef, closeChatTabAction, MAX_OPEN_CHATS, newChatTabAction } from './chatTabs.ts';

/** The other sessions only hold settings, or were deleted by the user. */
export function isUsersChat({ kind, isArchived }: ChatSession): boolean {
  return kind === 'assistant_v2' && !isArchived;
}

export async function oldestChat(projectId: string): Promise<ChatSession | undefined> {
  const sessions = await chatRepo.listSessions(projectId);
  return sessions.find(isUsersChat);
}

export const CHAT_LIMIT_REACHED = `Maximum ${MAX_OPEN_CHATS} chats open`;

/** Opens an empty chat. One that is empty already serves as well. False when the user was told why there is none. */
export async function startNewChat(projectId: string): Promise<boolean> {
  try {
    if (await appStore.set(newChatTabAction, projectId)) return true;
    showChatLimit('start');
  } catch (error) {
    console.error('[chat] No new chat:', error);
    showToast(appStore, 'The new chat could not be created.', { kind: 'error' });
  }
  return false;
}

/** The chat that the user wants to close although its agent is at work. */
export const chatToCloseAtom = atom<ChatTabRef | null>(null);

/** Closing ends the agent, so the user is asked while it works. */
export function closeChat(chat: ChatTabRef): void {
  const { isRunning } = appStore.get(chatActivityOf(chat.sessionId));
  const isSending = appStore.get(outgoingOfSessionAtom)(chat.sessionId).length > 0;
  if (isRunning || isSending) appStore.set(chatToCloseAtom, chat);
  else appStore.set(closeChatTabAction, chat);
}

/** Tells why the chat that the user asked for did not open. */
export function showChatLimit(wish: 'start' | 'open'): void {
  showToast(appStore, `${CHAT_LIMIT_REACHED}. Close one to ${wish} another.`, { id: 'chat-limit' });
}
