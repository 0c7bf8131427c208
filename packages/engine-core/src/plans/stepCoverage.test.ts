/*
 * Small hand-built plans and reports show which step numbers, counted from 1, stay open, and how
 * such numbers are printed.
 */
import type { CriterionResult, PlanStepType, StepStatus } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import {
  formatStepIndexRanges,
  getMissingRequiredPassedStepIndexes,
  getUnexecutedStepIndexes,
} from './stepCoverage.ts';

const stepsOf = (...types: PlanStepType[]) => types.map(type => ({ type, text: 'Do it' }));
const row = (stepIndex: number, status: StepStatus, ...criteriaResults: CriterionResult[]) => ({
  stepIndex,
  status,
  criteriaResults,
});
const grade = { check: 'It is right', strict: false, passed: false };

test('a run that passes has judged every check, and a failed one may have left some out', () => {
  const steps = stepsOf('setup', 'verify', 'action', 'verify', 'verify', 'verify');
  const results = [row(1, 'passed'), row(2, 'skipped'), row(4, 'warning'), row(5, 'warning', grade)];
  // The verify steps are 2, 4, 5 and 6. Step 2 was skipped, 4 warns without a grade and 6 has no
  // row; 5 counts because its warning carries a grade, even a failed one.
  expect(getMissingRequiredPassedStepIndexes({ steps, results }, 'passed')).toEqual([2, 4, 6]);
  expect(getMissingRequiredPassedStepIndexes({ steps, results }, 'failed')).toEqual([6]);
  expect(getUnexecutedStepIndexes({ steps, results, satisfied: [3] })).toEqual([6]);
});

test('without checks, a plan passes when something was done', () => {
  const steps = stepsOf('setup', 'action', 'action');
  const missing = (...results: ReturnType<typeof row>[]) =>
    getMissingRequiredPassedStepIndexes({ steps, results, satisfied: [1] }, 'passed');
  expect(missing(row(2, 'skipped'), row(3, 'passed'))).toEqual([]);
  expect(missing(row(3, 'passed'))).toEqual([2]);
  // Step 1 was satisfied beforehand, so it is not listed even when nothing was done.
  expect(missing(row(2, 'skipped'), row(3, 'skipped'))).toEqual([2, 3]);
});

test('steps are told as ranges', () => {
  // The second 3 is dropped, and 9 and 10 are too short a run for a dash.
  expect(formatStepIndexRanges([10, 2, 3, 4, 7, 9, 3])).toBe('2-4, 7, 9, 10');
});
