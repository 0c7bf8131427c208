// A machine that is closed in the middle of a run or batch does not say that it is over. Its record would keep everybody else
// out of the project until that machine opens again.
import type { BatchRunRecord, ProjectRunInProgressError, TestPlanV2Run } from '@zorvanta/shared-types';
import { getPlatform } from '../services/platformServices.ts';
import { STALE_RUNNING_RUN_MS } from './latestRuns.ts';
import { readBatch } from './readBatch.ts';

/** For a batch of which only its runs tell. The window that has begun it may have been another user's. */
export async function endLostBatch(batchRunId: string): Promise<void> {
  const { batchRuns } = getPlatform().data;
  const { batchRun } = batchRuns ? await readBatch(batchRunId) : {};
  if (batchRun?.status === 'running') await batchRuns?.upsert(endOf(batchRun));
}

const endOf = (batch: BatchRunRecord): BatchRunRecord => {
  const now = Date.now();
  return { ...batch, status: 'error', endedAt: now, updatedAt: now };
};

/** Ends what keeps the user out of a project, if nobody has heard of it for long. Tells whether it has. Never fails. */
export async function endLostHolder({ holderRunId }: ProjectRunInProgressError): Promise<boolean> {
  try {
    const { testPlanRuns, batchRuns } = getPlatform().data;
    const run = holderRunId ? await testPlanRuns.get(holderRunId, { bypassCache: true }) : null;
    const batchId = run ? run.batchRunId : holderRunId;
    const { batchRun, runs, hiddenRunCount } = batchId
      ? await readBatch(batchId)
      : { runs: run ? [run] : [], hiddenRunCount: 0 };
    const work = runs.length > 0 || !batchRun ? runs : [batchRun];
    // Of plans that are not the user's to see, somebody may be running one.
    if (work.length === 0 || hiddenRunCount > 0 || !work.every(isLong)) return false;
    for (const { id, status } of runs) if (status === 'running') await endLostRunOf(id);
    if (batchRun?.status === 'running') await batchRuns?.upsert(endOf(batchRun), { awaitCloud: true });
    return true;
  } catch (error) {
    console.warn('[runs] What holds the project could not be looked at:', error);
    return false;
  }
}

/** Engines elsewhere and older versions write a run down when it begins, and then not before it ends. */
const LONGEST_RUN_MS = 2 * 3_600_000;

/** How long ago the last sign of life may be. */
function isLong({
  status,
  createdAt,
  updatedAt,
}: Pick<TestPlanV2Run, 'createdAt' | 'updatedAt'> & { status: string }) {
  const isWrittenOnce = status === 'running' && updatedAt <= createdAt;
  return Date.now() - updatedAt > (isWrittenOnce ? LONGEST_RUN_MS : STALE_RUNNING_RUN_MS);
}

/** Lists leave out what is large, and a run is written as a whole. */
async function endLostRunOf(id: string): Promise<void> {
  const { testPlanRuns } = getPlatform().data;
  const run = await testPlanRuns.get(id, { bypassCache: true });
  if (run?.status !== 'running') return;
  const now = Date.now();
  const end: Partial<TestPlanV2Run> = {
    ...{ status: 'error', terminationReason: 'cut_off', endedAt: now, updatedAt: now },
    errorMessage: 'The machine that ran the plan was closed or lost its connection.',
  };
  await testPlanRuns.upsert({ ...run, ...end }, { awaitCloud: true });
}
