// Batches that an engine elsewhere runs, as the pages of their plans show them.
import { type AgentSessionEvents, type PlanRunner, TypedEmitter } from '@zorvanta/engine-core';
import type { BatchEvent, BatchRunResult } from '@zorvanta/engine-core/batch';
import {
  type ChatSession,
  newId,
  resolveCredentialRoleScope,
  sharedCredentialPoolExhaustedMessage,
  type TestPlanRecord,
  type TestPlanV2Run,
} from '@zorvanta/shared-types';
import { chatActivityOf, IDLE } from '../chats/turns/chatActivity.ts';
import { defaultProjectSessionConfig } from '../projects/chatSessionConfig.ts';
import { chatRepo } from '../records/index.ts';
import type { RunPlans } from '../runs/batches.ts';
import { storeBatch } from '../runs/batchRecords.ts';
import { followRunner } from '../runs/followRunner.ts';
import { latestRunOf, showRunAction } from '../runs/latestRuns.ts';
import { learnFromRun } from '../runs/learnedValues.ts';
import { type PreparedRun, preparePlanRun, returnToEarlierChat } from '../runs/planChats.ts';
import { outcomesOf, readBatch } from '../runs/readBatch.ts';
import { noteChildRunner } from '../runs/runnerRegistry.ts';
import { endAbandonedRun, endLostRun, isRunHeld, storeRun } from '../runs/runsUnderWay.ts';
import {
  type ActiveBatchRun,
  type BatchEntry,
  batchRunAtom,
  setRunPhase,
  windowRunOf,
} from '../runs/whatRuns.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { failureText } from '../state/failureText.ts';
import { rolesInUse } from './accountLease.ts';
import { demandCredentials } from './credentialCheck.ts';
import type { EngineAddress } from './engineClient.ts';
import { sessionOfPlan } from './engineSession.ts';
import { demandReach } from './reach.ts';
import { hasRunEnded } from './runCompletion.ts';
import { WebBatchRuntime } from './webBatchRuntime.ts';

/** Resolves when all of its plans have ended. */
export async function runBatchOnEngine(
  address: EngineAddress,
  ...[batch, signal, tell]: Parameters<RunPlans>
): Promise<BatchRunResult> {
  // A batch that brings a sessionId is already on the engine and is only followed again; one
  // without gets a new id and is started below.
  const { batchRunId, projectId, mode, entries, sessionId = newId('chat') } = batch;
  const agents = new Map<string, PlanOfBatch>();
  const stop = () => void runtime.stop();
  // Events of the batch go to the pages of its plans, all others to the agent of the chat they
  // name. Events for a chat that is not followed are dropped, so `follow` has to come before the
  // engine is asked for anything.
  const runtime = new WebBatchRuntime(sessionId, address, batchRunId, (type, payload) => {
    if (type.startsWith('batch:')) followPlan(sessionId, { type, ...payload } as BatchEvent, tell);
    else agents.get(String(payload.sessionId))?.hear(type, payload);
    const memory = memoryIn(type, payload);
    if (memory) tell({ type: 'batch:memory-updated', planSeq: Number(payload.planSeq ?? 0), memory });
  });
  const follow = (session: ChatSession) => {
    const agent = new PlanOfBatch(stop);
    agents.set(session.id, agent);
    followRunner(session, noteChildRunner(session.id, agent));
  };
  signal.addEventListener('abort', stop);
  let result: BatchRunResult | undefined;
  let prepared: PreparedRun[] = [];
  try {
    if (batch.sessionId) {
      // Chats of the plans are found from the batch's chat and their position alone, so the order
      // of entries must be the one the engine got. A chat that is not stored is skipped.
      const sessions = entries.map((_, seq) => chatRepo.getSession(sessionOfPlan(sessionId, seq)));
      for (const session of await Promise.all(sessions)) if (session) follow(session);
      await runtime.goOn();
    } else {
      const config = await defaultProjectSessionConfig(projectId);
      // Roles in use are read once for the whole batch, so all of its plans are judged by the same
      // state.
      const inUse = await rolesInUse(projectId);
      prepared = await prepareAll(batch, sessionId, async plan => {
        demandReach(config, plan);
        await demandCredentials(projectId, [plan]);
        // The engine gets the accounts of all plans at once, or none.
        const { required } = resolveCredentialRoleScope([plan], inUse);
        if (required.length > 0) throw new Error(sharedCredentialPoolExhaustedMessage(required));
      });
      for (const { session } of prepared) follow(session);
      // The user may stop while the plans are being prepared. Nothing has reached the engine then,
      // and the cleanup below gives the prepared chats back.
      if (signal.aborted) return { status: 'cancelled', planResults: [] };
      const purpose = {
        id: sessionId,
        kind: 'test_run',
        title: `Batch of ${prepared.length} plans`,
      } as const;
      const session = await chatRepo.createSession(projectId, config, purpose);
      // From here on the shown batch names its chat, which is what leads to the branch for going
      // on. A batch that is no longer shown stays away.
      appStore.set(batchRunAtom, shown => shown && { ...shown, sessionId });
      // Position counts: followPlan derives the chat of a plan from its planSeq, so this list and
      // `plans` must keep the order in which prepareAll numbered the chats.
      const planSessions = prepared.map(({ plan, session: { id } }) => ({ id, testPlanId: plan.id }));
      const plans = prepared.map(({ plan }) => plan);
      await runtime.startBatchRun(session, { batchRunId, mode, plans, planSessions });
      // It comes after the start, so a batch that the engine rejects leaves no such runs, and it
      // is not awaited because following the batch must not depend on it.
      void recordRefused(batch, sessionId);
    }
    result = await runtime.end();
    return result ? await countRefused(batch, result) : { status: 'cancelled', planResults: [] };
  } finally {
    signal.removeEventListener('abort', stop);
    // This covers all entries, also those that never began, since for them no event would reset
    // the phase.
    for (const { testPlanId } of entries) setRunPhase(testPlanId, 'idle');
    await runtime.cleanup();
    // Some may have ended unseen.
    const outcomes = result?.planResults ?? (await endRunsOf(batch, signal));
    const begun = new Set(outcomes.map(({ testPlanId }) => testPlanId));
    // A prepared plan without an outcome goes back to its earlier chat, unless it was seen to
    // start in this one: followPlan has then noted the chat as the window's run.
    const unused = prepared.filter(
      ({ session, plan: { id } }) =>
        !begun.has(id) && appStore.get(windowRunOf(id))?.sessionId !== session.id,
    );
    await Promise.all([...outcomes.map(showEnd), ...unused.map(returnToEarlierChat)]);
    // Ends are told only after showEnd has stored them for the lists. A plan whose end was heard
    // before is told again, so `tell` has to bear repeats.
    for (const { seq: planSeq, ...outcome } of outcomes) {
      followPlan(sessionId, { type: 'batch:plan-completed', planSeq, ...outcome }, tell);
    }
  }
}

/** Teammates read only what is stored, and this page may be gone before the batch ends. Never fails. */
async function recordRefused({ batchRunId, projectId }: ActiveBatchRun, sessionId: string): Promise<void> {
  // The shown entries are read instead of those of the batch, because prepareAll has reordered
  // them and noted the failures there.
  const { entries = [] } = appStore.get(batchRunAtom) ?? {};
  const now = Date.now();
  // The index is taken before entries without a failure drop out. With one plan running and two
  // refused, the refused ones get batchSeq 1 and 2, behind the 0 of the engine's own run.
  const runs = entries.flatMap(({ testPlanId, failure }, batchSeq): TestPlanV2Run[] => {
    if (!failure) return [];
    const ids = { id: newId('run'), testPlanId, projectId, sessionId: sessionOfPlan(sessionId, batchSeq) };
    const end = { status: 'error', terminationReason: 'error', errorMessage: failure } as const;
    const times = { createdAt: now, updatedAt: now, endedAt: now };
    return [{ ...ids, ...end, ...times, batchRunId, batchSeq, origin: 'web', stepResults: [] }];
  });
  await Promise.all(runs.map(storeRun)).catch((error: unknown) =>
    console.warn('[remoteEngine] A batch does not tell teammates which plans could not start:', error),
  );
}

/** The engine has written down only what it got. Without the others the batch would look like one that has passed. Never fails. */
async function countRefused(batch: ActiveBatchRun, result: BatchRunResult): Promise<BatchRunResult> {
  if (!appStore.get(batchRunAtom)?.entries.some(({ failure }) => failure)) return result;
  // Only 'completed' would be untrue with plans missing. A batch that was cancelled or failed
  // keeps its status.
  const status = result.status === 'completed' ? 'partial' : result.status;
  await storeBatch({ ...batch, status }, isRunHeld).catch((error: unknown) =>
    console.warn('[remoteEngine] The record of a batch lacks the plans that could not start:', error),
  );
  return { ...result, status };
}

/**
 * An engine that has lost a batch does not say that its runs are over, and they would hold the project. Gives all of them as they
 * have ended. Never fails.
 */
async function endRunsOf({ batchRunId }: ActiveBatchRun, stopped: AbortSignal) {
  // After a stop by the user the run counts as abandoned; otherwise it ends as an error that says
  // why.
  const end = (id: string) =>
    stopped.aborted ? endAbandonedRun(id) : endLostRun(id, 'error', 'The engine lost this run.');
  try {
    const { runs } = await readBatch(batchRunId);
    // Runs that have ended already stay as they are. Where ending one gives nothing back, the run
    // as it was read is used, so no plan drops out of the outcomes.
    const ended = runs.map(async run => (run.status === 'running' ? await end(run.id) : run) ?? run);
    return outcomesOf(await Promise.all(ended));
  } catch (error) {
    console.warn('[remoteEngine] Runs of a batch that is over may still hold the project:', error);
    return [];
  }
}

/** Lists would go on showing that the plan runs, or how it has ended the last time. Never fails. */
async function showEnd({ testPlanId, runId }: BatchRunResult['planResults'][number]): Promise<void> {
  const { run: shown } = appStore.get(latestRunOf(testPlanId));
  // Nothing is fetched for a plan without a run, or when the list already shows this very run as
  // ended.
  if (!runId || (shown?.id === runId && hasRunEnded(shown))) return;
  // A cached copy could still say that the run is going on, so the cache is passed by. A failed
  // read leaves the list as it is.
  const run = await getPlatform()
    .data.testPlanRuns.get(runId, { bypassCache: true })
    .catch(() => null);
  if (run) appStore.set(showRunAction, run);
}

/** A plan that cannot start keeps no other from it. Fails only when none can. */
async function prepareAll(
  { entries }: ActiveBatchRun,
  sessionId: string,
  demand: (plan: TestPlanRecord) => Promise<void>,
): Promise<PreparedRun[]> {
  const prepared: PreparedRun[] = [];
  const ready: BatchEntry[] = [];
  const refused: BatchEntry[] = [];
  // Plans are prepared one after another because the number of a chat depends on how many
  // succeeded before. If the first two of three are refused, the third gets position 0.
  for (const entry of entries) {
    // The engine counts only those that it gets.
    const chat = sessionOfPlan(sessionId, prepared.length);
    try {
      prepared.push(await preparePlanRun(entry.testPlanId, chat, demand));
      // An entry joins only after its preparation has succeeded, which keeps `ready` and
      // `prepared` in step.
      ready.push(entry);
    } catch (error) {
      refused.push({
        ...entry,
        status: 'error',
        failure: failureText(error, 'The run could not be started.'),
      });
    }
  }
  // With nothing to run, the first reason stands for the whole batch, and the shown entries are
  // left untouched.
  if (prepared.length === 0) throw new Error(refused[0]?.failure);
  // Those that are ready come first, so that the index of an entry equals the planSeq by which the
  // engine speaks of it.
  appStore.set(batchRunAtom, batch => batch && { ...batch, entries: [...ready, ...refused] });
  return prepared;
}

/** What the runs hand on to each other, whichever event tells of it. */
function memoryIn(type: string, payload: Record<string, unknown>): Record<string, string> | undefined {
  const { memory, runMemory } = payload as Record<string, Record<string, string> | undefined>;
  if (type === 'memory:updated') return memory;
  // The end of a run counts only with something in its memory, so an empty one does not wipe what
  // is shown. An update is passed on even when empty.
  return type === 'run:completed' && runMemory && Object.keys(runMemory).length > 0 ? runMemory : undefined;
}

function followPlan(batchSessionId: string, event: BatchEvent, tell: (event: BatchEvent) => void): void {
  if (event.type === 'batch:plan-started') {
    const { testPlanId, planSeq } = event;
    const sessionId = sessionOfPlan(batchSessionId, planSeq);
    // The start is the moment at which this page hears of it, and the chat is noted so that the
    // end of the batch can tell plans that began from unused ones.
    appStore.set(windowRunOf(testPlanId), { startedAt: Date.now(), sessionId });
    setRunPhase(testPlanId, 'running');
  }
  if (event.type === 'batch:plan-completed') {
    setRunPhase(event.testPlanId, 'idle');
    // An engine that is lost does not say that its agents rest.
    appStore.set(chatActivityOf(sessionOfPlan(batchSessionId, event.planSeq)), IDLE);
  }
  // The page's own state is changed first, so whoever is told finds it up to date.
  tell(event);
}

/** One plan of a batch, as its page sees it. */
class PlanOfBatch extends TypedEmitter<AgentSessionEvents> implements PlanRunner {
  readonly #stopBatch: () => void;
  isRunning = false;

  constructor(stopBatch: () => void) {
    super();
    this.#stopBatch = stopBatch;
  }

  hear(type: string, payload: Record<string, unknown>): void {
    const run = payload.run as TestPlanV2Run | undefined;
    // The run is shown under the chat that the event names, whatever sessionId it carries itself.
    if (run) appStore.set(showRunAction, { ...run, sessionId: String(payload.sessionId) });
    if (type === 'run:completed' && run && hasRunEnded(run)) void learnFromRun(run);
    // This is set before the event is passed on, so a listener that reads isRunning gets the new
    // value.
    if (type === 'session:status-changed') this.isRunning = payload.status === 'running';
    // The type arrives as plain text, so one known event stands in for the compiler; at run time
    // every type is emitted under its own name.
    this.emit(type as 'session:stopped', payload as { sessionId: string });
  }

  startRun(): Promise<void> {
    return Promise.reject(new Error('This plan runs with its batch.'));
  }

  sendMessage(): Promise<void> {
    return Promise.reject(new Error('This plan runs with its batch.'));
  }

  /** The engine stops all or nothing. */
  async stop(): Promise<void> {
    this.#stopBatch();
  }
}
