// What a plan's runs come to, for lists of hundreds of plans: two records a plan, read when somebody looks at it.
import { isDecisive, isSuperseded, runVerdict, type TestPlanV2Run } from '@zorvanta/shared-types';
import { atom, type Getter, type Setter } from 'jotai';
import { getWebClient } from '../bridge/webClient.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { atomPerKey } from '../state/atomPerKey.ts';
import { persistedAtom } from '../state/persistedAtom.ts';
import { withReasonsOfBlocks } from './oldBlocks.ts';

export interface LastVerdict {
  /** Without its messages. */
  newest?: TestPlanV2Run;
  /** The last run that says something of the app under test: those after it may have been stopped. */
  judged?: TestPlanV2Run;
  /** In milliseconds. */
  readAt?: number;
}

export const lastVerdictOf = atomPerKey((_testPlanId: string) => atom<LastVerdict>({}));

/** Enough to come to a verdict behind a row of runs that had none. */
const READ_AT_ONCE = 50;

/** Where others run the same plans, what was read a while ago may be a pass that has failed since. */
const FRESH_MS = 30_000;
const isFresh = ({ readAt }: LastVerdict): boolean =>
  readAt !== undefined && (!getWebClient() || Date.now() - readAt < FRESH_MS);

let reading: Promise<unknown> = Promise.resolve();

/** Reads one plan after the other: who scrolls through a long list asks for many. Never fails. */
export const readLastVerdictAction = atom(null, (get, set, testPlanId: string): Promise<void> => {
  const read = async () => {
    if (isFresh(get(lastVerdictOf(testPlanId)))) return;
    try {
      const limit = String(READ_AT_ONCE);
      const runs = await getPlatform().data.testPlanRuns.list({ testPlanId, limit });
      for (const run of await withReasonsOfBlocks(runs)) noteVerdict(get, set, run);
      set(lastVerdictOf(testPlanId), known => ({ ...known, readAt: Date.now() }));
    } catch (error) {
      console.warn('[runs] How a plan stands could not be read:', error);
    }
  };
  const done = reading.then(read);
  reading = done;
  return done;
});

/** Its plan, and the run itself: the last one that has ended on this machine, in whichever window. */
export const endedRunAtom = persistedAtom<readonly string[]>('cache:endedRun', []);

// What another window shows of the plan is old from then on.
appStore.sub(endedRunAtom, () => {
  const [testPlanId = '', runId] = appStore.get(endedRunAtom);
  const { readAt, newest } = appStore.get(lastVerdictOf(testPlanId));
  if (readAt === undefined || (newest?.id === runId && newest?.status !== 'running')) return;
  appStore.set(lastVerdictOf(testPlanId), known => ({ ...known, readAt: undefined }));
  void appStore.set(readLastVerdictAction, testPlanId);
});

/** Runs may come in any order, and one of them more than once. */
export function noteVerdict(get: Getter, set: Setter, { messages: _, ...run }: TestPlanV2Run): void {
  if (isSuperseded(run)) return;
  const known = get(lastVerdictOf(run.testPlanId));
  const isNews = (before?: TestPlanV2Run) => !before || !isOlder(run, before);
  const newest = isNews(known.newest) ? run : known.newest;
  const judged = isDecisive(runVerdict(run)) && isNews(known.judged) ? run : known.judged;
  if (newest === run || judged === run) set(lastVerdictOf(run.testPlanId), { ...known, newest, judged });
}

const isOlder = (a: TestPlanV2Run, b: TestPlanV2Run): boolean =>
  a.id === b.id ? a.updatedAt < b.updatedAt : a.createdAt < b.createdAt;
