// What the dashboard shows of a project's runs. Days are those of the user's calendar.
import { resolveSavedPlanInitialUrl } from '@zorvanta/engine-core';
import { TestPlanSortComparator } from '@zorvanta/platform';
import type { RunVerdict, TestPlanRecord } from '@zorvanta/shared-types';
import { hasPlanChangedSince } from '../../parts/plan/stepResults.ts';
import { type RunHistory, type RunPoint, readRunHistory } from '../../parts/run/runHistory.ts';

// ---- Days

/** Midnight at the beginning of a day. A day may have 23 or 25 hours, so nobody adds hours to come to the next. */
export function dayStart(time: number, daysBefore = 0): number {
  const date = new Date(time);
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() - daysBefore).getTime();
}

/** The last `days` days with today; it has no end, because clocks differ. */
const isInWindow = ({ run }: RunPoint, now: number, days: number): boolean =>
  run.createdAt >= dayStart(now, days - 1);

export const DAY_VERDICTS = [
  'pass',
  'fail',
  'warned',
  'inconclusive',
  'infra',
] as const satisfies RunVerdict[];

export type DayOfRuns = { start: number } & Record<(typeof DAY_VERDICTS)[number], number>;

/** Oldest first; today comes last. */
export function runsPerDay(points: readonly RunPoint[], now: number, days: number): DayOfRuns[] {
  const verdicts = Map.groupBy(points, ({ run }) => dayStart(run.createdAt));
  return Array.from({ length: days }, (_, place) => {
    const start = dayStart(now, days - 1 - place);
    const ofDay = verdicts.get(start) ?? [];
    const count = (wanted: RunVerdict) => ofDay.filter(({ verdict }) => verdict === wanted).length;
    return {
      start,
      pass: count('pass'),
      warned: count('warned'),
      fail: count('fail'),
      inconclusive: count('inconclusive'),
      infra: count('infra'),
    };
  });
}

// ---- Plans

export interface PlanHistory extends RunHistory {
  planId: string;
  title: string;
  /** Absent when it was deleted. */
  plan?: TestPlanRecord;
  /** Oldest first, and never empty. */
  points: RunPoint[];
  latest: RunPoint;
}

/** By id: what deleted plans were called. */
export type DeletedTitles = Readonly<Record<string, string | undefined>>;

function titleOf(planId: string, plan: TestPlanRecord | undefined, deleted: DeletedTitles = {}): string {
  if (plan) return plan.title;
  return deleted[planId] ? `${deleted[planId]} (deleted)` : 'Deleted test plan';
}

/** The plans that ran in these days, or ever, the one with the newest run first. */
export function planHistories(
  points: readonly RunPoint[],
  plans: readonly TestPlanRecord[],
  now: number,
  days = Infinity,
  { deleted, appUrl }: { deleted?: DeletedTitles; appUrl?: string } = {},
): PlanHistory[] {
  const planOf = byId(plans);
  const groups = Map.groupBy(
    days === Infinity ? points : points.filter(point => isInWindow(point, now, days)),
    ({ run }) => run.testPlanId,
  );
  return Array.from(groups, ([planId, ofPlan]) => {
    const oldestFirst = ofPlan.toSorted(byAge);
    const plan = planOf.get(planId);
    return {
      planId,
      plan,
      title: titleOf(planId, plan, deleted),
      points: oldestFirst,
      latest: oldestFirst.at(-1)!,
      ...readRunHistory(oldestFirst, (plan && resolveSavedPlanInitialUrl(appUrl, plan)) || appUrl, appUrl),
    };
  }).sort(byLatestRun);
}

/** The order of the sidebar; plans that are gone follow. */
export function inSidebarOrder(histories: readonly PlanHistory[]): PlanHistory[] {
  const compare = TestPlanSortComparator('_global');
  return histories.toSorted((a, b) => {
    if (a.plan && b.plan) return compare(a.plan, b.plan);
    return Number(!a.plan) - Number(!b.plan) || byLatestRun(a, b);
  });
}

/** What broke last comes first: it is news. Nobody mends a plan that is gone. */
export const brokenPlans = (histories: readonly PlanHistory[]) =>
  histories
    .flatMap(history => (history.plan && history.broken ? { ...history, broken: history.broken } : []))
    .sort((a, b) => b.broken.since.run.createdAt - a.broken.since.run.createdAt);

/** The plans that nobody can call fine: never judged, passed with warnings, or changed since. */
export const unprovenPlans = (histories: readonly PlanHistory[], plans: readonly TestPlanRecord[]) => {
  const last = new Map(histories.map(({ planId, lastVerdict }) => [planId, lastVerdict]));
  return plans.filter(({ id, steps }) => {
    const point = last.get(id);
    return point?.verdict !== 'pass' || hasPlanChangedSince(steps, point.run.stepResults);
  });
};

export type BrokenPlan = ReturnType<typeof brokenPlans>[number];

// ---- One day

/** A row of the day: a batch, or a plan that ran by itself. */
export interface DayEntry {
  batchRunId?: string;
  planId: string;
  title: string;
  isPlanGone: boolean;
  /** In the batch's order, or oldest first. */
  points: (RunPoint & { title: string })[];
  /** When its newest run began. */
  latestAt: number;
}

/** Newest first. */
export function entriesOfDay(
  points: readonly RunPoint[],
  plans: readonly TestPlanRecord[],
  start: number,
  deleted?: DeletedTitles,
): DayEntry[] {
  const planOf = byId(plans);
  const titled = points
    .filter(({ run }) => dayStart(run.createdAt) === start)
    .map(point => {
      const { testPlanId } = point.run;
      return { ...point, title: titleOf(testPlanId, planOf.get(testPlanId), deleted) };
    });
  const groups = Map.groupBy(titled, ({ run: { batchRunId, testPlanId } }) =>
    batchRunId ? `batch ${batchRunId}` : `plan ${testPlanId}`,
  );
  return Array.from(groups.values(), group => {
    const ordered = group.toSorted((a, b) => placeInBatch(a) - placeInBatch(b) || byAge(a, b));
    const { run, title } = ordered[0]!;
    return {
      batchRunId: run.batchRunId || undefined,
      planId: run.testPlanId,
      title,
      isPlanGone: !planOf.has(run.testPlanId),
      points: ordered,
      latestAt: Math.max(...ordered.map(point => point.run.createdAt)),
    };
  }).sort((a, b) => b.latestAt - a.latestAt);
}

const UNNUMBERED = Number.MAX_SAFE_INTEGER;
const placeInBatch = ({ run: { batchRunId, batchSeq } }: RunPoint): number =>
  batchRunId ? (batchSeq ?? UNNUMBERED) : 0;

const byAge = (a: RunPoint, b: RunPoint): number => a.run.createdAt - b.run.createdAt;
const byLatestRun = (a: PlanHistory, b: PlanHistory): number => byAge(b.latest, a.latest);
const byId = (plans: readonly TestPlanRecord[]) => new Map(plans.map(plan => [plan.id, plan]));
