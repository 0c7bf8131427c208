// Where a web service keeps the user's records, each batch has one. It holds a shared project from the first plan to the last,
// so that no teammate begins in between, and frees it when the batch is over.
import type { BatchRunRecord } from '@zorvanta/shared-types';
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
  const answer = await admit(signal => batchRuns.upsert(record, { awaitCloud: true, signal }), isOwn);
  if (answer === 'unanswered') await batchRuns.upsert(record);
}
