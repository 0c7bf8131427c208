import { isSuperseded, type TestPlanV2Run } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { getWebClient } from '../bridge/webClient.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { atomPerKey } from '../state/atomPerKey.ts';
import { failureText } from '../state/failureText.ts';
import { endedRunAtom, noteVerdict } from './lastVerdicts.ts';
import { withReasonOfBlock } from './oldBlocks.ts';
import { putRunInLists } from './runLists.ts';
import { runsUnderWayAtom } from './whatRuns.ts';

export interface LatestRun {
  /** True only while there is nothing to show yet. */
  isLoading: boolean;
  run: TestPlanV2Run | null;
  /** See `isRunLost`. */
  isStale: boolean;
  /** Why nothing is known of it, in words for the user. */
  failure?: string;
}

const UNKNOWN: LatestRun = { isLoading: true, run: null, isStale: false };

/** How a plan's newest run stands, whoever has started it. What runs in this window shows without loading. */
export const latestRunOf = atomPerKey((_testPlanId: string) => atom(UNKNOWN));

/** No run of this version is silent for so long, not even while it waits for its model. */
export const STALE_RUNNING_RUN_MS = 15 * 60_000;

/** Whether a record says "running" of a run that nobody runs any more. */
export function isRunLost({ id, status, updatedAt }: TestPlanV2Run): boolean {
  if (status !== 'running' || appStore.get(runsUnderWayAtom)[id]) return false;
  // Without a web service there are no runs of other machines.
  return !getWebClient() || Date.now() - updatedAt > STALE_RUNNING_RUN_MS;
}

const NEWEST = 10;

/** Never fails: what is known stays. */
export const loadLatestRunAction = atom(null, async (get, set, testPlanId: string): Promise<void> => {
  const { testPlanRuns } = getPlatform().data;
  try {
    const runs = await testPlanRuns.list({ testPlanId, limit: String(NEWEST) });
    // Whatever became of it: in place of a run that went wrong, an older pass would look like the last word.
    const newest = runs.find(run => !isSuperseded(run)) ?? runs[0];
    const run = newest ? await wholeRun(newest, get(latestRunOf(testPlanId)).run) : null;
    if (run) noteVerdict(get, set, run);
    const shown = get(latestRunOf(testPlanId)).run;
    if (run && shown && isNewer(shown, run)) return;
    set(latestRunOf(testPlanId), { isLoading: false, run, isStale: run !== null && isRunLost(run) });
  } catch (error) {
    console.warn('[runs] The latest run could not be read:', error);
    const failure = failureText(error, 'The runs could not be read');
    set(latestRunOf(testPlanId), latest => ({
      ...latest,
      isLoading: false,
      ...(!latest.run && { failure }),
    }));
  }
});

/** Lists come without messages, and what lies here of a run of others is as old as the last look at it. */
async function wholeRun(listed: TestPlanV2Run, known: TestPlanV2Run | null): Promise<TestPlanV2Run> {
  if (known?.id === listed.id && known.updatedAt === listed.updatedAt) return known;
  const whole = await getPlatform().data.testPlanRuns.get(listed.id, { bypassCache: true });
  return withReasonOfBlock(whole ?? listed);
}

/** For whoever stores a run. */
export const showRunAction = atom(null, (get, set, run: TestPlanV2Run) => {
  putRunInLists(get, set, run);
  noteVerdict(get, set, run);
  if (run.status !== 'running') set(endedRunAtom, [run.testPlanId, run.id]);
  const shown = get(latestRunOf(run.testPlanId)).run;
  if (shown && isNewer(shown, run)) return;
  set(latestRunOf(run.testPlanId), { isLoading: false, run, isStale: false });
});

const isNewer = (a: TestPlanV2Run, b: TestPlanV2Run): boolean =>
  a.id === b.id ? a.updatedAt > b.updatedAt : a.createdAt > b.createdAt;
