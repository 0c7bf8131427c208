// What every view of a project's chats has to agree on.
import { appStore, MAX_OPEN_CHATS, showToast } from '@zorvanta/platform';
import type { ChatSession } from '@zorvanta/shared-types';

/** The other sessions only hold settings, or were deleted by the user. */
export function isUsersChat({ kind, isArchived }: ChatSession): boolean {
  return kind === 'assistant_v2' && !isArchived;
}

export const CHAT_LIMIT_REACHED = `Maximum ${MAX_OPEN_CHATS} chats open`;

/** Tells why the chat that the user asked for did not open. */
export function showChatLimit(wish: 'start' | 'open'): void {
  showToast(appStore, `${CHAT_LIMIT_REACHED}. Close one to ${wish} another.`);
}
