// What runs tell when they stand side by side: what broke, when, and in which steps.
import type { StepStatus, TestPlanV2Run, TestPlanV2StepResult } from '@zorvanta/shared-types';
import { displayedStepStatus } from '../plan/stepResults.ts';
import { isSuperseded } from './runOutcome.ts';

/** What a run says of the app under test. Only the first two say anything. */
export type RunVerdict = 'pass' | 'fail' | 'inconclusive' | 'infra' | 'excluded' | 'running';

export const VERDICTS: Readonly<Record<RunVerdict, { label: string; letter: string }>> = {
  pass: { label: 'Passed', letter: 'P' },
  fail: { label: 'Failed', letter: 'F' },
  inconclusive: { label: 'Inconclusive', letter: 'I' },
  infra: { label: 'Infra error', letter: 'E' },
  excluded: { label: 'Cancelled', letter: 'C' },
  running: { label: 'Running', letter: 'R' },
};

/** `isLost`: nobody runs it any more, whatever its record says. */
export function runVerdict(
  { status, terminationReason }: Pick<TestPlanV2Run, 'status' | 'terminationReason'>,
  isLost = false,
): RunVerdict {
  switch (status) {
    case 'passed':
      return 'pass';
    case 'failed':
      return 'fail';
    case 'blocked':
      return terminationReason === 'blocked_by_issue' ? 'fail' : 'inconclusive';
    case 'error':
      return 'infra';
    case 'running':
      return isLost ? 'infra' : 'running';
    default:
      return 'excluded';
  }
}

export type StepCounts = Readonly<Record<StepStatus, number>>;

/** Nothing for a run that ended before any of its steps was judged. */
export function stepCountsOf({ status, stepResults = [] }: TestPlanV2Run): StepCounts | undefined {
  if (stepResults.every(({ synthesized }) => synthesized)) return undefined;
  const statuses = stepResults.map(displayedStepStatus);
  const count = (wanted: StepStatus) => statuses.filter(each => each === wanted).length;
  const counts = {
    passed: count('passed'),
    failed: count('failed'),
    warning: count('warning'),
    skipped: count('skipped'),
  };
  const isJudged = status === 'passed' || status === 'failed' || counts.passed + counts.failed > 0;
  return isJudged ? counts : undefined;
}

export const totalOf = (counts: StepCounts): number =>
  counts.passed + counts.failed + counts.warning + counts.skipped;

/** A run among others. */
export interface RunPoint {
  run: TestPlanV2Run;
  verdict: RunVerdict;
  steps?: StepCounts;
}

/** In the order of the runs. Of an attempt that was repeated, only the repetition counts. */
export const runPoints = (
  runs: readonly TestPlanV2Run[],
  isLost: (run: TestPlanV2Run) => boolean = () => false,
): RunPoint[] =>
  runs
    .filter(run => !isSuperseded(run))
    .map(run => ({ run, verdict: runVerdict(run, isLost(run)), steps: stepCountsOf(run) }));

export interface RunHistory {
  /** Of runs that say something of the app under test; none without such runs. */
  passRate?: number;
  /** It changed between pass and fail at least twice. */
  isFlaky: boolean;
  /** Present when the newest word is a failure. */
  broken?: Breakage;
}

export interface Breakage {
  /** The first failure in a row. */
  since: RunPoint;
  /** The last one. */
  newest: RunPoint;
  /** The last run that passed, if any did. */
  lastPass?: RunPoint;
  /** What fails in the newest run, in its words. After a pass, only what passed then. */
  failedSteps: string[];
}

/** It says something of the app under test. */
const isDecisive = ({ verdict }: RunPoint): boolean => verdict === 'pass' || verdict === 'fail';

/** `points` of one plan, oldest first. */
export function readRunHistory(points: readonly RunPoint[]): RunHistory {
  const decisive = points.filter(isDecisive);
  const passCount = decisive.filter(({ verdict }) => verdict === 'pass').length;
  const changes = decisive.filter(
    ({ verdict }, place) => place > 0 && verdict !== decisive[place - 1]!.verdict,
  );
  return {
    passRate: decisive.length > 0 ? passCount / decisive.length : undefined,
    isFlaky: changes.length >= 2,
    broken: decisive.at(-1)?.verdict === 'fail' ? readBreakage(decisive) : undefined,
  };
}

function readBreakage(decisive: readonly RunPoint[]): Breakage {
  const passPlace = decisive.findLastIndex(({ verdict }) => verdict === 'pass');
  const newest = decisive.at(-1)!;
  const lastPass = decisive[passPlace];
  return {
    since: decisive[passPlace + 1]!,
    newest,
    lastPass,
    failedSteps: lastPass
      ? newlyFailing(lastPass.run.stepResults, newest.run.stepResults)
      : stepTexts(newest.run.stepResults, 'failed'),
  };
}

/** Run id to what fails in it, for each run that failed right after one that passed. `points` oldest first. */
export function breakingRuns(points: readonly RunPoint[]): ReadonlyMap<string, string[]> {
  const decisive = points.filter(isDecisive);
  return new Map(
    decisive.flatMap(({ run, verdict }, place) => {
      const before = decisive[place - 1];
      const hasBroken = verdict === 'fail' && before?.verdict === 'pass';
      return hasBroken ? [[run.id, newlyFailing(before.run.stepResults, run.stepResults)]] : [];
    }),
  );
}

/** Plans are edited between their runs, so only its words tell which step is which. */
export function newlyFailing(
  before: readonly TestPlanV2StepResult[] | undefined,
  now: readonly TestPlanV2StepResult[] | undefined,
): string[] {
  const passedBefore = new Set(stepTexts(before, 'passed').map(comparable));
  return stepTexts(now, 'failed').filter(text => passedBefore.has(comparable(text)));
}

const stepTexts = (results: readonly TestPlanV2StepResult[] = [], status: StepStatus): string[] =>
  results.filter(result => displayedStepStatus(result) === status).flatMap(({ step }) => step?.text || []);

const comparable = (text: string): string => text.toLowerCase().replace(/\s+/g, ' ').trim();
