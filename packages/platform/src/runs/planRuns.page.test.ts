/*
 * Checks how runs of a plan start, stop, get stored and are shown, with a ReplayRunner in the
 * agent's place. The platform starts once, and its records and the appStore then last through the
 * whole file, so tests take new plan ids or names of their own to stay apart. The runner factory,
 * by contrast, is set anew before each test, since some tests put in one that hangs or throws.
 * Most tests write a plan to the store, start it through startPlanRun, sendPlanMessage or a child
 * runner, and compare the atoms that pages read with the stored records. Where work goes on in the
 * background, they poll instead of waiting for a fixed time.
 */
import type { PlanStep, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { ReplayRunner } from '../../../../tests/stand/replay/replayRunner.ts';
import { setWebClient } from '../bridge/webClient.ts';
import {
  chatDraftOfSessionAtom,
  letDraftGo,
  returnLeavingDrafts,
  whileDraftLeaves,
} from '../chats/sending/chatDrafts.ts';
import { startPlatform } from '../lifeCycle/startPlatform.ts';
import { DEFAULT_SESSION_CONFIG } from '../projects/chatSessionConfig.ts';
import { projectFilesAtom } from '../projects/projectFiles.ts';
import { projectsAtom } from '../projects/projects.ts';
import { changeTestPlanAction, loadProjectTestPlansAction } from '../projects/testPlans.ts';
import { chatRepo } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { toastsAtom } from '../state/toasts.ts';
import { liveMessagesOf } from './followRunner.ts';
import { foreignHostOf, lastVerdictOf, readLastVerdictAction, standingFailureOf } from './lastVerdicts.ts';
import { latestRunOf, loadLatestRunAction } from './latestRuns.ts';
import { preparePlanRun } from './planChats.ts';
import { sendPlanMessage } from './planMessages.ts';
import { startPlanRun, stopPlanRun } from './planRuns.ts';
import { noteChildRunner, setRunners } from './runnerRegistry.ts';
import { endRunsCutOff, storeRun } from './runsUnderWay.ts';
import { getRunPhase, runsUnderWayAtom, startingTestPlanIdsAtom, windowRunOf } from './whatRuns.ts';

/**
 * Tests rely on the places: the first step's role is what "once as admin" overrides, the second is
 * the one edited during a run, and the criterion of the third is where a passed run leaves what it
 * has learned.
 */
const STEPS: PlanStep[] = [
  { type: 'setup', text: 'Sign in', authRole: 'login', credentialRole: 'member' },
  { type: 'action', text: 'Put the lamp into the cart' },
  { type: 'verify', text: 'Look at the total', criteria: [{ check: 'The total is right' }] },
];

/**
 * Those that the default factory has made in the current test, so that a test can count how many
 * still run.
 */
let runners: ReplayRunner[] = [];
beforeAll(async () => {
  await startPlatform();
});
// Tests that set a factory of their own do not put the old one back, so without this the next test
// would get a runner that hangs or throws.
beforeEach(() => {
  runners = [];
  setRunners(async session => {
    const runner = new ReplayRunner(session, 5);
    runners.push(runner);
    return runner;
  });
});

/**
 * Goes on counting through the file, because plans of earlier tests stay stored in the same
 * project.
 */
let plans = 0;
/**
 * Writes to the store directly and not through changeTestPlanAction, so the appStore hears nothing
 * of the new plan from here.
 */
async function newPlan(title: string, steps = STEPS): Promise<TestPlanRecord> {
  const id = `plan-${++plans}`;
  const plan = { id, projectId: 'p1', title, steps, createdAt: 1, updatedAt: 1 };
  await getPlatform().data.testPlans.upsert(plan);
  return plan;
}
const storedPlan = async (id: string) => (await getPlatform().data.testPlans.get(id))!;
const storedRuns = (testPlanId: string) => getPlatform().data.testPlanRuns.list({ testPlanId });

test('a run begins with the plan as it is stored, and learns without taking back what is edited meanwhile', async () => {
  const { id } = await newPlan('Buy a lamp');
  const edit = (text: string) =>
    appStore.set(changeTestPlanAction, {
      testPlanId: id,
      // Works on whatever is stored when the edit is applied, and touches the second step alone.
      // What a run has learned about the third survives it.
      edit: plan => ({
        ...plan,
        steps: plan.steps.map((step, place) => (place === 1 ? { ...step, text } : step)),
      }),
    });
  await edit('Put two lamps into the cart');
  // Not awaited, as the test has to look at the phases in between. The first one must be there at
  // once, before anything asynchronous has finished.
  const running = startPlanRun(id);
  expect(getRunPhase(id)).toBe('starting');
  await expect.poll(() => getRunPhase(id), { interval: 5 }).toBe('running');
  // Comes after the run has taken its copy of the plan. The record must therefore say two lamps,
  // and the stored plan three.
  await edit('Put three lamps into the cart');
  await running;

  const { run } = appStore.get(latestRunOf(id));
  expect(run).toMatchObject({ status: 'passed', terminationReason: 'completed' });
  expect(run?.stepResults?.[1]?.step?.text).toBe('Put two lamps into the cart');
  const plan = await storedPlan(id);
  expect(plan.steps[1]?.text).toBe('Put three lamps into the cart');
  // The run adds its finding to the plan as it is stored at the end. Had it written back its own
  // copy, the check above would find two lamps again.
  expect(plan.steps[2]?.criteria?.[0]?.grounding).toMatchObject({ status: 'candidate', greens: 1 });
  const sessionId = plan.chatSessionId!;
  // What the page shows live and what the chat has stored must agree in number and in order, or a
  // reload would change the conversation.
  const said = appStore.get(liveMessagesOf(sessionId)).map(message => message.id);
  expect(said).toEqual((await chatRepo.listMessages(sessionId)).map(message => message.id));
  await expect.poll(() => getRunPhase(id), { interval: 5 }).toBe('idle');
});

test('a run takes the file that a slow service has by now, and not the one from before', async () => {
  const { id } = await newPlan('Order by file', [{ type: 'action', text: 'Upload {{order.csv}}' }]);
  const file = { id: 'f1', name: 'order.csv', mimeType: 'text/csv', sizeBytes: 1, version: 1, updatedAt: 1 };
  const before = { ...file, r2Key: 'old', r2Url: 'https://files.test/old' };
  // The copy that filesFor falls back on when loading fails. If it were used, the address would
  // not carry version 2.
  appStore.set(projectFilesAtom, { p1: [before] });
  const answer = Promise.withResolvers<Response>();
  const fetch = vi.fn(() => answer.promise);
  setWebClient({ fetch });
  // Only setTimeout is faked, so promises and the store go on by themselves while the eight
  // seconds below pass at once.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const preparing = preparePlanRun(id);
  await vi.waitUntil(() => fetch.mock.calls.length > 0);
  // Time goes by before the service answers. A limit that gave up earlier would lead to the old
  // copy, and the last check would fail.
  await vi.advanceTimersByTimeAsync(8000);
  answer.resolve(Response.json({ files: [{ ...before, version: 2 }] }));
  vi.useRealTimers();
  const { plan } = await preparing;
  // The client is shared by the whole file, and later tests must not meet this fetch.
  setWebClient(undefined);
  expect(JSON.stringify(plan.steps)).toContain('?v=2');
});

test('a plan has one run: the next one ends it, and its late end changes nothing of the next', async () => {
  const { id } = await newPlan('A slow plan');
  const first = startPlanRun(id);
  await expect.poll(() => getRunPhase(id), { interval: 5 }).toBe('running');
  // Two starts in the same moment: the first run must end, and of these two no more than one may
  // be left with a running agent.
  const others = [startPlanRun(id), startPlanRun(id)];
  await first;
  await expect.poll(() => runners.filter(({ isRunning }) => isRunning), { interval: 5 }).toHaveLength(1);
  await expect.poll(() => getRunPhase(id), { interval: 5 }).toBe('running');
  // Each preparation links the plan to a fresh chat, so the run that is left must be the one whose
  // chat the plan names.
  expect(appStore.get(windowRunOf(id))?.sessionId).toBe((await storedPlan(id)).chatSessionId);

  await stopPlanRun(id);
  await Promise.all(others);
  expect(runners.some(({ isRunning }) => isRunning)).toBe(false);
  expect(getRunPhase(id)).toBe('idle');
  // The set leaves open how many of the runs got as far as a record. Those that did must all be
  // cancelled.
  expect(new Set((await storedRuns(id)).map(({ status }) => status))).toEqual(new Set(['cancelled']));
});

test('the run of a plan that somebody else deletes ends with it', async () => {
  const { id, projectId } = await newPlan('Deleted elsewhere');
  const running = startPlanRun(id);
  await expect.poll(() => getRunPhase(id), { interval: 5 }).toBe('running');
  // Reloading while the plan still exists must not end its run. This shows that the end further
  // down comes from the deletion.
  await appStore.set(loadProjectTestPlansAction, projectId);
  expect(getRunPhase(id)).toBe('running');
  // Deletes behind the appStore's back, as another user would. The window learns of it with the
  // next load.
  await getPlatform().data.testPlans.delete(id);
  await appStore.set(loadProjectTestPlansAction, projectId);
  await running;
  expect(await storedRuns(id)).toMatchObject([{ status: 'cancelled' }]);
});

/**
 * Makes a runner the way a lead agent does: with its own chat, made known by noteChildRunner, and
 * neither from the factory nor through startPlanRun.
 */
async function newChildRunner({ projectId }: TestPlanRecord) {
  const session = await chatRepo.createSession(projectId, DEFAULT_SESSION_CONFIG);
  return { session, runner: noteChildRunner(session.id, new ReplayRunner(session, 5)) };
}

test('a plan learns from a run that a lead agent has started', async () => {
  const plan = await newPlan('Buy a lamp');
  const { session, runner } = await newChildRunner(plan);
  await runner.startRun(session, plan);
  const { steps } = await storedPlan(plan.id);
  expect(steps[2]?.criteria?.[0]?.grounding).toMatchObject({ status: 'candidate', greens: 1 });
});

test('a run that a lead agent has started stops from the page of its plan', async () => {
  const plan = await newPlan('A slow plan');
  const { session, runner } = await newChildRunner(plan);
  const running = runner.startRun(session, plan);
  await expect.poll(() => appStore.get(latestRunOf(plan.id)).run?.status).toBe('running');
  // The set also holds plans whose run has long begun, whoever started it. sendPlanMessage looks
  // here to decide whether it must stop a run first.
  expect(appStore.get(startingTestPlanIdsAtom)).toContain(plan.id);
  await stopPlanRun(plan.id);
  expect(appStore.get(startingTestPlanIdsAtom)).not.toContain(plan.id);
  await running;
  expect(runner.isRunning).toBe(false);
  expect((await storedRuns(plan.id)).map(({ status }) => status)).toEqual(['cancelled']);
});

test('a stop does not wait for an agent that hangs, and its record tells of the stop', async () => {
  // Cleaning up fails as well, so the stop has to get by without the agent and without the
  // browser.
  const cleanupSession = vi.fn(() => Promise.reject(new Error('The browser has crashed')));
  vi.stubGlobal('desktopAPI', { computerUse: { cleanupSession } });
  class HangingRunner extends ReplayRunner {
    /**
     * A promise that never settles: whoever awaits it without a limit hangs with it.
     */
    override stop = () => new Promise<void>(() => {});
  }
  setRunners(async session => new HangingRunner(session, 5));
  const { id } = await newPlan('A slow plan');
  const running = startPlanRun(id);
  await expect.poll(() => appStore.get(latestRunOf(id)).run?.status).toBe('running');
  const { run } = appStore.get(latestRunOf(id));
  await stopPlanRun(id);
  await running;
  expect(cleanupSession).toHaveBeenCalledWith((await storedPlan(id)).chatSessionId);
  expect(getRunPhase(id)).toBe('idle');
  // The hanging agent reports late. This copy was taken before the stop and still says running,
  // with a newer updatedAt, and yet it must not replace the cancelled record.
  await storeRun({ ...run!, updatedAt: Date.now() });
  expect(await storedRuns(id)).toMatchObject([{ status: 'cancelled', terminationReason: 'user_stopped' }]);
  vi.unstubAllGlobals();
});

test('a run that may not begin says why, also to somebody who has gone elsewhere, and leaves the plan its chat', async () => {
  const { id } = await newPlan('They refuse it');
  // Gives the plan a chat with words in it, which the refused run has to hand back.
  await sendPlanMessage(id, 'What does it test?');
  const { chatSessionId } = await storedPlan(id);
  await startPlanRun(id);
  // Compared as a pair, so that two missing ids do not pass for the same chat.
  expect([chatSessionId, (await storedPlan(id)).chatSessionId]).toEqual([expect.any(String), chatSessionId]);
  expect(appStore.get(windowRunOf(id))?.failure).toMatch(/key not set/);
  expect(appStore.get(toastsAtom).at(-1)?.message).toMatch(/key not set/);
  expect(await storedRuns(id)).toEqual([]);
  expect(getRunPhase(id)).toBe('idle');
});

test('a run that is stopped while it is still prepared leaves the plan its chat, however late that ends', async () => {
  const { id } = await newPlan('Stopped early');
  await startPlanRun(id);
  const { chatSessionId } = await storedPlan(id);
  const { testPlans } = getPlatform().data;
  const answer = Promise.withResolvers<void>();
  const { get } = testPlans;
  // Holds up just the next read, which is the one that begins the preparation. Later reads, also
  // those of storedPlan, go to the real method.
  const reading = vi.spyOn(testPlans, 'get').mockImplementationOnce(async (...asked) => {
    await answer.promise;
    return get.apply(testPlans, asked);
  });
  const createSession = vi.spyOn(chatRepo, 'createSession');
  const running = startPlanRun(id);
  await expect.poll(() => reading).toHaveBeenCalled();
  await stopPlanRun(id);
  // Must resolve although the read is still held up: a stopped start does not wait for its
  // preparation.
  await running;
  answer.resolve();
  // The preparation cannot be called back. It goes on after the stop and still creates its chat,
  // after which the plan has to be led back to the earlier one.
  await expect.poll(() => createSession).toHaveResolved();
  await expect.poll(async () => (await storedPlan(id)).chatSessionId).toBe(chatSessionId);
  vi.restoreAllMocks();
});

test('"once as admin" runs the plan once with that account, and the saved plan keeps its own', async () => {
  // Set on the prototype, because the runner is not made until the message is sent.
  const startRun = vi.spyOn(ReplayRunner.prototype, 'startRun');
  const { id } = await newPlan('Buy a lamp');
  await sendPlanMessage(id, 'Run it once as admin');
  expect(startRun).toHaveBeenCalledOnce();
  // The agent counts steps from 1 and the run from 0, so listenTo takes one off: step 1 in its
  // message becomes index 0 here.
  const credentialRoleOverrides = [{ stepIndex: 0, credentialRole: 'admin' }];
  expect(startRun.mock.lastCall?.[2]).toMatchObject({ credentialRoleOverrides });
  expect((await storedPlan(id)).steps[0]?.credentialRole).toBe('member');

  // A question starts nothing, while the bare word does, whatever its case and the spaces around
  // it. Together with the run above that makes two.
  await sendPlanMessage(id, 'Why did it pass?');
  await sendPlanMessage(id, ' RUN ');
  expect(startRun).toHaveBeenCalledTimes(2);
});

test('a message that finds no agent goes back to where it was written', async () => {
  setRunners(async () => {
    throw new Error('No room for a browser');
  });
  const { id } = await newPlan('Buy a lamp');
  const draft = () => appStore.get(chatDraftOfSessionAtom)(id).text;
  await sendPlanMessage(id, 'Why did it fail?');
  expect(draft()).toBe('Why did it fail?');
  expect(appStore.get(toastsAtom).at(-1)?.message).toBe('No room for a browser');

  // As a window leaves it that is closed in the middle.
  const leaving = letDraftGo(id, { text: 'And now?', attachments: [] });
  // Another window still sends it.
  await whileDraftLeaves(leaving, returnLeavingDrafts);
  // While the message is still being sent, returnLeavingDrafts leaves it alone. Otherwise it would
  // be both sent and back in the box.
  expect(draft()).toBe('Why did it fail?');
  await returnLeavingDrafts();
  // A second call must not put the same text in twice.
  await returnLeavingDrafts();
  // The returned message goes before what is already in the box, with an empty line between them.
  expect(draft()).toBe('And now?\n\nWhy did it fail?');
});

test('a verdict that cannot be stored is shown all the same', async () => {
  const run = newRecord('unstored');
  await storeRun(run);
  const { testPlanRuns } = getPlatform().data;
  // Fails once, and for the verdict alone, as the beginning of the run has been stored above.
  const full = vi.spyOn(testPlanRuns, 'upsert').mockRejectedValueOnce(new Error('The disk is full'));
  // The caller still learns of the failure, but the atoms are up to date by then: the page shows
  // the verdict, and the plan no longer counts as running.
  await expect(storeRun({ ...run, status: 'failed', updatedAt: 2 })).rejects.toThrow('disk');
  full.mockRestore();
  expect(appStore.get(latestRunOf('unstored')).run?.status).toBe('failed');
  expect(appStore.get(startingTestPlanIdsAtom)).not.toContain('unstored');
});

/** Of a run that has just begun. The plan has the same id. */
const newRecord = (id: string): TestPlanV2Run => ({
  ...{ id, testPlanId: id, projectId: 'p1', sessionId: 's1', status: 'running' },
  ...{ createdAt: 1, updatedAt: 1, stepResults: [] },
});

test('a run whose window has gone has ended, and one that goes on in a window has not', async () => {
  // Written past storeRun and then noted as under way, which is what a window leaves behind when
  // it closes during a run.
  await getPlatform().data.testPlanRuns.upsert(newRecord('gone'));
  appStore.set(runsUnderWayAtom, { gone: 'gone' });
  await storeRun(newRecord('alive'));
  endRunsCutOff();
  await expect
    .poll(() => appStore.get(latestRunOf('gone')).run)
    .toMatchObject({ status: 'error', terminationReason: 'cut_off' });
  await appStore.set(loadLatestRunAction, 'alive');
  // Its updatedAt is 1, which is 1970, so age alone does not make a run stale as long as a window
  // holds it.
  expect(appStore.get(latestRunOf('alive'))).toMatchObject({ isStale: false, run: { status: 'running' } });
  await storeRun({ ...newRecord('alive'), status: 'passed', updatedAt: 2 });
  expect((await getPlatform().data.testPlanRuns.get('alive'))?.status).toBe('passed');
});

test('lists of runs are newest first and leave their messages where they are', async () => {
  const { testPlanRuns, projects } = getPlatform().data;
  const project = { id: 'many', name: 'Many', defaultUrl: '', createdAt: 1, updatedAt: 1 };
  await projects.upsert(project);
  // Odd numbers belong to plan t1 and even ones to t0. They are stored out of order below, so the
  // order of a list cannot come from that of writing.
  const run = (number: number): TestPlanV2Run => ({
    ...{ id: `r${number}`, testPlanId: `t${number % 2}`, projectId: 'many', sessionId: 's1' },
    ...{ status: 'passed', createdAt: number, updatedAt: number },
    messages: [{ id: 'm1', role: 'user', text: `Run ${number}`, timestamp: 1 }],
  });
  await testPlanRuns.bulkUpsert([3, 1, 4, 2, 5].map(run));
  const ids = async (query: Record<string, string>) => (await testPlanRuns.list(query)).map(({ id }) => id);
  // Newest first gives r5, r4, r3, r2, r1. Offset 1 skips r5, and limit 2 takes r4 and r3.
  expect(await ids({ projectId: 'many', limit: '2', offset: '1' })).toEqual(['r4', 'r3']);
  expect(await ids({ testPlanId: 't1' })).toEqual(['r5', 'r3', 'r1']);
  expect(await ids({ projectId: 'many', testPlanId: 't0', limit: '1' })).toEqual(['r4']);

  const [newest] = await testPlanRuns.list({ projectId: 'many' });
  expect(newest).not.toHaveProperty('messages');
  // A record from a list has no messages. Writing it back must keep the stored ones, or each such
  // change would wipe a conversation.
  await testPlanRuns.upsert({ ...newest!, summary: 'Seen' });
  expect(await testPlanRuns.get('r5')).toMatchObject({ summary: 'Seen', messages: [{ text: 'Run 5' }] });

  // Deleting the project takes the messages of its runs along: the same id, written again under
  // another project, must not find them.
  await projects.delete('many');
  await testPlanRuns.upsert({ ...newest!, projectId: 'other' });
  expect(await testPlanRuns.get('r5')).not.toHaveProperty('messages');
});

test('a list does not go on showing a pass when a run in another window has failed since', async () => {
  const { id } = await newPlan('Buy a lamp');
  await startPlanRun(id);
  await appStore.set(readLastVerdictAction, id);
  // A failure that still stands goes before the newest verdict, so a later pass elsewhere does not
  // hide it.
  const verdict = () =>
    (appStore.get(standingFailureOf(id)) ?? appStore.get(lastVerdictOf(id)).newest)?.status;
  expect(verdict()).toBe('passed');
  // One millisecond ahead, so that this run is newer than the one that has just passed even within
  // the same tick.
  const now = Date.now() + 1;
  const failed = { ...(await storedRuns(id))[0]!, id: 'elsewhere', createdAt: now, updatedAt: now };
  await getPlatform().data.testPlanRuns.upsert({ ...failed, status: 'failed' });
  const newValue = JSON.stringify([id, failed.id]);
  // Browsers send storage events to the other windows and not to the one that writes, so the test
  // plays the other window itself.
  dispatchEvent(new StorageEvent('storage', { key: 'cache:endedRun', newValue }));
  await expect.poll(verdict).toBe('failed');
});

// Runs are told oldest first. A pass clears an earlier failure on the project's own address and
// layout, and also one on a foreign host, but a pass on staging or in another layout leaves the
// shop's failure standing.
test.each([
  ['failed on shop, passed on staging', 'shop'],
  ['failed on shop in mobile, passed on shop', 'shop'],
  ['failed on staging, passed on shop', undefined],
  ['failed on shop, passed on shop', undefined],
  ['passed on shop, failed on staging', 'staging'],
])('a plan of the shop has %s: what still counts is its failure on %s', async (story, failsAt) => {
  const { id, projectId } = await newPlan('Buy a lamp');
  const about = { createdAt: 1, updatedAt: 1 };
  appStore.set(projectsAtom, [{ ...about, id: projectId, name: 'Shop', defaultUrl: 'https://shop.test/' }]);
  for (const [place, run] of story.split(', ').entries()) {
    // "failed on shop in mobile" gives failed, shop and mobile, skipping "on" and "in". Without a
    // layout it is big_laptop.
    const [status, , host, , layout = 'big_laptop'] = run.split(' ');
    const of = { id: `${id}-${place}`, testPlanId: id, projectId, sessionId: 's', status, layout };
    const at = { place: `https://${host}.test`, createdAt: place + 1, updatedAt: place + 1 };
    await getPlatform().data.testPlanRuns.upsert({ ...of, ...at } as TestPlanV2Run);
  }
  await appStore.set(readLastVerdictAction, id);
  const failure = appStore.get(standingFailureOf(id));
  expect(failure?.place).toBe(failsAt && `https://${failsAt}.test`);
  // The shop is the project's default address, so a failure there names no foreign host, while one
  // on staging does.
  expect(failure && foreignHostOf(failure)).toBe(failsAt === 'staging' ? 'staging.test' : undefined);
});
