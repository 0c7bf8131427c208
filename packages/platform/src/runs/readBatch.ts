/*
 * Reads one stored batch with its runs, plans and labels from the web service and passes the
 * untyped answer through wholeList before anyone uses it. readBatchEnd builds on that read and
 * hands the runs to outcomesOf, which turns them into the plan results of a batch that is over.
 */
import type { BatchRunResult } from '@zorvanta/engine-core/batch';
import type { BatchRunRecord, LabelRecord, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { askWebService } from '../bridge/webClient.ts';
import { wholeList } from '../records/wholeRecords.ts';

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
  // The fields are typed as unknown, so each has to be converted below before it fits StoredBatch.
  const answer = await askWebService<{ [Name in keyof StoredBatch]?: unknown } | undefined>(path);
  // The single record is wrapped in a list to pass the same wholeList as the others.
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
  // A batch without a record counts as not ended, just like a running one.
  if (!batchRun || batchRun.status === 'running') return undefined;
  return { status: batchRun.status, planResults: outcomesOf(runs) };
}

/** Of those that have ended. */
export const outcomesOf = (runs: readonly TestPlanV2Run[]): BatchRunResult['planResults'] =>
  runs.flatMap(({ id: runId, testPlanId, batchSeq: seq = 0, status }) =>
    status === 'running' ? [] : { seq, testPlanId, runId, status },
  );
