import { type BatchEntry, batchRunAtom, latestRunOf, startingTestPlanIdsAtom } from '@zorvanta/platform';
import { atom } from 'jotai';

/** How a plan stands beside others: in the batch, or in a run of its own. */
export type PlanStanding = Pick<BatchEntry, 'status' | 'failure'>;

const RUNNING: PlanStanding = { status: 'running' };

/** By the plan's id. Whoever neither runs nor was in the last batch has none. */
export const planStandingsAtom = atom<ReadonlyMap<string, PlanStanding>>(get => {
  const batch = get(batchRunAtom);
  // Nobody can put it away, and after a restart nobody remembers it.
  const isForgotten = batch?.status === 'cancelled' && batch.startedAt < performance.timeOrigin;
  const standings = new Map<string, PlanStanding>();
  for (const entry of (!isForgotten && batch?.entries) || []) {
    const { run } = get(latestRunOf(entry.testPlanId));
    const hasRunSince = run && run.id !== entry.runId && run.createdAt > batch!.startedAt;
    if (!hasRunSince || batch!.status === 'running') standings.set(entry.testPlanId, entry);
  }
  for (const id of get(startingTestPlanIdsAtom)) standings.set(id, RUNNING);
  return standings;
});

export const STANDING_WORDS: Readonly<Record<PlanStanding['status'], string>> = {
  pending: 'Pending',
  running: 'Running',
  passed: 'Passed',
  failed: 'Failed',
  blocked: 'Blocked',
  error: 'Error',
  cancelled: 'Cancelled',
};
