// What becomes of work on an engine while its page is apart from it, and when several pages want the same.
import type { BatchRunRecord, CredentialRecord, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { json } from '../../../../tests/stand/service/service.ts';
import { saveCredentialAction } from '../projects/credentials.ts';
import { loadProjectTestPlansAction } from '../projects/testPlans.ts';
import { chatRepo } from '../records/index.ts';
import { startBatch, stopBatch } from '../runs/batches.ts';
import { type PlanRunEnd, runPlan } from '../runs/planRuns.ts';
import { planStateOf } from '../runs/planStates.ts';
import { batchMemoryAtom, batchRunAtom } from '../runs/whatRuns.ts';
import { appStore } from '../state/appStore.ts';
import {
  ADDRESS,
  afterEvents,
  endEngineStage,
  idsOf,
  newPlan,
  openChat,
  saidBy,
  stand,
  startEngineStage,
  works,
} from './engineStage.fixture.ts';
import { resumeRemoteWork } from './startRemoteEngine.ts';
import { WebAgentRuntime } from './webAgentRuntime.ts';
import { WebBatchRuntime } from './webBatchRuntime.ts';

beforeEach(startEngineStage);
afterEach(endEngineStage);

/**
 * Matching goes by the end of the text, so '/credentials' finds requests to the engine and to the
 * web service alike; a test that means only one of them has to filter further.
 */
const asked = (end: string) => stand.requests.filter(request => request.endsWith(end));

/** For the page alone. The engine and the web service hear of each other. */
function loseNetwork(): () => void {
  // This has to be in place before the open connections are cut below, or a page that connects
  // again at once would get through. Each new connection is cut as soon as it is asked for.
  const connect = vi
    .spyOn(stand.engine, 'connect')
    .mockImplementation((_address, _protocol, { cut }) => cut());
  // Fetch rejects with a TypeError when there is no network, while an HTTP error status would
  // still be an answer. Code that tells the two apart sees the right one here.
  stand.disturb = () => Promise.reject(new TypeError('Failed to fetch'));
  for (const work of stand.engine.sessions.values()) work.cut();
  // Undoing it only lifts the barrier and connects nothing, so whatever arrives afterwards shows
  // that the page has tried again by itself.
  return () => {
    connect.mockRestore();
    stand.disturb = () => undefined;
  };
}

/** On a busy machine hours would pass while the page stores a message, so each step of the clock waits for that. */
async function passTimeUntil(isOver: () => boolean, stepMs = 3000): Promise<void> {
  // The condition is looked at before each step, so nothing passes when it already holds. There is
  // no limit in here: a condition that never comes true ends with the timeout of the test.
  while (!isOver()) {
    await vi.advanceTimersByTimeAsync(stepMs);
    await chatRepo.listMessages('none');
    // Animation frames are not among the faked timers, so this waits for a real one and lets the
    // page catch up.
    await new Promise(requestAnimationFrame);
  }
}

test('after minutes without a network, what has ended meanwhile arrives, and healthy work goes on', async () => {
  const { session, agent } = await openChat();
  const plan = newPlan(2);
  const haveBoth = Promise.withResolvers<void>();
  // Whichever work comes first is held until the second exists, so that neither is far ahead when
  // the network goes.
  afterEvents(() => (works.length === 2 ? haveBoth.resolve() : haveBoth.promise));
  // At a minute for each step, about five steps fit into the 300,000 ms without a network: enough
  // for one work to finish, too few for the other.
  stand.engine.stepMs = 60_000;
  const errors: string[] = [];
  agent.on('session:error', ({ error }) => errors.push(error));
  // The list is explicit because passTimeUntil needs real animation frames; with those faked as
  // well its loop would hang. Date is in it so that lostAt and the timers share one clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
  const sending = agent.sendMessage(session, 'Look at the search');
  let end: PlanRunEnd | undefined;
  // Awaiting the run here would block for good, since the clock moves only through passTimeUntil.
  // Until the run resolves, `end` stays undefined, which the checks below read as still running.
  void runPlan(plan.id).then(ended => {
    end = ended;
  });
  await passTimeUntil(() => works.length === 2, 15);
  await passTimeUntil(() => works.every(({ frames }) => frames.length > 4));
  const findNetwork = loseNetwork();
  const lostAt = Date.now();
  // With steps of 3000 ms, 100 of them reach exactly 300,000, which is not yet more, so the loop
  // takes 101.
  await passTimeUntil(() => Date.now() > lostAt + 300_000);
  // Work on the chat has wound up by now and that on the plan has not, but the page knows of
  // neither: it still takes the agent for running and has no end of the run.
  expect([agent.isRunning, end, works.map(({ stopping }) => stopping !== undefined)]).toEqual([
    ...[true, undefined],
    [true, false],
  ]);
  findNetwork();
  await passTimeUntil(() => end !== undefined && !agent.isRunning);
  await sending;
  expect([end?.status, end?.failure]).toEqual(['passed', undefined]);
  expect(idsOf(await chatRepo.listMessages(session.id))).toEqual(idsOf(saidBy(works[0]!)));
  // The outage must neither show up as an error nor make the page stop work that is healthy.
  expect([errors, asked('/stop')]).toEqual([[], []]);
});

test('what the engine has begun goes on, although the network broke before it could say so', async () => {
  const { session, agent } = await openChat();
  const [plan, inBatch] = [newPlan(2), newPlan(3)];
  afterEvents(() => {});
  stand.engine.stepMs = 300;
  const lost: string[] = [];
  // The engine has already acted when this is called; throwing takes only the answer from the
  // page. Each kind of request loses its first answer, and a later one of the same kind passes
  // because its ending is in `lost`.
  stand.afterAnswer = ({ path }) => {
    // The slash belongs to the match, so a path that ends in '/batch-run' gives '/batch-run' and
    // is not mistaken for '/run'.
    const end = /\/(?:message|run|batch-run)$/.exec(path)?.[0];
    if (!end || lost.includes(end)) return;
    lost.push(end);
    // An open connection would tell the page that the work has begun, so it has to go together
    // with the answer.
    for (const work of works) if (path.includes(work.id)) work.cut();
    throw new TypeError('Failed to fetch');
  };
  const errors: string[] = [];
  agent.on('session:error', ({ error }) => errors.push(error));
  await appStore.set(loadProjectTestPlansAction, inBatch.projectId);
  startBatch(inBatch.projectId, [inBatch.id], 'sequential');
  const sending = agent.sendMessage(session, 'Look at the search');
  const end = await runPlan(plan.id);
  await sending;
  await expect.poll(() => appStore.get(batchRunAtom)?.status).toBe('completed');
  // No ending is noted twice, so three entries mean that the message, the run and the batch each
  // lost an answer. Without this the test could pass undisturbed.
  expect(lost).toHaveLength(3);
  expect([end.status, end.failure, errors, asked('/stop')]).toEqual(['passed', undefined, [], []]);
  // Three works begin side by side here, so their order says nothing and the one of the chat is
  // found by its session.
  const work = works.find(({ request }) => request.sessionId === session.id)!;
  expect(idsOf(await chatRepo.listMessages(session.id))).toEqual(idsOf(saidBy(work)));
});

test.each([
  ['refuses the second request: all of it runs once', ['passed', undefined], 'completed'],
  ['begins twice: there is no verdict', ['error', expect.stringContaining('began the run twice')], 'error'],
])('where a browser asks twice for one answer, and the engine %s', async (engine, runEnd, batchEnd) => {
  // The wording of the table decides what the engine does: a row whose text no longer starts with
  // 'begins' gets the refusing engine.
  const beginsTwice = engine.startsWith('begins');
  const plans = [newPlan(2), newPlan(3)];
  const [plan, inBatch] = plans as [TestPlanRecord, TestPlanRecord];
  // Both go on for as long as it takes the page to notice.
  const title = beginsTwice ? 'Buy a lamp slowly' : plan.title;
  // The plans are stored again before the page loads them; the other way round it would go on with
  // the old title.
  for (const each of plans) stand.records.put(stand.accounts.named('Anna'), 'test-plans', { ...each, title });
  await appStore.set(loadProjectTestPlansAction, inBatch.projectId);
  const haveLooked = Promise.withResolvers<void>();
  // With the refusing engine, works pause after their fourth frame until the page has asked the
  // engine twice. Otherwise they could be over before the page finds out that its run has begun
  // after all.
  afterEvents(({ frames }) => (frames.length > 4 && !beginsTwice ? haveLooked.promise : undefined));
  const { answer } = stand;
  let looks = 0;
  vi.spyOn(stand, 'answer').mockImplementation(async request => {
    // A request body can be read only once, so the copy for the second asking is made before the
    // first one is answered.
    const again = request.clone();
    const response = await answer(request);
    if (request.method === 'GET' && request.url.includes('/engine/') && ++looks === 2) haveLooked.resolve();
    if (!/\/(?:batch-)?run$/.test(request.url)) return response;
    // The first answer is dropped in both cases. The page sees a 409 although its run is under
    // way, or the answer to a second beginning.
    return beginsTwice ? answer(again) : json({ error: 'Already running' }, 409);
  });
  startBatch(inBatch.projectId, [inBatch.id], 'sequential');
  const { status, failure } = await runPlan(plan.id);
  expect([status, failure]).toEqual(runEnd);
  await expect.poll(() => appStore.get(batchRunAtom)?.status).toBe(batchEnd);
  const ends = () => stand.records.all<TestPlanV2Run>('test-plan-runs').map(run => run.status);
  // Whatever the verdict, no stored run may stay 'running', for that would hold the project.
  await expect.poll(ends).not.toContain('running');
  expect(ends().includes('passed')).toBe(!beginsTwice);
  await expect.poll(() => stand.sharedAccounts.leased).toEqual([]);
});

test('a stop that the engine could not hear reaches it with the next connection', async () => {
  const { session, agent } = await openChat();
  afterEvents(() => {});
  stand.engine.stepMs = 1000;
  const sending = agent.sendMessage(session, 'Look at the search');
  await expect.poll(() => works[0]?.frames.length).toBeGreaterThan(3);
  const findNetwork = loseNetwork();
  await agent.stop();
  // Stopping returns without the engine having heard of it, and the agent counts as running until
  // the engine confirms.
  expect(agent.isRunning).toBe(true);
  findNetwork();
  await sending;
  // This looks at what the engine itself has sent, so a page that merely pretends to have stopped
  // would not pass.
  expect(works[0]!.frames.map(({ type }) => type)).toContain('session:stopped');
});

test('a chat forgets no answers for a changed message before the engine is ready for it', async () => {
  const { session, agent } = await openChat();
  await agent.sendMessage(session, 'Look at the search');
  await agent.sendMessage(session, 'Look at the cart');
  const messages = await chatRepo.listMessages(session.id);
  const edited = messages.findLast(({ role }) => role === 'user')!;
  const findNetwork = loseNetwork();
  // The second time, nothing is left on the engine that would have to forget.
  for (let attempt = 1; attempt <= 2; attempt++) {
    // Both attempts have to fail. Giving way on the second would shorten the chat here while the
    // engine has not followed.
    const forgetting = agent.truncateBeforeResubmit(session, edited.timestamp);
    await expect(forgetting).rejects.toThrow();
  }
  findNetwork();
  await agent.truncateBeforeResubmit(session, edited.timestamp);
  // A Map keeps the order of insertion, so the last session is the one opened for the changed
  // message.
  const { request } = [...stand.engine.sessions.values()].at(-1)!;
  // The edited message itself is left out: the engine may know the first question and what
  // followed it, but nothing from 'Look at the cart' on.
  const known = messages.slice(0, messages.indexOf(edited));
  expect(idsOf(request.messages as { id: string }[])).toEqual(idsOf(known));
});

test('what the user stops before the engine has it never begins there', async () => {
  const { session, agent } = await openChat();
  const opened = Promise.withResolvers<undefined>();
  // Only the opening of a session is held back, which keeps the first message in the gap between
  // asking for a session and having one.
  stand.disturb = ({ method, path }) =>
    method === 'POST' && path.endsWith('/session') ? opened.promise : undefined;
  const sending = agent.sendMessage(session, 'Look at the search');
  await expect.poll(() => asked('/engine/session')).toHaveLength(1);
  await agent.stop();
  // Whoever has stopped it does not wait for an engine that is silent.
  await sending;
  expect([agent.isRunning, stand.sharedAccounts.leased]).toEqual([false, []]);
  // The second message is sent while the first opening still hangs, so both could go on once it is
  // answered.
  const next = agent.sendMessage(session, 'Look at the search');
  stand.engine.stepMs = 100;
  opened.resolve(undefined);
  await expect.poll(() => asked('/message')).toHaveLength(1);
  expect(stand.sharedAccounts.leased).toHaveLength(1);
  await next;
  // Counting again after the turn has ended catches a stopped message that goes out late.
  expect(asked('/message')).toHaveLength(1);
});

test('a second window leaves a chat and its accounts to the one that works there, until the user goes on in it', async () => {
  const { session, agent } = await openChat();
  afterEvents(() => {});
  stand.engine.stepMs = 30;
  // A second runtime for the same chat plays the other window, since both compete for the hold on
  // that chat.
  const other = new WebAgentRuntime(session.id, ADDRESS);
  const heard: string[] = [];
  other.on('message:added', ({ message }) => heard.push(message.id));
  const sending = agent.sendMessage(session, 'Look at the search');
  await expect.poll(() => stand.sharedAccounts.leased).toHaveLength(1);
  await other.attached;
  await expect.poll(() => works[0]?.frames.length).toBeGreaterThan(3);
  expect([heard, stand.sharedAccounts.leased]).toEqual([[], ['admin-1']]);

  stand.engine.stepMs = 300; // The other one's work goes on for as long as it is looked at.
  // Sending is what makes the other window insist. The first one then lets go, which is why
  // `sending` resolves although the engine still works.
  const following = other.sendMessage(session, 'Look at the cart');
  await sending;
  expect([agent.isRunning, other.isRunning]).toEqual([false, true]);
  stand.engine.stepMs = 30;
  await expect.poll(() => works[0]?.frames.length).toBeGreaterThan(20);
  // The same account is still leased: the window that lost the chat must not give back what the
  // work is using.
  expect(stand.sharedAccounts.leased).toEqual(['admin-1']);
  await following;
  // The second message joined the work that was under way instead of beginning another.
  expect(works).toHaveLength(1);
  await expect.poll(() => stand.sharedAccounts.leased).toEqual([]);
});

test('a shared account that a page had no time to give back is given back by the next one', async () => {
  const { session, agent } = await openChat();
  await agent.sendMessage(session, 'Look at the search');
  await expect.poll(() => stand.sharedAccounts.leased).toEqual([]);
  // The chat and the account have to name the same lease. This is what remains when a page closes
  // before it can give the account back.
  await chatRepo.updateSessionFields(session.id, { credentialLeaseId: 'left' });
  stand.sharedAccounts.accounts[0]!.leaseId = 'left';
  await new WebAgentRuntime(session.id, ADDRESS).stop();
  await expect.poll(() => stand.sharedAccounts.leased).toEqual([]);
});

test('an account that is added in the middle of a turn reaches the agent at once', async () => {
  const { session, agent } = await openChat();
  stand.engine.stepMs = 100;
  const sending = agent.sendMessage(session, 'Look at the search');
  await expect.poll(() => asked('/message')).toHaveLength(1);
  const account = { projectId: session.projectId, name: 'Customer', secret: 'lamp-0815' };
  await appStore.set(saveCredentialAction, account);
  // The engine hears of shared accounts as well, as soon as the page has their list.
  await expect
    .poll(() => asked('/credentials').filter(request => request.includes('/engine/')))
    .not.toEqual([]);
  // The lease is checked right after this without polling, so the account has to be back by the
  // time stop() resolves.
  await agent.stop();
  // Before the user signs out: nobody could give them back then.
  expect(stand.sharedAccounts.leased).toEqual([]);
  await sending;
});

test('a batch that begins with its page runs once, without the plans that cannot, and shows what they remember', async () => {
  const plan = newPlan(1);
  const anna = stand.accounts.named('Anna');
  // Of the three plans, this one needs an address that only the user's machine can reach, and
  // 'waiting' needs the only Editor account, which others hold. Just the plain one can run.
  const local = { ...plan, id: 'local', title: 'At home', config: { initialUrl: 'http://localhost:3000' } };
  stand.records.put(anna, 'test-plans', local);
  const [account] = stand.records.all<CredentialRecord>('credentials');
  stand.records.put(anna, 'credentials', { ...account!, id: 'editor', name: 'Editor' });
  stand.sharedAccounts.accounts.push({ name: 'Editor', login: 'editor', secret: 'x', leaseId: 'of others' });
  // Steps without a role keep having none; only those that sign in already are moved to the
  // Editor.
  const steps = plan.steps.map(step => ({
    ...step,
    ...(step.credentialRole && { credentialRole: 'Editor' }),
  }));
  stand.records.put(anna, 'test-plans', { ...plan, id: 'waiting', title: 'Edit a lamp', steps });
  await appStore.set(loadProjectTestPlansAction, plan.projectId);
  resumeRemoteWork();
  // The plan that can run comes last on purpose: the entries below show it first, because refused
  // plans move behind those that the engine gets.
  startBatch(plan.projectId, [local.id, 'waiting', plan.id], 'sequential');
  await expect.poll(() => appStore.get(batchRunAtom)?.status).toBe('partial');
  // Whoever reads of it later must not take it for a whole one.
  const records = () => stand.records.all<BatchRunRecord>('batch-runs');
  await expect.poll(records).toMatchObject([{ status: 'partial', planCount: 3 }]);
  const { batchRunId, entries } = appStore.get(batchRunAtom)!;
  expect(entries).toMatchObject([
    { testPlanId: plan.id, status: 'passed' },
    { testPlanId: 'local', status: 'error', failure: 'Localhost testing requires the desktop app.' },
    {
      testPlanId: 'waiting',
      status: 'error',
      failure: expect.stringContaining('role "Editor" is currently in use'),
    },
  ]);
  expect(appStore.get(batchMemoryAtom)).toEqual({ 'last plan': 'Buy a lamp' });
  // A second start would come late if at all, so real time has to pass before the requests are
  // counted.
  await new Promise(resolve => setTimeout(resolve, 700));
  expect(asked('/batch-run')).toHaveLength(1);
  // Teammates see the same, although the engine knows of one plan only.
  const runs = stand.records
    .all<TestPlanV2Run>('test-plan-runs')
    .filter(run => run.batchRunId === batchRunId);
  // The index of an entry has to equal the stored batchSeq: 0 for the plan that ran, 1 for
  // 'local', 2 for 'waiting'.
  expect(runs.toSorted((a, b) => a.batchSeq! - b.batchSeq!)).toMatchObject(
    entries.map(({ testPlanId, status, failure }, batchSeq) => ({
      ...{ testPlanId, status, batchSeq },
      ...(failure && { errorMessage: failure }),
    })),
  );
});

test('a batch that breaks off frees its project', async () => {
  const plan = newPlan(1);
  await appStore.set(loadProjectTestPlansAction, plan.projectId);
  stand.disturb = ({ path }) =>
    path.endsWith('/batch-run') ? new Response('{}', { status: 500 }) : undefined;
  startBatch(plan.projectId, [plan.id], 'sequential');
  // The page shows no batch at all after a failed start, while the stored record keeps the error.
  await expect.poll(() => appStore.get(batchRunAtom)).toBeNull();
  const statuses = () => stand.records.all<{ status: string }>('batch-runs').map(({ status }) => status);
  await expect.poll(statuses).toEqual(['error']);
});

test.each(['says so', 'the user stops it before it can'])(
  'a batch frees its project when its engine has started anew and %s',
  async ending => {
    const plan = newPlan(1);
    await appStore.set(loadProjectTestPlansAction, plan.projectId);
    stand.engine.stepMs = 300;
    afterEvents(() => {});
    startBatch(plan.projectId, [plan.id], 'sequential');
    const records = () => [
      ...stand.records.all<{ status: string }>('test-plan-runs'),
      ...stand.records.all<{ status: string }>('batch-runs'),
    ];
    await expect.poll(() => works[0]?.frames.length).toBeGreaterThan(5);
    // Without this the later check that nothing is running would also pass if nothing had ever
    // been stored as running.
    expect(records().map(({ status }) => status)).toContain('running');
    if (ending.startsWith('says')) stand.engine.forgetAll();
    else {
      // Emptying the map directly takes the sessions away without a word to the page, so the
      // user's stop meets an engine that no longer knows the batch.
      stand.engine.sessions.clear();
      await stopBatch();
    }
    await expect.poll(() => appStore.get(batchRunAtom)?.status).not.toBe('running');
    await expect.poll(() => records().filter(({ status }) => status === 'running')).toEqual([]);
    const { status } = stand.records.all<TestPlanV2Run>('test-plan-runs')[0]!;
    expect(appStore.get(batchRunAtom)?.entries).toMatchObject([{ status }]);
    stand.engine.stepMs = 5;
    // Another run of the same plan can pass only if the project is no longer held.
    expect((await runPlan(plan.id)).status).toBe('passed');
  },
);

test('how plans of a batch have ended shows although nobody heard it from the engine', async () => {
  const plan = newPlan(1);
  const others = { ...plan, id: 'failing', title: 'Fail to buy a lamp' };
  stand.records.put(stand.accounts.named('Anna'), 'test-plans', others);
  await appStore.set(loadProjectTestPlansAction, plan.projectId);
  stand.engine.stepMs = 300;
  afterEvents(() => {});
  startBatch(plan.projectId, [plan.id, others.id], 'sequential');
  await expect.poll(() => works[0]?.frames.length).toBeGreaterThan(5);
  const findNetwork = loseNetwork();
  const ends = () => stand.records.all<{ status: string }>('batch-runs').map(({ status }) => status);
  // The web service still hears from the engine, so the batch ends in the records while the page
  // is cut off from both.
  await expect.poll(ends).toEqual(['partial']);
  // Nobody has used the session since.
  stand.engine.forgetAll();
  findNetwork();
  // A network that has just come back is not yet a good one.
  const answers = [new Response('{}', { status: 503 })];
  // The only 503 is popped by the first question for the batch; after that pop() gives undefined
  // and requests pass undisturbed. The page therefore has to ask more than once.
  stand.disturb = ({ path }) => (path.includes('/batch-runs/') ? answers.pop() : undefined);
  await expect.poll(() => appStore.get(batchRunAtom)?.status, { timeout: 10_000 }).toBe('partial');
  const shown = [plan.id, others.id].map(id => appStore.get(planStateOf(id)));
  expect(shown).toMatchObject([{ status: 'passed' }, { status: 'failed' }]);
});

test('a batch that ended while no page was there is told at once, although its engine has forgotten it', async () => {
  const { session } = await openChat();
  const { id, projectId } = session;
  const ended = { id: 'ended', projectId, mode: 'sequential', planCount: 1, status: 'completed' };
  stand.records.put(stand.accounts.named('Anna'), 'batch-runs', ended);
  // The chat claims to be running on a session that the engine does not have, so the end can come
  // only from the stored batch.
  await chatRepo.updateSessionFields(id, { engineSessionId: 'forgotten', status: 'running' });
  const runtime = new WebBatchRuntime(id, ADDRESS, ended.id, () => {});
  await runtime.goOn();
  expect(await runtime.end()).toMatchObject({ status: 'completed' });
});
