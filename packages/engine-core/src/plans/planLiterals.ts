// Whether a text that a run waited for is the plan's own, or the model's. Only words count, in any case and with any marks
// between them, so that "art" is not found in "cart".
import type { PlanStep, TestPlanRecord } from '@zorvanta/shared-types';
import { runsIn, tokensOf } from '../reading/tokens.ts';

/** All that a step says, its checks included. */
const buildStepPlanHaystack = (step: PlanStep | undefined): string =>
  [step?.text, ...(step?.criteria ?? []).flatMap(({ check, expectedValue }) => [check, expectedValue])]
    .filter(Boolean)
    .join(' \n ');

/** Where the plan has the text outside of this step, such as "step_2:criterion_1:check". */
export function locatePlanLiteralMatch(
  plan: Pick<TestPlanRecord, 'title' | 'steps'> | undefined,
  literal: string,
  exceptStep: number,
): string | undefined {
  if (!plan) return undefined;
  const places = plan.steps.flatMap(({ text, criteria = [] }, position) => {
    const step = `step_${position + 1}`;
    const ofCriteria = criteria.flatMap(({ check, expectedValue = '' }, index) => [
      [`${step}:criterion_${index + 1}:check`, check],
      [`${step}:criterion_${index + 1}:expectedValue`, expectedValue],
    ]);
    return position + 1 === exceptStep ? [] : [[`${step}:text`, text], ...ofCriteria];
  });
  const [place] = [['title', plan.title], ...places].find(([, text]) => names(text!, literal)) ?? [];
  return (
    place ?? (names(buildStepPlanHaystack(plan.steps[exceptStep - 1]), literal) ? 'plan_document' : undefined)
  );
}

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

/** How long a failed wait has waited, as its error tells. */
export function waitTimeoutMsFromFailureText(text: string | undefined): number | undefined {
  const seconds = Number(/not found within (\d+(?:\.\d+)?)\s*s\b/i.exec(text ?? '')?.[1]);
  return seconds > 0 ? Math.round(seconds * 1000) : undefined;
}
