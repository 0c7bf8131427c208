import type { ChatMessage } from '@zorvanta/shared-types';
import { type PropsWithChildren, useMemo, useState } from 'react';
import { findOpenQuestions, type QuestionsPlace, QuestionsPlaceContext } from './openQuestions.ts';

/** Decides where a chat's open questions stand. */
export function QuestionsPlaceProvider({
  messages,
  children,
}: PropsWithChildren<{ messages: readonly ChatMessage[] }>) {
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
  return <QuestionsPlaceContext value={place}>{children}</QuestionsPlaceContext>;
}
