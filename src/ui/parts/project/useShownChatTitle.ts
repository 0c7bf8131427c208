import {
  chatDraftOfSessionAtom,
  isUnnamedChat,
  provisionalTitlesAtom,
  quickChatTitle,
} from '@zorvanta/platform';
import { atom, useAtomValue } from 'jotai';
import { useMemo } from 'react';

/** What lists call a chat. Until it has a title, its first words tell it from others, sent or not. */
export function useShownChatTitle(sessionId: string, title: string): string {
  const noteTitle = useMemo(
    () =>
      atom(
        get =>
          get(provisionalTitlesAtom)[sessionId] ||
          quickChatTitle(get(chatDraftOfSessionAtom)(sessionId).text),
      ),
    [sessionId],
  );
  const note = useAtomValue(noteTitle);
  return isUnnamedChat({ title }) ? note || 'New chat' : title;
}
