/*
 * Runs batches of test plans on a started platform, one after the other or side by side, with a
 * ReplayRunner for each session. A test stores plans under a new project, starts a batch and then
 * polls the shared state, because the batch works on after startBatch has returned. Platform and
 * store are shared by all tests, so each begins by stopping the batch that the one before may have
 * left. The title of a plan decides how its run ends.
 */
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import { ReplayRunner } from '../../../../tests/stand/replay/replayRunner.ts';
import { deleteProjectAction } from '../lifeCycle/deleteProject.ts';
import { deleteTestPlan } from '../lifeCycle/deleteTestPlan.ts';
import { startPlatform } from '../lifeCycle/startPlatform.ts';
import { loadProjectTestPlansAction } from '../projects/testPlans.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { startBatch, stopBatch, takeOverBatch } from './batches.ts';
import { stopElsewhere } from './heldWork.ts';
import { startPlanRun, stopPlanRun } from './planRuns.ts';
import { planStateOf } from './planStates.ts';
import { setRunners } from './runnerRegistry.ts';
import { type ActiveBatchRun, batchRunAtom, getRunPhase, windowRunOf } from './whatRuns.ts';

/**
 * Holds every runner made since the test began, ended ones too, so its length tells how many runs
 * got as far as a runner.
 */
let runners: ReplayRunner[] = [];
beforeAll(async () => {
  await startPlatform();
});
beforeEach(async () => {
  await stopBatch();
  runners = [];
  setRunners(async session => {
    // Fails before a runner exists, as when no browser can be opened.
    if (session.title.includes('Impossible')) throw new Error('No room for a browser');
    const runner = new ReplayRunner(session, 5);
    runners.push(runner);
    return runner;
  });
});

/**
 * Never set back, so that no test meets the plans or runs of an earlier one.
 */
let projects = 0;
/** Plans by title; the words in it decide how their runs end. */
async function newPlans(...titles: string[]): Promise<{ projectId: string; ids: string[] }> {
  const projectId = `batch-${++projects}`;
  const plans = titles.map(
    (title, place): TestPlanRecord => ({
      ...{ id: `${projectId}-${place}`, projectId, title, createdAt: place, updatedAt: place },
      steps: [
        { type: 'action', text: title.startsWith('No file') ? 'Upload {{bill.pdf}}' : 'Open the cart' },
      ],
    }),
  );
  await getPlatform().data.testPlans.bulkUpsert(plans);
  await appStore.set(loadProjectTestPlansAction, projectId);
  return { projectId, ids: plans.map(({ id }) => id) };
}

/**
 * Reads the store anew at each call. Only for use after a batch has begun, as the atom can be
 * null.
 */
const batch = () => appStore.get(batchRunAtom)!;
const statuses = () => batch().entries.map(({ status }) => status);
/**
 * Waits for any end. Which one it was is for the test to check.
 */
const whenEnded = () => expect.poll(() => batch().status).not.toBe('running');
const whenRunning = (id: string) => expect.poll(() => getRunPhase(id)).toBe('running');
const working = () => runners.filter(({ isRunning }) => isRunning).length;

/**
 * Looks in three places: the runners, the phases that the window shows and the stored records.
 * Runners must be at rest at once, while the phases get some time to settle.
 */
async function expectNothingRuns(ids: string[]): Promise<void> {
  expect(working()).toBe(0);
  await expect.poll(() => ids.map(getRunPhase)).toEqual(ids.map(() => 'idle'));
  const runs = await Promise.all(ids.map(testPlanId => getPlatform().data.testPlanRuns.list({ testPlanId })));
  expect(runs.flat().filter(({ status }) => status === 'running')).toEqual([]);
}

test.each<[ActiveBatchRun['mode'], number]>([
  ['sequential', 1],
  ['parallel', 3],
])('%s: every plan runs once, in a chat of its own, and tells how it ended', async (mode, most) => {
  const { projectId, ids } = await newPlans('Pay', 'It fails', 'Blocked', 'They refuse it', 'Ship');
  startBatch(projectId, ids, mode);
  // A second start during the first must change nothing. Had it won, the statuses below would come
  // in reverse order.
  startBatch(projectId, ids.toReversed(), mode);
  expect(ids.slice(1).map(getRunPhase)).toEqual(Array(4).fill('pending'));
  let widest = 0;
  onTestFinished(
    appStore.sub(batchRunAtom, () => {
      widest = Math.max(widest, statuses().filter(status => status === 'running').length);
    }),
  );
  await whenEnded();
  // Exactly this many: side by side, three plans must really have run together, and never four.
  expect(widest).toBe(most);
  expect(batch()).toMatchObject({ status: 'partial', projectId });
  // One for each title above, in the same order.
  expect(statuses()).toEqual(['passed', 'failed', 'blocked', 'error', 'passed']);
  // The refused plan ends without a run of its own, so there is no runId.
  expect(batch().entries[3]).toMatchObject({ failure: 'Gemini API key not set', runId: undefined });
  expect(new Set(ids.map(id => appStore.get(windowRunOf(id))?.sessionId)).size).toBe(5);
  const run = await getPlatform().data.testPlanRuns.get(batch().entries[4]!.runId!);
  // batchSeq counts from zero, so the fifth plan has 4.
  expect(run).toMatchObject({ testPlanId: ids[4], batchSeq: 4, status: 'passed' });
  await expectNothingRuns(ids);
});

/** When the user presses Stop, and what that leaves behind. */
test.each<[string, ActiveBatchRun['mode'], () => unknown, string[]]>([
  ['at once', 'sequential', () => {}, ['cancelled', 'cancelled', 'cancelled', 'cancelled', 'cancelled']],
  [
    'at once, side by side',
    'parallel',
    () => {},
    ['cancelled', 'cancelled', 'cancelled', 'cancelled', 'cancelled'],
  ],
  [
    'while the second plan is prepared',
    'sequential',
    () => expect.poll(() => statuses()[1], { interval: 1 }).toBe('running'),
    ['passed', 'cancelled', 'cancelled', 'cancelled', 'cancelled'],
  ],
  [
    'in the middle of the second run',
    'sequential',
    () => whenRunning(batch().entries[1]!.testPlanId),
    ['passed', 'cancelled', 'cancelled', 'cancelled', 'cancelled'],
  ],
  [
    'with three runs under way',
    'parallel',
    () => expect.poll(() => [statuses()[0], working()]).toEqual(['passed', 3]),
    ['passed', 'cancelled', 'cancelled', 'cancelled', 'cancelled'],
  ],
  ['after the end', 'parallel', () => {}, []],
])('a stop %s leaves nothing running', async (when, mode, moment, expected) => {
  const isLate = when === 'after the end';
  // For a stop after the end the plans must finish by themselves; otherwise they last long enough
  // to be caught at work.
  const slow = isLate ? 'Fine' : 'A slow plan';
  const { projectId, ids } = await newPlans('Pay', slow, slow, slow, slow);
  startBatch(projectId, ids, mode);
  if (isLate) await whenEnded();
  await moment();
  await stopBatch();
  expect(batch().status).toBe(isLate ? 'completed' : 'cancelled');
  // Plans that ended before the stop keep their result; the running ones and those never begun are
  // both cancelled.
  if (!isLate) expect(statuses()).toEqual(expected);
  await expectNothingRuns(ids);
  const started = runners.length;
  await new Promise(resolve => setTimeout(resolve, 50));
  // After 50 real milliseconds no plan that was still being prepared may have made a runner.
  expect(runners).toHaveLength(started);
});

test('a plan that is stopped, run anew or deleted does not hold up the others', async () => {
  const { projectId, ids } = await newPlans('A slow plan', 'A slow one', 'Deleted', 'Pay');
  const [stopped, anew, deleted] = ids as [string, string, string];
  startBatch(projectId, ids, 'sequential');
  await whenRunning(stopped);
  // The third plan is still pending here, so the batch has to pass over it when its turn comes.
  await appStore.set(deleteTestPlan, { projectId, testPlanId: deleted });
  await stopPlanRun(stopped);
  await whenRunning(anew);
  // Kept and not awaited, since the batch must end while this run goes on. It is awaited after its
  // stop.
  const own = startPlanRun(anew);
  await whenEnded();
  // The second reads cancelled because its run in the batch gave way to the user's own, which is
  // still under way below.
  expect(statuses()).toEqual(['cancelled', 'cancelled', 'cancelled', 'passed']);
  expect(batch().status).toBe('partial');
  await whenRunning(anew);
  await stopPlanRun(anew);
  await own;
  await expectNothingRuns(ids);
});

test.each(['sequential', 'parallel'] as const)(
  '%s: a plan that cannot start tells why, and keeps no other from it',
  async mode => {
    const { projectId, ids } = await newPlans('Pay', 'Impossible', 'Ship');
    startBatch(projectId, ids, mode);
    await whenEnded();
    expect(batch().status).toBe('partial');
    // The plan after the broken one still runs, also when they go one by one.
    expect(statuses()).toEqual(['passed', 'error', 'passed']);
    expect(batch().entries[1]?.failure).toBe('No room for a browser');
    await expectNothingRuns(ids);
  },
);

test('a batch whose window has gone tells how its plans ended, and which never ran', async () => {
  const { projectId, ids } = await newPlans('Pay', 'Ship', 'Refund', 'Return');
  const entries = ids.map((testPlanId, place) => ({
    ...{ testPlanId, testPlanTitle: '' },
    status: (['passed', 'running', 'running', 'pending'] as const)[place]!,
  }));
  const about = { batchRunId: 'batch-gone', projectId, mode: 'sequential', startedAt: 1 } as const;
  // The window went before it had heard of this end.
  await getPlatform().data.testPlanRuns.upsert({
    ...{ id: 'ended', projectId, testPlanId: ids[2]!, sessionId: '', batchRunId: about.batchRunId },
    ...{ status: 'passed', createdAt: 1, updatedAt: 1 },
  });
  // Puts a running batch into the store with no runner behind it, as a closed window would leave
  // it.
  appStore.set(batchRunAtom, { ...about, entries, status: 'running' });
  takeOverBatch();
  await whenEnded();
  // The first had already passed. The second was running and has no stored run, hence the error;
  // the third has a stored run that passed. The fourth was pending and counts as cancelled.
  expect(statuses()).toEqual(['passed', 'error', 'passed', 'cancelled']);
  expect(runners).toEqual([]);
});

test('a plan that a stopped batch never came to is as broken as before', async () => {
  const { projectId, ids } = await newPlans('A slow plan', 'It fails');
  // Gives the second plan a failed run from before the batch, to which its mark must return.
  await startPlanRun(ids[1]!);
  startBatch(projectId, ids, 'sequential');
  const marks = () => ids.map(id => appStore.get(planStateOf(id)));
  await expect.poll(marks).toEqual(['running', expect.objectContaining({ status: 'pending' })]);
  await whenRunning(ids[0]!);
  await stopBatch();
  // The plan that was running is cancelled. The other only waited, so it shows its old failure
  // again.
  await expect.poll(marks).toMatchObject([{ status: 'cancelled' }, { status: 'failed' }]);
});

test('another window stops a batch, and whoever runs it hears of that', async () => {
  const { projectId, ids } = await newPlans('A slow plan', 'Ship');
  startBatch(projectId, ids, 'sequential');
  await whenRunning(ids[0]!);
  const { batchRunId } = batch();
  const isUnderWay = () => batch().status === 'running';
  await stopElsewhere(batchRunId, isUnderWay, () => Promise.reject(new Error('It did not listen')));
  // Read without polling: the batch must have ended by the time stopElsewhere resolves.
  expect(statuses()).toEqual(['cancelled', 'cancelled']);
  await expectNothingRuns(ids);
});

test('a project that is deleted in the middle of its batch leaves no run behind', async () => {
  const { projectId, ids } = await newPlans('Pay', 'A slow plan', 'Ship');
  startBatch(projectId, ids, 'sequential');
  // By now the first plan has a finished run and the second a running one, and deleting the
  // project must remove both.
  await whenRunning(ids[1]!);
  await appStore.set(deleteProjectAction, projectId);
  expect(appStore.get(batchRunAtom)).toBeNull();
  expect(working()).toBe(0);
  expect(await getPlatform().data.testPlanRuns.list({ projectId })).toEqual([]);
  // Pay and the slow plan had a runner each; Ship must never get one.
  expect(runners).toHaveLength(2);
});
