// A refused report is not over: the agent may put it in better words, and then has to know of the fact that spoke against
// it. And a model that gives up often tells of the defect in its summary only, where nobody files it.
import type { EvidenceAction } from '../contracts/loop.ts';
import type { ClaimArgs } from '../evidence/claims/claimText.ts';
import { namesOf } from '../evidence/claims/interactions.ts';
import { claimOf } from '../evidence/claims/refuteClaim.ts';
import type { Refutation } from '../evidence/claims/rule.ts';
import { contentWords } from '../evidence/claims/sharedWords.ts';
import { quotesIn, textOf, unifyQuotes, wordsOnly } from '../reading/words.ts';
import type { IssueHost, RefusedIssue } from './issueHost.ts';

type Host = Pick<IssueHost, 'turn' | 'loopEvidence'>;
type Done = RefusedIssue['done'];

const actionsWithChanges = ({ loopEvidence }: Host): EvidenceAction[] =>
  loopEvidence.actionsOfRun.filter(({ changes }) => changes);

function doneSoFar(runtime: Host): Done {
  const actions = actionsWithChanges(runtime);
  return { last: actions.at(-1), used: new Set(actions.map(action => namesOf(action)[0])) };
}

/** Whether the agent has used a control once more that it had used before the refusal. */
function hasTriedAgain(runtime: Host, { done: { last, used } }: RefusedIssue): boolean {
  const actions = actionsWithChanges(runtime);
  // Of a long run only the latest actions are known, so their number tells nothing.
  const later = actions.slice(last ? actions.lastIndexOf(last) + 1 : 0);
  return later.some(action => namesOf(action).length > 0 && used.has(namesOf(action)[0]));
}

/** "The star icon does nothing" and "The refresh icon does nothing" are two issues: each names what the other does not. */
function isAbout({ title }: RefusedIssue, args: ClaimArgs): boolean {
  const other = textOf(args.title);
  if (wordsOnly(title) === wordsOnly(other)) return true;
  const [old, now] = [contentWords(title), contentWords(other)];
  const isPart = old.every(word => now.includes(word)) || now.every(word => old.includes(word));
  return isPart && old.length > 0 && now.length > 0 && thingsIn(title) === thingsIn(other);
}

/** What tells one of several equal controls from the next. */
const thingsIn = (title: string): string => {
  const quotes = quotesIn(unifyQuotes(title)).map(({ quote }) => wordsOnly(quote));
  return [...quotes, ...(title.match(/\d+/g) ?? [])].join(' ');
};

/**
 * What is left of a refutation when the same is claimed once more. It stands as long as the agent does not show that it
 * has seen the fact, in whatever words; and when it has, the fact has been weighed.
 */
export function reconsider(
  runtime: Host,
  args: ClaimArgs,
  refutation: Refutation | undefined,
): Refutation | undefined {
  const claim = claimOf(args);
  const earlier = findEarlier(runtime, args);
  const isAnsweredBy = earlier?.refutation.isAnsweredBy;
  if (!isAnsweredBy) return refutation;
  if (!isAnsweredBy(claim)) {
    // Whoever has tried it once more has facts of its own.
    return refutation ?? (hasTriedAgain(runtime, earlier) ? undefined : earlier.refutation);
  }
  // Another fact each time would refuse a true defect in circles. Only what was never there cannot be answered.
  const hasAnswered = !isAnsweredBy(earlier.claim) && !refutation?.isAbsence;
  return hasAnswered ? undefined : refutation;
}

const findEarlier = ({ turn }: Pick<Host, 'turn'>, args: ClaimArgs): RefusedIssue | undefined =>
  turn.refusedIssues.findLast(refused => isAbout(refused, args));

/** Whether the agent has said why the fact for which this was refused does not speak against it. */
const isAnswer = (earlier: RefusedIssue | undefined, args: ClaimArgs): boolean =>
  earlier?.refutation.isAnsweredBy?.(claimOf(args)) === true;

/** Whoever has answered two refusals is heard: a judge that errs must not refuse a true defect for ever. */
export function hasHadItsSay(runtime: Host, args: ClaimArgs): boolean {
  const earlier = findEarlier(runtime, args);
  return earlier?.isAnswer === true && isAnswer(earlier, args);
}

/** Whether this was refused in the same words, and nothing was done since: then there is nothing new to weigh. */
export function isRepetition(runtime: Host, args: ClaimArgs): boolean {
  const earlier = findEarlier(runtime, args);
  return (
    earlier?.claim === claimOf(args) &&
    // Then nobody has weighed it.
    !['page_not_read', 'page_goes_on', 'invalid_arguments'].includes(earlier.refutation.reason) &&
    !hasTriedAgain(runtime, earlier)
  );
}

export function noteRefusal(runtime: Host, args: ClaimArgs, refutation: Refutation): void {
  const answers = isAnswer(findEarlier(runtime, args), args);
  leaveOthers(runtime, refused => isAbout(refused, args));
  const [title, claim, done] = [textOf(args.title), claimOf(args), doneSoFar(runtime)];
  runtime.turn.refusedIssues.push({ title, claim, refutation, done, isAnswer: answers });
}

/** The agent has put it in words that hold, perhaps under another title. */
export function settleRefusals(runtime: Host, args: ClaimArgs): void {
  const { last } = doneSoFar(runtime);
  const quotes = quotesIn(claimOf(args)).map(({ quote }) => quote);
  const isSame = (refused: RefusedIssue, index: number) =>
    isAbout(refused, args) ||
    quotesIn(refused.claim).some(({ quote }) => quotes.includes(quote)) ||
    (index === runtime.turn.refusedIssues.length - 1 && refused.done.last === last);
  leaveOthers(runtime, isSame);
}

/** Forgets the refusals that are settled. What the agent did before it went on to other issues is no new try of the rest. */
function leaveOthers(runtime: Host, isSettled: (refused: RefusedIssue, index: number) => boolean): void {
  const done = doneSoFar(runtime);
  const open = runtime.turn.refusedIssues.filter((refused, index) => !isSettled(refused, index));
  runtime.turn.refusedIssues = open.map(refused => ({ ...refused, done }));
}
