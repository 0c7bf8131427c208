// What a verify step waits to see, and whether a page or a wait speaks for it.
import type { PlanStep } from '@zorvanta/shared-types';
import { pinPresentInPage } from '../reading/citations.ts';
import { runsIn, tokensOf } from '../reading/tokens.ts';
import { quotesIn, unifyQuotes } from '../reading/words.ts';

type Step = Pick<PlanStep, 'type' | 'text' | 'criteria'>;

const MESSAGE = /validation|error|message/i;

/** It is about a message that may be gone before anybody looks again. */
export const canUsePreviousActionEvidence = (step: Step): boolean => MESSAGE.test(textsOf(step).join(' '));

/** Its page stays as it is, so only a look at it counts. */
export const isStaticVerifyStep = (step: Step): boolean =>
  step.type === 'verify' && !canUsePreviousActionEvidence(step);

/** Whether a wait for this text looks for what the step wants to see. */
export function verifyWaitTargetMatchesOracle(target: string, step: Step): boolean {
  const awaited = tokensOf(target);
  return (
    target.trim().length >= SHORTEST_TARGET &&
    quotedIn(step).some(quote => {
      const isPart = quote.length >= SHORTEST_PART && runsIn(target, tokensOf(quote)).length > 0;
      return isPart || (tokensOf(quote).length === awaited.length && runsIn(quote, awaited).length > 0);
    })
  );
}
const LONGEST_STEP = 2000;
const SHORTEST_TARGET = 2;
const SHORTEST_PART = 4;

/**
 * Whether the page that an action left shows the message that the next step is about. All that the step quotes has to be
 * there: one of its texts is often the name of a field, which the page always shows.
 */
export function pageSnapshotMatchesVerifyStep(outline: string, step: Step): boolean {
  if (step.type !== 'verify' || !canUsePreviousActionEvidence(step)) return false;
  const quotes = quotedIn(step);
  return quotes.length > 0 && quotes.every(quote => pinPresentInPage(outline, quote));
}

const textsOf = ({ text, criteria = [] }: Step): string[] => [text, ...criteria.map(({ check }) => check)];

const quotedIn = (step: Step): string[] => [
  ...new Set(
    textsOf(step).flatMap(text =>
      quotesIn(unifyQuotes(text.slice(0, LONGEST_STEP))).map(({ quote }) => quote),
    ),
  ),
];
