// What a run says of the app under test. Every mark, colour, count and sentence about a run follows from this, on the
// screens and in what the operating system shows.
import { deriveStepStatusFromCriteria } from './planGrades.ts';
import type { StepStatus, TestPlanRunStatus, TestPlanV2Run, TestPlanV2StepResult } from './records/runs.ts';

/** Only the first three say anything of the app. `warned`: it passed, and somebody should look at some of its steps. */
export type RunVerdict = 'pass' | 'warned' | 'fail' | 'inconclusive' | 'infra' | 'excluded' | 'running';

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

export const displayedStepStatus = ({ status, criteriaResults }: TestPlanV2StepResult): StepStatus =>
  deriveStepStatusFromCriteria(status, criteriaResults);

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
      // Nothing that anybody has seen speaks for the app. Older records may lack their results.
      if (stepResults.length > 0 && !graded.includes('passed')) return 'inconclusive';
      const isCutShort = terminationReason !== undefined && terminationReason !== 'completed';
      return isCutShort || graded.includes('warning') ? 'warned' : 'pass';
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

// ---- In a few words

export type RunBannerReason =
  | 'user_stopped'
  | 'supervisor_halted'
  | 'error'
  | 'failed'
  | 'orphaned'
  | 'browser_unobservable'
  | 'control_unresponsive';

/** Nothing for a run that needs no explanation. */
export function resolveRunBannerReason(
  run: JudgedRun | null | undefined,
  isLost = false,
): RunBannerReason | undefined {
  if (!run || isSuperseded(run)) return undefined;
  if (run.status === 'cancelled') return 'user_stopped';
  switch (run.terminationReason) {
    case 'user_stopped':
    case 'control_unresponsive':
    case 'supervisor_halted':
    case 'browser_unobservable':
    case 'error':
      return run.terminationReason;
    case 'cut_off':
      return 'orphaned';
    case 'blocked_by_issue':
      if (run.status === 'blocked') return undefined;
  }
  return run.status === 'running' && isLost ? 'orphaned' : REASONS[run.status];
}

/** Where the run itself does not tell why it ended. */
const REASONS: Readonly<Record<TestPlanRunStatus, RunBannerReason | undefined>> = {
  running: undefined,
  passed: undefined,
  failed: 'failed',
  blocked: 'supervisor_halted',
  error: 'error',
  cancelled: 'user_stopped',
};

const TITLES: Readonly<Record<RunBannerReason, string>> = {
  user_stopped: 'Run stopped',
  supervisor_halted: 'Run stopped',
  error: 'Run failed',
  failed: 'Test failed',
  orphaned: 'Run ended unexpectedly',
  browser_unobservable: 'Run stopped — our browser lost the page',
  control_unresponsive: 'A control on the page did not respond',
};

/** How a run stands, wherever it is named. */
export function runTitle(run: JudgedRun, isLost = false): string {
  if (isSuperseded(run)) return 'RETRIED';
  const verdict = runVerdict(run, isLost);
  const reason = resolveRunBannerReason(run, isLost);
  if (verdict === 'running') return 'Running';
  if (verdict === 'fail')
    return reason || run.status !== 'blocked' ? 'Test failed' : 'Blocked by a reported issue';
  if (reason) return TITLES[reason];
  if (verdict === 'inconclusive') return 'Nothing was proven';
  return verdict === 'pass' ? 'Test passed' : 'Test passed with warnings';
}

/** How several runs ended, in one line: nobody may take one with warnings for a plain pass. */
export function countVerdicts(verdicts: readonly RunVerdict[]): string {
  const count = (wanted: RunVerdict) => verdicts.filter(verdict => verdict === wanted).length;
  const [passed, warned, failed] = [count('pass'), count('warned'), count('fail')];
  const broken = count('infra');
  const others = verdicts.length - passed - warned - failed - broken;
  const parts = [`${passed} passed`, `${failed} failed`];
  if (warned > 0) parts.push(`${warned} passed with warnings`);
  if (broken > 0) parts.push(broken === 1 ? '1 run failed' : `${broken} runs failed`);
  if (others > 0) parts.push(`${others} other`);
  return parts.join(', ');
}

/** In a run's summary: between the reasons for its verdict and what the agent had to say before it was judged. */
export const AGENT_SUMMARY = ' Model summary: ';
