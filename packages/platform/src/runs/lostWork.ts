// A machine that is closed in the middle of a run or batch does not say that it is over. Its record would keep everybody else
// out of the project until that machine opens again.
import type {
  BatchRunRecord,
  ProjectRecord,
  ProjectRunInProgressError,
  TestPlanV2Run,
} from '@zorvanta/shared-types';
import { askWebService, getWebClient } from '../bridge/webClient.ts';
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

/**
 * Ends what keeps the user out of a project, if nobody has heard of it for long, or nobody else may use the project any more.
 * Tells whether it has. Never fails.
 */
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
    if (work.length === 0 || hiddenRunCount > 0) return false;
    const isLost = work.every(isLong);
    if (!isLost && !(await areShutOut(work))) return false;
    const reason = isLost ? MACHINE_LOST : SHARING_ENDED;
    for (const { id, status } of runs) if (status === 'running') await endLostRunOf(id, reason);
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

/** Whether others run them in a project that only the user may still use. The service no longer takes their end. */
async function areShutOut(work: readonly Pick<TestPlanV2Run, 'projectId' | 'ranBy'>[]): Promise<boolean> {
  const userId = getWebClient()?.userId?.();
  if (!userId || !work.every(({ ranBy }) => ranBy && ranBy !== userId)) return false;
  // Where the service fails, the copy on this machine may be older than the sharing.
  const path = `/api/sync/entities/projects/${encodeURIComponent(work[0]!.projectId)}`;
  const { entity: project } = await askWebService<{ entity?: ProjectRecord }>(path);
  return project !== undefined && !project.orgShared && project.isOwner !== false;
}

const MACHINE_LOST = 'The machine that ran the plan was closed or lost its connection.';
const SHARING_ENDED = 'The project is no longer shared with whoever ran the plan.';

/** Lists leave out what is large, and a run is written as a whole. */
async function endLostRunOf(id: string, errorMessage: string): Promise<void> {
  const { testPlanRuns } = getPlatform().data;
  const run = await testPlanRuns.get(id, { bypassCache: true });
  if (run?.status !== 'running') return;
  const now = Date.now();
  const end: Partial<TestPlanV2Run> = {
    ...{ status: 'error', terminationReason: 'cut_off', endedAt: now, updatedAt: now },
    errorMessage,
  };
  await testPlanRuns.upsert({ ...run, ...end }, { awaitCloud: true });
}
