// What the user wants at this moment: all of it, with its limits, in their own words. Each message adds to it, takes its
// place or leaves it as it is. Agents and cards are held against `goal`, which is put together nowhere else.
import { type ChatMessage, CUT_OFF, TURN_ENDED } from '@zorvanta/shared-types';
import type { AskedFor } from '../../contracts/coordinator.ts';
import { lastFindingsAt } from '../chat/cards.ts';
import { isOwnWord, lastWordsIn } from '../chat/said.ts';
import { keepAsked } from '../chat/unfinishedWork.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { unansweredOf } from './classifier.ts';
import { asksToGoOn } from './goOn.ts';
import { seenAsOfOffer } from './offeredTests.ts';
import { findOpenQuestion } from './openQuestion.ts';
import { isStopReply } from './stopReply.ts';
import type { Incoming } from './wish.ts';

type Request = Pick<Incoming, 'runtime' | 'text' | 'isRepeated'> &
  Pick<AskedFor, 'savesPlan' | 'seenAs' | 'showsFirst' | 'isFixed' | 'repliesTo'>;

/** What a reply, a "continue" or a "now on the phone" is about. */
export const askedBefore = (runtime: LeadAgent): AskedFor[] => [...askedLast(runtime), ...waiting(runtime)];

/** Others stopped working on it when the user wrote on, or closed the window. */
function askedMeanwhile(runtime: LeadAgent): AskedFor[] {
  const { turn, chat } = runtime;
  const isCutOff = wasCutOff(turn);
  if (!isCutOff && !chat.isInterrupted) return [];
  // Who says "thanks" for a card and closes the window has what was asked for.
  const isOpen = isCutOff ? lastAskedAt(runtime) > lastFindingsAt(turn) : chat.isRequestOpen;
  return isOpen ? askedBefore(runtime) : waiting(runtime);
}

/** The user has neither ended that since nor got an answer. */
function wasCutOff({ messages }: CoordinatorTurn): boolean {
  const last = messages.findLast(({ role, text = '' }) => role !== 'user' || isStopReply(text));
  return last?.actionName === TURN_ENDED && last.actionArgs?.endKind === CUT_OFF;
}

/** The message comes last, unless it only wants the rest to go on. */
export function setGoal(
  {
    runtime,
    text,
    isRepeated,
    savesPlan,
    showsFirst,
    isFixed,
    seenAs = seenAsOfOffer(text),
    repliesTo: offer,
  }: Request,
  before: readonly AskedFor[],
): void {
  const { turn } = runtime;
  const own = {
    ...{ text, at: turn.messageAt ?? turn.startedAt },
    ...(savesPlan && { savesPlan }),
    ...(showsFirst && { showsFirst }),
    ...(isFixed && { isFixed }),
    ...(seenAs && { seenAs }),
    ...(turn.layout && { layout: turn.layout }),
    ...(!turn.isPlaceUnclear && turn.alsoAt && { alsoAt: turn.alsoAt }),
  };
  if (isRepeated) {
    const all = askedBefore(runtime);
    // Or else it holds all of that, with another address.
    turn.asked = wordsOf(all).includes(text) ? all : [own];
  } else {
    const repliesTo = before.length > 0 ? (offer ?? offerIn(turn)) : '';
    const isMore = before.length === 0 || !asksToGoOn(text) || repliesTo !== '';
    turn.asked = isMore ? [...before, { ...own, ...(repliesTo && { repliesTo }) }] : before;
  }
  turn.goal = wordsOf(turn.asked);
  turn.isAsGuest = turn.asked.findLast(asked => asked.seenAs)?.seenAs === 'guest';
  // "Continue", after the look at it broke off, does not say so again.
  turn.isAfterFix = withoutCard(turn).some(asked => asked.isFixed);
  turn.scopeRun = withoutCard(turn).some(asked => asked.showsFirst) ? 'closed' : 'open';
  // Neither "continue" nor the answer to a question says again how the app was to be seen. But runs of saved plans on a phone
  // have no card, and what is tested behind them is seen as usual.
  const { concernsRecords, repliesTo } = turn.asked.at(-1) ?? {};
  const alike = withoutCard(turn).filter(asked => repliesTo || asked.concernsRecords === concernsRecords);
  turn.layout ??= sinceFix(alike).findLast(({ layout }) => layout)?.layout;
  turn.alsoAt ??= placesFor(runtime, turn.asked);
}

/** What is mended is looked at where it was found, and not as the user wanted to see something else before. */
const sinceFix = (asked: readonly AskedFor[]): readonly AskedFor[] =>
  asked.slice(
    Math.max(
      asked.findLastIndex(({ isFixed }) => isFixed),
      0,
    ),
  );

/** Besides the chat's own address: until a card comes, or the user goes on to another place. */
export function placesFor({ chat, turn }: LeadAgent, asked: readonly AskedFor[]): AskedFor['alsoAt'] {
  const since = Math.max(lastFindingsAt(turn) + 1, chat.unfinished?.moves?.at(-1)?.at ?? 0);
  return asked.findLast(({ alsoAt, at }) => alsoAt && at >= since)?.alsoAt;
}

/** Later messages are about it, too. */
export async function ask(request: Request, before: readonly AskedFor[]): Promise<void> {
  setGoal(request, before);
  await keepRequest(request.runtime);
}

function keepRequest(runtime: LeadAgent): Promise<void> {
  runtime.chat.isRequestOpen = true;
  return keepAsked(runtime, runtime.turn.asked);
}

/** "Save that plan" is a task of its own, and "now on the phone" behind it is about what was tested before. */
export async function askBeside(request: Request): Promise<void> {
  const { runtime, text } = request;
  // A chat that has kept none may have begun with a mere question.
  const before = [...(runtime.chat.unfinished?.asked ?? []), ...waiting(runtime)];
  setGoal(request, []);
  const { turn } = runtime;
  turn.asked = [...before, ...turn.asked.map(own => ({ ...own, concernsRecords: true as const }))];
  turn.goal = text;
  await keepRequest(runtime);
}

/** That alone, with the replies to what was unclear about it. */
export function latestTask({ asked, goal }: CoordinatorTurn): string {
  const first = asked.findLastIndex(({ repliesTo }) => !repliesTo);
  return wordsOf(asked.slice(Math.max(first, 0))) || goal;
}

/** What the user wants besides a new message, unless that takes it back. */
export const stillWanted = (runtime: LeadAgent): AskedFor[] =>
  hasAskedBack(runtime) ? askedBefore(runtime) : askedMeanwhile(runtime);

/** The lead agent has asked back in place of working, and in plain text: the reply is about the same task. */
export const hasAskedBack = (runtime: LeadAgent): boolean =>
  !findOpenQuestion(runtime.turn.messages) && offerIn(runtime.turn) !== '' && isStillToDo(runtime);

/** The lead agent has answered what the user wants to be tested with words alone, and the user has not ended it. */
export function isStillToDo(runtime: LeadAgent): boolean {
  const { turn, chat } = runtime;
  const { at = 0 } = chat.unfinished?.asked?.at(-1) ?? {};
  // "What shall I test?" is no answer to a task that was stopped at once, nor to one that was called off since.
  const answered = turn.messages
    .slice(0, turn.messages.findLastIndex(isOwnWord) + 1)
    .findLast(({ role }) => role === 'user');
  const hasBegun = [...turn.childStates.values(), ...turn.earlierRuns].some(
    ({ startTime, intent }) => startTime >= at && !intent?.area.isDiscovery,
  );
  const isOver = turn.messages.some(
    ({ role, text = '', actionName, timestamp }) =>
      timestamp > at && (actionName === 'present_checkpoint' || (role === 'user' && isStopReply(text))),
  );
  return askedInVain(runtime) !== '' && answered?.timestamp === at && !hasBegun && !isOver;
}

/** To be tested, and no card has come since. */
export function askedInVain({ chat, turn }: LeadAgent): string {
  const { asked = [] } = chat.unfinished ?? {};
  return wordsOf(asked.filter(({ at, concernsRecords }) => at > lastFindingsAt(turn) && !concernsRecords));
}

/** "Test this and save it as a plan", also when that takes several turns. */
export const wantsPlan = ({ turn }: LeadAgent): boolean => turn.asked.some(({ savesPlan }) => savesPlan);

/** What is tested next is no plan by itself. */
export const hasItsPlan = (runtime: LeadAgent): Promise<void> =>
  keepAsked(
    runtime,
    runtime.turn.asked.map(({ savesPlan: _, ...asked }) => asked),
  );

const withoutCard = (turn: CoordinatorTurn): AskedFor[] =>
  turn.asked.filter(({ at }) => at > lastFindingsAt(turn));

/** What the work of the turn is held against: an agent that is sent out for "save that plan" tests what was asked for before. */
export function requestTested({ turn }: LeadAgent): string {
  const hasTests = [...turn.childStates.values()].some(
    ({ type, isEarlier }) => type === 'explorer' && !isEarlier,
  );
  const words = turn.asked.map(({ text, repliesTo }) =>
    repliesTo ? `Asked "${repliesTo}", the user replied: ${text}` : text,
  );
  return (hasTests && words.join('\n')) || turn.goal;
}

function offerIn({ messages }: CoordinatorTurn): string {
  // Of a card the text is only its title.
  const said = lastWordsIn(messages).flatMap(
    ({ text, actionName }) => (actionName !== 'present_checkpoint' && text) || [],
  );
  return findOpenQuestion(messages) || said.some(text => /[?？؟]/.test(text)) ? said.join('\n') : '';
}

const wordsOf = (asked: readonly AskedFor[]): string => asked.map(({ text }) => text).join('\n');

function askedLast({ chat, turn }: LeadAgent): readonly AskedFor[] {
  const { asked = [] } = chat.unfinished ?? {};
  if (asked.length > 0) return asked;
  // Several came before anybody had understood the first.
  if (unansweredOf(turn.messages).length > 0) return [];
  const last = lastRequest(turn.messages);
  return last ? [toAsked(last)] : [];
}

const lastAskedAt = (runtime: LeadAgent): number => askedLast(runtime).at(-1)?.at ?? 0;

/** Written since, and nobody has taken it up. */
function waiting(runtime: LeadAgent): AskedFor[] {
  const since = lastAskedAt(runtime);
  return unansweredOf(runtime.turn.messages)
    .map(toAsked)
    .filter(({ at }) => at > since);
}

const toAsked = ({ text = '', timestamp }: ChatMessage): AskedFor => ({ text, at: timestamp });

/** Of a chat that has not kept it. */
function lastRequest(messages: readonly ChatMessage[]): ChatMessage | undefined {
  // "How far are you?" was answered beside the work, and is not what the work was about.
  const asides = new Set(messages.map(({ actionArgs }) => actionArgs?.answersAside));
  return messages.findLast(
    ({ role, text = '', timestamp }) =>
      role === 'user' && !asksToGoOn(text) && !isStopReply(text) && !asides.has(timestamp),
  );
}
