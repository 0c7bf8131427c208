import {
  appStore,
  chatNotes,
  chatRepo,
  isRunHeld,
  liveMessagesOf,
  showLiveMessage,
} from '@zorvanta/platform';
import type { ChatMessage, TestPlanV2Run } from '@zorvanta/shared-types';
import { atom, useAtomValue } from 'jotai';
import { useEffect, useMemo, useState } from 'react';
import { joinMessages, recordedMessages } from '../../parts/run/runMessages.ts';

const NONE: readonly ChatMessage[] = [];

/** By session: reads the messages of a chat again that could not be read. */
export const unreadChatsAtom = atom<Readonly<Record<string, (() => void) | undefined>>>({});

/** All that the chat of a plan holds. Nothing while it loads. */
export function usePlanMessages(
  sessionId: string | undefined,
  run: TestPlanV2Run | null,
): readonly ChatMessage[] | undefined {
  const live = useAtomValue(liveMessagesOf(sessionId ?? ''));
  // What another window's agent says is only stored.
  const stored = useStoredMessages(sessionId, run && !isRunHeld(run.id) ? run.updatedAt : 0);
  // Of a run elsewhere there is no chat here, only the copy that its record brings along.
  const isOwn = run?.sessionId === sessionId || stored?.length === 0;
  const recorded = useMemo(() => (run && isOwn ? recordedMessages(run) : NONE), [run, isOwn]);
  return useMemo(() => stored && joinMessages(recorded, stored, live), [recorded, stored, live]);
}

function useStoredMessages(sessionId: string | undefined, asOf: number): readonly ChatMessage[] | undefined {
  const [loaded, setLoaded] = useState<{ sessionId: string; messages: readonly ChatMessage[] }>();
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt reads anew.
  useEffect(() => {
    if (!sessionId) return;
    const noteUnread = (retry?: () => void) =>
      appStore.set(unreadChatsAtom, chats => ({ ...chats, [sessionId]: retry }));
    noteUnread();
    let isWanted = true;
    // What the user decides on a card changes its message.
    const stopHearing = chatNotes.on('message:added', event => {
      if (event.sessionId === sessionId) showLiveMessage(sessionId, event.message);
    });
    chatRepo
      .listMessages(sessionId, { withOutlines: false })
      .catch((error: unknown) => {
        console.error('[test plan] Its chat could not be read:', error);
        if (isWanted) noteUnread(() => setAttempt(count => count + 1));
        return [];
      })
      .then(messages => {
        if (isWanted) setLoaded({ sessionId, messages });
      });
    return () => {
      isWanted = false;
      stopHearing();
    };
  }, [sessionId, attempt, asOf]);
  if (!sessionId) return NONE;
  return loaded?.sessionId === sessionId ? loaded.messages : undefined;
}
