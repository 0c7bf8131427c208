// What a reply means to the agent whose work stands still until then.
import { EMAIL_WAIT_QUESTION_OPTIONS } from '../../accounts/emailWaitResumePolicy.ts';
import type { ResumableWaitPause } from '../../contracts/coordinator.ts';
import { isOwnWord } from '../chat/said.ts';
import { keepPlaces } from '../chat/unfinishedWork.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { askForLabel } from './label.ts';
import { askForRule, describeNotes, heedRules, ownNotes, readRule } from './standingRules.ts';
import { isStopReply } from './stopReply.ts';
import type { Incoming, ReplyMeaning } from './wish.ts';

/** People reply briefly and in any language, and what they reply may read like an order: "Cancel my order". */
const readerPrompt = (
  hasNotes: boolean,
): string => `An agent tests an app for its user. It stands still, because it waits for something, and has asked the user. Say what the user's reply means to the agent. Respond with exactly one token:
- ANSWER: the reply gives what was asked for or says where it is, says that what the agent waits for is there now, agrees, tells the agent to go on, to try again or to do without it. A bare word, name, number, link or code is an ANSWER.
- ELSEWHERE: the reply says that the app itself is at another address than where the agent looked for it, or that it shall be tested at another one, such as a staging server whose address the agent has asked for. A link that the agent shall open in the middle of its task is an ANSWER.
- WAIT: the agent shall wait longer and then look again, or the user needs time.
- VERDICT: the user asks whether the app, or a part of it, is fine or ready to be released, or what is broken in it.
- QUESTION: the user asks something else back, wants to know how it stands, or answers something else that was asked since.
- OTHER: the user wants something else done instead, or wants the whole thing ended.
If unsure, respond ANSWER.

${askForRule(hasNotes)}`;

const MEANINGS: Readonly<Record<string, ReplyMeaning>> = {
  ANSWER: 'answer',
  ELSEWHERE: 'elsewhere',
  WAIT: 'wait',
  VERDICT: 'verdict',
  QUESTION: 'question',
  OTHER: 'other',
};

const [STOP_OPTION, WAIT_OPTION] = EMAIL_WAIT_QUESTION_OPTIONS;
/** For when no model tells. */
const WAIT = /\b(?:wait|check again|keep waiting|try again|retry|re-?check|another\s+\d+\s*min)/i;

export async function readReply(
  at: Pick<Incoming, 'runtime' | 'session'>,
  wait: ResumableWaitPause,
  text: string,
): Promise<ReplyMeaning> {
  const { runtime } = at;
  const { turn } = runtime;
  const meaning = await meaningOf(at, wait, text);
  if (meaning !== 'elsewhere' && meaning !== 'other' && !turn.wasPlaceOpen) {
    // An address in it is for the agent that waits, and no place for tests.
    turn.isPlaceUnclear = false;
    await keepPlaces(runtime, undefined);
  }
  return meaning;
}

async function meaningOf(
  at: Pick<Incoming, 'runtime' | 'session'>,
  wait: ResumableWaitPause,
  text: string,
): Promise<ReplyMeaning> {
  const { runtime } = at;
  if (text === STOP_OPTION || isStopReply(text, askedBy(wait))) return 'stop';
  if (!text.trim() || runtime.turn.attachments.length > 0) return 'answer';
  if (text === WAIT_OPTION) return 'wait';
  const { waitingFor, question, options = [] } = wait;
  const since = lastWordAfter(question, runtime.turn)?.slice(0, MOST_CHARS);
  const notes = await ownNotes(at);
  const standing = describeNotes(at, notes);
  const prompt = [
    `The agent waits for: ${waitingFor}`,
    `Its question: ${[question, ...options].join('\n')}`,
    ...(since ? [`What the user has read since: ${since}`] : []),
    ...(standing ? [`Notes of the user on the app:\n${standing}`] : []),
    `The user's reply: ${[...textsJustBefore(runtime.turn), text].join('\n').slice(-MOST_CHARS)}`,
  ].join('\n\n');
  const read = { system: readerPrompt(standing !== ''), prompt, timeoutMs: 20_000 };
  const answer = await askForLabel(runtime, 'Reading the reply to a wait', read, MEANINGS);
  if (isStopReply(text) && answer?.label !== 'answer') return 'stop';
  // What wants something else is read once more.
  if (answer && answer.label !== 'other') await heedRules({ ...at, text }, readRule(answer.text), notes);
  if (answer) return answer.label;
  if (wait.kind === 'input_wait') return isGivenUp(wait) ? 'question' : 'answer';
  return WAIT.test(text) ? 'wait' : 'question';
}
const MOST_CHARS = 2000;

/** By the agent itself: that one can also stop is offered at every wait. */
export const askedBy = ({ question, options = [] }: ResumableWaitPause): string =>
  [question, ...options.filter(option => !EMAIL_WAIT_QUESTION_OPTIONS.includes(option))].join('\n');

/** "The code is 123456", and a moment later "thanks" */
const textsJustBefore = ({ messages }: CoordinatorTurn): string[] =>
  messages.slice(messages.findLastIndex(({ role }) => role !== 'user') + 1).map(({ text = '' }) => text);

/** The lead agent may have asked something of its own in between, and a bare "yes" is for that. */
function lastWordAfter(question: string, { lastWord, messages }: CoordinatorTurn): string | undefined {
  const { text } = lastWord ?? messages.findLast(isOwnWord) ?? {};
  return text === question ? undefined : text;
}

const MAX_INPUT_WAIT_REASKS = 2;

/** The user was asked often enough, but may still send what is missing. */
export const isGivenUp = ({ kind, reAskCount }: ResumableWaitPause): boolean =>
  kind === 'input_wait' && reAskCount >= MAX_INPUT_WAIT_REASKS;
