// What the checks of a step have come to, and what went wrong.
import { sanitizeProviderErrorText } from '@zorvanta/platform';
import {
  type CriterionResult,
  displayedStepStatus,
  isStrict,
  type PlanCriterion,
  type TestPlanV2StepResult,
} from '@zorvanta/shared-types';

export interface StepFailureLine {
  expected?: string;
  actual?: string;
}

const ACTUAL_LABEL = /^actual(?:\s+(?:text|values?))?\s*[:\-—]\s*/i;

export const withoutWarningNote = (check: string): string => check.replace(/ \(warning only\)$/, '');

/** The worst first: elsewhere only one of them is told. */
export function stepFailureLines(result: TestPlanV2StepResult): StepFailureLine[] {
  const missed = (result.criteriaResults ?? [])
    // What the plan never asked for is no reason.
    .filter(({ passed, unauthored }) => !passed && !unauthored)
    .sort((a, b) => Number(isStrict(b)) - Number(isStrict(a)));
  const lines = missed.map(({ check, note }) => ({
    expected: withoutWarningNote(check),
    actual: sanitizeProviderErrorText(note)?.replace(ACTUAL_LABEL, ''),
  }));
  // A check that only warns has failed no step.
  const isExplained = missed.some(isStrict) || (lines.length > 0 && displayedStepStatus(result) !== 'failed');
  const actual = sanitizeProviderErrorText(result.note);
  return isExplained || !actual ? lines : [{ actual }, ...lines];
}

/** The grade of a check of the plan; `place` from 0, among `count` checks of the step. */
export function criterionResultFor(
  { check }: PlanCriterion,
  place: number,
  count: number,
  result: TestPlanV2StepResult | undefined,
): CriterionResult | undefined {
  const grades = result?.criteriaResults ?? [];
  if (grades.some(({ criterionIndex }) => typeof criterionIndex === 'number')) {
    // Others may have been added or taken out since.
    const ran = result?.step?.criteria;
    const isMoved = ran && ran[place]?.check !== check;
    const placeThen = isMoved ? ran.findIndex(each => each.check === check) : place;
    return grades.find(({ criterionIndex }) => criterionIndex === placeThen + 1);
  }
  const sameText = grades.find(grade => grade.check === check || withoutWarningNote(grade.check) === check);
  return sameText ?? (grades.length === count ? grades[place] : undefined);
}

export type CriterionAdvisoryState = 'strict' | 'advisory' | 'advisory-failed';

export function criterionAdvisoryState(
  ...[criterion, place, count, result]: Parameters<typeof criterionResultFor>
): CriterionAdvisoryState {
  if (isStrict(criterion)) return 'strict';
  const grade = criterionResultFor(criterion, place, count, result);
  return grade?.passed === false ? 'advisory-failed' : 'advisory';
}

/** Whether a check says its expected value itself, with or without quotation marks. */
export function expectedValueInCheck(check: string, expected: string): boolean {
  const comparable = (text: string) => text.toLowerCase().replace(/\s+/g, ' ').trim();
  const value = comparable(expected.trim().replace(/^["'`“”‘’](.*)["'`“”‘’]$/s, '$1'));
  return value !== '' && saysWhole(comparable(check), value);
}

/** "€50" does not say "€5", nor "Anna" "Ann". */
export function saysWhole(text: string, part: string): boolean {
  for (let start = text.indexOf(part); start >= 0; start = text.indexOf(part, start + 1)) {
    if (!isWithinWord(text, start) && !isWithinWord(text, start + part.length)) return true;
  }
  return false;
}

/** Letters without capitals belong to scripts that write words without blanks. */
function isWithinWord(text: string, place: number): boolean {
  const [before, after] = [text.slice(Math.max(0, place - 2), place), text.slice(place, place + 2)];
  const isWord = /[\p{Lu}\p{Ll}\p{N}]$/u.test(before) && /^[\p{Lu}\p{Ll}\p{N}]/u.test(after);
  return isWord || (/\d[.,]?$/.test(before) && /^[.,]?\d/.test(after));
}
