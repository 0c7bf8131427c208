// What a plan's runs come to, for lists of hundreds of plans: a few records a plan, read when somebody looks at it.
import { areInOnePlace, canSettle, isOver, resolveSavedPlanInitialUrl } from '@zorvanta/engine-core';
import { isDecisive, isSuperseded, runVerdict, type TestPlanV2Run } from '@zorvanta/shared-types';
import { atom, type Getter, type Setter } from 'jotai';
import { getWebClient } from '../bridge/webClient.ts';
import { projectByIdAtom } from '../projects/projects.ts';
import { testPlansAtom } from '../projects/testPlans.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { atomPerKey } from '../state/atomPerKey.ts';
import { persistedAtom } from '../state/persistedAtom.ts';
import { withReasonsOfBlocks } from './oldBlocks.ts';

export interface LastVerdict {
  /** Without its messages. */
  newest?: TestPlanV2Run;
  /** In each place and size the last run that says something of the app under test, in any order. */
  judged?: readonly TestPlanV2Run[];
  /** In milliseconds. */
  readAt?: number;
}

export const lastVerdictOf = atomPerKey((_testPlanId: string) => atom<LastVerdict>({}));

const appUrlOf = (get: Getter, projectId: string): string | undefined =>
  get(projectByIdAtom)(projectId)?.defaultUrl ?? undefined;

/** Where the application begins that the plan tests by itself. */
const ownUrlOf = (get: Getter, { testPlanId, projectId }: TestPlanV2Run): string | undefined => {
  const plan = get(testPlansAtom)[projectId]?.find(({ id }) => id === testPlanId);
  const appUrl = appUrlOf(get, projectId);
  return (plan && resolveSavedPlanInitialUrl(appUrl, plan)) || appUrl;
};

/** The latest failure that nothing has settled since, for whoever tests at `home`: not a run that was stopped. */
export function findStandingFailure(
  get: Getter,
  testPlanId: string,
  home?: string,
): TestPlanV2Run | undefined {
  const { judged = [] } = get(lastVerdictOf(testPlanId));
  const isSettled = (run: TestPlanV2Run) =>
    isOver(run, judged, ownUrlOf(get, run), home ?? appUrlOf(get, run.projectId));
  return judged
    .filter(run => runVerdict(run) === 'fail' && !isSettled(run))
    .toSorted((one, other) => other.createdAt - one.createdAt)[0];
}

export const standingFailureOf = atomPerKey((testPlanId: string) =>
  atom(get => findStandingFailure(get, testPlanId)),
);

/** Where a run was, if not in the plan's own place: what has failed on staging is not broken for everybody. */
export const foreignHostOf = (run: TestPlanV2Run): string | undefined =>
  areInOnePlace(run.place, ownUrlOf(appStore.get, run)) ? undefined : URL.parse(run.place ?? '')?.host;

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
  const { judged: before = [] } = known;
  const sameThere = before.filter(other => canSettle(run, other, other.place));
  const isJudged = isDecisive(runVerdict(run)) && sameThere.every(isNews);
  const judged = isJudged ? [...before.filter(other => !sameThere.includes(other)), run] : before;
  if (newest === run || isJudged) set(lastVerdictOf(run.testPlanId), { ...known, newest, judged });
}

const isOlder = (a: TestPlanV2Run, b: TestPlanV2Run): boolean =>
  a.id === b.id ? a.updatedAt < b.updatedAt : a.createdAt < b.createdAt;
