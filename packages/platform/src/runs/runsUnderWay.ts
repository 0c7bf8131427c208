// Runs end with the window that they run in, and then nobody is left to say so in their records. Each is noted while it
// lasts, whoever has started it, and the next window ends the records of those that were cut off.
import { within } from '@zorvanta/engine-core';
import {
  isProjectRunInProgressError,
  type RunTerminationReason,
  stoppedByUser,
  type TestPlanV2Run,
} from '@zorvanta/shared-types';
import type { RequestError } from '../bridge/webClient.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { showRunAction } from './latestRuns.ts';
import { learnFromRun } from './learnedValues.ts';
import { batchRunAtom, runsUnderWayAtom } from './whatRuns.ts';

/** Of the runs in this window: what gives their locks back. */
const held = new Map<string, () => void>();

/** Runs whose agent did not answer any more. What it may still say of them is old. */
const abandoned = new Set<string>();

/** The runs that agents of this window have written, by the chat in which their steps stand. */
export const runsByChat = new Map<string, string>();

/** Stores a run as it stands, and shows it. Agents write all their runs with it, and plans learn from what they write. */
export async function storeRun(run: TestPlanV2Run): Promise<void> {
  if (run.status === 'running' && abandoned.has(run.id)) return;
  runsByChat.set(run.sessionId, run.id);
  const isNew = run.status === 'running' && !held.has(run.id);
  if (isNew) holdRun(run);
  try {
    await (isNew ? storeFirst(run) : getPlatform().data.testPlanRuns.upsert(run));
  } catch (error) {
    // A run begins with its record. One that goes on or has ended without it is told all the same.
    if (isNew) letRunGo(run.id);
    else show(run);
    throw error;
  }
  show(run);
  if (run.status !== 'running') await learnFromRun(run);
}

/** So long a run waits for the web service to say whether the project is free. */
const ADMISSION_PATIENCE_MS = 8000;

/** Where a team shares a project, one run or batch may use it at a time. Whatever else goes wrong stops no run. */
async function storeFirst(run: TestPlanV2Run): Promise<void> {
  const { testPlanRuns } = getPlatform().data;
  try {
    const storing = testPlanRuns.upsert(run, { awaitCloud: true }).then(() => true);
    if (await within(ADMISSION_PATIENCE_MS, storing)) return;
  } catch (error) {
    const { code: reason, data: body } = error as Partial<RequestError>;
    const refusal = isProjectRunInProgressError({ reason, body });
    // Plans that run side by side do not keep each other out.
    if (refusal && !held.has(refusal.holderRunId)) throw refusal;
  }
  await testPlanRuns.upsert(run);
}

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
  takeOverRuns(
    async id => void (await endLostRun(id, 'cut_off', 'The window was closed while the plan ran.')),
  );
}

/** Gives the run as it is stored then. One that has ended keeps its end. */
export async function endLostRun(
  id: string,
  terminationReason: RunTerminationReason,
  errorMessage: string,
): Promise<TestPlanV2Run | null> {
  const now = Date.now();
  const end = { status: 'error', terminationReason, errorMessage, endedAt: now, updatedAt: now } as const;
  const run = await getPlatform().data.testPlanRuns.change(id, stored =>
    stored.status === 'running' ? { ...stored, ...end } : stored,
  );
  if (run) appStore.set(showRunAction, run);
  return run;
}

/** Does what is to be done about each run whose window has gone away, at once or as soon as it goes. */
export function takeOverRuns(work: (runId: string, testPlanId: string) => Promise<void>): void {
  for (const [id, testPlanId] of Object.entries(appStore.get(runsUnderWayAtom))) {
    navigator.locks
      .request(lockOf(id), async () => {
        // The other window may have ended it properly.
        if (id in appStore.get(runsUnderWayAtom)) await work(id, testPlanId!);
        forget(id);
      })
      .catch((error: unknown) =>
        console.warn('[runs] A run that was cut off still counts as running:', error),
      );
  }
}

/** Notes a run for as long as it lasts, so that the next window learns of it when this one goes away. */
export function holdRun({ id, testPlanId }: Pick<TestPlanV2Run, 'id' | 'testPlanId'>): void {
  appStore.set(runsUnderWayAtom, runs => ({ ...runs, [id]: testPlanId }));
  const ended = Promise.withResolvers<void>();
  held.set(id, ended.resolve);
  // The browser takes the lock from a page that goes away.
  void navigator.locks.request(lockOf(id), () => ended.promise);
}

export function letRunGo(id: string): void {
  held.get(id)?.();
  held.delete(id);
  forget(id);
}

function forget(id: string): void {
  appStore.set(runsUnderWayAtom, ({ [id]: _ended, ...others }) => others);
}

const lockOf = (runId: string): string => `zorvanta:${runId}`;
