/*
 * Gives the runs of one plan or one project from the store and keeps them loaded while the
 * component is mounted. Loading writes into the store, and the list comes back through the atom,
 * so the effect itself handles only timing and `isLoading`. A new id, limit or attempt ends the
 * old round of reading and starts another.
 */
import { appStore, loadRunsAction, planRunsOf, projectRunsOf, type RunList } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { useEffect, useState } from 'react';
import { readAgain } from './readAgain.ts';

/** Runs of this machine show by themselves. Those of others are looked for when the user comes back to the window, and at times. */
const FRESH_MS = 30_000;
const PERIOD_MS = 5 * 60_000;

export interface ShownRuns extends RunList {
  isLoading: boolean;
  reload: () => void;
}

export const usePlanRuns = (testPlanId: string, limit: number): ShownRuns =>
  useRunList(useAtomValue(planRunsOf(testPlanId)), 'testPlanId', testPlanId, limit);

export const useProjectRuns = (projectId: string, limit: number): ShownRuns =>
  useRunList(useAtomValue(projectRunsOf(projectId)), 'projectId', projectId, limit);

/**
 * `list` must belong to the same `owner` and `id` that are loaded here. `limit` goes into the
 * request only; the list is not cut to it.
 */
function useRunList(list: RunList, owner: 'testPlanId' | 'projectId', id: string, limit: number): ShownRuns {
  const [isLoading, setIsLoading] = useState(true);
  const [attempts, setAttempts] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt loads anew.
  useEffect(() => {
    // A load that ends after the id has changed must not clear the loading state of the one that
    // followed it.
    let isWanted = true;
    let loadedAt = 0;
    const load = async () => {
      // Taken at the start of the load, so one still under way counts as fresh: a call 10 seconds
      // later is skipped, one after 31 seconds loads again.
      loadedAt = Date.now();
      setIsLoading(true);
      await appStore.set(
        loadRunsAction,
        owner === 'projectId' ? { projectId: id, limit } : { testPlanId: id, limit },
      );
      if (isWanted) setIsLoading(false);
    };
    void load();
    const stopReading = readAgain(() => {
      if (Date.now() - loadedAt > FRESH_MS) void load();
    }, PERIOD_MS);
    return () => {
      isWanted = false;
      stopReading();
    };
  }, [owner, id, limit, attempts]);
  return { ...list, isLoading, reload: () => setAttempts(count => count + 1) };
}
