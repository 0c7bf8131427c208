import { chatDraftOfSessionAtom, isUnnamedChat } from '@zorvanta/platform';
import { atom, useAtomValue } from 'jotai';
import { useMemo } from 'react';

const MAX_WORDS = 6;
const MAX_LENGTH = 48;

/** Names a chat after the beginning of its first message. */
export function quickChatTitle(text: string): string {
  const title = text.trim().split(/\s+/).slice(0, MAX_WORDS).join(' ').slice(0, MAX_LENGTH).trim();
  return title.charAt(0).toUpperCase() + title.slice(1);
}

/** What lists call a chat. Until it has a title, what stands in its message box tells it from others. */
export function useShownChatTitle(sessionId: string, title: string): string {
  const noteTitle = useMemo(
    () => atom(get => quickChatTitle(get(chatDraftOfSessionAtom)(sessionId).text)),
    [sessionId],
  );
  const note = useAtomValue(noteTitle);
  return isUnnamedChat({ title }) ? note || 'New chat' : title;
}
