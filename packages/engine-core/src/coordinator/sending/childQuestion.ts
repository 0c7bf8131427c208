// Only the user can help an agent on.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import type { ExplorerResult } from '../../contracts/explorer.ts';
import { keepWait } from '../chat/unfinishedWork.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { tryToAsk } from './halts.ts';
import type { ExplorerOrder } from './order.ts';

/** Asks the child's question, once a turn. */
export async function waitsForUser(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  { session }: ExplorerOrder,
  { id, result }: ChildState,
): Promise<boolean> {
  const question = result && questionIn(result);
  // Nobody is there to answer an agent that works on its own.
  if (!question || session.config.autoApprove === true) return false;
  if (turn.isPaused) return true;
  turn.isPaused = true;
  const { userPause: pause } = result;
  return tryToAsk(runtime, turn, async () => {
    if (pause) await keepWait(runtime, { ...pause, childId: id, task: turn.goal, reAskCount: 0 });
    await postQuestion(runtime, session, question, pause?.options);
  });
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
