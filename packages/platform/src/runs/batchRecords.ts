// Where a web service keeps the user's records, each batch has one. It holds a shared project from the first plan to the last,
// so that no teammate begins in between, and frees it when the batch is over.
import type { BatchRunResult } from '@zorvanta/engine-core/batch';
import type { BatchRunRecord, LabelRecord, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { askWebService } from '../bridge/webClient.ts';
import { wholeList } from '../records/wholeRecords.ts';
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
  // An end needs no leave, and frees the project as soon as the service hears of it, whatever becomes of this window.
  if (status !== 'running') return batchRuns.upsert(record);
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

export interface StoredBatch {
  batchRun?: BatchRunRecord;
  runs: TestPlanV2Run[];
  /** Absent where the service does not tell of them. */
  plans?: (Pick<TestPlanRecord, 'id' | 'title'> & { labelIds?: string[] })[];
  labels: LabelRecord[];
  /** Runs of plans that are not shared with the user. */
  hiddenRunCount: number;
}

export async function readBatch(batchRunId: string): Promise<StoredBatch> {
  const path = `/api/sync/entities/batch-runs/${encodeURIComponent(batchRunId)}`;
  const answer = await askWebService<{ [Name in keyof StoredBatch]?: unknown } | undefined>(path);
  const [batchRun] = wholeList<BatchRunRecord>('batchRuns', [answer?.batchRun]);
  return {
    ...(batchRun && { batchRun }),
    runs: wholeList('testPlanV2Runs', answer?.runs),
    ...(answer?.plans !== undefined && { plans: wholeList('batchPlans', answer.plans) }),
    labels: wholeList('labels', answer?.labels),
    hiddenRunCount: Number(answer?.hiddenRunCount) || 0,
  };
}

/** Nothing before its end. */
export async function readBatchEnd(batchRunId: string): Promise<BatchRunResult | undefined> {
  const { batchRun, runs } = await readBatch(batchRunId);
  if (!batchRun || batchRun.status === 'running') return undefined;
  const planResults = runs.flatMap(({ id: runId, testPlanId, batchSeq: seq = 0, status }) =>
    status === 'running' ? [] : { seq, testPlanId, runId, status },
  );
  return { status: batchRun.status, planResults };
}
