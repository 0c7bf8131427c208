// The task that stood still goes on: another agent takes it over, with all that was done, found and said so far.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ChildState, ResumableWaitPause } from '../../contracts/coordinator.ts';
import { keepWait } from '../chat/unfinishedWork.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import { addInstruction } from '../conversation/openConversation.ts';
import type { LeadAgent } from '../lead.ts';
import { wordsOfName } from '../project/areaNames.ts';
import { childResultMessage } from '../sending/child/childResult.ts';
import { hasGoneOnFrom } from '../sending/child/stitchPlan.ts';
import { spawn } from '../sending/spawn.ts';
import type { CoordinatorTurn } from '../turn.ts';

/** "present": the findings are due. "done": only the turn's end is. */
export type ResumeOutcome = 'present' | 'done';

export interface Progress {
  /** What has changed since the agent stopped. Belongs to the task from then on. */
  news: string;
  /** What the next agent makes of it. */
  advice: string;
}

/**
 * Nothing when the agent got no further and left it to others to ask the user. Until the task is done its wait stays, so
 * that neither a stop nor a restart in the middle loses it.
 */
export async function continueTask(
  runtime: LeadAgent,
  session: ChatSession,
  pause: ResumableWaitPause,
  { news, advice }: Progress,
): Promise<ResumeOutcome | undefined> {
  const { chat, turn } = runtime;
  const resumes = latestAtWork(turn, pause);
  const task = resumes?.intent?.taskText ?? pause.task;
  const outcome = await spawn(runtime, {
    session,
    resumes,
    // Its results count for the same area, so it has the same name.
    args: { type: 'explorer', label: resumes?.label ?? '', prompt: `${task}\n\n${news}`, context: advice },
  });
  turn.signal.throwIfAborted();
  if (outcome.kind !== 'ended') {
    return askWhatToDo(runtime, session, outcome.kind === 'refused' ? outcome.reason : '');
  }

  const { child, halted } = outcome;
  const reAskCount = chat.attachments.length > 0 ? 1 : pause.reAskCount + 1;
  if (halted) {
    const { wait } = chat;
    // Whoever asks for something else has got further.
    if (wait?.childId === child.id && isSameText(wait.question, pause.question)) {
      await keepWait(runtime, { ...wait, reAskCount });
    }
    return 'done';
  }
  if (child.status === 'completed' || child.result?.blockKind)
    return presentFindings(runtime, session, child, news);
  if (child.error) return askWhatToDo(runtime, session, child.error);
  await keepWait(runtime, { ...pause, childId: child.id, reAskCount });
  return undefined;
}

/** Others may have gone on with the task since, and been stopped or failed in the middle. */
function latestAtWork(
  { childStates }: CoordinatorTurn,
  { childId }: ResumableWaitPause,
): ChildState | undefined {
  const first = childStates.get(childId);
  const isSuccessor = (child: ChildState) =>
    first && hasGoneOnFrom(child, first) && child.result?.draftTestCase;
  return [...childStates.values()].findLast(isSuccessor) ?? first;
}

const isSameText = (one: string, other: string): boolean =>
  wordsOfName(one).join(' ') === wordsOfName(other).join(' ');

async function presentFindings(
  runtime: LeadAgent,
  session: ChatSession,
  child: ChildState,
  news: string,
): Promise<ResumeOutcome> {
  await keepWait(runtime, undefined);
  await addInstruction(runtime, session, `${news}\n\n${FINDINGS_ARE_DUE}`, [childResultMessage(child)]);
  return 'present';
}

const FINDINGS_ARE_DUE = `The task that waited has gone on from where it stood still, and the last result is what came of it. If the user's reply says that a reported defect is meant to be so, close it with resolve_issue. Then present the findings with present_checkpoint(type='findings'): they cover what was done before the wait and after it. Where you mention the wait, say how long it took. Repeat nothing and run no discovery. Only what the user asked for and no agent has tested yet needs one first.`;

// ---- Questions

/** The reply leads back to the same wait. */
export async function askUser(
  runtime: LeadAgent,
  session: ChatSession,
  question: string,
  options?: readonly string[],
): Promise<ResumeOutcome> {
  const actionArgs = { question, ...(options && { options }) };
  await emitCoordinatorMessage(runtime, session, question, { actionName: 'ask_user', actionArgs });
  return 'done';
}

/** What was missing is there, but something else has failed. */
const askWhatToDo = (runtime: LeadAgent, session: ChatSession, reason: string): Promise<ResumeOutcome> =>
  askUser(
    runtime,
    session,
    `The work could not go on: ${reason.replace(/[.\s]*$/, '')}. What would you like to do?`,
    ['Stop the run', 'Try again'],
  );
