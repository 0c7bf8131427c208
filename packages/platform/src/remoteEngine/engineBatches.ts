// Batches that an engine elsewhere runs, as the pages of their plans show them.
import { type AgentSessionEvents, type PlanRunner, TypedEmitter } from '@zorvanta/engine-core';
import type { BatchEvent, BatchRunResult } from '@zorvanta/engine-core/batch';
import { type ChatSession, newId, type TestPlanRecord, type TestPlanV2Run } from '@zorvanta/shared-types';
import { defaultProjectSessionConfig } from '../projects/chatSessionConfig.ts';
import { chatRepo } from '../records/index.ts';
import type { RunPlans } from '../runs/batches.ts';
import { followRunner } from '../runs/followRunner.ts';
import { showRunAction } from '../runs/latestRuns.ts';
import { learnFromRun } from '../runs/learnedValues.ts';
import { preparePlanRun } from '../runs/planChats.ts';
import { noteChildRunner } from '../runs/runnerRegistry.ts';
import { type ActiveBatchRun, batchRunAtom, setRunPhase, windowRunOf } from '../runs/whatRuns.ts';
import { appStore } from '../state/appStore.ts';
import { BATCH_LOCK } from './batchLock.ts';
import type { EngineAddress } from './engineClient.ts';
import { sessionOfPlan } from './engineSession.ts';
import { demandReach } from './reach.ts';
import { hasRunEnded } from './runCompletion.ts';
import { WebBatchRuntime } from './webBatchRuntime.ts';

/** Resolves when all of its plans have ended. */
export function runBatchOnEngine(
  address: EngineAddress,
  ...how: Parameters<RunPlans>
): Promise<BatchRunResult> {
  const place = how[0].onEngine ?? { batchRunId: newId('batch'), sessionId: newId('chat') };
  const run = () => runOnEngine(address, place, ...how);
  // By the second one other windows learn that this one has gone away.
  return navigator.locks.request(BATCH_LOCK, () =>
    navigator.locks.request(`zorvanta:${place.batchRunId}`, run),
  );
}

async function runOnEngine(
  address: EngineAddress,
  { batchRunId, sessionId }: NonNullable<ActiveBatchRun['onEngine']>,
  ...[batch, signal, tell]: Parameters<RunPlans>
): Promise<BatchRunResult> {
  const isNew = !batch.onEngine;
  const agents = new Map<string, PlanOfBatch>();
  const stop = () => void runtime.stop();
  const runtime = new WebBatchRuntime(sessionId, address, batchRunId, (type, payload) => {
    if (type.startsWith('batch:')) followPlan(sessionId, { type, ...payload } as BatchEvent, tell);
    else agents.get(String(payload.sessionId))?.hear(type, payload);
  });
  const follow = (session: ChatSession) => {
    const agent = new PlanOfBatch(stop);
    agents.set(session.id, agent);
    followRunner(session, noteChildRunner(session.id, agent));
  };
  signal.addEventListener('abort', stop);
  try {
    if (isNew) {
      const { projectId, mode, entries } = batch;
      const config = await defaultProjectSessionConfig(projectId);
      demandReach(config);
      const purpose = { id: sessionId, kind: 'test_run', title: `Batch of ${entries.length} plans` } as const;
      const session = await chatRepo.createSession(projectId, config, purpose);
      const plans: TestPlanRecord[] = [];
      const planSessions: { id: string; testPlanId: string }[] = [];
      for (const [seq, { testPlanId }] of entries.entries()) {
        const prepared = await preparePlanRun(testPlanId, sessionOfPlan(sessionId, seq));
        demandReach(prepared.session.config, prepared.plan);
        plans.push(prepared.plan);
        planSessions.push({ id: prepared.session.id, testPlanId });
        follow(prepared.session);
      }
      if (signal.aborted) return { status: 'cancelled', planResults: [] };
      appStore.set(batchRunAtom, shown => shown && { ...shown, onEngine: { batchRunId, sessionId } });
      await runtime.startBatchRun(session, { batchRunId, mode, plans, planSessions });
    } else {
      const sessions = batch.entries.map((_, seq) => chatRepo.getSession(sessionOfPlan(sessionId, seq)));
      for (const session of await Promise.all(sessions)) if (session) follow(session);
      await runtime.goOn();
    }
    const result = (await runtime.end()) ?? { status: 'cancelled', planResults: [] };
    // Those that ended unseen.
    for (const { seq: planSeq, ...outcome } of result.planResults) {
      followPlan(sessionId, { type: 'batch:plan-completed', planSeq, ...outcome }, tell);
    }
    return result;
  } finally {
    signal.removeEventListener('abort', stop);
    for (const { testPlanId } of batch.entries) setRunPhase(testPlanId, 'idle');
    await runtime.cleanup();
  }
}

function followPlan(batchSessionId: string, event: BatchEvent, tell: (event: BatchEvent) => void): void {
  if (event.type === 'batch:plan-started') {
    const { testPlanId, planSeq } = event;
    const sessionId = sessionOfPlan(batchSessionId, planSeq);
    appStore.set(windowRunOf(testPlanId), { startedAt: Date.now(), sessionId });
    setRunPhase(testPlanId, 'running');
  }
  if (event.type === 'batch:plan-completed') setRunPhase(event.testPlanId, 'idle');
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
    if (run) appStore.set(showRunAction, { ...run, sessionId: String(payload.sessionId) });
    if (type === 'run:completed' && run && hasRunEnded(run)) void learnFromRun(run);
    if (type === 'session:status-changed') this.isRunning = payload.status === 'running';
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
