// What runs tell when they stand side by side: what broke, when, and in which steps.
import { canSettle } from '@zorvanta/engine-core';
import {
  displayedStepStatus,
  hasPassed,
  isDecisive,
  isSuperseded,
  type RunVerdict,
  runVerdict,
  STEP_STATUSES,
  type StepStatus,
  type TestPlanV2Run,
  type TestPlanV2StepResult,
} from '@zorvanta/shared-types';
import { describeRun } from './runOutcome.ts';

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
  STEP_STATUSES.reduce((total, status) => total + counts[status], 0);

/** A run among others. */
export interface RunPoint {
  run: TestPlanV2Run;
  verdict: RunVerdict;
  /** How it ended, as its page says it. */
  ending: string;
  steps?: StepCounts;
}

/** In the order of the runs. Of an attempt that was repeated, only the repetition counts. */
export const runPoints = (
  runs: readonly TestPlanV2Run[],
  isLost: (run: TestPlanV2Run) => boolean = () => false,
): RunPoint[] =>
  runs
    .filter(run => !isSuperseded(run))
    .map(run => {
      const circumstances = { isLost: isLost(run) };
      return {
        run,
        verdict: runVerdict(run, circumstances.isLost),
        ending: describeRun(run, circumstances).title,
        steps: stepCountsOf(run),
      };
    });

export interface RunHistory {
  /** The newest run that says something of the app under test. */
  lastVerdict?: RunPoint;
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

/** `points` of one plan, oldest first. `ownUrl` is where it usually runs, and `appUrl` where its project's app is. */
export function readRunHistory(points: readonly RunPoint[], ownUrl?: string, appUrl?: string): RunHistory {
  const decisive = points.filter(({ verdict }) => isDecisive(verdict));
  const passCount = decisive.filter(({ verdict }) => hasPassed(verdict)).length;
  const changes = decisive.filter(
    ({ verdict }, place) => place > 0 && hasPassed(verdict) !== hasPassed(decisive[place - 1]!.verdict),
  );
  return {
    lastVerdict: decisive.at(-1),
    passRate: decisive.length > 0 ? passCount / decisive.length : undefined,
    isFlaky: changes.length >= 2,
    broken: readBreakage(decisive, ownUrl, appUrl),
  };
}

function readBreakage(decisive: readonly RunPoint[], ownUrl?: string, appUrl?: string): Breakage | undefined {
  let open: Omit<Breakage, 'failedSteps'>[] = [];
  const passes: RunPoint[] = [];
  for (const point of decisive) {
    const isHere = ({ run }: RunPoint) => canSettle(point.run, run, ownUrl, appUrl);
    const known = open.find(({ newest }) => isHere(newest));
    if (point.verdict !== 'fail') {
      open = open.filter(({ newest }) => !isHere(newest) || !isMended(newest, point));
      if (!open.some(({ newest }) => isHere(newest))) passes.push(point);
    } else if (known) known.newest = point;
    else open.push({ since: point, newest: point, lastPass: passes.findLast(isHere) });
  }
  const [last] = open.toSorted((one, other) => other.newest.run.createdAt - one.newest.run.createdAt);
  if (!last) return undefined;
  const { stepResults } = last.newest.run;
  const failedSteps = last.lastPass
    ? newlyFailing(last.lastPass.run.stepResults, stepResults)
    : stepTexts(stepResults, 'failed');
  return { ...last, failedSteps };
}

/** A run that has judged nothing, or only warns of what had failed, does not show that it works again. */
function isMended(failure: RunPoint, { run: { stepResults }, steps }: RunPoint): boolean {
  const failed = new Set(stepTexts(failure.run.stepResults, 'failed').map(comparable));
  const open = (['warning', 'skipped'] as const).flatMap(status => stepTexts(stepResults, status));
  return Boolean(steps?.passed) && !open.some(text => failed.has(comparable(text)));
}

/** Run id to what fails in it, for each run that failed right after one that passed. `points` oldest first. */
export function breakingRuns(points: readonly RunPoint[]): ReadonlyMap<string, string[]> {
  const decisive = points.filter(({ verdict }) => isDecisive(verdict));
  return new Map(
    decisive.flatMap(({ run, verdict }, place) => {
      const before = decisive[place - 1];
      const hasBroken = verdict === 'fail' && before !== undefined && hasPassed(before.verdict);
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
