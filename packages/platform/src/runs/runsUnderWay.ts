// Runs end with the window that they run in, and then nobody is left to say so in their records. Each is noted while it
// lasts, whoever has started it, and the next window ends the records of those that were cut off.
import {
  type RunTerminationReason,
  stoppedByUser,
  type TestPlanRunStatus,
  type TestPlanV2Run,
} from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { admit } from './admission.ts';
import { holdWork, stopElsewhere } from './heldWork.ts';
import { STALE_RUNNING_RUN_MS, showRunAction } from './latestRuns.ts';
import { learnFromRun } from './learnedValues.ts';
import { endLostBatch } from './lostWork.ts';
import { runsUnderWayAtom } from './whatRuns.ts';

/** Of the runs in this window: what gives their locks back. */
const held = new Map<string, () => void>();

/** Runs whose agent did not answer any more. What it may still say of them is old. */
const abandoned = new Set<string>();

/** The runs that agents of this window have written, by the chat in which their steps stand. */
export const runsByChat = new Map<string, string>();

/** Stores a run as it stands, and shows it. Agents write all their runs with it, and plans learn from what they write. */
export async function storeRun(told: TestPlanV2Run): Promise<void> {
  const run = putLater(endedBySleep(told));
  if (run.status === 'running' && abandoned.has(run.id)) return;
  runsByChat.set(run.sessionId, run.id);
  const isNew = run.status === 'running' && !held.has(run.id);
  if (isNew) holdRun(run);
  if (isNew) watch(run);
  try {
    await (isNew ? storeFirst(run) : getPlatform().data.testPlanRuns.upsert(run));
  } catch (error) {
    // A run begins with its record. One that goes on or has ended without it is told all the same.
    if (isNew) letRunGo(run.id);
    else show(run);
    throw error;
  }
  show(run);
  if (isNew) void beginAfterOthers(run).catch(() => {});
  if (run.status !== 'running') await learnFromRun(run);
}

/** By run: by how much other machines' clocks are ahead of this one's. */
const delays = new Map<string, number>();

/** Of all runs of a plan the last one counts. By the clocks alone, an earlier pass of another machine may look newer. */
async function beginAfterOthers({ id, testPlanId, createdAt }: TestPlanV2Run): Promise<void> {
  const [newest] = await getPlatform().data.testPlanRuns.list({ testPlanId, limit: '1' });
  if (newest && newest.createdAt > createdAt) delays.set(id, newest.createdAt + 1 - createdAt);
}

function putLater(run: TestPlanV2Run): TestPlanV2Run {
  const delay = delays.get(run.id);
  if (!delay) return run;
  const { createdAt, endedAt } = run;
  return { ...run, createdAt: createdAt + delay, ...(endedAt && { endedAt: endedAt + delay }) };
}

/** Runs that this machine has slept through, with the reason for the user. */
const sleptThrough = new Map<string, string>();
const LOOK_MS = 30_000;
/** Its agent may wait for its model for longer than anybody takes a silent run for a living one. */
const SIGN_OF_LIFE_MS = STALE_RUNNING_RUN_MS / 3;

function watch(run: TestPlanV2Run): void {
  let lookedAt = Date.now();
  let toldAt = lookedAt;
  const looking = setInterval(() => {
    const silence = Date.now() - lookedAt;
    lookedAt = Date.now();
    if (!isRunHeld(run.id)) return clearInterval(looking);
    if (silence >= STALE_RUNNING_RUN_MS) return stopAfterSleep(run, silence);
    if (lookedAt - toldAt < SIGN_OF_LIFE_MS) return;
    toldAt = lookedAt;
    tellThatItLives(run.id);
  }, LOOK_MS);
}

/** Everybody else takes such a run for lost, and may test the app by now. It may also have signed the agent out meanwhile. */
function stopAfterSleep({ id, testPlanId }: TestPlanV2Run, silence: number): void {
  const minutes = Math.round(silence / 60_000);
  sleptThrough.set(
    id,
    `The computer slept for ${minutes} minutes in the middle of the run. Run the plan again.`,
  );
  stopRun(testPlanId);
}

function tellThatItLives(id: string): void {
  const edit = (stored: TestPlanV2Run) =>
    stored.status === 'running' ? { ...stored, updatedAt: Date.now() } : stored;
  getPlatform()
    .data.testPlanRuns.change(id, edit)
    .catch(() => {});
}

/** What was judged before holds. */
function endedBySleep(run: TestPlanV2Run): TestPlanV2Run {
  const errorMessage = sleptThrough.get(run.id);
  if (!errorMessage || (run.status !== 'running' && run.status !== 'cancelled')) return run;
  const endedAt = run.endedAt ?? run.updatedAt;
  return { ...run, status: 'error', terminationReason: 'error', errorMessage, endedAt };
}

async function storeFirst(run: TestPlanV2Run): Promise<void> {
  const { testPlanRuns } = getPlatform().data;
  // Plans that run side by side, or in the same batch, do not keep each other out.
  const isOwn = (holderId: string) => isRunHeld(holderId) || holderId === run.batchRunId;
  const answer = await admit(signal => testPlanRuns.upsert(run, { awaitCloud: true, signal }), isOwn);
  if (answer !== 'stored') await testPlanRuns.upsert(run);
}

/** Whether it runs in this window. */
export const isRunHeld = (id: string): boolean => held.has(id);

/** Those that other windows of this machine run. */
export const plansOfOtherWindowsAtom = atom<ReadonlySet<string>>(get => {
  const runs = Object.entries(get(runsUnderWayAtom));
  return new Set(runs.flatMap(([id, testPlanId]) => (testPlanId && !isRunHeld(id) ? testPlanId : [])));
});

function show(run: TestPlanV2Run): void {
  appStore.set(showRunAction, run);
  if (run.status !== 'running') letRunGo(run.id);
}

/** For a run whose agent was stopped and does not answer. Gives the run as it is stored then, and never fails. */
export async function endAbandonedRun(id: string): Promise<TestPlanV2Run | undefined> {
  abandoned.add(id);
  letRunGo(id);
  try {
    const run = await getPlatform().data.testPlanRuns.change(id, stored =>
      stored.status === 'running' ? endedBySleep(stoppedByUser(stored)) : stored,
    );
    if (run) appStore.set(showRunAction, run);
    return run ?? undefined;
  } catch (error) {
    console.warn('[runs] A run that was stopped still counts as running:', error);
    return undefined;
  }
}

/** Ends the records of runs whose window has gone away, at once or as soon as it goes. */
export function endRunsCutOff(): void {
  takeOverRuns(
    async id => void (await endLostRun(id, 'cut_off', 'The window was closed while the plan ran.')),
  );
}

/** Gives the run as it is stored then. One that has ended otherwise than `inPlaceOf` keeps its end. */
export async function endLostRun(
  id: string,
  terminationReason: RunTerminationReason,
  errorMessage: string,
  inPlaceOf: readonly TestPlanRunStatus[] = ['running'],
): Promise<TestPlanV2Run | null> {
  const now = Date.now();
  const end = { status: 'error', terminationReason, errorMessage, endedAt: now, updatedAt: now } as const;
  const run = await getPlatform().data.testPlanRuns.change(id, stored =>
    inPlaceOf.includes(stored.status) ? { ...stored, ...end } : stored,
  );
  if (run) appStore.set(showRunAction, run);
  // Its batch went with the same window, and would hold the project.
  if (run?.batchRunId && terminationReason === 'cut_off') await endLostBatch(run.batchRunId).catch(() => {});
  return run;
}

/** Does what is to be done about each run whose window has gone away, at once or as soon as it goes. */
export function takeOverRuns(work: (runId: string, testPlanId: string) => Promise<void>): void {
  for (const [id, testPlanId] of Object.entries(appStore.get(runsUnderWayAtom))) {
    const takeOver = async () => {
      held.set(id, () => {});
      // The other window may have ended it properly.
      if (isUnderWay(id)) await work(id, testPlanId!);
      letRunGo(id);
    };
    holdWork(id, takeOver, () => stopRun(testPlanId!)).catch((error: unknown) =>
      console.warn('[runs] A run that was cut off still counts as running:', error),
    );
  }
}

const isUnderWay = (id: string): boolean => id in appStore.get(runsUnderWayAtom);

let stopRun: (testPlanId: string) => void = () => {};

/** For runs of this window that another one wants to end. */
export function onStopWanted(stop: typeof stopRun): void {
  stopRun = stop;
}

/** Ends the runs of a plan that other windows of this machine have. */
export async function stopRunsElsewhere(testPlanId: string): Promise<void> {
  const runs = Object.entries(appStore.get(runsUnderWayAtom));
  const others = runs.filter(([id, planId]) => planId === testPlanId && !isRunHeld(id));
  await Promise.all(
    others.map(([id]) =>
      stopElsewhere(
        id,
        () => isUnderWay(id),
        () => endAbandonedRun(id),
      ),
    ),
  );
}

/** Notes a run for as long as it lasts, so that the next window learns of it when this one goes away. */
export function holdRun({ id, testPlanId }: Pick<TestPlanV2Run, 'id' | 'testPlanId'>): void {
  const ended = Promise.withResolvers<void>();
  held.set(id, ended.resolve);
  appStore.set(runsUnderWayAtom, runs => ({ ...runs, [id]: testPlanId }));
  void holdWork(
    id,
    () => ended.promise,
    () => stopRun(testPlanId),
  );
}

export function letRunGo(id: string): void {
  held.get(id)?.();
  held.delete(id);
  forget(id);
}

function forget(id: string): void {
  appStore.set(runsUnderWayAtom, ({ [id]: _ended, ...others }) => others);
}
