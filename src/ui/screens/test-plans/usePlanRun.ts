import {
  appStore,
  batchRunAtom,
  isRunHeld,
  type LatestRun,
  latestRunOf,
  loadLatestRunAction,
  plansOfOtherWindowsAtom,
  runPhaseAtom,
  windowRunOf,
} from '@zorvanta/platform';
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { useCallback, useEffect } from 'react';
import { useNewsOfRun } from '../../parts/run/useNewsOfRun.ts';

export interface ShownRun extends Pick<LatestRun, 'isLoading' | 'run' | 'isStale' | 'failure'> {
  /** What the marks on the steps tell. Those of the last run go when the next one begins. */
  stepResults?: TestPlanV2Run['stepResults'];
  isRunning: boolean;
  /** On another machine, and only from there it can be stopped. */
  isElsewhere: boolean;
  /** It waits for its turn in a batch. */
  isQueued: boolean;
  /** The step that the agent is at, counted from 1. */
  currentStep?: number;
  /** Why the run that was asked for last did not begin. */
  refusal?: string;
  readAgain: () => void;
}

/** How a plan stands at this moment, whoever has started its run. */
export function usePlanRun(planId: string): ShownRun {
  const read = useCallback(() => void appStore.set(loadLatestRunAction, planId), [planId]);
  const isInOtherWindow = useAtomValue(plansOfOtherWindowsAtom).has(planId);
  const inBatch = useAtomValue(batchRunAtom)?.entries.find(({ testPlanId }) => testPlanId === planId)?.status;
  // biome-ignore lint/correctness/useExhaustiveDependencies: when it begins or ends there, there is news.
  useEffect(read, [read, isInOtherWindow, inBatch]);
  const phase = useAtomValue(runPhaseAtom)[planId];
  const { isLoading, run, isStale, failure } = useAtomValue(latestRunOf(planId));
  const asked = useAtomValue(windowRunOf(planId));
  const isJudging = run?.status === 'running';
  const isOfWindow = phase === 'starting' || phase === 'running' || (isJudging && isRunHeld(run.id));
  // The record of a run in another window's batch comes later.
  const isRunning = isOfWindow || isInOtherWindow || inBatch === 'running' || (isJudging && !isStale);
  useNewsOfRun(planId, isRunning && !isOfWindow);
  const isOld = isRunning && !isJudging && run?.id !== asked?.runId;
  return {
    isLoading,
    run,
    isStale,
    failure,
    isRunning,
    isElsewhere: isRunning && !isOfWindow && !isInOtherWindow,
    isQueued: phase === 'pending',
    stepResults: isOld ? undefined : run?.stepResults,
    // Once all is judged its agent only tidies up.
    currentStep: isRunning && isJudging ? asked?.currentStep : undefined,
    refusal: isRunning || asked?.runId ? undefined : asked?.failure,
    readAgain: read,
  };
}
