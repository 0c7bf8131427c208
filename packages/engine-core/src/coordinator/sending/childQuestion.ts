// Only the user can help an agent on.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import type { ExplorerResult } from '../../contracts/explorer.ts';
import { keepChildResult, keepWait } from '../chat/unfinishedWork.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { tryToAsk } from './halts.ts';

/** Asks the child's question, unless the user has another one to answer first. */
export async function waitsForUser(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  session: ChatSession,
  child: ChildState,
): Promise<boolean> {
  const { id, result } = child;
  const question = result && questionIn(result);
  // Nobody is there to answer an agent that works on its own.
  if (!question || session.config.autoApprove === true) return false;
  // Whoever goes on after an answer may ask again, and nobody else until then.
  if (turn.isPaused || (child.background && turn.answeredWait)) {
    child.isUnheard = true;
    return true;
  }
  turn.isPaused = true;
  const { userPause: pause } = result;
  return tryToAsk(runtime, turn, async () => {
    if (pause) await keepWait(runtime, { ...pause, childId: id, task: turn.goal, reAskCount: 0 });
    await postQuestion(runtime, session, question, pause?.options);
  });
}

/** Once another question has its answer. False when nobody else has one. */
export async function askNextQuestion(runtime: LeadAgent, session: ChatSession): Promise<boolean> {
  const { turn } = runtime;
  const child = [...turn.childStates.values()].find(({ isUnheard }) => isUnheard);
  if (!child) return false;
  child.isUnheard = undefined;
  await keepChildResult(runtime, child);
  return waitsForUser(runtime, turn, session, child);
}

const REQUEST = /^\s*ask_user:\s*(?:\[(?:email-wait|wait:[^\]]*)\]\s*)?/i;

function questionIn({ status, summary, userPause }: ExplorerResult): string | undefined {
  if (status === 'blocked' && userPause) return userPause.question.trim();
  // A page may say so too, and then it is a finding.
  const needsMail = status !== 'completed' && /please paste the verification (?:link|code)/i.test(summary);
  return needsMail || REQUEST.test(summary) ? summary.replace(REQUEST, '').trim() : undefined;
}

const postQuestion = (
  runtime: LeadAgent,
  session: ChatSession,
  question: string,
  options: string[] | undefined,
): Promise<void> =>
  emitCoordinatorMessage(runtime, session, question, {
    actionName: 'ask_user',
    actionArgs: { question, ...(options?.length && { options }) },
  });
