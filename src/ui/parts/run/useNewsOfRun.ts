import { appStore, loadLatestRunAction } from '@zorvanta/platform';
import { useEffect } from 'react';

const PERIOD_MS = 5000;

/** Runs of this window show by themselves. While another window or machine runs a plan, its newest run is read again. */
export function useNewsOfRun(testPlanId: string, isElsewhere: boolean): void {
  useEffect(() => {
    if (!isElsewhere) return;
    const timer = setInterval(() => {
      if (document.visibilityState === 'visible') void appStore.set(loadLatestRunAction, testPlanId);
    }, PERIOD_MS);
    return () => clearInterval(timer);
  }, [testPlanId, isElsewhere]);
}
