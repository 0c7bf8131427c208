/*
 * Queues the questions that the desktop application sends and shows the oldest. An answer takes it
 * off the queue and goes back under the question's id. Where there is no desktop API nothing
 * subscribes, so nothing is shown.
 */
import { getDesktopApi } from '@zorvanta/platform';
import type { HostQuestion } from '@zorvanta/shared/records';
import { useEffect, useState } from 'react';
import { Question } from '../kit/Question.tsx';

/** What the application itself asks or tells, one after the other. */
export function HostQuestions() {
  const [questions, setQuestions] = useState<HostQuestion[]>([]);
  useEffect(() => getDesktopApi()?.app.onQuestion(asked => setQuestions(all => [...all, asked])), []);

  const [question] = questions;
  if (!question) return null;
  const { id, title, text, accept } = question;
  const answer = (accepted: boolean) => {
    // Taken off before the answer is sent, so a failed answer is logged but not asked again.
    setQuestions(all => all.slice(1));
    getDesktopApi()
      ?.app.answerQuestion(id, accepted)
      .catch(error => console.error('[HostQuestions]', error));
  };
  return <Question title={title} text={text} accept={accept} onAnswer={answer} />;
}
