// Does this plan run? `startingTestPlanIdsAtom` answers for every window of this machine, whoever has started the run:
// the user, a batch or a lead agent. The others answer questions of their own.
// - `runPhaseAtom`: how far is the run that this window has started, or does the plan wait in its batch?
// - `windowRunOf`: where does that run tell what it does, and what went wrong?
// - `batchRunAtom`: how far is the batch, and how did each of its plans end?
// - `latestRunOf`: what does the newest record say? It alone knows of other machines. A record may say "running" of a
//   run that was lost on its way; `isRunLost` tells, and `lostWork.ts` ends one that keeps others out of the project.
// - `planStateOf`: what does a list of plans show of it? It asks all of the others.
// - `turnsUnderWayAtom`: does an agent answer in a chat? The agent of a plan does that without running it.
// Whether a run or batch is alive, its lock tells: `heldWork.ts`. Only the window that has it ends the work, for itself or
// for another window that asks. What is left by a window that has gone belongs to whoever takes the lock next.
// `planRuns.ts` and `runnerRegistry.ts` hold the agents at work, only to stop them: `stopPlanRun`.
import {
  type BatchRunRecord,
  type RunVerdict,
  runVerdict,
  type TestPlanRunStatus,
} from '@zorvanta/shared-types';
import { atom, type SetStateAction } from 'jotai';
import { logRunLifecycle } from '../bridge/telemetry.ts';
import { turnsUnderWayAtom } from '../chats/turns/turnsUnderWay.ts';
import { appStore } from '../state/appStore.ts';
import { atomPerKey } from '../state/atomPerKey.ts';
import { durableRecordsAtom } from '../state/durableRecords.ts';

export type RunPhase = 'idle' | 'pending' | 'starting' | 'running' | 'completed';

const phasesAtom = atom<Readonly<Record<string, RunPhase | undefined>>>({});

/** Test plan id to the phase of its run; a plan that is absent is idle. Plans wait only for as long as their batch runs. */
export const runPhaseAtom = atom<Readonly<Record<string, RunPhase | undefined>>>(get => {
  const phases = get(phasesAtom);
  const batch = get(batchRunAtom);
  if (batch?.status !== 'running') return phases;
  const waiting = batch.entries.filter(
    ({ testPlanId, status }) => status === 'pending' && (phases[testPlanId] ?? 'idle') === 'idle',
  );
  return { ...phases, ...Object.fromEntries(waiting.map(({ testPlanId }) => [testPlanId, 'pending'])) };
});

export function getRunPhase(testPlanId: string): RunPhase {
  return appStore.get(runPhaseAtom)[testPlanId] ?? 'idle';
}

export function setRunPhase(testPlanId: string, phase: Exclude<RunPhase, 'pending'>): void {
  logRunLifecycle('runPhase', `phase:${getRunPhase(testPlanId)}->${phase}`, { testPlanId });
  appStore.set(phasesAtom, phases => ({ ...phases, [testPlanId]: phase }));
}

/** What they are stored as. */
export const RUNS_UNDER_WAY = 'runsUnderWay';

/** The runs in the windows of this machine, whoever has started them: by id, the plan of each. */
export const runsUnderWayAtom = durableRecordsAtom<string>(RUNS_UNDER_WAY);

/** Plans whose run has been asked for and has not ended, those that lead agents run too. */
export const startingTestPlanIdsAtom = atom<ReadonlySet<string>>(get => {
  const phases = Object.entries(get(runPhaseAtom));
  const own = phases.flatMap(([id, phase]) => (phase === 'starting' || phase === 'running' ? id : []));
  return new Set([...own, ...Object.values(get(runsUnderWayAtom)).filter(id => id !== undefined)]);
});

/** Whether an agent works in any window: a restart of the application would end it. */
export const areAgentsAtWorkAtom = atom(
  get =>
    get(startingTestPlanIdsAtom).size > 0 ||
    Object.keys(get(turnsUnderWayAtom)).length > 0 ||
    get(batchRunAtom)?.status === 'running',
);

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
  /** All its runs have it, and its record where a web service keeps one. */
  batchRunId: string;
  status: BatchRunRecord['status'];
  projectId: string;
  mode: BatchRunRecord['mode'];
  /** In the order of the runs. */
  entries: readonly BatchEntry[];
  startedAt: number;
  /** Where an engine elsewhere runs it: the chat by which that is found again after a reload. */
  sessionId?: string;
}

export interface BatchEntry {
  testPlanId: string;
  testPlanTitle: string;
  status: TestPlanRunStatus | 'pending';
  /** None when the run did not begin. */
  runId?: string;
  /** What its record says of the app. None before it has ended. */
  verdict?: RunVerdict;
  /** Why it did not begin, in words for the user. */
  failure?: string;
}

/** However the plan's run has ended. */
export const isBatchEntryDone = ({ status }: BatchEntry): boolean =>
  status !== 'pending' && status !== 'running';

/** A status alone would tell of a pass with warnings as of any other. */
export const verdictOfEntry = ({ verdict, status }: BatchEntry): RunVerdict =>
  verdict ?? (status === 'pending' ? 'excluded' : runVerdict({ status }));

const batchRunsAtom = durableRecordsAtom<ActiveBatchRun>('batchRun');

/** An ended batch stays until the user has read how it went. */
export const batchRunAtom = atom(
  get => get(batchRunsAtom).last ?? null,
  (get, set, update: SetStateAction<ActiveBatchRun | null>) => {
    const last = typeof update === 'function' ? update(get(batchRunAtom)) : update;
    set(batchRunsAtom, last ? { last } : {});
  },
);
/** What the runs of a batch hand on to each other. It may hold passwords, so it ends with the window. */
export const batchMemoryAtom = atom<Readonly<Record<string, string>>>({});
/** Whether plans run side by side, in a batch and in the command for the command line. */
export const batchParallelModeAtom = atom(false);
