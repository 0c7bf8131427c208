// A reply to a question with which an agent's work stands still. The task goes on from there, also after a restart.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ResumableWaitPause } from '../../contracts/coordinator.ts';
import { isOfApprovedScope, keepWait } from '../chat/unfinishedWork.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import type { LeadAgent } from '../lead.ts';
import { giveUpRemainingAreas } from '../sending/approvedPlans.ts';
import { askUser, type ResumeOutcome } from './continueTask.ts';
import { resumeEmailWait } from './emailWait.ts';
import { resumeGenericWait } from './genericWait.ts';
import { resumeWithReply } from './inputWait.ts';

/**
 * Takes up a wait that holds up an agent's work, or ends it at the user's request. An answer goes
 * to the reply handler whatever the kind of wait; otherwise the kind decides how the waiting
 * continues. Both ways in first set the turn's goal to the task of the wait, so what follows is
 * about that task and not about a short reply.
 */
export async function resumeWait(
  runtime: LeadAgent,
  session: ChatSession,
  wait: ResumableWaitPause,
  { meaning, reply }: { meaning: 'answer' | 'wait'; reply: string },
): Promise<ResumeOutcome> {
  runtime.turn.goal = wait.task;
  if (meaning === 'answer') return resumeWithReply(runtime, session, wait, reply);
  switch (wait.kind) {
    case 'email_wait':
      return resumeEmailWait(runtime, session, wait);
    case 'generic_wait':
      return resumeGenericWait(runtime, session, wait);
    case 'input_wait':
      // The reply is not used here: the same question goes out again with the same options, since
      // only an answer can end this kind of wait.
      return askUser(runtime, session, `Take your time. ${wait.question}`, wait.options);
  }
}

/** The user wants no more of it. Other agents of the same task have done their part. */
export async function giveUpWait(
  runtime: LeadAgent,
  session: ChatSession,
  wait: ResumableWaitPause,
): Promise<void> {
  runtime.turn.goal = wait.task;
  // Awaited before the message, so if this fails the user is not told that the task has stopped.
  await keepWait(runtime, undefined);
  await emitCoordinatorMessage(runtime, session, `Stopped at your request. ${whatIsLeftUndone(wait)}`);
  // A wait outside the approved scope leaves the remaining areas of that scope alone.
  if (isOfApprovedScope(runtime, wait.childId)) giveUpRemainingAreas(runtime);
}

function whatIsLeftUndone({ kind, waitingFor }: ResumableWaitPause): string {
  switch (kind) {
    case 'email_wait':
      return 'The account was not verified because the confirmation email did not arrive in time.';
    case 'generic_wait':
      return `The task was not completed because it was still waiting for ${waitingFor}.`;
    case 'input_wait':
      return 'The task was not completed because the required input was not provided.';
  }
}
