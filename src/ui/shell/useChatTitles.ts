import {
  chatRepo,
  chatSessionCacheAtom,
  chatTabsOfProjectAtom,
  chatTitleOverridesAtom,
} from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { useEffect, useState } from 'react';

/** A function: the title of one of the project's chats, the newest that is known. Empty for a chat without one. */
export function useChatTitles(projectId: string): (sessionId: string) => string {
  const overrides = useAtomValue(chatTitleOverridesAtom);
  const sessions = useAtomValue(chatSessionCacheAtom);
  const openChats = useAtomValue(chatTabsOfProjectAtom)(projectId).openSessionIds.length;
  const [stored, setStored] = useState<ReadonlyMap<string, string>>(new Map());

  // biome-ignore lint/correctness/useExhaustiveDependencies: a chat that was opened may be one not listed yet.
  useEffect(() => {
    let isCurrent = true;
    chatRepo.listSessions(projectId).then(
      listed => isCurrent && setStored(new Map(listed.map(session => [session.id, session.title]))),
      error => console.error('[Sidebar] Failed to list chats:', error),
    );
    return () => {
      isCurrent = false;
    };
  }, [projectId, openChats]);

  return sessionId => overrides[sessionId] || sessions[sessionId]?.title || stored.get(sessionId) || '';
}
