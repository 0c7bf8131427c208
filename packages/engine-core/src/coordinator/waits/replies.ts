// A reply to a question with which an agent's work stands still. The task goes on from there, also after a restart.
import type { ChatSession } from '@zorvanta/shared-types';
import { EMAIL_WAIT_QUESTION_OPTIONS } from '../../accounts/emailWaitResumePolicy.ts';
import type { ResumableWaitPause } from '../../contracts/coordinator.ts';
import { emitFindingsIfMissing } from '../checkpoints/drain.ts';
import { askAside } from '../conversation/askAside.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import { keepWait } from '../conversation/unfinishedWork.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';
import { giveUpRemainingAreas, isOfApprovedScope } from '../fanOut/fanOut.ts';
import { hasTested } from '../results/testedAreas.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { askUser, type ResumeOutcome } from './continueTask.ts';
import { resumeEmailWait } from './emailWait.ts';
import { resumeGenericWait } from './genericWait.ts';
import { isGivenUp, resumeWithReply } from './inputWait.ts';
import { isStopReply } from './stopReply.ts';

/**
 * Called only while `chat.wait` is set, with the reply in the conversation already. An empty one says no more than that the
 * task can go on.
 */
export async function tryResumeWait(
  runtime: CoordinatorRuntime,
  session: ChatSession,
  userText: string,
): Promise<ResumeOutcome> {
  const { chat, turn } = runtime;
  const { wait } = chat;
  const wish =
    wait && turn.childStates.has(wait.childId) ? await readReply(runtime, wait, userText) : 'other';
  if (!wait || wish === 'other') {
    await keepWait(runtime, undefined);
    return 'unhandled';
  }
  // The model has an answer, and the wait goes on.
  if (wish === 'question') return 'unhandled';
  if (wish === 'stop') return stop(runtime, session, wait);
  return resumeWait(runtime, session, wait, { wish, userText });
}

export async function resumeWait(
  runtime: CoordinatorRuntime,
  session: ChatSession,
  wait: ResumableWaitPause,
  { wish, userText }: { wish: 'answer' | 'wait'; userText: string },
): Promise<ResumeOutcome> {
  runtime.turn.goal = wait.task;
  if (wish === 'answer') return resumeWithReply(runtime, session, wait, userText);
  switch (wait.kind) {
    case 'email_wait':
      return resumeEmailWait(runtime, session, wait);
    case 'generic_wait':
      return resumeGenericWait(runtime, session, wait);
    case 'input_wait':
      return askUser(runtime, session, `Take your time. ${wait.question}`, wait.options);
  }
}

async function stop(
  runtime: CoordinatorRuntime,
  session: ChatSession,
  wait: ResumableWaitPause,
): Promise<ResumeOutcome> {
  runtime.turn.goal = wait.task;
  await keepWait(runtime, undefined);
  await emitCoordinatorMessage(runtime, session, `Stopped at your request. ${whatIsLeftUndone(wait)}`);
  // Other agents of the same task have done their part.
  if (isOfApprovedScope(runtime, wait.childId)) giveUpRemainingAreas(runtime);
  const hasResults = [...runtime.turn.childStates.values()].some(hasTested);
  if (hasResults) await emitFindingsIfMissing(runtime, session);
  return 'done';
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

// ---- What a reply means

type Wish = 'stop' | 'answer' | 'wait' | 'question' | 'other';

/** People reply briefly and in any language, and what they reply may read like an order: "Cancel my order". */
const READER = `An agent tests an app for its user. It stands still, because it waits for something, and has asked the user. Say what the user's reply means to the agent. Respond with exactly one token:
- ANSWER: the reply gives what was asked for or says where it is, says that what the agent waits for is there now, agrees, tells the agent to go on, to try again or to do without it. A bare word, name, number, link or code is an ANSWER.
- WAIT: the agent shall wait longer and then look again, or the user needs time.
- QUESTION: the user asks something back, wants to know how it stands, or answers something else that was asked since.
- OTHER: the user wants something else done instead, or wants the whole thing ended.
If unsure, respond ANSWER.`;

const WISHES: Readonly<Record<string, Wish>> = {
  ANSWER: 'answer',
  WAIT: 'wait',
  QUESTION: 'question',
  OTHER: 'other',
};

const [, WAIT_OPTION] = EMAIL_WAIT_QUESTION_OPTIONS;
/** For when no model tells. */
const WAIT = /\b(?:wait|check again|keep waiting|try again|retry|re-?check|another\s+\d+\s*min)/i;

export async function readReply(
  runtime: CoordinatorRuntime,
  wait: ResumableWaitPause,
  text: string,
): Promise<Wish> {
  if (isStopReply(text)) return 'stop';
  if (!text.trim() || runtime.turn.attachments.length > 0) return 'answer';
  if (text === WAIT_OPTION) return 'wait';
  const { waitingFor, question, options = [] } = wait;
  const since = lastWordAfter(question, runtime.turn)?.slice(0, MOST_CHARS);
  const label = await askAside(runtime, 'Reading the reply to a wait', {
    system: READER,
    prompt: [
      `The agent waits for: ${waitingFor}`,
      `Its question: ${[question, ...options].join('\n')}`,
      ...(since ? [`What the user has read since: ${since}`] : []),
      `The user's reply: ${[...textsJustBefore(runtime.turn), text].join('\n').slice(-MOST_CHARS)}`,
    ].join('\n\n'),
    maxOutputTokens: 1000,
    timeoutMs: 20_000,
    maxRetries: 2,
  });
  const wish = WISHES[label.toUpperCase()];
  if (wish) return wish;
  if (wait.kind === 'input_wait') return isGivenUp(wait) ? 'question' : 'answer';
  return WAIT.test(text) ? 'wait' : 'question';
}
const MOST_CHARS = 2000;

/** "The code is 123456", and a moment later "thanks" */
const textsJustBefore = ({ messages }: CoordinatorTurn): string[] =>
  messages.slice(messages.findLastIndex(({ role }) => role !== 'user') + 1).map(({ text = '' }) => text);

/** The lead agent may have asked something of its own in between, and a bare "yes" is for that. */
function lastWordAfter(question: string, { lastWord, messages }: CoordinatorTurn): string | undefined {
  const { text } =
    lastWord ?? messages.findLast(({ role, childAgent }) => role === 'model' && !childAgent) ?? {};
  return text === question ? undefined : text;
}
