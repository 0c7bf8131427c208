// Whether a text that a run waited for is the plan's own, or the model's. Only words count, in any case and with any marks
// between them, so that "art" is not found in "cart".
import type { PlanStep } from '@zorvanta/shared-types';
import { runsIn, tokensOf } from '../reading/tokens.ts';

/** All that a step says, its checks included. */
const buildStepPlanHaystack = (step: PlanStep | undefined): string =>
  [step?.text, ...(step?.criteria ?? []).flatMap(({ check, expectedValue }) => [check, expectedValue])]
    .filter(Boolean)
    .join(' \n ');

function names(text: string, literal: string): boolean {
  const words = tokensOf(literal);
  const sign = literal.trim();
  return words.length > 0 ? runsIn(text, words).length > 0 : sign !== '' && text.includes(sign);
}

/** Enough of a text to be found by chance on few pages. */
export function waitLiteralHasSignificantTokens(literal: string): boolean {
  const [first, ...others] = tokensOf(literal);
  return others.length > 0 || (first !== undefined && first.end - first.start >= SHORTEST_WORD);
}
const SHORTEST_WORD = 4;

/** Whether the step itself has the text. */
export const waitLiteralAuthoredOnStep = (step: PlanStep | undefined, literal: string): boolean =>
  waitLiteralHasSignificantTokens(literal) && names(buildStepPlanHaystack(step), literal);
