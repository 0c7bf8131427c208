import { appStore, loadLatestRunAction } from '@zorvanta/platform';
import { useEffect } from 'react';
import { readAgain } from './readAgain.ts';

const PERIOD_MS = 5000;
/** Nobody tells when others begin. */
const QUIET_PERIOD_MS = 60_000;

/**
 * Runs of this window show by themselves. Others run the same plans, and what has passed may have failed since: the newest run
 * is read again from time to time, often while another window or machine is at it, and at once when the user is back.
 */
export function useNewsOfRun(testPlanId: string, isElsewhere: boolean): void {
  useEffect(() => {
    const read = () => void appStore.set(loadLatestRunAction, testPlanId);
    return readAgain(read, isElsewhere ? PERIOD_MS : QUIET_PERIOD_MS);
  }, [testPlanId, isElsewhere]);
}
