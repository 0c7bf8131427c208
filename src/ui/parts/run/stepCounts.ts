// A run in one line.
import {
  displayedStepStatus,
  type StepStatus,
  type TestPlanRunStatus,
  type TestPlanV2StepResult,
} from '@zorvanta/shared-types';

export interface StepResultSummaryCounts {
  evaluated: number;
  passed: number;
  failed: number;
  warnings: number;
}

export function countStepResults(results: readonly TestPlanV2StepResult[]): StepResultSummaryCounts {
  const graded = results.filter(({ synthesized }) => !synthesized).map(displayedStepStatus);
  const count = (status: StepStatus) => graded.filter(each => each === status).length;
  return {
    evaluated: graded.length - count('skipped'),
    passed: count('passed'),
    failed: count('failed'),
    warnings: count('warning'),
  };
}

/** Nothing for a run without a verdict, and nothing that would contradict it: "All 3 steps passed" says too much of one that was stopped. */
export function formatStepResultSummary(
  runStatus: TestPlanRunStatus,
  results: readonly TestPlanV2StepResult[] = [],
): string | undefined {
  const { evaluated, passed, failed, warnings } = countStepResults(results);
  if (evaluated === 0 || runStatus !== (failed > 0 ? 'failed' : 'passed')) return undefined;
  if (failed > 0) return `${failed} of ${evaluated} steps failed`;
  if (warnings === 0) return `All ${evaluated} steps passed`;
  return `${passed} of ${evaluated} steps passed, ${warnings} warning${warnings === 1 ? '' : 's'}`;
}
