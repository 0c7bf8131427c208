/*
 * Plays plan runs, batches and chat messages through the real page code against a simulated engine
 * and record service, while connections break, sessions vanish or requests are refused. A test
 * usually sets a disturbance through `afterEvents` or `stand.disturb`, starts the work, and then
 * compares three things: what the page reports, what the records hold and what the engine was
 * asked. `works` holds the engine's pieces of work in order, so its length shows whether a chat
 * kept its session or got a new one. Accounts and sessions are polled, because they may be given
 * back after the result is known.
 */
import {
  type ChatMessage,
  type IssueRecord,
  type ProjectMemoryItem,
  type TestPlanRecord,
  type TestPlanV2Run,
  TURN_ENDED,
} from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { EngineWork } from '../../../../tests/stand/service/engine.ts';
import { json, silence } from '../../../../tests/stand/service/service.ts';
import { decideOnIssue } from '../chats/messages/decisions.ts';
import { changeChatDraftAction, chatDraftOfSessionAtom, EMPTY_DRAFT } from '../chats/sending/chatDrafts.ts';
import {
  addOutgoingMessage,
  deliverMessage,
  outgoingOfSessionAtom,
} from '../chats/sending/outgoingMessages.ts';
import { childStreamsOf, findChildRecordings, loadChildVideo } from '../media/childStreams.ts';
import { chatRepo } from '../records/index.ts';
import { startBatch } from '../runs/batches.ts';
import { sendPlanMessage } from '../runs/planMessages.ts';
import { type PlanRunEnd, runPlan } from '../runs/planRuns.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { notificationService } from '../state/notifications.ts';
import { toastsAtom } from '../state/toasts.ts';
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
  times,
  works,
} from './engineStage.fixture.ts';
import { WebAgentRuntime } from './webAgentRuntime.ts';

/**
 * One spy serves the whole file and still calls through. Its calls are cleared before each test,
 * or the counts would include the runs of earlier tests.
 */
const told = vi.spyOn(notificationService, 'showTestRunComplete');

beforeEach(async () => {
  await startEngineStage();
  told.mockClear();
});
afterEach(endEngineStage);

/**
 * Reads the service's own store and not the page's view of it, so a run that the page believes
 * ended but never stored as such would show.
 */
const runsOf = ({ id }: TestPlanRecord) =>
  stand.records.all<TestPlanV2Run>('test-plan-runs').filter(({ testPlanId }) => testPlanId === id);
/**
 * Expects that the engine has been given this session; the assertion hides an undefined result
 * otherwise.
 */
const workOf = (sessionId: string) => works.find(({ request }) => request.sessionId === sessionId)!;

test('wherever the connection breaks, a run tells the same, ends the same, and leaves no account in use', async () => {
  // One plan for each place where the connection can break: the project number decides after how
  // many frames it is cut. With `project-4` that is after the fifth. The comparison is an
  // equality, because "at least" would cut again after each later event.
  const plans = Array.from({ length: 14 }, (_, index) => newPlan(index));
  afterEvents(work => {
    const { projectId } = work.request as { projectId: string };
    if (work.frames.length === Number(projectId.split('-')[1]) + 1) work.cut();
  });
  const ends = await Promise.all(plans.map(({ id }) => runPlan(id)));
  expect(ends.map(({ status, failure }) => [status, failure])).toEqual(
    plans.map(() => ['passed', undefined]),
  );
  // Messages sent again after a reconnection must neither double nor go missing, so the stored ids
  // are held against what the engine said. The minimum length keeps two nearly empty lists from
  // passing as equal.
  for (const { run } of ends) {
    const messages = await chatRepo.listMessages(run!.sessionId);
    expect(idsOf(messages)).toEqual(idsOf(saidBy(workOf(run!.sessionId))));
    expect(messages.length).toBeGreaterThan(3);
  }
  // The runs end in no fixed order, hence the sorting. Equal lists also prove that no run was
  // announced twice, since a second call would make the first list longer.
  expect(told.mock.calls.map(([sessionId]) => sessionId).sort()).toEqual(
    ends.map(({ run }) => run!.sessionId).sort(),
  );
  // Polled, because `runPlan` may give its result before the last account is returned and the last
  // session closed.
  await expect.poll(() => stand.sharedAccounts.leased).toEqual([]);
  await expect.poll(() => stand.engine.sessions.size).toBe(0);
});

/** The last thing that the web service hears of a run before its engine breaks down, and of another run of the plan. */
function storeEnds(plan: TestPlanRecord): void {
  const anna = stand.accounts.named('Anna');
  const [own] = runsOf(plan) as [TestPlanV2Run];
  stand.records.put(anna, 'test-plan-runs', { ...own, status: 'failed' });
  // Differs from the run itself in id, verdict and a later creation time. Whoever took the newest
  // run of the plan for the answer would report "passed" instead of "failed".
  const other = { ...own, id: 'other', status: 'passed', createdAt: Date.now() + 1 };
  stand.records.put(anna, 'test-plan-runs', other);
}

// Each row gives the number of frames after which the engine forgets, what is stored at that
// moment, and the expected status and failure. After two frames the run may begin again and pass;
// after five it must not, and without a stored verdict it ends as interrupted.
test.each([
  ['before it has done anything: the run begins anew', 2, undefined, ['passed', undefined]],
  ['in the middle: nothing is done twice', 5, undefined, ['error', expect.stringContaining('interrupted')]],
  ['at its end: the verdict of another run does not count', 5, storeEnds, ['failed', undefined]],
])('the engine forgets a run %s', async (_, place, store, end) => {
  const plan = newPlan(1);
  let hasForgotten = false;
  afterEvents(work => {
    // Forgets once. A run that begins anew reaches the same number of frames again, and would be
    // forgotten for ever without the flag.
    if (hasForgotten || work.frames.length < place) return;
    hasForgotten = true;
    stand.engine.forgetAll();
    store?.(plan);
  });
  const { status, failure } = await runPlan(plan.id);
  expect([status, failure]).toEqual(end);
  expect(runsOf(plan).filter(run => run.status === 'running')).toEqual([]);
  // A verdict is announced, even the verdict "failed", which comes without a failure text. An
  // interrupted run has no verdict, so nothing is announced.
  expect(told).toHaveBeenCalledTimes(failure ? 0 : 1);
  await expect.poll(() => stand.sharedAccounts.leased).toEqual([]);
});

test('a run that nobody has heard of for long keeps the engine out of no project', async () => {
  const plan = newPlan(1);
  // Belongs to the same project but to another plan, so it blocks the project without being
  // mistaken for a run of this plan.
  const left = { ...times, id: 'left', projectId: plan.projectId, testPlanId: 'other', sessionId: 'chat' };
  stand.records.put(stand.accounts.named('Anna'), 'test-plan-runs', { ...left, status: 'running' });
  const stored = () => stand.records.all<TestPlanV2Run>('test-plan-runs').find(({ id }) => id === left.id);
  const refusal = { code: 'PROJECT_RUN_IN_PROGRESS', runId: left.id, kind: 'run', startedByLabel: 'Ben' };
  // Looks at the stored status at each request. The engine refuses with 409 as long as the old run
  // counts as running, so the new run can pass only after that record has been changed.
  stand.disturb = ({ path }) =>
    path.endsWith('/run') && stored()?.status === 'running' ? json(refusal, 409) : undefined;
  expect(await runPlan(plan.id)).toMatchObject({ status: 'passed' });
  await expect.poll(() => stand.sharedAccounts.leased).toEqual([]);
});

test('a run whose engine falls silent has stalled: the engine stops before others get its accounts', async () => {
  const plan = newPlan(1);
  let isSilent = false;
  // After the fifth frame the engine hangs without closing anything, so the missing events are the
  // sole sign that something is wrong.
  stand.engine.afterEvent = ({ frames }) => {
    isSilent = frames.length === 5;
    return isSilent ? silence() : undefined;
  };
  // `requestAnimationFrame` stays real, so the loop below can still yield to the page. The faked
  // clock also moves along with real time, which lets the engine reach its fifth frame without
  // help.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], shouldAdvanceTime: true });
  let end: PlanRunEnd | undefined;
  void runPlan(plan.id).then(ended => {
    end = ended;
  });
  while (!end) {
    // Time is hurried on only once the engine is silent, a second per round, so a stall limit of
    // 120 s needs about 120 rounds. Hurrying earlier could let timers run out while the engine
    // still works.
    if (isSilent) await vi.advanceTimersByTimeAsync(1000);
    await new Promise(requestAnimationFrame);
  }
  const failure = 'Run stalled after 120s without engine events or run_complete';
  expect(end).toMatchObject({ status: 'error', failure });
  await expect.poll(() => stand.sharedAccounts.leased).toEqual([]);
  // Gives the place of the first matching request, or -1 if there was none. A stop that was not
  // sent therefore fails the first check below, and a lease that was not given back fails the
  // second.
  const placeOf = (end: string) => stand.requests.findIndex(request => request.endsWith(end));
  expect(placeOf('/stop')).toBeGreaterThan(0);
  expect(placeOf('/stop')).toBeLessThan(placeOf('DELETE /api/projects/project-1/credential-pool/lease'));
});

test('a run that needs an account which others use is refused, and the engine hears nothing of it', async () => {
  const plan = newPlan(1);
  // Someone else holds the account before the run begins. The refusal has to come before the first
  // engine request, which the empty list at the end shows.
  stand.sharedAccounts.accounts[0]!.leaseId = 'other';
  const { status, failure } = await runPlan(plan.id);
  expect([status, failure]).toEqual(['error', expect.stringContaining('role "Admin" is currently in use')]);
  expect(stand.requests.filter(request => request.includes('/engine/'))).toEqual([]);
});

// `demandReach` looks at the project's address and at the one resolved from the plan. Each row
// makes just one of them local, so neither check can stand in for the other.
test.each([
  ['the project', 'http://localhost:3000', undefined],
  ['the plan', 'https://shop.test', '127.0.0.1:3000/shop'],
])(
  'where %s lies on the user’s own machine, the engine hears of no run, batch or message',
  async (_, defaultUrl, address) => {
    const anna = stand.accounts.named('Anna');
    const plan = newPlan(1);
    // Put before the other steps, so that the plan opens the local address first. The address has
    // no scheme, and must be recognised as local all the same.
    if (address) plan.steps.unshift({ type: 'action', text: `Open ${address}` });
    stand.records.put(anna, 'projects', { ...times, id: plan.projectId, name: 'Lamp shop', defaultUrl });
    // `runPlan` gets an id and not the plan, so the changed steps have to be in the records.
    stand.records.put(anna, 'test-plans', plan);
    const refusal = 'Localhost testing requires the desktop app.';
    expect(await runPlan(plan.id)).toMatchObject({ status: 'error', failure: refusal });
    await sendPlanMessage(plan.id, 'What does it check?');
    startBatch(plan.projectId, [plan.id], 'sequential');
    const said = () => appStore.get(toastsAtom).map(({ message }) => message);
    // `startBatch` is not awaited, hence the polling. The three attempts leave exactly two toasts,
    // and the batch puts its own words before the refusal.
    await expect.poll(said).toEqual([refusal, `Batch failed to start: ${refusal}`]);
    // A refused message goes back into the draft, so the user need not type it again.
    expect(appStore.get(chatDraftOfSessionAtom)(plan.id).text).toBe('What does it check?');
    expect(stand.requests.filter(request => request.includes('/engine/'))).toEqual([]);
    // Toasts and drafts live in `appStore`, which is shared by the rows. They are emptied here,
    // because the next row expects exactly two toasts again.
    appStore.set(toastsAtom, []);
    appStore.set(changeChatDraftAction, { sessionId: plan.id, change: () => EMPTY_DRAFT });
  },
);

test('a question about a plan leaves its shared account to others as soon as it is answered', async () => {
  const plan = newPlan(1);
  await sendPlanMessage(plan.id, 'What does it check?');
  // Proves that an account was leased at all; without this the empty list below would also fit a
  // question that never took one.
  expect(stand.requests).toContain(`POST /api/projects/${plan.projectId}/credential-pool/lease`);
  await expect.poll(() => stand.sharedAccounts.leased).toEqual([]);
});

test('a run is told what the user has answered to the one before', async () => {
  const plan = newPlan(1);
  const { run } = await runPlan(plan.id);
  const { sessionId } = run!;
  const asked = { actionName: 'exploration_blocked', actionArgs: { question: 'Which lamp?' } };
  // The question and the reply lie one and two milliseconds ahead of now, which puts them after
  // the messages of the first run and in their own order.
  const later = { sessionId, timestamp: Date.now() + 1 };
  await chatRepo.addMessage({ ...later, id: 'asked', role: 'model', ...asked });
  await chatRepo.addMessage({
    ...later,
    timestamp: Date.now() + 2,
    id: 'said',
    role: 'user',
    text: 'The red',
  });
  afterEvents(() => {});
  await runPlan(plan.id);
  // This has to be the second run, because the expected messages were stored after the first had
  // ended. The exact list also shows that the rest of the earlier chat is not passed on.
  const { messages } = works[0]!.request as { messages: { text: string }[] };
  expect(messages.map(({ text }) => text)).toEqual(['Which lamp?', 'The red']);
});

test('a connection whose token is refused gets another one once', async () => {
  const plan = newPlan(1);
  // Bound before the spy replaces the method; otherwise the mock would call itself. Only the first
  // connection is closed with 4001, and later ones go through.
  const refused = stand.engine.connect.bind(stand.engine);
  let connections = 0;
  vi.spyOn(stand.engine, 'connect').mockImplementation((address, protocol, listener) =>
    connections++ === 0 ? listener.close(4001) : refused(address, protocol, listener),
  );
  expect((await runPlan(plan.id)).status).toBe('passed');
  // One token for the refused connection and one for the next. A third would mean that the page
  // asks more often than it has to.
  expect(stand.requests.filter(request => request.endsWith('session-token'))).toHaveLength(2);
});

test('a stop that the engine does not take is told, and after one that it takes the next message is seen', async () => {
  const { session, agent } = await openChat();
  const errors: string[] = [];
  agent.on('session:error', ({ error }) => errors.push(error));
  afterEvents(() => {});
  // Slow steps keep the turn going while the stop is refused and asked for again.
  stand.engine.stepMs = 300;
  const sending = agent.sendMessage(session, 'Look at the search');
  await expect.poll(() => works[0]?.frames.length).toBeGreaterThan(3);
  stand.disturb = ({ path }) => (path.endsWith('/stop') ? json({}, 503) : undefined);
  await agent.stop();
  expect(errors).toEqual([expect.stringContaining('may still be working')]);
  // The engine did not take the stop, so the turn must still count as running. Otherwise the user
  // could not ask for the stop a second time.
  expect(agent.isRunning).toBe(true);

  stand.disturb = () => undefined;
  // The connection breaks just before the second stop, so the end must be noticed in spite of
  // that.
  works[0]!.cut();
  await agent.stop();
  await sending;
  expect(agent.isRunning).toBe(false);
  stand.engine.stepMs = 5;
  await agent.sendMessage(session, 'Look at the search again');
  const messages = await chatRepo.listMessages(session.id);
  const endings = messages.filter(({ actionName }) => actionName === TURN_ENDED);
  // The refused stop leaves no ending in the record, and neither does the second turn, which runs
  // to its natural end.
  expect(endings.map(({ actionArgs }) => actionArgs?.endKind)).toEqual(['user_stopped']);
  expect(idsOf(messages.filter(message => !endings.includes(message)))).toEqual(idsOf(saidBy(works[0]!)));
  expect(messages.at(-1)?.text).toContain('The search works.');
  expect(errors).toHaveLength(1);
});

test('an engine that restarts under a turn is told as a lost connection', async () => {
  const { session, agent } = await openChat();
  afterEvents(work => {
    // These words match `SAYS_LOST` in `RemoteTurns`, where `endWithError` emits `engine_lost`
    // before it ends the turn with the kind `error`. The chat must keep one ending, with the more
    // telling kind.
    if (work.frames.length === 4) return work.tell('session:error', { error: 'The engine is restarting.' });
  });
  await agent.sendMessage(session, 'Look at the search');
  const endings = async () =>
    (await chatRepo.listMessages(session.id)).filter(({ actionName }) => actionName === TURN_ENDED);
  await expect
    .poll(endings)
    .toMatchObject([{ actionArgs: { endKind: 'engine_lost', error: 'The engine is restarting.' } }]);
});

test('a message to an engine that has started anew reaches it, with the chat until then', async () => {
  const { session, agent } = await openChat();
  afterEvents(() => {});
  await agent.sendMessage(session, 'Look at the search');
  stand.engine.sessions.clear();
  await agent.sendMessage(session, 'Look once more');
  expect(works).toHaveLength(2);
  const { messages } = works[1]!.request as { messages: { id: string }[] };
  // The new session gets what was said up to the loss. The new message is not in that list, since
  // it is sent on its own.
  expect(idsOf(messages)).toEqual(idsOf(saidBy(works[0]!)));
});

test('after a turn of many steps, a new session still knows what the user wants and has decided', async () => {
  const { session, agent } = await openChat();
  afterEvents(() => {});
  // The id is the timestamp as text, so the ids in the request tell which messages were kept.
  // Fields in `message` override the defaults.
  const add = (timestamp: number, message: Partial<ChatMessage>) =>
    chatRepo.addMessage({
      ...{ id: `${timestamp}`, sessionId: session.id, timestamp, role: 'system' },
      ...message,
    });
  await add(1, { role: 'user', text: 'Never place an order' });
  const actionArgs = { type: 'findings', issueDecisions: { issue: 'dismissed' } };
  await add(2, { role: 'model', actionName: 'present_checkpoint', actionArgs });
  for (let step = 3; step < 250; step++) await add(step, { actionName: 'click_at' });
  await agent.sendMessage(session, 'Look at the search');
  const { messages } = works[0]!.request as { messages: { id: string }[] };
  expect(messages).toHaveLength(200);
  // The chat holds 249 messages, 1 to 249, and 200 may go along. The wish and the decision keep
  // two places, which leaves 198 for the newest: 52 to 249.
  expect(idsOf(messages).slice(0, 3)).toEqual(['1', '2', '52']);
});

test('an engine that has forgotten a chat overnight has broken nothing off', async () => {
  const { session, agent } = await openChat();
  await agent.sendMessage(session, 'Look at the search');
  stand.engine.sessions.clear();
  // A fresh runtime for the same chat knows nothing of the earlier page. The turn had ended before
  // the session vanished, so there is no loss to tell.
  const nextMorning = new WebAgentRuntime(session.id, ADDRESS);
  const errors: string[] = [];
  nextMorning.on('session:error', ({ error }) => errors.push(error));
  await nextMorning.sendMessage(session, 'Look once more');
  expect(errors).toEqual([]);
  expect((await chatRepo.listMessages(session.id)).at(-1)?.text).toContain('The search works.');
});

const note = (id: string, text: string, source: ProjectMemoryItem['source'] = 'user') => ({
  ...{ ...times, id, text, source, projectId: 'project-1' },
});
const issue: IssueRecord = {
  ...{ ...times, id: 'issue', projectId: 'project-1', status: 'draft', title: 'The total is wrong' },
  ...{ description: 'On every page.', severity: 'high', category: 'logical', confidence: 1, reproSteps: [] },
  ...{ hasScreenshot: false, detectedAt: 1, url: 'https://shop.test', detectedInSessionId: 'chat' },
};
const findings = { id: 'findings', role: 'model', actionName: 'present_checkpoint' } as const;
/**
 * Asked for at each call, because the table below is built before `beforeEach` has set the stage.
 */
const dataOf = () => getPlatform().data;

// Each row gives a change and what the next session must be told. Arrays are compared in length
// too, so `memoryItems: []` means that no note is left.
test.each<[string, () => Promise<unknown>, object]>([
  [
    'a new note',
    () => dataOf().memory.upsert(note('new', 'Never order')),
    { memoryItems: [{ text: 'Dates are German' }, { text: 'Never order' }] },
  ],
  [
    'a changed note',
    () => dataOf().memory.upsert(note('old', 'Dates are Swiss')),
    { memoryItems: [{ text: 'Dates are Swiss' }] },
  ],
  ['a deleted note', () => dataOf().memory.delete('old'), { memoryItems: [] }],
  [
    'a confirmed issue',
    () => dataOf().issues.upsert({ ...issue, status: 'confirmed' }),
    { issues: [{ id: issue.id }] },
  ],
  [
    'that an account is gone',
    () => dataOf().credentials.delete('account-1'),
    { credentialRoleCatalog: { roles: [] } },
  ],
])('%s reaches a chat that is open, once, and after a reload as well', async (_, change, told) => {
  const { session, agent } = await openChat();
  afterEvents(() => {});
  // Stored before the first message, so the first session already knows it and the second message
  // finds nothing changed.
  await dataOf().memory.upsert(note('old', 'Dates are German'));
  await agent.sendMessage(session, 'Look at the search');
  await agent.sendMessage(session, 'Look once more');
  expect(works).toHaveLength(1);
  await change();
  // As after a reload: this runtime has not seen the change, and must still find that the open
  // session is out of date. Its first message opens a new session and its second stays there,
  // which makes two works and not three.
  const reloaded = new WebAgentRuntime(session.id, ADDRESS);
  await reloaded.sendMessage(session, 'And again');
  await reloaded.sendMessage(session, 'And once more');
  expect(works).toHaveLength(2);
  const request = works[1]!.request as { memoryItems: ProjectMemoryItem[]; messages: { id: string }[] };
  // The comparison goes by position, and the order in which notes are sent does not matter here.
  request.memoryItems.sort((one, other) => one.text.localeCompare(other.text));
  expect(request).toMatchObject(told);
  expect(idsOf(request.messages)).toEqual(idsOf(saidBy(works[0]!)));
  expect((await chatRepo.listMessages(session.id)).at(-1)?.text).toContain('The search works.');
  // The outdated session must be closed as well, or it would go on holding its accounts.
  await expect.poll(() => stand.engine.sessions.size).toBe(1);
  await expect.poll(() => stand.sharedAccounts.leased).toEqual([]);
});

test('what the user dismisses in a chat its agent hears of', async () => {
  const { session, agent } = await openChat();
  afterEvents(() => {});
  await agent.sendMessage(session, 'Look at the search');
  const card = {
    ...findings,
    sessionId: session.id,
    timestamp: Date.now(),
    actionArgs: { type: 'findings' },
  };
  await chatRepo.addMessage(card);
  await decideOnIssue(card, issue, { now: 'dismissed' });
  await agent.sendMessage(session, 'Look once more');
  const { messages } = works[1]!.request as { messages: object[] };
  // The decision changes a card that is already in the chat, so it arrives as part of the history
  // of a new session.
  expect(messages.at(-1)).toMatchObject({ actionArgs: { issueDecisions: { issue: 'dismissed' } } });
});

test('an agent keeps its session for what it has noted itself or gets with a message, for the reply to its question, and while it works', async () => {
  const { session, agent } = await openChat();
  let isNoted = false;
  afterEvents(async ({ frames }) => {
    // Notes are stored once, in the middle of the turn: one by the agent itself, one by the user
    // with words that the message below contains. Neither is news to the agent.
    if (isNoted || frames.length < 4) return;
    isNoted = true;
    const anna = stand.accounts.named('Anna');
    stand.records.put(anna, 'memory', note('learned', 'The search is slow', 'agent'));
    stand.records.put(anna, 'memory', note('said', 'Prices are in euros'));
  });
  await agent.sendMessage(session, 'Look at the search. Prices are in euros.');
  // A new account keeps the session, unlike the deleted one in the table above.
  const account = { ...times, id: 'editor', projectId: 'project-1', name: 'Editor', secret: 'lamp-0815' };
  await dataOf().credentials.upsert(account);
  await agent.sendMessage(session, 'Look once more');
  expect(works).toHaveLength(1);

  // The question must be the last message, so that the next one counts as its reply. The new note
  // would otherwise call for a new session, in which the agent would no longer be waiting for that
  // answer.
  const question = { id: 'asked', sessionId: session.id, role: 'model', actionName: 'ask_user' } as const;
  await chatRepo.addMessage({ ...question, timestamp: Date.now() + 1, text: 'Which lamp?' });
  await dataOf().memory.upsert(note('new', 'Never order'));
  // Slower steps leave time for another message to arrive while the agent works.
  stand.engine.stepMs = 100;
  const answering = agent.sendMessage(session, 'The search for the red one');
  await expect.poll(() => agent.isRunning && works[0]!.stopping !== undefined).toBe(true);
  await agent.sendMessage(session, 'And the search for the green one');
  await answering;
  expect(works).toHaveLength(1);
  stand.engine.stepMs = 5;
  // Two at once: neither is lost with the old session.
  const both = ['Look at the search', 'Look at the search again'].map(text =>
    agent.sendMessage(session, text),
  );
  await Promise.all(both);
  // Now the agent rests, and the note that had to wait takes effect. Two messages at once must
  // open one new session between them, not one each.
  expect(works).toHaveLength(2);
  const said = saidBy(works[1]!) as { role?: string; text?: string }[];
  expect(said.filter(({ role }) => role === 'user')).toHaveLength(2);
});

test('why an engine takes no more chats is told in its own words', async () => {
  const { session, agent } = await openChat();
  const errors: string[] = [];
  agent.on('session:error', ({ error }) => errors.push(error));
  // Only the opening of a session is refused. The text in the body has to reach the user
  // unchanged, and once.
  stand.disturb = ({ method, path }) =>
    method === 'POST' && path.endsWith('/engine/session')
      ? json({ error: 'Your team works in ten chats already.' }, 429)
      : undefined;
  await agent.sendMessage(session, 'Look at the search');
  expect(errors).toEqual(['Your team works in ten chats already.']);
});

test('a message is sent once, although the clock of the engine is behind', async () => {
  const { session } = await openChat();
  afterEvents(() => {});
  const add = EngineWork.prototype.add;
  // A plain function, because the original needs the engine work as its `this`. Each message is
  // dated a minute back, so a page that looked only for messages newer than its own would take
  // this one for undelivered.
  vi.spyOn(EngineWork.prototype, 'add').mockImplementation(function (this: EngineWork, message, others) {
    return add.call(this, { ...message, timestamp: Date.now() - 60_000 }, others);
  });
  const message = addOutgoingMessage(session.id, { text: 'Look at the search', attachments: [] });
  await deliverMessage(session, message);
  expect(appStore.get(chatDraftOfSessionAtom)(session.id).text).toBe('');
  // Neither waiting nor back in the draft: the message counts as delivered, and nothing invites
  // the user to send it twice.
  expect(appStore.get(outgoingOfSessionAtom)(session.id)).toEqual([]);
});

test('what an engine has recorded can be watched', async () => {
  stand.engine.videos.push({ childId: 'child-1', videoUrl: 'https://videos.test/1.webm' });
  // Both children have started, but only the first has a video. The second must be marked as
  // having none, so that nobody waits for it.
  const startedAt = new Map([
    ['child-1', 0],
    ['child-2', 0],
  ]);
  await findChildRecordings('p1', 'chat', startedAt);
  expect(appStore.get(childStreamsOf('chat'))['child-2']).toEqual({ kind: 'none' });
  expect(await loadChildVideo('p1', 'chat', 'child-1')).toEqual({
    url: 'https://videos.test/1.webm',
    markers: [],
  });
});
