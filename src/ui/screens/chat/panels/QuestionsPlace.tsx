/*
 * Works out from a chat's messages which questions are open and which card waits, and hands both
 * down through contexts, so that the panel and the transcript agree on where the questions stand.
 */
import { findWaitingCard } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { type PropsWithChildren, useMemo, useState } from 'react';
import { findOpenQuestions, type QuestionsPlace, QuestionsPlaceContext } from './openQuestions.ts';
import { WaitingCardContext } from './waitingCard.ts';

/** Decides where a chat's open questions stand, and which card waits for an approval. */
export function QuestionsPlaceProvider({
  messages,
  children,
}: PropsWithChildren<{ messages: readonly ChatMessage[] }>) {
  // The newest asking message at the time of closing. When the agent asks on, `owner` changes and
  // the panel opens again.
  const [closed, setClosed] = useState<string>();
  const open = useMemo(() => findOpenQuestions(messages), [messages]);
  const place = useMemo(
    (): QuestionsPlace => ({
      open,
      isInPanel: open !== undefined && open.owner !== closed,
      closePanel: () => setClosed(open?.owner),
    }),
    [open, closed],
  );
  const waitingCard = useMemo(() => findWaitingCard(messages), [messages]);
  return (
    <QuestionsPlaceContext value={place}>
      <WaitingCardContext value={waitingCard}>{children}</WaitingCardContext>
    </QuestionsPlaceContext>
  );
}
