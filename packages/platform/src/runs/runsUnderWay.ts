// Runs end with the window that they run in, and then nobody is left to say so in their records. Each is noted while it
// lasts, whoever has started it, and the next window ends the records of those that were cut off.
import { stoppedByUser, type TestPlanV2Run } from '@zorvanta/shared-types';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { showRunAction } from './latestRuns.ts';
import { learnFromRun } from './learnedValues.ts';
import { batchRunAtom, runsUnderWayAtom } from './whatRuns.ts';

/** Of the runs in this window: what gives their locks back. */
const held = new Map<string, () => void>();

/** Runs whose agent did not answer any more. What it may still say of them is old. */
const abandoned = new Set<string>();

/** Stores a run as it stands, and shows it. Agents write all their runs with it, and plans learn from what they write. */
export async function storeRun(run: TestPlanV2Run): Promise<void> {
  if (run.status === 'running' && abandoned.has(run.id)) return;
  const isNew = run.status === 'running' && !held.has(run.id);
  if (isNew) hold(run);
  try {
    await getPlatform().data.testPlanRuns.upsert(run);
  } catch (error) {
    // A run begins with its record. One that goes on or has ended without it is told all the same.
    if (isNew) letGo(run.id);
    else show(run);
    throw error;
  }
  show(run);
  if (run.status !== 'running') await learnFromRun(run);
}

function show(run: TestPlanV2Run): void {
  appStore.set(showRunAction, run);
  if (run.status !== 'running') letGo(run.id);
}

/** For a run whose agent was stopped and does not answer. Gives the run as it is stored then, and never fails. */
export async function endAbandonedRun(id: string): Promise<TestPlanV2Run | undefined> {
  abandoned.add(id);
  letGo(id);
  try {
    const run = await getPlatform().data.testPlanRuns.change(id, stored =>
      stored.status === 'running' ? stoppedByUser(stored) : stored,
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
  // A batch goes with its window as well, and nobody would ever end this one.
  appStore.set(batchRunAtom, batch => (batch?.status === 'running' ? null : batch));
  for (const id of Object.keys(appStore.get(runsUnderWayAtom))) {
    navigator.locks
      .request(lockOf(id), async () => {
        const run = await getPlatform().data.testPlanRuns.change(id, withCutOff);
        if (run) appStore.set(showRunAction, run);
        forget(id);
      })
      .catch((error: unknown) =>
        console.warn('[runs] A run that was cut off still counts as running:', error),
      );
  }
}

function withCutOff(run: TestPlanV2Run): TestPlanV2Run {
  if (run.status !== 'running') return run;
  const now = Date.now();
  return {
    ...run,
    status: 'error',
    terminationReason: 'cut_off',
    errorMessage: 'The window was closed while the plan ran.',
    endedAt: now,
    updatedAt: now,
  };
}

function hold({ id, testPlanId }: TestPlanV2Run): void {
  appStore.set(runsUnderWayAtom, runs => ({ ...runs, [id]: testPlanId }));
  const ended = Promise.withResolvers<void>();
  held.set(id, ended.resolve);
  // The browser takes the lock from a page that goes away.
  void navigator.locks.request(lockOf(id), () => ended.promise);
}

function letGo(id: string): void {
  held.get(id)?.();
  held.delete(id);
  forget(id);
}

function forget(id: string): void {
  appStore.set(runsUnderWayAtom, ({ [id]: _ended, ...others }) => others);
}

const lockOf = (runId: string): string => `zorvanta:${runId}`;
