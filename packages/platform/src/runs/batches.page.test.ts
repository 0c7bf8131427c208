import type { TestPlanRecord } from '@zorvanta/shared-types';
import { beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import { ReplayRunner } from '../../../../tests/stand/replay/replayRunner.ts';
import { deleteProjectAction } from '../lifeCycle/deleteProject.ts';
import { deleteTestPlan } from '../lifeCycle/deleteTestPlan.ts';
import { startPlatform } from '../lifeCycle/startPlatform.ts';
import { loadProjectTestPlansAction } from '../projects/testPlans.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { toastsAtom } from '../state/toasts.ts';
import { startBatch, stopBatch } from './batches.ts';
import { startPlanRun, stopPlanRun } from './planRuns.ts';
import { setRunners } from './runnerRegistry.ts';
import { type ActiveBatchRun, batchRunAtom, getRunPhase, windowRunOf } from './whatRuns.ts';

let runners: ReplayRunner[] = [];
beforeAll(async () => {
  await startPlatform();
});
beforeEach(async () => {
  await stopBatch();
  runners = [];
  setRunners(async session => {
    if (session.title.includes('Impossible')) throw new Error('No room for a browser');
    const runner = new ReplayRunner(session, 5);
    runners.push(runner);
    return runner;
  });
});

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

const batch = () => appStore.get(batchRunAtom)!;
const statuses = () => batch().entries.map(({ status }) => status);
const whenEnded = () => expect.poll(() => batch().status).not.toBe('running');
const whenRunning = (id: string) => expect.poll(() => getRunPhase(id)).toBe('running');
const working = () => runners.filter(({ isRunning }) => isRunning).length;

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
  startBatch(projectId, ids.toReversed(), mode);
  expect(ids.slice(1).map(getRunPhase)).toEqual(Array(4).fill('pending'));
  let widest = 0;
  onTestFinished(
    appStore.sub(batchRunAtom, () => {
      widest = Math.max(widest, statuses().filter(status => status === 'running').length);
    }),
  );
  await whenEnded();
  expect(widest).toBe(most);
  expect(batch()).toMatchObject({ status: 'partial', projectId });
  expect(statuses()).toEqual(['passed', 'failed', 'blocked', 'error', 'passed']);
  expect(batch().entries[3]).toMatchObject({ failure: 'Gemini API key not set', runId: undefined });
  expect(new Set(ids.map(id => appStore.get(windowRunOf(id))?.sessionId)).size).toBe(5);
  const run = await getPlatform().data.testPlanRuns.get(batch().entries[4]!.runId!);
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
  const slow = isLate ? 'Fine' : 'A slow plan';
  const { projectId, ids } = await newPlans('Pay', slow, slow, slow, slow);
  startBatch(projectId, ids, mode);
  if (isLate) await whenEnded();
  await moment();
  await stopBatch();
  expect(batch().status).toBe(isLate ? 'completed' : 'cancelled');
  if (!isLate) expect(statuses()).toEqual(expected);
  await expectNothingRuns(ids);
  const started = runners.length;
  await new Promise(resolve => setTimeout(resolve, 50));
  expect(runners).toHaveLength(started);
});

test('a plan that is stopped, run anew or deleted does not hold up the others', async () => {
  const { projectId, ids } = await newPlans('A slow plan', 'A slow one', 'Deleted', 'Pay');
  const [stopped, anew, deleted] = ids as [string, string, string];
  startBatch(projectId, ids, 'sequential');
  await whenRunning(stopped);
  await appStore.set(deleteTestPlan, { projectId, testPlanId: deleted });
  await stopPlanRun(stopped);
  await whenRunning(anew);
  const own = startPlanRun(anew);
  await whenEnded();
  expect(statuses()).toEqual(['cancelled', 'cancelled', 'cancelled', 'passed']);
  expect(batch().status).toBe('partial');
  await whenRunning(anew);
  await stopPlanRun(anew);
  await own;
  await expectNothingRuns(ids);
});

test('a plan that cannot start ends those in turn, which keep their verdicts, and none side by side', async () => {
  const { projectId, ids } = await newPlans('Pay', 'Impossible', 'Ship');
  startBatch(projectId, ids, 'sequential');
  await whenEnded();
  expect(batch()).toMatchObject({ status: 'error', entries: [{ status: 'passed' }, {}, {}] });
  expect(batch().entries[1]?.failure).toBe('No room for a browser');
  expect(statuses()).toEqual(['passed', 'error', 'cancelled']);
  expect(appStore.get(toastsAtom).at(-1)?.message).toBe('Batch run failed: No room for a browser');
  await expectNothingRuns(ids);

  startBatch(projectId, ids, 'parallel');
  await whenEnded();
  expect(statuses()).toEqual(['passed', 'error', 'passed']);
});

test('a project that is deleted in the middle of its batch leaves no run behind', async () => {
  const { projectId, ids } = await newPlans('Pay', 'A slow plan', 'Ship');
  startBatch(projectId, ids, 'sequential');
  await whenRunning(ids[1]!);
  await appStore.set(deleteProjectAction, projectId);
  expect(appStore.get(batchRunAtom)).toBeNull();
  expect(working()).toBe(0);
  expect(await getPlatform().data.testPlanRuns.list({ projectId })).toEqual([]);
  expect(runners).toHaveLength(2);
});
