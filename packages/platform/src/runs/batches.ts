// The batch belongs to the window and not to a page. Each of its plans runs like any other, in a chat of its own that the
// plan's page shows.
import type { StartRunOptions } from '@zorvanta/engine-core';
import type { BatchEvent, BatchPlan, BatchRunResult, PlanOutcome } from '@zorvanta/engine-core/batch';
import { runVerdict } from '@zorvanta/shared-types';
import { defaultProjectSessionConfig } from '../projects/chatSessionConfig.ts';
import { testPlansAtom } from '../projects/testPlans.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { failureText } from '../state/failureText.ts';
import { notificationService } from '../state/notifications.ts';
import { showToast } from '../state/toasts.ts';
import { latestRunOf } from './latestRuns.ts';
import { runPlan, stopPlanRun } from './planRuns.ts';
import {
  type ActiveBatchRun,
  type BatchEntry,
  batchMemoryAtom,
  batchRunAtom,
  isBatchEntryDone,
  verdictOfEntry,
} from './whatRuns.ts';

/**
 * Runs plans in turn or side by side, wherever the user goes meanwhile. `batchRunAtom` tells how far it is. There is one
 * batch at a time: nothing happens while another one runs.
 */
export function startBatch(
  projectId: string,
  planIds: readonly string[],
  mode: ActiveBatchRun['mode'],
): void {
  if (planIds.length === 0 || appStore.get(batchRunAtom)?.status === 'running') return;
  const plans = new Map(appStore.get(testPlansAtom)[projectId]?.map(plan => [plan.id, plan]));
  const entries = planIds.map(
    (testPlanId): BatchEntry => ({
      testPlanId,
      testPlanTitle: plans.get(testPlanId)?.title ?? '',
      status: 'pending',
    }),
  );
  const batch: ActiveBatchRun = { status: 'running', projectId, mode, entries, startedAt: Date.now() };
  appStore.set(batchRunAtom, batch);
  appStore.set(batchMemoryAtom, {});
  begin(batch);
}

/** For a batch that has gone on without a window. */
export function resumeBatch(): void {
  const batch = appStore.get(batchRunAtom);
  if (batch?.status === 'running') begin(batch);
}

function begin(batch: ActiveBatchRun): void {
  const stopping = new AbortController();
  underWay = { stopping, ended: execute(batch, stopping.signal) };
}

/** Runs all plans of a batch to their ends. Rejects when it cannot begin, or one in turn cannot. */
export type RunPlans = (
  batch: ActiveBatchRun,
  signal: AbortSignal,
  tell: (event: BatchEvent) => void,
) => Promise<BatchRunResult>;

let runPlans: RunPlans = async (batch, signal, tell) => {
  const [{ runBatch }, plans] = await Promise.all([import('@zorvanta/engine-core/batch'), plansOf(batch)]);
  const run = (plan: BatchPlan, options: StartRunOptions) => runInBatch(plan.id, options, signal);
  return runBatch(plans, run, { mode: batch.mode, abortSignal: signal }, tell);
};

/** For plans that do not run in this window. */
export function setBatchRunner(run: RunPlans): void {
  runPlans = run;
}

/** Resolves when nothing of it runs any more. */
export async function stopBatch(): Promise<void> {
  underWay?.stopping.abort();
  await underWay?.ended;
}

let underWay: { stopping: AbortController; ended: Promise<void> } | undefined;

/** Never fails. */
async function execute(batch: ActiveBatchRun, signal: AbortSignal): Promise<void> {
  const fail = (what: string, error: unknown) =>
    showToast(appStore, `${what}: ${failureText(error, 'unknown error')}`, {
      kind: 'error',
      durationMs: 14_000,
    });
  try {
    const { status } = await runPlans(batch, signal, follow);
    end(status);
    const ended = appStore.get(batchRunAtom);
    if (status === 'cancelled' || !ended) return;
    notificationService.showBatchRunComplete(ended.entries.map(verdictOfEntry));
  } catch (error) {
    // What has run until then keeps its verdicts.
    const hasBegun = appStore.get(batchRunAtom)?.entries.some(({ status }) => status !== 'pending');
    fail(hasBegun ? 'Batch run failed' : 'Batch failed to start', error);
    if (hasBegun) end('error');
    else appStore.set(batchRunAtom, null);
  }
}

/** Only phones make a difference, and only side by side. */
async function plansOf({ projectId, mode, entries }: ActiveBatchRun): Promise<BatchPlan[]> {
  const project = mode === 'parallel' ? await defaultProjectSessionConfig(projectId) : undefined;
  const configs = new Map(appStore.get(testPlansAtom)[projectId]?.map(({ id, config }) => [id, config]));
  return entries.map(({ testPlanId: id, testPlanTitle: title }) => ({
    id,
    title,
    needsPhone: (configs.get(id)?.platform ?? project?.platform) === 'mobile',
  }));
}

/** Rejects when the run could not even be tried. */
async function runInBatch(
  testPlanId: string,
  options: StartRunOptions,
  signal: AbortSignal,
): Promise<PlanOutcome> {
  // The user may have deleted it since the batch began.
  const isThere = await getPlatform().data.testPlans.get(testPlanId);
  if (!isThere || signal.aborted) return { status: 'cancelled' };
  const stop = () => void stopPlanRun(testPlanId);
  signal.addEventListener('abort', stop);
  const { status, run, memory, failure, isUnstartable } = await runPlan(testPlanId, options);
  signal.removeEventListener('abort', stop);
  if (!run && failure) changeEntry(options.batchSeq!, { status, failure });
  if (isUnstartable) throw new Error(failure);
  return { status, runId: run?.id, memory };
}

function follow(event: BatchEvent): void {
  if (event.type === 'batch:plan-started') changeEntry(event.planSeq, { status: 'running' });
  if (event.type === 'batch:plan-completed') {
    const { planSeq, testPlanId, status, runId } = event;
    const { run } = appStore.get(latestRunOf(testPlanId));
    const verdict = runVerdict(run && run.id === runId ? run : { status });
    changeEntry(planSeq, { status, runId, verdict });
  }
  if (event.type === 'batch:memory-updated') appStore.set(batchMemoryAtom, event.memory);
}

function changeEntry(planSeq: number, facts: Partial<BatchEntry>): void {
  const change = (entry: BatchEntry, place: number) => (place === planSeq ? { ...entry, ...facts } : entry);
  appStore.set(batchRunAtom, batch => batch && { ...batch, entries: batch.entries.map(change) });
}

function end(status: ActiveBatchRun['status']): void {
  const close = (entry: BatchEntry): BatchEntry =>
    isBatchEntryDone(entry) ? entry : { ...entry, status: 'cancelled' };
  appStore.set(batchRunAtom, batch => batch && { ...batch, status, entries: batch.entries.map(close) });
}
