// The batch belongs to the window and not to a page. Each of its plans runs like any other, in a chat of its own that the
// plan's page shows.
import { pause, type StartRunOptions } from '@zorvanta/engine-core';
import type { BatchEvent, BatchPlan, BatchRunResult, PlanOutcome } from '@zorvanta/engine-core/batch';
import { isProjectRunInProgressError, newId, runVerdict } from '@zorvanta/shared-types';
import { defaultProjectSessionConfig } from '../projects/chatSessionConfig.ts';
import { testPlansAtom } from '../projects/testPlans.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { failureText } from '../state/failureText.ts';
import { notificationService } from '../state/notifications.ts';
import { showToast } from '../state/toasts.ts';
import { storeBatch } from './batchRecords.ts';
import { holdWork, stopElsewhere } from './heldWork.ts';
import { latestRunOf } from './latestRuns.ts';
import { runPlan, stopPlanRun } from './planRuns.ts';
import { isRunHeld } from './runsUnderWay.ts';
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
  const about = { batchRunId: newId('batch'), projectId, mode, entries, startedAt: Date.now() };
  const batch: ActiveBatchRun = { ...about, status: 'running' };
  appStore.set(batchRunAtom, batch);
  appStore.set(batchMemoryAtom, {});
  const stopping = new AbortController();
  const run = () => execute(batch, stopping.signal);
  const ended = holdWork(batch.batchRunId, run, () => stopping.abort());
  underWay = { batchRunId: batch.batchRunId, stopping, ended };
}

/** The last batch that this window has run. */
let underWay: { batchRunId: string; stopping: AbortController; ended: Promise<void> } | undefined;

/** Runs all plans of a batch to their ends. Rejects when it cannot begin, or breaks off. */
export type RunPlans = (
  batch: ActiveBatchRun,
  signal: AbortSignal,
  tell: (event: BatchEvent) => void,
) => Promise<BatchRunResult>;

let runPlans: RunPlans = async (batch, signal, tell) => {
  const [{ runBatch }, plans] = await Promise.all([import('@zorvanta/engine-core/batch'), plansOf(batch)]);
  const { batchRunId, mode } = batch;
  const run = (plan: BatchPlan, options: StartRunOptions) =>
    runInBatch(plan.id, { ...options, batchRunId }, signal);
  return runBatch(plans, run, { mode, abortSignal: signal }, tell);
};
let isElsewhere = false;

/** For plans that do not run in this window, and go on without it. */
export function setBatchRunner(run: RunPlans): void {
  runPlans = run;
  isElsewhere = true;
}

/** The window that has followed a batch lets go a moment before it tells of the end. */
const NEWS_MS = 500;

/** For a batch whose window goes away, or has gone: goes on with it, or tells that it broke off. */
export function takeOverBatch(): void {
  const left = appStore.get(batchRunAtom);
  if (left?.status !== 'running' || left.batchRunId === underWay?.batchRunId) return;
  const { batchRunId } = left;
  const stopping = new AbortController();
  const takeOver = async () => {
    await pause(NEWS_MS);
    const batch = appStore.get(batchRunAtom);
    if (batch?.status !== 'running' || batch.batchRunId !== batchRunId) return;
    const ended = isElsewhere ? execute(batch, stopping.signal) : breakOff(batch);
    underWay = { batchRunId, stopping, ended };
    await ended;
  };
  void holdWork(batchRunId, takeOver, () => stopping.abort());
}

/** Never fails. The window may have gone between the end of a run and the news of it. */
async function breakOff(batch: ActiveBatchRun): Promise<void> {
  for (const [place, { testPlanId, status }] of batch.entries.entries()) {
    if (status !== 'running') continue;
    const runs = await getPlatform()
      .data.testPlanRuns.list({ testPlanId })
      .catch(() => []);
    const run = runs.find(({ batchRunId }) => batchRunId === batch.batchRunId);
    if (run && run.status !== 'running') {
      changeEntry(place, { status: run.status, runId: run.id, verdict: runVerdict(run) });
    }
  }
  await free(batch, 'error');
}

/** Resolves when nothing of it runs any more, whichever window has it. */
export async function stopBatch(): Promise<void> {
  const batch = appStore.get(batchRunAtom);
  if (batch?.status === 'running' && batch.batchRunId !== underWay?.batchRunId) {
    const isUnderWay = () => appStore.get(batchRunAtom)?.status === 'running';
    return stopElsewhere(batch.batchRunId, isUnderWay, () => free(batch, 'cancelled'));
  }
  underWay?.stopping.abort();
  await underWay?.ended;
}

/** Never fails. */
async function execute(batch: ActiveBatchRun, signal: AbortSignal): Promise<void> {
  const fail = (what: string, error: unknown) =>
    showToast(appStore, `${what}: ${failureText(error, 'unknown error')}`, {
      kind: 'error',
      durationMs: 14_000,
    });
  const isNew = !batch.sessionId;
  try {
    if (isNew) await storeBatch(batch, isRunHeld);
    const { status } = await runPlans(batch, signal, follow);
    // An engine elsewhere has written it down, unless it was out of reach when the user stopped it.
    if (isElsewhere && status !== 'cancelled') end(status);
    else await free(batch, status);
    const ended = appStore.get(batchRunAtom);
    if (status === 'cancelled' || !ended) return;
    notificationService.showBatchRunComplete(ended.entries.map(verdictOfEntry));
  } catch (error) {
    // What has run until then keeps its verdicts.
    const hasBegun = appStore.get(batchRunAtom)?.entries.some(({ status }) => status !== 'pending');
    fail(hasBegun ? 'Batch run failed' : 'Batch failed to start', error);
    if (!hasBegun) appStore.set(batchRunAtom, null);
    if (!isProjectRunInProgressError(error)) await free(batch, 'error');
  }
}

/** Others may use the project from now on. Never fails. */
async function free(batch: ActiveBatchRun, status: ActiveBatchRun['status']): Promise<void> {
  // Nobody takes over what says that it is over, if this window closes in between.
  await storeBatch({ ...batch, status }, isRunHeld).catch((error: unknown) =>
    console.warn('[runs] A batch that is over still holds its project:', error),
  );
  end(status);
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

/** Never fails: a plan that cannot start must not keep the others from it. */
async function runInBatch(
  testPlanId: string,
  options: StartRunOptions,
  signal: AbortSignal,
): Promise<PlanOutcome> {
  // The user may have deleted it since the batch began.
  const plan = await getPlatform()
    .data.testPlans.get(testPlanId)
    .catch(() => undefined);
  if (plan === null || signal.aborted) return { status: 'cancelled' };
  const stop = () => void stopPlanRun(testPlanId);
  signal.addEventListener('abort', stop);
  const { status, run, memory, failure } = await runPlan(testPlanId, options);
  signal.removeEventListener('abort', stop);
  if (!run && failure) changeEntry(options.batchSeq!, { status, failure });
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

/** Plans that were yet to run never will. One that was at work when its batch broke off has gone wrong. */
function end(status: ActiveBatchRun['status']): void {
  const close = (entry: BatchEntry): BatchEntry => {
    if (isBatchEntryDone(entry)) return entry;
    return { ...entry, status: entry.status === 'running' && status === 'error' ? 'error' : 'cancelled' };
  };
  appStore.set(batchRunAtom, batch => batch && { ...batch, status, entries: batch.entries.map(close) });
}
