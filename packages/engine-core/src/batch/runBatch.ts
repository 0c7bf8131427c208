// Several plans in one go: in turn, each with what the earlier ones have saved, or a few of them side by side.
import type { BatchRunRecord, TestPlanRecord, TestPlanRunStatus } from '@zorvanta/shared-types';
import type { StartRunOptions } from '../contracts/runner.ts';
import { SHARED_APP } from '../prompts/sharedApp.ts';
import { BatchSemaphore } from './batchSemaphore.ts';

export interface BatchPlan extends Pick<TestPlanRecord, 'id' | 'title'> {
  /** Such plans take turns even when the others run side by side: there is one phone. */
  needsPhone?: boolean;
}

export interface PlanOutcome {
  status: Exclude<TestPlanRunStatus, 'running'>;
  /** None when the run did not begin. */
  runId?: string;
  /** What the run has saved, with what it was given. */
  memory?: Record<string, string>;
}

/** Runs one plan to its end. Rejects when the run could not be started. */
export type RunPlan = (plan: BatchPlan, options: StartRunOptions) => Promise<PlanOutcome>;

export interface BatchRunOptions {
  mode: BatchRunRecord['mode'];
  /** How many run side by side, from 1 to 5. */
  concurrency?: number;
  /** No further plan begins then. Whoever runs the plans stops those under way. */
  abortSignal?: AbortSignal;
  /** What the first plan in turn begins with. */
  initialMemory?: Record<string, string>;
}

export interface BatchPlanResult extends PlanOutcome {
  /** The plan's place in the batch, counted from 0. */
  seq: number;
  testPlanId: string;
}

export interface BatchRunResult {
  status: Exclude<BatchRunRecord['status'], 'running'>;
  planResults: BatchPlanResult[];
}

export type BatchEvent =
  | { type: 'batch:started'; planCount: number; mode: BatchRunRecord['mode']; concurrency?: number }
  | { type: 'batch:plan-started'; planSeq: number; testPlanId: string; testPlanTitle: string }
  | { type: 'batch:memory-updated'; planSeq: number; memory: Record<string, string> }
  | ({ type: 'batch:plan-completed'; planSeq: number; testPlanId: string } & Omit<PlanOutcome, 'memory'>)
  | ({ type: 'batch:finished' } & BatchRunResult);

interface Batch {
  plans: readonly BatchPlan[];
  runPlan: RunPlan;
  options: BatchRunOptions;
  tell: (event: BatchEvent) => void;
}

/** Rejects when a plan in turn could not be started. Side by side, the others go on. */
export async function runBatch(
  plans: readonly BatchPlan[],
  runPlan: RunPlan,
  options: BatchRunOptions,
  tell: (event: BatchEvent) => void = () => {},
): Promise<BatchRunResult> {
  const run = options.mode === 'sequential' ? runInTurn : runSideBySide;
  const planResults = await run({ plans, runPlan, options, tell });
  const result = { status: statusOf(planResults, options.abortSignal), planResults };
  tell({ type: 'batch:finished', ...result });
  return result;
}

function statusOf(results: readonly BatchPlanResult[], signal?: AbortSignal): BatchRunResult['status'] {
  if (signal?.aborted) return 'cancelled';
  if (results.length > 0 && results.every(({ status }) => status === 'error')) return 'error';
  return results.some(({ status }) => status !== 'passed') ? 'partial' : 'completed';
}

async function runInTurn(batch: Batch): Promise<BatchPlanResult[]> {
  const { plans, options, tell } = batch;
  tell({ type: 'batch:started', planCount: plans.length, mode: 'sequential' });
  const results: BatchPlanResult[] = [];
  let carried = options.initialMemory ?? {};
  const carry = (planSeq: number, memory: Record<string, string>) => {
    carried = memory;
    tell({ type: 'batch:memory-updated', planSeq, memory });
  };
  for (const planSeq of plans.keys()) {
    if (options.abortSignal?.aborted) break;
    const result = await runOne(batch, planSeq, {
      ...(hasEntries(carried) && { initialMemory: carried }),
      onMemoryUpdate: memory => carry(planSeq, memory),
    });
    results.push(result);
    if (hasEntries(result.memory)) carried = result.memory;
  }
  return results;
}

const hasEntries = (memory: Record<string, string> = {}): memory is Record<string, string> =>
  Object.keys(memory).length > 0;

const MOST_SIDE_BY_SIDE = 5;

function runSideBySide(batch: Batch): Promise<BatchPlanResult[]> {
  const { plans, options, tell } = batch;
  const concurrency = Math.min(Math.max(options.concurrency ?? 3, 1), MOST_SIDE_BY_SIDE);
  tell({ type: 'batch:started', planCount: plans.length, mode: 'parallel', concurrency });
  const browsers = new BatchSemaphore(concurrency);
  const phone = new BatchSemaphore(1);

  const runWhenFree = (planSeq: number): Promise<BatchPlanResult> =>
    browsers.during(async () => {
      if (options.abortSignal?.aborted) return finish(batch, planSeq, { status: 'cancelled' });
      try {
        return await runOne(batch, planSeq, plans.length > 1 ? { otherAgents: SHARED_APP } : {});
      } catch {
        return finish(batch, planSeq, { status: 'error' });
      }
    });
  return Promise.all(
    plans.map(({ needsPhone }, planSeq) =>
      needsPhone ? phone.during(() => runWhenFree(planSeq)) : runWhenFree(planSeq),
    ),
  );
}

async function runOne(
  batch: Batch,
  planSeq: number,
  options: StartRunOptions = {},
): Promise<BatchPlanResult> {
  const plan = batch.plans[planSeq]!;
  batch.tell({
    type: 'batch:plan-started',
    planSeq,
    testPlanId: plan.id,
    testPlanTitle: plan.title,
  });
  // Twenty notifications in a row would tell nothing.
  const own = { suppressNotifications: true, batchSeq: planSeq };
  return finish(batch, planSeq, await batch.runPlan(plan, { ...own, ...options }));
}

function finish({ plans, tell }: Batch, seq: number, outcome: PlanOutcome): BatchPlanResult {
  const testPlanId = plans[seq]!.id;
  const { memory: _, ...told } = outcome;
  tell({ type: 'batch:plan-completed', planSeq: seq, testPlanId, ...told });
  return { seq, testPlanId, ...outcome };
}
