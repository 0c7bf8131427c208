// What a run says of the app under test. Every mark, colour, count and sentence about a run follows from this.
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { displayedStepStatus } from '../plan/stepResults.ts';

/** Only the first three say anything of the app. `warned`: it passed, and somebody should look at some of its steps. */
export type RunVerdict = 'pass' | 'warned' | 'fail' | 'inconclusive' | 'infra' | 'excluded' | 'running';

/** "warning": somebody should look; "stopped": no verdict, as the user wanted it. */
export type RunMark = 'running' | 'passed' | 'failed' | 'warning' | 'stopped';

export const VERDICTS: Readonly<Record<RunVerdict, { label: string; letter: string; mark: RunMark }>> = {
  pass: { label: 'Passed', letter: 'P', mark: 'passed' },
  warned: { label: 'Passed with warnings', letter: 'W', mark: 'warning' },
  fail: { label: 'Failed', letter: 'F', mark: 'failed' },
  inconclusive: { label: 'Inconclusive', letter: 'I', mark: 'warning' },
  infra: { label: 'Infra error', letter: 'E', mark: 'warning' },
  excluded: { label: 'Cancelled', letter: 'C', mark: 'stopped' },
  running: { label: 'Running', letter: 'R', mark: 'running' },
};

/** It says something of the app under test. */
export const isDecisive = (verdict: RunVerdict): boolean => hasPassed(verdict) || verdict === 'fail';

export const hasPassed = (verdict: RunVerdict): boolean => verdict === 'pass' || verdict === 'warned';

export type JudgedRun = Pick<
  TestPlanV2Run,
  'status' | 'terminationReason' | 'supersededByRunId' | 'stepResults'
>;

export const isSuperseded = ({
  supersededByRunId,
  terminationReason,
}: Pick<TestPlanV2Run, 'supersededByRunId' | 'terminationReason'>): boolean =>
  Boolean(supersededByRunId) || terminationReason === 'superseded_by_retry';

/** Only a failed step or a reported issue is a failure. `isLost`: nobody runs it any more, whatever its record says. */
export function runVerdict(run: JudgedRun, isLost = false): RunVerdict {
  const { status, terminationReason, stepResults = [] } = run;
  if (isSuperseded(run)) return 'excluded';
  const graded = stepResults.filter(({ synthesized }) => !synthesized).map(displayedStepStatus);
  const hasFailed = graded.includes('failed');
  switch (status) {
    case 'failed':
      return 'fail';
    case 'passed': {
      if (hasFailed) return 'fail';
      // Older records may lack their results.
      const isWhole = stepResults.length === 0 || graded.includes('passed');
      const isCutShort = terminationReason !== undefined && terminationReason !== 'completed';
      return isWhole && !isCutShort && !graded.includes('warning') ? 'pass' : 'warned';
    }
    case 'blocked':
      return hasFailed || terminationReason === 'blocked_by_issue' ? 'fail' : 'inconclusive';
    case 'error':
      return 'infra';
    case 'running':
      return isLost ? 'infra' : 'running';
    case 'cancelled':
      return 'excluded';
  }
}
