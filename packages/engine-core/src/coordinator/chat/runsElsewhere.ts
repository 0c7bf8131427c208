// Saved plans also run from their own pages and in other chats, and how they fare there counts in this one.
import {
  type ChatSession,
  type IssueRecord,
  isDecisive,
  runVerdict,
  type TestPlanRecord,
  type TestPlanV2Run,
} from '@zorvanta/shared-types';
import type { ChildState, EndedRun } from '../../contracts/coordinator.ts';
import { findDismissedCauses } from '../../issues/dismissedCauses.ts';
import { resolveSavedPlanInitialUrl } from '../../plans/planAddresses.ts';
import type { LeadAgent } from '../lead.ts';
import { areInOnePlace, isDecided, labelOfRun, tellSize, verdictOf } from './runsInWords.ts';
import { areInOneSize, isOver } from './settledFailures.ts';

/** Of one plan. A project may have hundreds of them, each with years of runs. */
const MOST_RUNS = 50;

/** Those that came to a verdict, the latest first. */
async function decidedRuns({ baseDeps }: LeadAgent, planId: string): Promise<TestPlanV2Run[]> {
  const runs = (await baseDeps.testPlanV2RunRepo?.list?.(planId, MOST_RUNS).catch(() => [])) ?? [];
  return runs.filter(run => isDecisive(runVerdict(run)));
}

/**
 * The last one in no turn of this chat, at that address and in the size of that run: what passes on staging or on a phone may
 * fail elsewhere.
 */
export async function lastRunElsewhere(
  runtime: LeadAgent,
  planId: string,
  { address, runId = '', since = 0 }: { address?: string; runId?: string; since?: number },
): Promise<TestPlanV2Run | undefined> {
  const runs = await decidedRuns(runtime, planId);
  const layout = await layoutOfRun(runtime, runId);
  return runs.find(
    run =>
      !run.sessionId.startsWith(`${runtime.sessionId}:`) &&
      run.createdAt > since &&
      areInOneSize(run.layout, layout) &&
      areInOnePlace(run.place, address),
  );
}

const readRun = async ({ baseDeps }: LeadAgent, runId = ''): Promise<TestPlanV2Run | undefined> =>
  (await baseDeps.testPlanV2RunRepo?.get?.(runId).catch(() => undefined)) ?? undefined;

export const layoutOfRun = async (runtime: LeadAgent, runId: string): Promise<string | undefined> =>
  (await readRun(runtime, runId))?.layout;

interface PlacedRun extends ChildState {
  place?: string;
  layout?: string;
  createdAt: number;
}

/** What passes in one place, or in one size, may fail in another. */
async function asPlacedRun(runtime: LeadAgent, child: ChildState): Promise<PlacedRun> {
  // It may have waited long for a free place, and others have run the plan meanwhile.
  const { layout, createdAt = child.startTime } = (await readRun(runtime, child.run?.id)) ?? {};
  return { ...child, place: child.run?.startUrl, layout, createdAt };
}

/** A plan that has run in this chat, as it fares now. */
export async function asItFaresNow(runtime: LeadAgent, child: ChildState): Promise<ChildState> {
  const { planId, run, endTime } = child;
  const later =
    planId &&
    (await lastRunElsewhere(runtime, planId, { address: run?.startUrl, runId: run?.id, since: endTime }));
  return later
    ? { ...child, endTime: later.createdAt, run: { startUrl: run?.startUrl ?? later.place, ...endOf(later) } }
    : child;
}

type Place = Pick<ChatSession, 'projectId' | 'config'>;

/**
 * For whoever asks about a release. Of plans that have run elsewhere only a failure counts: an old pass says nothing of today.
 * `runs` are those of this chat.
 */
export async function latestRuns(
  runtime: LeadAgent,
  session: Place,
  runs: readonly ChildState[] = runtime.turn.earlierRuns,
): Promise<ChildState[]> {
  const own = await Promise.all(runs.map(child => asItFaresNow(runtime, child)));
  const told = new Set(own.map(({ run }) => run?.id));
  const failures = await standingFailures(runtime, session, runs);
  return asJudgedNow(runtime, session, [...own, ...failures.filter(({ run }) => !told.has(run?.id))]);
}

/**
 * Of all saved plans, here or elsewhere. A failure stands until its plan comes to a verdict in a run that has begun after it,
 * in the same size, and in a place that counts for it.
 */
export async function standingFailures(
  runtime: LeadAgent,
  { projectId, config: { initialUrl: home } }: Place,
  runsHere: readonly ChildState[],
): Promise<ChildState[]> {
  const plans = (await runtime.baseDeps.testPlanV2Repo?.list?.(projectId).catch(() => [])) ?? [];
  const here = await Promise.all(runsHere.filter(isDecided).map(child => asPlacedRun(runtime, child)));
  const elsewhere = await Promise.all(plans.map(plan => otherRuns(runtime, plan, here)));
  const byPlan = Map.groupBy([...here, ...elsewhere.flat()], ({ planId, id }) => planId ?? id);
  return Array.from(byPlan, ([planId, runs]) => {
    const plan = plans.find(({ id }) => id === planId);
    // Neither the plan's own place nor that of this chat is a preview that may be gone.
    const ownUrl = (plan && ownUrlOf(plan)) ?? home;
    return runs.filter(
      child => child.run && verdictOf(child.run) === 'fail' && !isOver(child, runs, ownUrl, home),
    );
  }).flat();
}

const ownUrlOf = (plan: TestPlanRecord): string | undefined =>
  resolveSavedPlanInitialUrl(plan.config?.initialUrl, plan);

async function otherRuns(
  runtime: LeadAgent,
  plan: TestPlanRecord,
  runsHere: readonly PlacedRun[],
): Promise<PlacedRun[]> {
  const isRunHere = runsHere.some(({ planId }) => planId === plan.id);
  const ownUrl = ownUrlOf(plan);
  const runs = await decidedRuns(runtime, plan.id);
  // This chat knows its own ones, unless the user has taken back what had started them.
  const others = runs.filter(({ id }) => !runsHere.some(({ run }) => run?.id === id));
  return others.map(run => {
    const { id, layout, createdAt } = run;
    // Older records do not tell where they began.
    const { place = ownUrl } = run;
    // Beside a pass in this chat, nobody would know which one has failed.
    const size = isRunHere && tellSize(layout);
    const label = [labelOfRun(plan.title), size].filter(Boolean).join(', ');
    const child = { id, label, planId: plan.id, type: 'runner', status: 'completed' } as const;
    const ended = { startUrl: place, ...endOf(run) };
    return { ...child, background: true, startTime: createdAt, createdAt, place, layout, run: ended };
  });
}

/** Without runs of deleted plans, which nobody can mend or run again, and with what the user has called right since. */
export async function asJudgedNow(
  runtime: LeadAgent,
  { projectId }: Pick<Place, 'projectId'>,
  runs: readonly ChildState[],
): Promise<ChildState[]> {
  const { issuesRepo, testPlanV2Repo } = runtime.baseDeps;
  const stored = await issuesRepo.list(projectId, { status: 'dismissed' });
  const judged = runs.map(async (child): Promise<ChildState[]> => {
    const { planId } = child;
    const plan = planId ? await testPlanV2Repo?.get?.(planId).catch(() => undefined) : undefined;
    if (plan === null) return [];
    const known = await withDismissedCauses(runtime, child, stored);
    return [plan ? withoutChangedChecks(known, plan) : known];
  });
  return (await Promise.all(judged)).flat();
}

/** What the plan expects no longer needs no word, and its last run has failed by nothing else all the same. */
function withoutChangedChecks(child: ChildState, { steps }: TestPlanRecord): ChildState {
  const expected = new Set(
    steps.flatMap(({ text, criteria = [] }) => [text, ...criteria.map(each => each.check)]),
  );
  const { run } = child;
  const dismissedCauses = run?.dismissedCauses?.map(cause =>
    expected.has(cause.expected) ? cause : { ...cause, expected: '' },
  );
  return dismissedCauses ? { ...child, run: { ...run!, dismissedCauses } } : child;
}

/** The run itself knows what had been dismissed by its end, and the user may have read it only afterwards. */
async function withDismissedCauses(
  runtime: LeadAgent,
  child: ChildState,
  stored: readonly IssueRecord[],
): Promise<ChildState> {
  const { run } = child;
  if (!run || verdictOf(run) !== 'fail') return child;
  const record = await readRun(runtime, run.id);
  if (!record) return child;
  const { dismissedCauses: known, endedAt = record.updatedAt } = record;
  const isSettled = known?.length === 0 && !stored.some(({ dismissedAt = 0 }) => dismissedAt > endedAt);
  const placed = { ...record, place: record.place ?? run.startUrl };
  const causes = isSettled ? known : await findDismissedCauses(runtime, placed, stored);
  return { ...child, run: { ...run, dismissedCauses: causes } };
}

const endOf = (run: TestPlanV2Run): EndedRun => ({
  ...{ id: run.id, status: run.status, summary: run.summary },
  verdict: runVerdict(run),
});
