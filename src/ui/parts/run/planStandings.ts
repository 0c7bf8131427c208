import {
  appStore,
  type BatchEntry,
  batchRunAtom,
  latestRunOf,
  loadLatestRunAction,
  startingTestPlanIdsAtom,
  testPlansAtom,
} from '@zorvanta/platform';
import { atom, type Getter, useAtomValue } from 'jotai';
import { useEffect } from 'react';
import { describeRun } from './runOutcome.ts';
import type { RunMark } from './runVerdict.ts';

/** How a plan stands beside others: in the batch, or in a run of its own. */
export interface PlanStanding {
  mark: RunMark | 'pending';
  label: string;
  /** Why its run did not begin, in words for the user. */
  failure?: string;
}

const RUNNING: PlanStanding = { mark: 'running', label: 'Running' };

/** Where there is no record of the run that could tell. */
const WITHOUT_RECORD: Readonly<Record<BatchEntry['status'], PlanStanding>> = {
  pending: { mark: 'pending', label: 'Pending' },
  running: RUNNING,
  passed: { mark: 'passed', label: 'Test passed' },
  failed: { mark: 'failed', label: 'Test failed' },
  blocked: { mark: 'warning', label: 'Run stopped' },
  error: { mark: 'warning', label: 'Run failed' },
  cancelled: { mark: 'stopped', label: 'Cancelled' },
};

/** Nothing while the record of its run is being read. */
function standingOf(
  get: Getter,
  { testPlanId, runId, status, failure }: BatchEntry,
): PlanStanding | undefined {
  const { run, isLoading, isStale: isLost } = get(latestRunOf(testPlanId));
  if (!runId || status === 'running' || status === 'pending') return { ...WITHOUT_RECORD[status], failure };
  if (isLoading) return undefined;
  if (run?.id !== runId) return WITHOUT_RECORD[status];
  const plan = get(testPlansAtom)[run.projectId]?.find(({ id }) => id === testPlanId);
  const { mark, title: label } = describeRun(run, { isLost, planSteps: plan?.steps });
  return { mark, label };
}

/** By the plan's id. Whoever neither runs nor was in the last batch has none. */
const planStandingsAtom = atom<ReadonlyMap<string, PlanStanding>>(get => {
  const batch = get(batchRunAtom);
  // Nobody can put it away, and after a restart nobody remembers it.
  const isForgotten = batch?.status === 'cancelled' && batch.startedAt < performance.timeOrigin;
  const standings = new Map<string, PlanStanding>();
  for (const entry of (!isForgotten && batch?.entries) || []) {
    const { run } = get(latestRunOf(entry.testPlanId));
    const hasRunSince = run && run.id !== entry.runId && run.createdAt > batch!.startedAt;
    const standing = standingOf(get, entry);
    if (standing && (!hasRunSince || batch!.status === 'running')) standings.set(entry.testPlanId, standing);
  }
  for (const id of get(startingTestPlanIdsAtom)) standings.set(id, RUNNING);
  return standings;
});

export function usePlanStandings(): ReadonlyMap<string, PlanStanding> {
  const entries = useAtomValue(batchRunAtom)?.entries;
  useEffect(() => {
    // After a restart, the batch is still there, and the records of its runs are on the disk.
    for (const { testPlanId, runId } of entries ?? []) {
      if (runId && appStore.get(latestRunOf(testPlanId)).isLoading) {
        void appStore.set(loadLatestRunAction, testPlanId);
      }
    }
  }, [entries]);
  return useAtomValue(planStandingsAtom);
}
