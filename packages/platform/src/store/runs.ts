import type { BatchRunRecord, TestPlanRunStatus } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { logRunLifecycle } from '../bridge/telemetry.ts';
import { appStore } from './appStore.ts';
import { atomPerKey } from './atomPerKey.ts';
import { persistedAtom } from './persistedAtom.ts';

export type RunPhase = 'idle' | 'pending' | 'starting' | 'running' | 'completed';

/** Test plan id to the phase of its run; a plan that is absent is idle. */
export const runPhaseAtom = atom<Readonly<Record<string, RunPhase | undefined>>>({});

export function getRunPhase(testPlanId: string): RunPhase {
  return appStore.get(runPhaseAtom)[testPlanId] ?? 'idle';
}

export function setRunPhase(testPlanId: string, phase: RunPhase): void {
  logRunLifecycle('runPhase', `phase:${getRunPhase(testPlanId)}->${phase}`, { testPlanId });
  appStore.set(runPhaseAtom, phases => ({ ...phases, [testPlanId]: phase }));
}

/** Plans whose run has been asked for and has not ended. */
export const startingTestPlanIdsAtom = atom<ReadonlySet<string>>(get => {
  const phases = Object.entries(get(runPhaseAtom));
  return new Set(phases.flatMap(([id, phase]) => (phase === 'starting' || phase === 'running' ? id : [])));
});

/** The run that this window has started last for a plan. It stays when the run has ended, until the next one begins. */
export interface WindowRun {
  startedAt: number;
  /** The chat in which the run tells what it does. None while it is being prepared. */
  sessionId?: string;
  /** None before the run is recorded. Its record is `latestRunOf(planId)`. */
  runId?: string;
  /** The step that the agent is at, counted from 1. */
  currentStep?: number;
  /** Why it did not begin, or what went wrong on the way, in words for the user. */
  failure?: string;
}

/** By plan. */
export const windowRunOf = atomPerKey((_testPlanId: string) => atom<WindowRun | null>(null));

/** The one batch of plans that the application runs, or ran last. */
export interface ActiveBatchRun {
  status: BatchRunRecord['status'];
  projectId: string;
  mode: BatchRunRecord['mode'];
  /** In the order of the runs. */
  entries: {
    testPlanId: string;
    testPlanTitle: string;
    status: TestPlanRunStatus | 'pending';
    runId?: string;
  }[];
  startedAt: number;
  /** "_pending" until the batch has its chat session. */
  sessionId: string;
  /** Only where a remote engine runs the batch. */
  batchRunId?: string;
  /** What the runs hand on to each other. */
  memory?: Record<string, string>;
}

export const batchRunAtom = persistedAtom<ActiveBatchRun | null>('zorvanta:batchRun', null);
/** Whether plans run side by side, in a batch and in the command for the command line. */
export const batchParallelModeAtom = atom(false);

/** The dialog that shows how to run plans from the command line. */
export const cliModalOpenAtom = atom(false);
/** The key in that command. Takes a project's id. */
export const cliQuickstartKeyAtom = atomPerKey(() => atom<string | null>(null));
