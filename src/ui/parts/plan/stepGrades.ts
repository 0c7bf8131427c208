// What the checks of a step have come to, and what went wrong.
import { sanitizeProviderErrorText } from '@zorvanta/platform';
import {
  type CriterionResult,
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

export function stepFailureLines({ criteriaResults = [], note }: TestPlanV2StepResult): StepFailureLine[] {
  const missed = criteriaResults.filter(({ passed }) => !passed);
  if (missed.length > 0) {
    return missed.map(({ check, note: seen }) => ({
      expected: withoutWarningNote(check),
      actual: sanitizeProviderErrorText(seen)?.replace(ACTUAL_LABEL, ''),
    }));
  }
  const actual = sanitizeProviderErrorText(note);
  return actual ? [{ actual }] : [];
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
    return grades.find(({ criterionIndex }) => criterionIndex === place + 1);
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
  return value !== '' && comparable(check).includes(value);
}
