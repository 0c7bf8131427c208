/*
 * Pins that the grades of a step's checks can worsen the status it was reported with, but do not
 * lift a warning or a failure back to passed.
 */
import { expect, test } from 'vitest';
import { deriveStepStatusFromCriteria } from './planGrades.ts';
import type { StepStatus } from './records/runs.ts';

/**
 * Read off the function's signature, because the module does not export its type for a grade.
 */
type Grades = Parameters<typeof deriveStepStatusFromCriteria>[1];

test.each<[StepStatus, Grades, StepStatus]>([
  ['passed', undefined, 'passed'],
  ['passed', [{ passed: true }, { passed: false }], 'failed'],
  ['passed', [{ passed: true }, { passed: false, strict: false }], 'warning'],
  ['passed', [{ passed: false, unauthored: true }], 'passed'],
  ['warning', [{ passed: true }], 'warning'],
  ['failed', [{ passed: true }], 'failed'],
])('a step reported as %s with the grades %j is %s', (reported, grades, status) => {
  expect(deriveStepStatusFromCriteria(reported, grades)).toBe(status);
});
