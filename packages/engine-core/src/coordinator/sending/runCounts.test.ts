/*
 * Plays whole chats against a scripted model and an in-memory store, and reads what the user is
 * told about saved plans. Each test sets outcomes, which QuickRunner looks up when a plan starts,
 * and then sends messages through the runtime. The answers come from two sources that the tests
 * play off against each other: runs started by this chat, and run records put into the store by
 * hand as if started elsewhere. The store, the outcomes and the chat are shared by the helpers and
 * made anew before each test.
 */
import type {
  IssueRecord,
  TestPlanRecord,
  TestPlanV2Run,
  TestPlanV2StepResult,
} from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import type { PlanRunner } from '../../contracts/runner.ts';
import type { AgentSessionEvents } from '../../contracts/runtime.ts';
import { TypedEmitter } from '../../ground/emitter.ts';
import { type Answer, textOf } from '../../runtime/runtime.fixture.ts';
import { callTool, newCoordinator, placePlan, StoredWorld, say } from '../coordinator.fixture.ts';
import { findingsIn } from '../findings/card.fixture.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});

type Outcome = TestPlanV2StepResult['status'];

let store: StoredWorld;
/** How the plans fare now. One without an outcome goes on until it is stopped. */
let outcomes: Record<string, Outcome>;
let chat: ReturnType<typeof newCoordinator>;

/**
 * The run itself knows two results, so an outcome such as 'warning' makes it 'failed', while the
 * step keeps the exact status. The id is built from plan and time: two runs of one plan with the
 * same createdAt would replace each other in the store.
 */
const runOf = (
  testPlanId: string,
  status: Outcome,
  sessionId: string,
  createdAt = Date.now(),
): TestPlanV2Run => ({
  ...({
    id: `${testPlanId} ${createdAt}`,
    testPlanId,
    projectId: 'p1',
    sessionId,
    createdAt,
  } as TestPlanV2Run),
  status: status === 'passed' ? 'passed' : 'failed',
  stepResults: [{ stepIndex: 0, status }],
});

/**
 * Ends a run at once with the outcome set for its plan. The record is stored before the event goes
 * out, so a listener that looks the run up finds it.
 */
class QuickRunner extends TypedEmitter<AgentSessionEvents> implements PlanRunner {
  readonly isRunning = false;
  readonly sessionId: string;
  readonly #stopped = Promise.withResolvers<void>();

  constructor(sessionId: string) {
    super();
    this.sessionId = sessionId;
  }
  async startRun(_session: unknown, { id }: TestPlanRecord): Promise<void> {
    // Without an outcome the promise stays open until stop() resolves it, which lets a test ask
    // questions while a plan still runs.
    if (!outcomes[id]) return this.#stopped.promise;
    const run = runOf(id, outcomes[id]!, this.sessionId);
    store.runs.set(run.id, run);
    this.emit('run:completed', { sessionId: this.sessionId, run, runMemory: {} });
  }
  async sendMessage(): Promise<void> {}
  async stop(): Promise<void> {
    this.#stopped.resolve();
  }
}

beforeEach(() => {
  store = new StoredWorld();
  outcomes = { cart: 'passed', blog: 'passed' };
  // The chat works at shop.test, so the blog begins at another app. With the NOWHERE answer below,
  // it is the plan that does not run.
  const plans = { cart: 'https://shop.test/cart', blog: 'https://blog.example/' };
  for (const [id, url] of Object.entries(plans)) {
    const steps = [{ text: `Open ${url}`, type: 'action' }];
    store.plans.set(id, { id, projectId: 'p1', title: id, steps } as TestPlanRecord);
  }
  chat = newCoordinator({
    store,
    deps: { createRunner: id => new QuickRunner(id) },
    // Three kinds of side question arrive here. The one asking for a single token is the
    // classifier's, the next is about what the request takes, and the rest ask where a plan
    // belongs.
    question: prompt =>
      prompt.includes('exactly one token')
        ? say(labelOf(prompt.trimEnd()))
        : (readRequest(prompt) ?? placePlan(prompt, () => 'NOWHERE')),
  });
});

/** Whoever wants the plans run has that only with a run of them. */
function readRequest(prompt: string): Answer | undefined {
  const [, request = ''] = /^Request: (.*)$/m.exec(prompt) ?? [];
  if (!request.includes('my plans')) return undefined;
  // The number of the deed is read from the prompt, so the list there may change its order.
  // Without such an entry the part names no deed.
  const [, run] = /\[(\d+)\] run a saved plan/.exec(prompt) ?? [];
  const parts = [{ part: 'The plans', takes: 'To run them', deeds: run ? [Number(run)] : [] }];
  return callTool('return_answer', { faults: [], parts });
}

/**
 * Goes by how the message ends, as the prompt closes with it. "Run my plans. Can we ship then?"
 * thus gets both the wish for a run and the question about a verdict, and a bare "Run my plans"
 * falls through to the last line.
 */
function labelOf(prompt: string): string {
  if (prompt.endsWith('too')) return 'QA_TASK_CONTINUATION';
  if (prompt.endsWith('ship then?')) return 'QA_RECORDS RUN_PLANS ASKS_FOR_VERDICT';
  if (prompt.endsWith('release?')) return 'CONVERSATION ASKS_FOR_VERDICT';
  return prompt.endsWith('Test the search') ? 'QA_TASK_SPECIFIC' : 'QA_RECORDS RUN_PLANS';
}

/** What stands in the chat at the end. */
async function afterRunning(...ids: string[]): Promise<string> {
  await runPlans('Run my plans', ids);
  return store.messages.at(-1)?.text ?? '';
}

async function runPlans(words: string, ids: readonly string[]): Promise<void> {
  const runs = ids.map(id =>
    callTool('spawn_agent', { type: 'runner', test_plan_id: id, label: '', prompt: '' }),
  );
  // One scripted turn: the orders for all plans, then the closing words. The counts come as a
  // further message after "Done.", which is why callers read the last one.
  chat.script(...runs, say('Done.'));
  await chat.runtime.sendMessage(chat.session, words);
}

async function canWeRelease(): Promise<string> {
  await chat.runtime.sendMessage(chat.session, 'Can we release?');
  return store.messages.at(-1)?.text ?? '';
}

test.each([
  ['Run my plans', false],
  ['Run my plans. Can we ship then?', true],
])(
  'after "%s" all plans pass, and the user hears of a blocker that another chat has found: %s',
  async (...asked) => {
    const [words, isTold] = asked;
    const blocker = {
      id: 'i1',
      projectId: 'p1',
      title: 'Nobody can pay',
      severity: 'high',
      status: 'pending',
    };
    // It was created at time 1, long before this chat, and no agent here has reported it.
    store.issues.set('i1', { ...blocker, createdAt: 1, reproSteps: [] } as unknown as IssueRecord);
    await runPlans(words, ['cart']);
    const told = store.messages.filter(({ role }) => role === 'model').map(({ text }) => text);
    expect(told).toEqual([
      'Done.',
      expect.stringMatching(/^Saved plans: 1 passed/),
      ...(isTold ? [expect.stringMatching(/^Open issues of the project:\n- Nobody can pay \(high/)] : []),
    ]);
    // Or it would say yes in good faith.
    const lead = chat.requests.findLast(({ tools }) => tools?.some(({ name }) => name === 'spawn_agent'));
    // The lead's request is recognised by the spawn_agent tool it offers. The blocker has to be in
    // its prompt exactly when the user is told of it.
    expect(textOf(lead!.prompt).includes('- Nobody can pay (high')).toBe(isTold);
  },
);

test('an older card that says "All fine" is not repeated below plans that fail now', async () => {
  chat.script(
    callTool('spawn_agent', { type: 'explorer', label: 'search', prompt: 'Test it' }),
    say('Done.'),
  );
  await chat.runtime.sendMessage(chat.session, 'Test the search');
  // QuickRunner reads the outcome when the run starts, so this has to come before the order.
  outcomes.cart = 'failed';
  await runPlans('Run my plans. Can we ship then?', ['cart']);
  // The whole text is compared: anything carried over from the card of the search would make it
  // longer.
  expect(store.messages.at(-1)?.text).toBe('Saved plans: 1 failed (cart). App under test: shop.test.');
});

test('plans that have run count on each later card of the same work', async () => {
  await afterRunning('cart');
  for (const label of ['search', 'wishlist']) {
    chat.script(callTool('spawn_agent', { type: 'explorer', label, prompt: 'Test it' }), say('Done.'));
    await chat.runtime.sendMessage(chat.session, `The ${label}, too`);
  }
  expect(findingsIn(chat).map(({ data }) => data.verdict.recommendation)).toEqual(['ship', 'ship']);
});

test('whoever asks about a release hears of plans that did not run', async () => {
  expect(await afterRunning('cart', 'blog')).toContain('Not run: blog');
  // The answer is the same both times, but the note for the model must not pile up in the trace.
  for (const _ of ['', 'again']) {
    expect(await canWeRelease()).toContain('Saved plans: 1 passed, 1 came to no verdict (blog).');
  }
  // The trace is searched as JSON, where a quotation mark is preceded by a backslash; hence the
  // one in the pattern.
  expect(JSON.stringify(chat.runtime.conversationTrace).match(/blog\\" came to no verdict/g)).toHaveLength(1);
  // One second ahead, so that it is later than the attempt that came to nothing here.
  const onItsPage = runOf('blog', 'passed', 'its own page', Date.now() + 1000);
  store.runs.set(onItsPage.id, onItsPage);
  expect(await canWeRelease()).toContain('Saved plans: 2 passed.');
});

test('a failure elsewhere stays one when the plan does not run here', async () => {
  const failed = runOf('blog', 'failed', 'its own page', 1);
  store.runs.set(failed.id, failed);
  expect(await canWeRelease()).toContain('1 failed (blog)');
  // The blog is refused here, which is no newer result: the old failure has to survive it.
  await afterRunning('blog');
  expect(await canWeRelease()).toContain('1 failed (blog)');
});

test('what has failed on a preview is over when the next one passes', async () => {
  for (const [index, status] of (['failed', 'passed'] as const).entries()) {
    const run = runOf('cart', status, 'its own page', index + 1);
    // Each run has its own address, pr-1 and pr-2. Neither is the place of this chat, yet the
    // later pass still settles the earlier failure.
    store.runs.set(run.id, { ...run, place: `https://pr-${index + 1}.shop.test` });
  }
  expect(await canWeRelease()).toBe('Nothing has been tested in this chat yet.');
});

test('what was not told yet is told as it is by now', async () => {
  outcomes.cart = 'failed';
  // The turn is opened and closed by hand, without the model, so the failed run ends and no counts
  // are posted for it.
  const end = await chat.beginTurn();
  await chat.answerTo('spawn_agent', { type: 'runner', test_plan_id: 'cart', background: false });
  await end();
  // A later pass from elsewhere. The next turn still has the untold run to report, and must look
  // up how the plan fares by then.
  const mended = runOf('cart', 'passed', 'its own page', Date.now() + 1000);
  store.runs.set(mended.id, mended);
  store.plans.set('wishes', { ...store.plans.get('cart')!, id: 'wishes', title: 'wishes' });
  outcomes.wishes = 'passed';
  expect(await afterRunning('wishes')).not.toContain('failed');
});

test('a failure stays when the user takes back the message that had started the run', async () => {
  outcomes.cart = 'failed';
  await afterRunning('cart');
  await chat.runtime.truncateBeforeResubmit(chat.session, store.messages[0]!.timestamp);
  // The messages are gone, but the record of the run is still in the store, and the answer rests
  // on that.
  store.messages.length = 0;
  expect(await canWeRelease()).toContain('1 failed (cart)');
});

test('a run that has waited for its place is later than what passed meanwhile', async () => {
  // The child began at 5, the plan passed elsewhere at 10, and the child's own run was recorded at
  // 20. Judged by the start of the child, the pass would wrongly be the later one; judged by the
  // record, the failure is.
  const failed = runOf('cart', 'failed', 'chat:child-9', 20);
  const passed = runOf('cart', 'passed', 'its own page', 10);
  for (const run of [passed, failed]) store.runs.set(run.id, run);
  const child = {
    id: 'child-9',
    planId: 'cart',
    label: 'Run: cart',
    type: 'runner',
    status: 'completed',
  } as const;
  const run = { id: failed.id, status: 'failed', startUrl: 'https://shop.test' } as const;
  store.session.unfinishedWork = {
    children: [{ ...child, background: true, startTime: 5, endTime: 21, run }],
  };
  await chat.runtime.sendMessage(chat.session, 'Test the search');
  expect(findingsIn(chat)[0]?.data.verdict.recommendation).toBe('conditional_ship');
});

test('a failure goes with its plan', async () => {
  outcomes.cart = 'failed';
  await afterRunning('cart');
  expect(await canWeRelease()).toContain('1 failed (cart)');
  store.plans.delete('cart');
  expect(await canWeRelease()).toBe('Nothing has been tested in this chat yet.');
});

test('whoever asks while other plans still run hears of those that have failed by then', async () => {
  // It gets no outcome, so its run stays open for the whole question.
  store.plans.set('wishes', { ...store.plans.get('cart')!, id: 'wishes', title: 'wishes' });
  await afterRunning('cart');
  outcomes.cart = 'failed';
  const runs = ['cart', 'wishes'].map(id =>
    callTool('spawn_agent', { type: 'runner', test_plan_id: id, label: '', prompt: '' }),
  );
  chat.script(...runs);
  const work = chat.runtime.sendMessage(chat.session, 'Run my plans');
  // The last child being 'wishes' means both orders are out; asking sooner might miss the failed
  // one.
  await vi.waitFor(() => expect([...chat.runtime.turn.childStates.values()].at(-1)?.planId).toBe('wishes'));
  const question = canWeRelease();
  await vi.waitFor(() => expect(store.messages.at(-1)?.text).toContain('Saved plans: 1 failed (cart)'));
  // The stop has to come before the wait below, since nothing else settles the open run.
  await chat.runtime.stop();
  await Promise.all([work, question]);
});
