/*
 * Tests in a page how runs and batches keep a project to one user at a time, and how their records
 * reach a service that fails, stalls or answers late. The app under test is signed in as Ben,
 * while Anna's records are put straight into the stand service as if they came from another
 * machine. Most checks go through storeRun; others start whole runs or batches with replayed
 * agents. Each test gets a new stand, cache and platform, but appStore and the id counter live on
 * through all of them.
 */
import type { BatchRunRecord, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ReplayRunner } from '../../../../tests/stand/replay/replayRunner.ts';
import { answerPage } from '../../../../tests/stand/service/inPage.ts';
import { json, StandService, silence } from '../../../../tests/stand/service/service.ts';
import { clientOf } from '../bridge/standClient.fixture.ts';
import { setWebClient } from '../bridge/webClient.ts';
import { createEntityRepositories, deleteCloudCache } from '../records/index.ts';
import { createPlatform } from '../services/PlatformProvider.ts';
import { getPlatform, setPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { startBatch } from './batches.ts';
import { latestRunOf, loadLatestRunAction } from './latestRuns.ts';
import { type PlanRunEnd, runPlan } from './planRuns.ts';
import { setRunners } from './runnerRegistry.ts';
import { endRunsCutOff, storeRun } from './runsUnderWay.ts';
import { batchRunAtom, runsUnderWayAtom } from './whatRuns.ts';

const times = { createdAt: 1, updatedAt: 1 };
/**
 * Never reset, so that no two tests share a run id, although they share appStore.
 */
let runs = 0;
let stand: StandService;

beforeEach(async () => {
  await deleteCloudCache();
  stand = new StandService();
  answerPage(stand);
  const client = clientOf(stand, 'Ben');
  setWebClient(client);
  setPlatform(createPlatform(createEntityRepositories(client, () => {})).service);
  // Anna owns the project and shares it, so that Ben can run its plans too.
  const project = { ...times, id: 'p1', name: 'Lamp shop', orgShared: true };
  stand.records.put(stand.accounts.named('Anna'), 'projects', project);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  setWebClient(undefined);
  stand.demandRightUse();
});

/**
 * A run that has just begun. Pass an earlier or later time to make it look old, or written by a
 * clock that is ahead; createdAt and updatedAt start out equal.
 */
const newRun = (now = Date.now()): TestPlanV2Run => ({
  ...{ createdAt: now, updatedAt: now },
  id: `run-${++runs}`,
  testPlanId: 'plan',
  projectId: 'p1',
  sessionId: 'chat',
  status: 'running',
  stepResults: [],
});
const storedRuns = () => stand.records.all<TestPlanV2Run>('test-plan-runs').map(({ id }) => id);

test('while a colleague’s run holds the project, another is refused with their name and leaves nothing', async () => {
  const held = newRun();
  stand.records.put(stand.accounts.named('Anna'), 'test-plan-runs', held);
  const refused = newRun();
  await expect(storeRun(refused)).rejects.toThrow('a run in progress, started by Anna');
  expect(storedRuns()).toEqual([held.id]);

  // The same record is put again with an end, which frees the project for the next run.
  held.status = 'passed';
  stand.records.put(stand.accounts.named('Anna'), 'test-plan-runs', held);
  const admitted = newRun();
  await storeRun(admitted);
  await storeRun({ ...admitted, status: 'passed' });
  // Polled, because the record may reach the service only after storeRun has resolved.
  await expect.poll(storedRuns).toEqual([held.id, admitted.id]);
});

test('a failed run counts, although an earlier pass comes from a machine whose clock is ahead', async () => {
  const plan = 'run by two machines';
  // 3,600,000 ms put this pass an hour into the future, so by its own createdAt it would be newer
  // than the run that fails below.
  const passed = { ...newRun(Date.now() + 3_600_000), testPlanId: plan, status: 'passed' as const };
  stand.records.put(stand.accounts.named('Anna'), 'test-plan-runs', passed);
  await appStore.set(loadLatestRunAction, plan);
  const run = { ...newRun(), testPlanId: plan };
  await storeRun(run);
  const latest = () => appStore.get(latestRunOf(plan)).run;
  // Stores the run once more with a later updatedAt and tells which run now speaks for the plan.
  // It is repeated until that is the new one.
  const stepOn = async () => {
    await storeRun({ ...run, updatedAt: Date.now() });
    return latest()?.id;
  };
  await expect.poll(stepOn).toBe(run.id);
  await storeRun({
    ...run,
    status: 'failed',
    endedAt: run.createdAt + 5000,
    updatedAt: run.createdAt + 5000,
  });
  await appStore.set(loadLatestRunAction, plan);
  expect(latest()).toMatchObject({ id: run.id, status: 'failed' });
  // Compares the distance and not the times themselves: however the run is placed after the
  // earlier pass, it must still have lasted 5000 ms.
  expect(latest()!.endedAt! - latest()!.createdAt).toBe(5000);
});

test('a closed laptop keeps nobody out of the project for long, and a long run does', async () => {
  const anna = stand.accounts.named('Anna');
  const hourAgo = Date.now() - 3_600_000;
  const batch = { ...times, id: 'closed', projectId: 'p1', status: 'running', mode: 'sequential' };
  stand.records.put(anna, 'batch-runs', batch);
  // Begun an hour ago as part of the batch; the steps below vary only when it was last written.
  const left = { ...newRun(hourAgo), batchRunId: batch.id };
  // The last of them is written down only when it begins and when it ends.
  for (const updatedAt of [Date.now() - 300_000, hourAgo]) {
    // Both cases still hold the project: a run written five minutes ago, and one whose updatedAt
    // equals its createdAt, which has been silent for an hour but may come from a machine that
    // writes no more in between.
    stand.records.put(anna, 'test-plan-runs', { ...left, updatedAt });
    await expect(storeRun(newRun())).rejects.toThrow('a batch in progress, started by Anna');
  }

  // Now updatedAt is a minute after createdAt, so this machine did write along the way and has
  // then been silent for 59 minutes. Such a run is given up, and its batch with it.
  stand.records.put(anna, 'test-plan-runs', { ...left, updatedAt: hourAgo + 60_000 });
  const admitted = newRun();
  await storeRun(admitted);
  const records = (['test-plan-runs', 'batch-runs'] as const).flatMap(kind =>
    stand.records.all<TestPlanV2Run>(kind),
  );
  // Looks an id up among runs and batches alike, since both kinds were put into one list.
  const statusOf = ({ id: own }: { id: string }) => records.find(({ id }) => id === own)?.status;
  expect([left, batch, admitted].map(statusOf)).toEqual(['error', 'error', 'running']);
  await storeRun({ ...admitted, status: 'passed' });
});

test('a colleague’s run holds the project only as long as it is shared', async () => {
  const anna = stand.accounts.named('Anna');
  const shareWithOthers = (orgShared: boolean) =>
    stand.records.put(stand.accounts.named('Ben'), 'projects', {
      ...{ ...times, id: 'own', name: 'Bulb shop' },
      orgShared,
    });
  // What this machine has read before it was shared tells nothing, also while the service does not.
  shareWithOthers(false);
  // Reads the project while it is unshared, so that an outdated answer is at hand when the service
  // refuses to give a new one.
  await getPlatform().data.projects.get('own');
  shareWithOthers(true);
  // Only reading this project fails. Returning undefined leaves every other request to the stand's
  // usual answer.
  stand.disturb = ({ method, path }) =>
    method === 'GET' && path.endsWith('/projects/own') ? json({}, 503) : undefined;
  const held = { ...newRun(), projectId: 'own', ranBy: anna.id };
  stand.records.put(anna, 'test-plan-runs', held);
  await expect(storeRun({ ...newRun(), projectId: 'own' })).rejects.toThrow('started by Anna');
  stand.disturb = () => undefined;

  shareWithOthers(false);
  // Anna can no longer write the end of her own run once the project is not shared, so Ben's next
  // run has to end it for her.
  expect(() => stand.records.put(anna, 'test-plan-runs', { ...held, status: 'passed' })).toThrow('not owned');
  const admitted = { ...newRun(), projectId: 'own' };
  await storeRun(admitted);
  const stored = stand.records.all<TestPlanV2Run>('test-plan-runs').find(({ id }) => id === held.id);
  expect(stored).toMatchObject({
    status: 'error',
    errorMessage: expect.stringContaining('no longer shared'),
  });
  await storeRun({ ...admitted, status: 'passed' });
});

test('a run lives for everybody else however long its agent waits for its model', async () => {
  // Only intervals are faked: expect.poll and the requests go on in real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const run = newRun();
  await storeRun(run);
  // Taken before the spy is set, as the replacement would otherwise call itself.
  const { now } = Date;
  vi.spyOn(Date, 'now').mockImplementation(() => now() + 10 * 60_000);
  // Lets the interval fire that renews the record. Nobody calls storeRun here, yet updatedAt must
  // follow the clock that was moved ten minutes ahead.
  vi.advanceTimersByTime(30_000);
  const stored = () => stand.records.all<TestPlanV2Run>('test-plan-runs').find(({ id }) => id === run.id)!;
  await expect.poll(() => stored().updatedAt - run.updatedAt).toBeGreaterThan(9 * 60_000);
  await storeRun({ ...run, status: 'passed' });
  await expect.poll(() => stored().status).toBe('passed');
});

test('a run that its computer has slept through says nothing of the app', async () => {
  const plan: TestPlanRecord = {
    ...times,
    id: 'slept',
    projectId: 'p1',
    title: 'A slow one',
    steps: [{ type: 'action', text: 'Pay' }],
  };
  stand.records.put(stand.accounts.named('Anna'), 'test-plans', plan);
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  setRunners(async session => new ReplayRunner(session, 200));
  const running = runPlan(plan.id);
  const stored = () =>
    stand.records.all<TestPlanV2Run>('test-plan-runs').find(({ testPlanId }) => testPlanId === plan.id);
  // The clock may jump only once the run has its record; before that there would be nothing to
  // have slept through.
  await expect.poll(stored).toBeDefined();
  const { now } = Date;
  // The clock leaps 40 minutes while the intervals move by only 30 seconds, which is how a
  // sleeping computer looks to the page.
  vi.spyOn(Date, 'now').mockImplementation(() => now() + 40 * 60_000);
  vi.advanceTimersByTime(30_000);
  await running;
  const errorMessage = expect.stringContaining('slept for 40 minutes');
  await expect.poll(stored).toMatchObject({ status: 'error', errorMessage });
});

test('no teammate begins between the plans of a batch, whose runs belong together', async () => {
  const anna = stand.accounts.named('Anna');
  const ids = ['first', 'second'];
  for (const id of ids) {
    const plan: TestPlanRecord = { ...times, id, projectId: 'p1', title: id, steps: [] };
    stand.records.put(anna, 'test-plans', plan);
  }
  const begin = () => stand.records.put(anna, 'test-plan-runs', newRun());
  setRunners(async session => {
    // Each plan gets its agent when the one before it has ended.
    expect(begin).toThrow('PROJECT_RUN_IN_PROGRESS');
    return new ReplayRunner(session, 5);
  });
  startBatch('p1', ids, 'sequential');
  await expect.poll(() => appStore.get(batchRunAtom)?.status).toBe('completed');
  const { batchRunId } = appStore.get(batchRunAtom)!;
  const ofBatch = stand.records.all<TestPlanV2Run>('test-plan-runs').filter(run => run.batchRunId);
  expect(ofBatch.map(run => run.batchRunId)).toEqual([batchRunId, batchRunId]);
  // The window knows of the end before the service may have stored it, so the stored record is
  // awaited separately.
  await expect.poll(() => stand.records.all<BatchRunRecord>('batch-runs')[0]?.status).toBe('completed');
  // Throws, and so fails the test, if the finished batch still held the project.
  begin();
});

test('a batch whose end the service is too busy to take keeps nobody out for good', async () => {
  const plan: TestPlanRecord = { ...times, id: 'pay', projectId: 'p1', title: 'Pay', steps: [] };
  stand.records.put(stand.accounts.named('Anna'), 'test-plans', plan);
  setRunners(async session => {
    // Set when the agent is made, so the batch has begun by then and it is the record of its end
    // that meets the 429.
    stand.disturb = ({ path }) => (path.includes('/batch-runs/') ? json({}, 429) : undefined);
    return new ReplayRunner(session, 5);
  });
  // Waits until the batch has been sent twice. The second request is still refused, despite the
  // name.
  const whenTaken = () =>
    expect.poll(() => stand.requests.filter(each => /PUT .*batch-runs/.test(each)).length).toBe(2);
  startBatch('p1', ['pay'], 'sequential');
  await whenTaken();
  stand.disturb = () => undefined;
  // Must be admitted although the end of the batch was refused, and that end must still arrive as
  // completed.
  await storeRun({ ...newRun(), testPlanId: 'pay' });
  await expect
    .poll(() => stand.records.all<BatchRunRecord>('batch-runs').map(({ status }) => status))
    .toEqual(['completed']);
});

test('whoever comes next ends the run of a closed window, and its batch', async () => {
  const anna = stand.accounts.named('Anna');
  const batch = { ...times, id: 'batch-left', projectId: 'p1', status: 'running', mode: 'sequential' };
  stand.records.put(anna, 'batch-runs', batch);
  const left = { ...newRun(), batchRunId: batch.id };
  stand.records.put(anna, 'test-plan-runs', left);
  // Makes the run look like one that this window had under way before it was closed.
  appStore.set(runsUnderWayAtom, { [left.id]: left.testPlanId });
  endRunsCutOff();
  // Runs come before batches, so the two statuses are that of the run and that of its batch.
  const statuses = () =>
    [
      ...stand.records.all<TestPlanV2Run>('test-plan-runs'),
      ...stand.records.all<BatchRunRecord>('batch-runs'),
    ]
      .filter(({ id }) => id === left.id || id === batch.id)
      .map(({ status }) => status);
  await expect.poll(statuses).toEqual(['error', 'error']);
});

test.each([
  ['fails', () => json({}, 503)],
  ['says nothing', silence],
])('a service that %s stops no run', async (_, answer) => {
  stand.disturb = answer;
  // The faked timeouts move on by themselves, 1000 ms at a time, so that waiting for a silent
  // service ends without the test advancing the clock.
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout'],
    shouldAdvanceTime: true,
    advanceTimeDelta: 1000,
  });
  const run = newRun();
  // There is no expectation: the test fails if either call of storeRun rejects or never resolves.
  await storeRun(run);
  stand.disturb = () => undefined;
  await storeRun({ ...run, status: 'passed' });
});

test('a run stays ended when the service answers only then what was sent before it', async () => {
  const { setTimeout: wait } = window;
  // Makes the timeouts of the app twenty times shorter: a delay of 10 seconds takes 500 ms. The
  // real one is kept as wait.
  vi.stubGlobal('setTimeout', (work: () => void, delay = 0) => wait(work, delay / 20));
  const before = newRun();
  await storeRun(before);
  const answers = Promise.withResolvers<undefined>();
  // Holds back each PUT from here on until answers resolves; then it is handled as usual.
  stand.disturb = ({ method }) => (method === 'PUT' ? answers.promise : undefined);
  await storeRun({ ...before, status: 'passed' });
  const run = newRun();
  await storeRun(run);
  // From now on only requests that name the first run are held, so the end of the second overtakes
  // what was sent for it earlier.
  stand.disturb = ({ path }) => (path.includes(before.id) ? answers.promise : undefined);
  await storeRun({ ...run, status: 'failed' });
  const stored = ({ id: own }: TestPlanV2Run) =>
    stand.records.all<TestPlanV2Run>('test-plan-runs').find(({ id }) => id === own)?.status;
  await expect.poll(() => stored(run)).toBe('failed');
  answers.resolve(undefined);
  await expect.poll(() => stored(before)).toBe('passed');
  // 300 real milliseconds cover delays of up to 6 seconds in the app, time enough for a late
  // record to overwrite the end if it could.
  await new Promise(resolve => wait(resolve, 300));
  expect(stored(run)).toBe('failed');
});

test('a service that takes requests and answers none delays a run by seconds, and nothing is lost', async () => {
  const plan: TestPlanRecord = { ...times, id: 'known', projectId: 'p1', title: 'Pay', steps: [] };
  stand.records.put(stand.accounts.named('Anna'), 'test-plans', plan);
  setRunners(async session => new ReplayRunner(session, 5));
  // A first run while the service answers, so that the plan has been read before everything falls
  // silent.
  await runPlan(plan.id);
  stand.disturb = silence;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const begun = Date.now();
  let end: PlanRunEnd | undefined;
  void runPlan(plan.id).then(ended => {
    end = ended;
  });
  // Each round moves the faked clock by 500 ms and then waits for a real frame, in which work that
  // depends on no timer can proceed.
  while (!end) {
    await vi.advanceTimersByTimeAsync(500);
    await new Promise(requestAnimationFrame);
  }
  expect(end).toMatchObject({ status: 'passed', run: { status: 'passed' } });
  // Measured on the faked clock: the run has to end within 119 rounds of 500 ms.
  expect(Date.now() - begun).toBeLessThan(60_000);
});
