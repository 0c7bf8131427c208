// Which steps of a plan a report leaves open.
import type { PlanStep, TestPlanV2StepResult } from '@zorvanta/shared-types';

type Row = Pick<TestPlanV2StepResult, 'stepIndex' | 'status' | 'criteriaResults'>;

export interface Coverage {
  steps: readonly PlanStep[];
  results: readonly Row[];
  /** Steps that were satisfied before the run began, from 1. */
  satisfied?: readonly number[];
}

/**
 * The steps that need a verdict and have none, from 1. A run that is reported as passed has to have checked everything:
 * there a verify step that was skipped, or warns without a grade, has none either.
 */
export function getMissingRequiredPassedStepIndexes(
  { steps, results, satisfied = [] }: Coverage,
  reported: 'passed' | 'failed',
): number[] {
  const isPassed = reported === 'passed';
  const open = numbersOf(steps).filter(step => !satisfied.includes(step));
  const verifySteps = open.filter(step => steps[step - 1]!.type === 'verify');
  if (verifySteps.length > 0) {
    const judged = results.filter(row => !isPassed || wasChecked(row)).map(({ stepIndex }) => stepIndex);
    return verifySteps.filter(step => !judged.includes(step));
  }
  // Single actions may be left out, such as closing a banner that never came, but not all of them.
  if (isPassed && results.every(({ status }) => status === 'skipped')) return open;
  return open.filter(step => !results.some(({ stepIndex }) => stepIndex === step));
}

const wasChecked = ({ status, criteriaResults = [] }: Row): boolean =>
  status !== 'skipped' && (status !== 'warning' || criteriaResults.some(({ unauthored }) => !unauthored));

/** All steps of which the report says nothing, from 1. */
export function getUnexecutedStepIndexes({ steps, results, satisfied = [] }: Coverage): number[] {
  const known = [...satisfied, ...results.map(({ stepIndex }) => stepIndex)];
  return numbersOf(steps).filter(step => !known.includes(step));
}

const numbersOf = (steps: readonly PlanStep[]): number[] => steps.map((_, position) => position + 1);

/** "2-4, 7, 9, 10" */
export function formatStepIndexRanges(steps: readonly number[]): string {
  const runs: number[][] = [];
  for (const step of [...new Set(steps)].sort((a, b) => a - b)) {
    const last = runs.at(-1);
    if (last?.at(-1) === step - 1) last.push(step);
    else runs.push([step]);
  }
  return runs.map(run => (run.length > 2 ? `${run[0]}-${run.at(-1)}` : run.join(', '))).join(', ');
}
