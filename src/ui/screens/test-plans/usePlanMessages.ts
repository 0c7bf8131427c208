import {
  appStore,
  chatNotes,
  chatRepo,
  followOtherWindows,
  isRunHeld,
  liveMessagesOf,
  plansOfOtherWindowsAtom,
  showLiveMessage,
  turnsUnderWayAtom,
} from '@zorvanta/platform';
import type { ChatMessage, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { atom, useAtomValue } from 'jotai';
import { useEffect, useMemo, useState } from 'react';
import { joinMessages, recordedMessages } from '../../parts/run/runMessages.ts';

const NONE: readonly ChatMessage[] = [];

/** By session: reads the messages of a chat again that could not be read. */
export const unreadChatsAtom = atom<Readonly<Record<string, (() => void) | undefined>>>({});

/** All that the chat of a plan holds. Nothing while it loads. */
export function usePlanMessages(
  { id: testPlanId, chatSessionId: sessionId }: Pick<TestPlanRecord, 'id' | 'chatSessionId'>,
  run: TestPlanV2Run | null,
): readonly ChatMessage[] | undefined {
  const live = useAtomValue(liveMessagesOf(sessionId ?? ''));
  // What another window's agent says is only stored.
  const stored = useStoredMessages(testPlanId, sessionId, run && !isRunHeld(run.id) ? run.updatedAt : 0);
  // Of a run elsewhere there is no chat here, only the copy that its record brings along.
  const isOwn = run?.sessionId === sessionId || stored?.length === 0;
  const recorded = useMemo(() => (run && isOwn ? recordedMessages(run) : NONE), [run, isOwn]);
  return useMemo(() => stored && joinMessages(recorded, stored, live), [recorded, stored, live]);
}

function useStoredMessages(
  testPlanId: string,
  sessionId: string | undefined,
  asOf: number,
): readonly ChatMessage[] | undefined {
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
  useEffect(() => {
    if (!sessionId) return;
    const closing = new AbortController();
    const show = (newest: ChatMessage[]) =>
      setLoaded(shown =>
        shown?.sessionId === sessionId
          ? { sessionId, messages: joinMessages(shown.messages, newest) }
          : shown,
      );
    // Its agent answers there, or runs the plan.
    const isUnderWay = atom(
      get => get(turnsUnderWayAtom)[sessionId] !== undefined || get(plansOfOtherWindowsAtom).has(testPlanId),
    );
    followOtherWindows(sessionId, closing.signal, show, isUnderWay);
    return () => closing.abort();
  }, [testPlanId, sessionId]);
  if (!sessionId) return NONE;
  return loaded?.sessionId === sessionId ? loaded.messages : undefined;
}
