// Where a web service keeps the user's records, each batch has one. It holds a shared project from the first plan to the last,
// so that no teammate begins in between, and frees it when the batch is over.
import type { BatchRunResult } from '@zorvanta/engine-core/batch';
import type { BatchRunRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { askWebService } from '../bridge/webClient.ts';
import { getPlatform } from '../services/platformServices.ts';
import { admit } from './admission.ts';
import type { ActiveBatchRun } from './whatRuns.ts';

/** Fails only when somebody else uses the project: whoever holds it, and is not `isOwn`. */
export async function storeBatch(batch: ActiveBatchRun, isOwn: (holderId: string) => boolean): Promise<void> {
  const { batchRuns } = getPlatform().data;
  if (!batchRuns) return;
  const { batchRunId: id, projectId, mode, status, entries, startedAt: createdAt } = batch;
  const now = Date.now();
  const record: BatchRunRecord = {
    ...{ id, projectId, mode, status, planCount: entries.length, createdAt, updatedAt: now },
    ...(status !== 'running' && { endedAt: now }),
  };
  const answer = await admit(batchRuns.upsert(record, { awaitCloud: true }), isOwn);
  if (answer === 'unanswered') await batchRuns.upsert(record);
}

/** For a batch of which only its runs tell. The window that has begun it may have been another user's. */
export async function endLostBatch(batchRunId: string): Promise<void> {
  const { batchRuns } = getPlatform().data;
  const { batchRun } = batchRuns ? await readBatch(batchRunId) : {};
  if (batchRun?.status !== 'running') return;
  const now = Date.now();
  await batchRuns?.upsert({ ...batchRun, status: 'error', endedAt: now, updatedAt: now });
}

interface StoredBatch {
  batchRun?: BatchRunRecord;
  runs?: TestPlanV2Run[];
}

const readBatch = (batchRunId: string): Promise<StoredBatch> =>
  askWebService(`/api/sync/entities/batch-runs/${encodeURIComponent(batchRunId)}`);

/** Nothing before its end. */
export async function readBatchEnd(batchRunId: string): Promise<BatchRunResult | undefined> {
  const { batchRun, runs = [] } = await readBatch(batchRunId);
  if (!batchRun || batchRun.status === 'running') return undefined;
  const planResults = runs.flatMap(({ id: runId, testPlanId, batchSeq: seq = 0, status }) =>
    status === 'running' ? [] : { seq, testPlanId, runId, status },
  );
  return { status: batchRun.status, planResults };
}
