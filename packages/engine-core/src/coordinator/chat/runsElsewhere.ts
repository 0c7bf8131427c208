// Saved plans also run from their own pages and in other chats, and how they fare there counts in this one.
import {
  type ChatSession,
  hasPassed,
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
import { areInOneSize, canSettle } from './settledFailures.ts';

/** Of one plan. A project may have hundreds of them, each with years of runs. */
const MOST_RUNS = 50;

/** Those that came to a verdict, the latest first. */
async function runsElsewhere({ baseDeps, sessionId }: LeadAgent, planId: string): Promise<TestPlanV2Run[]> {
  const runs = (await baseDeps.testPlanV2RunRepo?.list?.(planId, MOST_RUNS).catch(() => [])) ?? [];
  return runs.filter(run => !run.sessionId.startsWith(`${sessionId}:`) && isDecisive(runVerdict(run)));
}

/** The last one at that address and in the size of that run: what passes on staging or on a phone may fail elsewhere. */
export async function lastRunElsewhere(
  runtime: LeadAgent,
  planId: string,
  { address, runId = '', since = 0 }: { address?: string; runId?: string; since?: number },
): Promise<TestPlanV2Run | undefined> {
  const runs = await runsElsewhere(runtime, planId);
  const layout = await layoutOfRun(runtime, runId);
  return runs.find(
    run => run.createdAt > since && areInOneSize(run.layout, layout) && areInOnePlace(run.place, address),
  );
}

export const layoutOfRun = async ({ baseDeps }: LeadAgent, runId: string): Promise<string | undefined> =>
  (await baseDeps.testPlanV2RunRepo?.get?.(runId).catch(() => undefined))?.layout;

export interface PlacedRun extends ChildState {
  place?: string;
  layout?: string;
}

/** What passes in one place, or in one size, may fail in another. */
export const asPlacedRun = async (runtime: LeadAgent, child: ChildState): Promise<PlacedRun> => ({
  ...child,
  place: child.run?.startUrl,
  layout: await layoutOfRun(runtime, child.run?.id ?? ''),
});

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

/** Nobody can mend a plan that was deleted, or run it again. False where nobody can tell. */
const isGone = async ({ baseDeps }: LeadAgent, { planId }: ChildState): Promise<boolean> =>
  planId !== undefined && (await baseDeps.testPlanV2Repo?.get?.(planId).catch(() => undefined)) === null;

/**
 * For whoever asks about a release. Of plans that have run elsewhere only a failure counts: an old pass says nothing of today.
 * `runs` are those of this chat.
 */
export async function latestRuns(
  runtime: LeadAgent,
  { projectId, config: { initialUrl } }: Pick<ChatSession, 'projectId' | 'config'>,
  runs: readonly ChildState[] = runtime.turn.earlierRuns,
): Promise<ChildState[]> {
  const { baseDeps } = runtime;
  const plans = (await baseDeps.testPlanV2Repo?.list?.(projectId).catch(() => [])) ?? [];
  // A run without a verdict changes nothing about the one before it.
  const known = await Promise.all(runs.filter(isDecided).map(child => asPlacedRun(runtime, child)));
  const failed = plans.map(plan => failuresElsewhere(runtime, plan, known, initialUrl));
  const own = runs.map(
    async (child): Promise<ChildState[]> =>
      (await isGone(runtime, child)) ? [] : [await asItFaresNow(runtime, child)],
  );
  const latest = (await Promise.all([...own, ...failed])).flat();
  const stored = await baseDeps.issuesRepo.list(projectId, { status: 'dismissed' });
  return Promise.all(
    latest.map(async child => {
      const known = await withDismissedCauses(runtime, child, stored);
      const plan = plans.find(({ id }) => id === child.planId);
      return plan ? withoutChangedChecks(known, plan) : known;
    }),
  );
}

/**
 * Of one plan, by place and size, and without those that a later pass has settled. `runsHere` are told by themselves, and
 * `home` is where this chat tests.
 */
async function failuresElsewhere(
  runtime: LeadAgent,
  plan: TestPlanRecord,
  runsHere: readonly PlacedRun[],
  home: string | undefined,
): Promise<ChildState[]> {
  const ownRuns = runsHere.filter(({ planId }) => planId === plan.id);
  const ownUrl = resolveSavedPlanInitialUrl(plan.config?.initialUrl, plan);
  // Older records do not tell where they began.
  const ofPlan = (await runsElsewhere(runtime, plan.id)).map(run => ({
    ...run,
    place: run.place ?? ownUrl,
  }));
  const isLatest = (run: TestPlanV2Run, index: number) =>
    ofPlan.findIndex(
      other => areInOneSize(other.layout, run.layout) && areInOnePlace(other.place, run.place),
    ) === index;
  // Neither the plan's own place nor that of this chat is a preview that may be gone.
  const settles = (later: Pick<TestPlanV2Run, 'place' | 'layout'>, failure: TestPlanV2Run) =>
    [ownUrl ?? home, home].every(url => canSettle(later, failure, url));
  const isMended = (failure: TestPlanV2Run) =>
    ofPlan.some(
      run => hasPassed(runVerdict(run)) && run.createdAt > failure.createdAt && settles(run, failure),
    );
  // The own run at the same place is told as it fares now.
  const isTold = (failure: TestPlanV2Run) =>
    ownRuns.some(
      own =>
        settles(own, failure) &&
        (areInOnePlace(own.place, failure.place) || own.startTime > failure.createdAt),
    );
  return ofPlan.filter(isLatest).flatMap((last): ChildState[] => {
    if (runVerdict(last) !== 'fail' || isMended(last) || isTold(last)) return [];
    // Beside a pass in this chat, nobody would know which one has failed.
    const size = ownRuns.length > 0 && tellSize(last.layout);
    const label = [labelOfRun(plan.title), size].filter(Boolean).join(', ');
    const child = { id: last.id, label, type: 'runner', planId: plan.id } as const;
    const run = { startUrl: last.place, ...endOf(last) };
    return [{ ...child, status: 'completed', background: true, startTime: last.createdAt, run }];
  });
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
  const record = await runtime.baseDeps.testPlanV2RunRepo?.get?.(run.id).catch(() => undefined);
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
