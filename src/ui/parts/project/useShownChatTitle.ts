import { chatDraftOfSessionAtom, isUnnamedChat, quickChatTitle } from '@zorvanta/platform';
import { atom, useAtomValue } from 'jotai';
import { useMemo } from 'react';

/** What lists call a chat. Until it has a title, what stands in its message box tells it from others. */
export function useShownChatTitle(sessionId: string, title: string): string {
  const noteTitle = useMemo(
    () => atom(get => quickChatTitle(get(chatDraftOfSessionAtom)(sessionId).text)),
    [sessionId],
  );
  const note = useAtomValue(noteTitle);
  return isUnnamedChat({ title }) ? note || 'New chat' : title;
}
