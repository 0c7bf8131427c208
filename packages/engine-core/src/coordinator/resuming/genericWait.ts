// The app is still busy with something: a report, an import, a payment.
import type { ChatSession } from '@zorvanta/shared-types';
import {
  EMAIL_WAIT_QUESTION_OPTIONS,
  emailWaitRetryMs,
  formatWaitDuration,
} from '../../accounts/emailWaitResumePolicy.ts';
import type { ResumableWaitPause } from '../../contracts/coordinator.ts';
import { pause } from '../../ground/abort.ts';
import { postModelMessage } from '../../ground/postMessage.ts';
import type { LeadAgent } from '../lead.ts';
import { askUser, continueTask, type ResumeOutcome } from './continueTask.ts';

/**
 * Pauses once for one interval and then lets `continueTask` send an agent to look at the page;
 * nothing here checks whether the awaited thing is there. The same words for it go into the
 * message, the news and the advice, so an agent that has to ask again passes them on as
 * `waiting_for`.
 */
export async function resumeGenericWait(
  runtime: LeadAgent,
  session: ChatSession,
  wait: ResumableWaitPause,
): Promise<ResumeOutcome> {
  // An empty text falls back as well, not only a missing one.
  const waitingFor = wait.waitingFor || 'the result';
  const interval = emailWaitRetryMs();
  const duration = formatWaitDuration(interval);
  const text = `Waiting ${duration} for ${waitingFor}, then continuing where it paused…`;
  await postModelMessage(runtime, { text });
  await pause(interval, runtime.turn.signal);
  const outcome = await continueTask(runtime, session, wait, {
    news: `The task has waited for ${waitingFor}: about ${duration} more.`,
    advice: `Look at the page as it is now. If ${waitingFor} is there, do the rest of the task. If it is not, do not wait on your own: call ask_user again, with waiting_for "${waitingFor}".`,
  });
  // Nothing came back, so the agent got no further and asked nothing itself: the user is asked
  // here.
  return outcome ?? askToWait(runtime, session, waitingFor, duration);
}

/**
 * Without a duration the middle part drops out, as in "Still waiting for the export. What would
 * you like to do?", for callers that have not paused themselves.
 */
export const askToWait = (
  runtime: LeadAgent,
  session: ChatSession,
  waitingFor: string,
  duration?: string,
): Promise<ResumeOutcome> =>
  askUser(
    runtime,
    session,
    `Still waiting for ${waitingFor}${duration ? ` after ${duration}` : ''}. What would you like to do?`,
    EMAIL_WAIT_QUESTION_OPTIONS,
  );
