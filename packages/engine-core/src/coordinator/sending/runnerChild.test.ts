/*
 * Checks how a saved plan becomes a child of the coordinator: where and in what size it runs,
 * which run its result comes from, and what the user and the findings card say about it. Most
 * tests script the lead agent's tool calls, let fixed answers stand in for the classifier and for
 * the question of place, and then look at the arguments that startRun received or at the last
 * message. Others open a turn by hand and call the tools directly. Run records live in the
 * StoredWorld, so a test can add to them or hand them to a second chat.
 */
import type {
  ChatSession,
  TestPlanRecord,
  TestPlanV2Run,
  TestPlanV2StepResult,
} from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import type { PlanRunner, RunnerDeps, StartRunOptions } from '../../contracts/runner.ts';
import type { AgentSessionEvents } from '../../contracts/runtime.ts';
import { TypedEmitter } from '../../ground/emitter.ts';
import { textOf } from '../../runtime/runtime.fixture.ts';
import {
  callTool,
  newCoordinator,
  type PlanPlace,
  placePlan,
  StoredWorld,
  say,
} from '../coordinator.fixture.ts';
import { findingsIn } from '../findings/card.fixture.ts';
import { childRunStepPayload } from './child/runSteps.ts';

// The runtime logs as it works, and some plans here fail on purpose; neither should clutter the
// test output.
vi.spyOn(console, 'log').mockImplementation(() => {});
vi.spyOn(console, 'error').mockImplementation(() => {});

/**
 * The single step names no address, so such a plan has no place of its own that could differ from
 * the chat's. Tests about places replace the steps.
 */
const planNamed = (id: string): TestPlanRecord =>
  ({ id, projectId: 'p1', title: `Plan ${id}`, steps: [{ text: 'Open the cart', type: 'action' }] }) as never;
/**
 * There are no step results in it. Callers add them where the verdict matters, because a run that
 * counts as passed may still hold a step with a warning.
 */
const runOf = (plan: string, id: string, status: TestPlanV2Run['status']): TestPlanV2Run =>
  ({
    id,
    testPlanId: plan,
    projectId: 'p1',
    sessionId: 's',
    status,
    summary: `${id} ${status}`,
    createdAt: 1,
  }) as never;

const PASSED = { stepIndex: 0, status: 'passed' } as const;

/** Records a run, and then another one appears that somebody else has started. */
class FakeRunner extends TypedEmitter<AgentSessionEvents> implements PlanRunner {
  readonly isRunning = false;
  readonly store: StoredWorld;
  readonly sessionId: string;

  constructor(store: StoredWorld, sessionId: string) {
    super();
    this.store = store;
    this.sessionId = sessionId;
  }

  async startRun(_session: unknown, { id: plan }: TestPlanRecord, _options?: StartRunOptions): Promise<void> {
    const { sessionId, store } = this;
    if (plan === 'locked') return;
    if (plan === 'broken') throw new Error('The run could not be recorded');
    const stepResults = [{ stepIndex: 1, status: plan === 'doubtful' ? 'warning' : 'passed' } as const];
    // The run says 'passed' even for 'doubtful'; the warning shows in the steps alone.
    const run = { ...runOf(plan, `run of ${plan}`, 'passed'), stepResults: [PASSED, ...stepResults] };
    store.runs.set(run.id, run);
    this.emit('run:started', { sessionId, runId: run.id, startedAt: 1 });
    // A failed run of the same plan, stored last. Whoever took the newest record of the plan, and
    // not the announced id, would report a failure for a plan that passed.
    store.runs.set('later', runOf(plan, 'later', 'failed'));
  }
  async sendMessage(): Promise<void> {}
  async stop(): Promise<void> {}
}

/**
 * In the background the order is answered with 'spawned' and the result comes later. Tests that
 * want it in the answer itself override the flag.
 */
const runPlan = (id: string) => ({ type: 'runner', test_plan_id: id, background: true });

/**
 * All plans run in one runner. `wishIn` gives what the classifier reads in a message, and `placeOf` where the user wants the
 * plans that begin at an address.
 */
function chatWithPlans(
  plans: readonly TestPlanRecord[],
  wishIn: (prompt: string) => string,
  store = new StoredWorld(),
  placeOf: (origin: string) => PlanPlace = () => 'WHERE_MADE',
) {
  // The store may come from an earlier chat; its plans are set again and its messages and runs
  // stay, which is how a restart is played.
  for (const plan of plans) store.plans.set(plan.id, plan);
  const runner = new FakeRunner(store, 's');
  const chat = newCoordinator({
    store,
    deps: { createRunner: () => runner },
    question: prompt =>
      prompt.includes('exactly one token') ? say(wishIn(prompt)) : placePlan(prompt, placeOf),
  });
  // The spy sits on the one shared runner, so it sees the starts of all plans in their order. It
  // still calls the real method until a test gives it another.
  return { chat, runner, started: vi.spyOn(runner, 'startRun') };
}

test('plans run side by side, and each result names its own run', async () => {
  const store = new StoredWorld();
  for (const id of ['a', 'b', 'locked', 'broken']) store.plans.set(id, planNamed(id));
  const emailPolicyResolver = async () => null;
  // Each child gets a runner of its own here, under its own session id, as the plans overlap.
  const createRunner = (id: string, deps: RunnerDeps) => {
    // For a plan that registers: the chat's own address has an account by now.
    expect(deps.emailPolicyResolver).toBeDefined();
    return new FakeRunner(store, id);
  };
  const chat = newCoordinator({ store, deps: { createRunner, emailPolicyResolver } });
  const end = await chat.beginTurn();
  const { runtime } = chat;
  for (const id of ['a', 'b', 'locked', 'broken']) {
    expect(await chat.answerTo('spawn_agent', runPlan(id))).toMatchObject({ status: 'spawned' });
  }
  // Between two steps of the model the runtime puts the results that have come in into the trace.
  // Calling it by hand shows them without a model.
  await runtime.onIterationStart(runtime.conversationTrace);
  // Both failures to run have a reason, the missing record or the thrown message, and neither
  // counts as a failed plan. The last entry is the one that takeInRunCounts adds once no run is
  // open.
  expect(runtime.conversationTrace.map(({ parts }) => parts[0])).toEqual([
    { text: expect.stringContaining('"Run: Plan a" completed: passed. run of a passed. Run ID: run of a') },
    { text: expect.stringContaining('"Run: Plan b" completed: passed. run of b passed. Run ID: run of b') },
    {
      text: expect.stringContaining('"Run: Plan locked" came to no verdict after 0s: The run did not begin'),
    },
    {
      text: expect.stringContaining(
        '"Run: Plan broken" came to no verdict after 0s: The run could not be recorded',
      ),
    },
    { text: expect.stringContaining('Below your words') },
  ]);
  // Four children make 2 passed and 2 without a verdict. The 'later' record with its failure
  // appears nowhere in the sum.
  const counts =
    'Saved plans: 2 passed, 2 came to no verdict (Plan locked, Plan broken). App under test: shop.test.';
  expect(runtime.turn.runCounts).toBe(counts);
  // In the foreground the answer carries the result, again with the id of the child's own run.
  expect(await chat.answerTo('spawn_agent', { ...runPlan('a'), background: false })).toMatchObject({
    status: 'passed',
    run_id: 'run of a',
  });
  await end();
});

test('a later chat that is to do the same learns which plans "run it" meant', async () => {
  const { chat } = chatWithPlans([planNamed('a')], () => 'QA_RECORDS RUN_PLANS');
  chat.script(callTool('spawn_agent', { ...runPlan('a'), label: 'Run: Plan a', prompt: '' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Run it');
  // "Run it" would tell a later chat nothing, so the journal keeps the counts as the summary and
  // the labels of the children as scenarios.
  expect(chat.store.journal.at(-1)?.findings).toMatchObject({
    summary: expect.stringMatching(/^Saved plans: 1 passed/),
    scenarios: ['Run: Plan a'],
  });
});

test('what is to be tested besides saved plans is tested, whatever the model makes of it', async () => {
  const { chat } = chatWithPlans([planNamed('a')], () => 'QA_RECORDS RUN_PLANS BESIDES');
  // "All pass." would be the end of the turn if the banner had been looked at. As the message
  // asked for something besides the plans, the model is called again and sends out the explorer.
  chat.script(
    callTool('spawn_agent', { ...runPlan('a'), label: 'Run: Plan a', prompt: '' }),
    say('All pass.'),
    callTool('spawn_agent', { type: 'explorer', label: 'Banner', prompt: 'Test the banner' }),
    say('Done.'),
  );
  await chat.runtime.sendMessage(chat.session, 'Run my plans, and check the new banner');
  const sentOut = [...chat.runtime.turn.childStates.values()].map(({ label }) => label);
  expect(sentOut).toEqual(['Run: Plan a', 'Banner']);
});

test('plans that the model only claims to have run are no result', async () => {
  const chat = newCoordinator({
    question: prompt => (prompt.includes('exactly one token') ? say('QA_RECORDS RUN_PLANS') : undefined),
  });
  // Listing the plans starts no child, so the claim has nothing behind it and must not be the last
  // word.
  chat.script(callTool('list_test_plans', {}), say('All 3 saved tests passed.'));
  await chat.runtime.sendMessage(chat.session, 'Run my tests');
  expect(chat.store.messages.at(-1)?.text).toBe('No agent has tested anything for this answer.');
});

test('a plan runs in the size that the user wants, or that it was made in, or in that of the chat', async () => {
  // The plan's own size is laid over the chat's config: layout and screen come from the plan,
  // everything else from the chat. 'plain' brings no size and gets the chat's config unchanged.
  const phone = { layoutPreset: 'mobile', screenWidth: 390, screenHeight: 844 } as const;
  const plans = [{ ...planNamed('phone'), config: phone }, planNamed('plain')];
  // The last two messages of this test are classified as mere continuations. The others wish for a
  // phone, and the one ending in "on a tablet" for both sizes.
  const { chat, started } = chatWithPlans(plans, prompt =>
    /the search$|The plain one$/.test(prompt)
      ? 'QA_TASK_CONTINUATION'
      : `QA_RECORDS PHONE_SIZE${prompt.endsWith('on a tablet') ? ' TABLET_SIZE' : ''}`,
  );
  const end = await chat.beginTurn();
  for (const id of ['phone', 'plain'])
    await chat.answerTo('spawn_agent', { ...runPlan(id), background: false });
  const { config } = chat.session;
  expect(started.mock.calls.map(([session]) => (session as ChatSession).config)).toEqual([
    { ...config, ...phone },
    config,
  ]);
  await end();

  // The two starts above must not count among the widths below.
  started.mockClear();
  const run = (layout?: string) =>
    callTool('spawn_agent', { type: 'runner', test_plan_id: 'plain', label: 'x', prompt: 'Run it', layout });
  chat.script(run(), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Run my plans on a phone');
  expect(chat.store.messages.at(-1)?.text).toContain('390×844');
  // With two sizes wished for, each order names the one it is for. Together with the run before,
  // that makes the widths 390, 390 and 834.
  chat.script(run('mobile'), run('tablet'), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Now on a phone and on a tablet');
  const widths = started.mock.calls.map(([session]) => (session as ChatSession).config.screenWidth);
  expect(widths).toEqual([390, 390, 834]);
  const labels = [...chat.runtime.turn.childStates.values()].map(({ label }) => label);
  // Same plan, two sizes: without the size in the label, nobody could tell the two results apart.
  expect(labels.slice(-2)).toEqual(['Run: Plan plain, 390×844', 'Run: Plan plain, 834×1112']);

  // The size is named here, but the turn ends with a question. The answer to it says nothing about
  // a size, and the run must still get the phone width of 390.
  chat.script(callTool('ask_user', { question: 'Which ones?' }));
  await chat.runtime.sendMessage(chat.session, 'Now on a phone');
  chat.script(run(), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'The plain one');
  expect((started.mock.lastCall![0] as ChatSession).config.screenWidth).toBe(390);
  // This message is classified like the one before, but it is a new test and no answer, so the
  // explorer works in the chat's own width again.
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Search', prompt: 'Test it' }));
  await chat.runtime.sendMessage(chat.session, 'Also test the search');
  expect(chat.browserActions.at(-1)?.config.screenWidth).toBe(config.screenWidth);
});

test.each([
  ['Run my plans on our staging', 'QA_RECORDS ASK_WHERE'],
  ['Run my plans, but not on the live site', 'QA_RECORDS NOT_AT_0'],
])('"%s": they run nowhere before somebody knows the place', async (text, label) => {
  const { chat, started } = chatWithPlans([planNamed('a')], () => label);
  const run = (scope?: string[]) =>
    callTool('spawn_agent', { type: 'runner', test_plan_id: 'a', label: 'x', prompt: 'Run it', scope });
  // Neither message names an address to run at. The first order has no scope and starts nothing;
  // the second names staging and runs there. One start for two orders is the proof.
  chat.script(run(), run(['https://staging.shop.test/']), say('Done.'));
  await chat.runtime.sendMessage(chat.session, text);
  const places = started.mock.calls.map(([session]) => (session as ChatSession).config.initialUrl);
  expect(places).toEqual(['https://staging.shop.test']);
});

test('plans that are to run in two places run in both', async () => {
  const plan: TestPlanRecord = {
    ...planNamed('a'),
    steps: [{ text: 'Open https://shop.test/cart', type: 'action' }],
  };
  const wish = () => 'QA_RECORDS TEST_AT_0 TEST_AT_1';
  const { chat, started } = chatWithPlans([plan], wish, undefined, () => 'MOVED');
  const run = (scope?: string[]) =>
    callTool('spawn_agent', { type: 'runner', test_plan_id: 'a', label: 'x', prompt: 'Run it', scope });
  // Three orders, two starts: with two places wished for, an order that names neither is not sent
  // out.
  chat.script(run(), run(['https://shop.test/']), run(['https://staging.shop.test/']), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Run my plans here and on staging.shop.test');
  // The steps are rewritten for the second place: /cart stays and the host changes. The first
  // place is where the plan begins, so its step stays as it is.
  expect(started.mock.calls.map(([, plan]) => plan.steps[0]?.text)).toEqual([
    'Open https://shop.test/cart',
    'Open https://staging.shop.test/cart',
  ]);
  const labels = [...chat.runtime.turn.childStates.values()].map(({ label }) => label);
  // The place is added to the label where it differs from the chat's own.
  expect(labels).toEqual(['Run: Plan a', 'Run: Plan a, staging.shop.test']);
  // "One order at most" is meant for both.
  expect(started.mock.calls.map(([, , options]) => options?.otherAgents)).toEqual([
    '',
    expect.stringContaining('- Run: Plan a: nothing so far'),
  ]);
});

/** `label` is what the message is taken for, and `place` where the user is taken to want the plan. */
const chatWithPlanAt = (address: string, label: string, place: PlanPlace) =>
  chatWithPlans(
    [{ ...planNamed('a'), steps: [{ text: `Open ${address}`, type: 'action' }] }],
    () => `QA_RECORDS ${label}`,
    undefined,
    () => place,
  );

// The chat is at shop.test and the plan begins at staging. The answer about the place decides, not
// the scope of the order: WHERE_MADE keeps staging, MOVED takes the path /cart to the place of the
// work, and NOWHERE starts nothing.
test.each<[string, string, PlanPlace, string | undefined]>([
  ['Run my plans', 'TEST_AT_0', 'WHERE_MADE', 'https://staging.shop.test/cart'],
  ['Run my plans on production', 'TEST_AT_0', 'MOVED', 'https://shop.test/cart'],
  ['Run my plans on localhost:3000', 'TEST_AT_1 SAME_APP_AS_0', 'MOVED', 'http://localhost:3000/cart'],
  ['Run my plans on localhost:3000', 'TEST_AT_1 NEW_PRODUCT', 'NOWHERE', undefined],
])('a plan that was made on staging, after "%s" (%s): %s', async (text, label, place, opened) => {
  const { chat, started } = chatWithPlanAt('https://staging.shop.test/cart', label, place);
  // The lead agent names the chat's own address out of habit.
  const scope = ['https://shop.test/'];
  // The scope names shop.test in all four rows, and yet the first plan has to stay on staging and
  // the third has to go to localhost.
  chat.script(callTool('spawn_agent', { ...runPlan('a'), label: '', prompt: '', scope }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, text);
  expect(started.mock.calls.map(([, plan]) => plan.steps[0]?.text)).toEqual(opened ? [`Open ${opened}`] : []);
});

// Each row gives the place in the message, its label, where the plan begins, the answer about the
// place, and the host expected in the end. The names look alike on purpose: admin.shop.test shares
// a domain with the shop and may still be another app, so the name alone settles nothing.
test.each<[string, string, string, PlanPlace, string]>([
  ['staging.shop.test', 'TEST_AT_1', 'https://admin.shop.test/orders', 'NOWHERE', 'nowhere'],
  ['staging.shop.test', 'TEST_AT_1', 'https://www.shop.test/cart', 'MOVED', 'staging.shop.test'],
  ['production', 'TEST_AT_0', 'https://admin.shop.test/orders', 'WHERE_MADE', 'admin.shop.test'],
  ['production', 'TEST_AT_0', 'https://admin.staging.shop.test/', 'NOWHERE', 'nowhere'],
  ['beta.shop.test', 'TEST_AT_1', 'https://shop.test/cart', 'MOVED', 'beta.shop.test'],
  [
    ...(['pr-9.preview.shop.test', 'TEST_AT_1', 'https://pr-8.preview.shop.test/'] as const),
    ...(['MOVED', 'pr-9.preview.shop.test'] as const),
  ],
  [
    ...(['staging.shop.test, the manual is at manual.shop.test', 'TEST_AT_1'] as const),
    ...(['https://manual.shop.test/', 'WHERE_MADE', 'manual.shop.test'] as const),
  ],
])(
  '"Run my plans on %s" (%s): what begins at %s (%s) runs at %s',
  async (at, label, address, place, opened) => {
    const { chat, started } = chatWithPlanAt(address, label, place);
    chat.script(callTool('spawn_agent', { ...runPlan('a'), label: '', prompt: '' }), say('Done.'));
    await chat.runtime.sendMessage(chat.session, `Run my plans on ${at}`);
    // The first five characters are "Open ", and what follows them is the address.
    const places = started.mock.calls.map(([, plan]) => URL.parse(plan.steps[0]!.text.slice(5))?.host);
    // A refusal is recognised by the words that the model gets about it, and stands as 'nowhere'
    // beside the expected hosts.
    const isRefused = JSON.stringify(chat.runtime.conversationTrace).includes('did not run');
    expect(isRefused ? ['nowhere'] : places).toEqual([opened]);
  },
);

test('where plans run that begin elsewhere is asked once, with all that counts, and never for the others', async () => {
  const urls = ['https://staging.shop.test/', 'https://shop.test/cart', 'https://shop.test/pay'];
  const plans = urls.map((url, index) => ({
    ...planNamed(String(index)),
    steps: [{ text: `Open ${url}`, type: 'action' as const }],
  }));
  const wish = () => 'QA_RECORDS NOT_AT_0 TEST_AT_1';
  const { chat, started } = chatWithPlans(plans, wish, undefined, () => 'MOVED');
  const run = (id: string) => callTool('spawn_agent', { ...runPlan(id), label: '', prompt: '' });
  chat.script(...plans.map(({ id }) => run(id)), say('Done.'));
  const text = 'Run my plans on staging.shop.test, never on shop.test';
  await chat.runtime.sendMessage(chat.session, text);
  expect(started.mock.calls.map(([, plan]) => plan.steps[0]!.text)).toEqual([
    'Open https://staging.shop.test/',
    'Open https://staging.shop.test/cart',
    'Open https://staging.shop.test/pay',
  ]);
  // The pattern starts at the line with the origin and runs to the end of the prompt, across line
  // breaks, so all that follows is compared too. Requests without that line add nothing to the
  // list.
  const questions = chat.requests.flatMap(
    ({ prompt }) => textOf(prompt).match(/^The plans begin at: .*/ms) ?? [],
  );
  // Exactly one entry: staging is missing, and Plan 1 stands for the two that begin at the shop.
  // The ruled-out place and the user's own words belong to the question, as the answer depends on
  // them.
  expect(questions).toEqual([
    [
      'The plans begin at: https://shop.test',
      'One of them is: Plan 1',
      'The agents work now at: https://staging.shop.test',
      'They worked before at: https://shop.test/',
      'The user wants nothing tested at: https://shop.test/',
      `What the user has written, the oldest first: """\n${text}\n"""`,
    ].join('\n'),
  ]);
});

// The first two are no valid places, which is why the value is cast below. The third is valid, but
// contradicts NOT_AT_0, and the user's ban weighs more than the answer.
test.each([
  ['nobody answers', ''],
  ['the answer contradicts itself', 'MOVED or WHERE_MADE'],
  ['the user has ruled the place out', 'WHERE_MADE'],
])('a plan that begins elsewhere does not run where nobody wants it: %s', async (_, place) => {
  const steps = [{ text: 'Open https://shop.test/cart', type: 'action' as const }];
  const wish = () => 'QA_RECORDS NOT_AT_0 TEST_AT_1';
  const { chat, started } = chatWithPlans(
    [{ ...planNamed('a'), steps }],
    wish,
    undefined,
    () => place as PlanPlace,
  );
  // The model claims success although nothing ran; the message after it has to name the plan and
  // where it begins.
  chat.script(callTool('spawn_agent', { ...runPlan('a'), label: '', prompt: '' }), say('All passed.'));
  await chat.runtime.sendMessage(chat.session, 'Run my plans on staging.shop.test, never on shop.test');
  expect(started).not.toHaveBeenCalled();
  expect(chat.store.messages.at(-1)?.text).toContain('Not run: Plan a (begins at https://shop.test;');
});

test('a plan that fails beside others and passes alone is told as that', async () => {
  const { chat, runner, started } = chatWithPlans([planNamed('a')], () => 'QA_RECORDS RUN_PLANS');
  const outcomes = ['failed', 'passed'] as const;
  // The spy has noted the call before this runs, so the first call sees a length of 1 and takes
  // 'failed', the second takes 'passed'.
  started.mockImplementation(async () => {
    const status = outcomes[started.mock.calls.length - 1]!;
    const run = { ...runOf('a', `run ${status}`, status), stepResults: [{ stepIndex: 0, status }] };
    runner.emit('run:completed', { sessionId: 's', run } as never);
  });
  const run = callTool('spawn_agent', { ...runPlan('a'), label: '', prompt: '' });
  // Two orders for the same plan in one turn, so both runs are counted together.
  chat.script(run, run, say('The cart was not empty at first.'));
  await chat.runtime.sendMessage(chat.session, 'Run my plans');
  // Both runs stay in the count, since both took place. The last sentence is what tells the user
  // that the failure did not hold.
  expect(chat.store.messages.findLast(({ role }) => role === 'model')?.text).toBe(
    'Saved plans: 1 passed, 1 failed (Plan a). App under test: shop.test. Passed when it ran again: Plan a.',
  );
});

test('a plan that passes again is no reason against a release any more, and one that fails still is', async () => {
  const { chat, runner, started } = chatWithPlans([planNamed('a')], () => 'QA_RECORDS');
  // Runs the plan once per status, each in a message of its own, then has an explorer test the
  // cart and returns the recommendation on that card. Called without a status, it shows what the
  // earlier runs still mean for a new card.
  const verdictAfter = async (...runs: ('failed' | 'passed')[]) => {
    for (const status of runs) {
      started.mockImplementation(async () => {
        const run = {
          ...runOf('a', `run ${status}`, status),
          stepResults: [PASSED, { stepIndex: 1, status }],
        };
        runner.emit('run:completed', { sessionId: 's', run } as never);
      });
      chat.script(callTool('spawn_agent', { ...runPlan('a'), label: '', prompt: '' }), say('So it is.'));
      await chat.runtime.sendMessage(chat.session, 'Run my plans');
    }
    chat.script(
      callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }),
      say('Done.'),
    );
    await chat.runtime.sendMessage(chat.session, 'Test the cart');
    return findingsIn(chat).at(-1)?.data.verdict.recommendation;
  };
  // The three calls build on each other in one chat. After failed and passed the later pass wins;
  // after passed and failed the failure does; and with no new run that failure still holds.
  expect(await verdictAfter('failed', 'passed')).toBe('ship');
  expect(await verdictAfter('passed', 'failed')).toBe('conditional_ship');
  expect(await verdictAfter()).toBe('conditional_ship');
  // It says nothing of another app.
  const { config } = chat.session;
  // The chat moves to another address. The failure belonged to shop.test, so a card about
  // localhost is free of it.
  chat.session.config = { ...config, initialUrl: 'http://localhost:3000/' };
  expect(await verdictAfter()).toBe('ship');
  chat.session.config = config;
  // It fails in production, and passes on staging.
  const onStaging = async (status: 'failed' | 'passed', initialUrl: string) => {
    chat.session.config = { ...config, initialUrl };
    await verdictAfter(status);
  };
  await onStaging('failed', 'https://shop.test/');
  await onStaging('passed', 'https://staging.shop.test/');
  // Back in production, where the plan failed last. The pass on staging came later but in another
  // place, so it does not lift the failure here.
  chat.session.config = config;
  expect(await verdictAfter()).toBe('conditional_ship');
  // On the plan's own page it passes.
  const elsewhere: TestPlanV2Run = {
    ...runOf('a', 'elsewhere', 'passed'),
    stepResults: [PASSED],
    createdAt: Date.now() + 1e4,
  };
  // Not awaited yet: the pass is stored while this work is under way, and the card at its end must
  // already take it in.
  const failing = verdictAfter('failed');
  chat.store.runs.set('elsewhere', elsewhere);
  expect(await failing).toBe('ship');
});

// 'locked' leaves no verdict in the first message. The card for the cart in the second must
// neither list that plan as untested nor be held down by it.
test('a plan that cannot run now holds back no later test of something else', async () => {
  const store = new StoredWorld();
  store.plans.set('locked', planNamed('locked'));
  const chat = newCoordinator({
    store,
    deps: { createRunner: id => new FakeRunner(store, id) },
    question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_SPECIFIC') : undefined),
  });
  const run = { ...runPlan('locked'), label: '', prompt: '' };
  const cart = { type: 'explorer', label: 'Cart', prompt: 'Test it' };
  // The chat already holds a result from the model, older than both messages of this test.
  chat.store.messages.push({
    id: 'm',
    sessionId: 'chat',
    role: 'model',
    timestamp: 1,
    actionName: 'task_result',
  });
  for (const [text, order] of [
    ['Run my plans', run],
    ['Test the cart', cart],
  ] as const) {
    chat.script(callTool('spawn_agent', order), say('Done.'));
    await chat.runtime.sendMessage(chat.session, text);
    // No user writes on in the very millisecond in which a run began.
    const endedAt = Date.now();
    await vi.waitUntil(() => Date.now() > endedAt, { interval: 1 });
  }
  // An empty not_tested is what matters here: 'ship' alone would not show that the plan is left
  // out.
  expect(findingsIn(chat).at(-1)?.data.verdict).toMatchObject({ recommendation: 'ship', not_tested: [] });
});

// Both plans are titled "Login", so both children are labelled "Run: Login". Matched by label, the
// pass of 'a' would cover the plan that never began; they have to be told apart by plan.
test('a plan that could not run does not hide behind another one of the same name', async () => {
  const store = new StoredWorld();
  for (const id of ['a', 'locked']) store.plans.set(id, { ...planNamed(id), title: 'Login' });
  const createRunner = (id: string) => new FakeRunner(store, id);
  const chat = newCoordinator({ store, deps: { createRunner } });
  const end = await chat.beginTurn();
  // The one that cannot run goes first, so that the pass comes after it and could be mistaken for
  // its repetition.
  for (const id of ['locked', 'a']) await chat.answerTo('spawn_agent', { ...runPlan(id), background: false });
  await chat.answerTo('present_checkpoint', { type: 'findings', title: 'Runs', data: {} });
  expect(findingsIn(chat)[0]?.data.verdict).toMatchObject({
    recommendation: 'conditional_ship',
    not_tested: [{ area: 'Run: Login' }],
  });
  await end();
});

test('nobody takes a pass with warnings for a plain one', async () => {
  const store = new StoredWorld();
  store.plans.set('doubtful', planNamed('doubtful'));
  const chat = newCoordinator({ store, deps: { createRunner: (id: string) => new FakeRunner(store, id) } });
  const end = await chat.beginTurn();
  const answer = await chat.answerTo('spawn_agent', { ...runPlan('doubtful'), background: false });
  // The status follows the record of the run, the verdict looks into its steps: step 0 passed and
  // step 1 has a warning.
  expect(answer).toMatchObject({ status: 'passed', verdict: 'passed with warnings' });
  await chat.answerTo('present_checkpoint', { type: 'findings', title: 'Runs', data: {} });
  // On the card the warning makes the area 'partial' and lowers the recommendation, and the
  // rationale says why.
  expect(findingsIn(chat)[0]?.data).toMatchObject({
    tested_areas: [{ status: 'partial' }],
    verdict: {
      recommendation: 'conditional_ship',
      rationale: expect.stringContaining('only with warnings'),
    },
  });
  await end();
});

test('what cannot be run is said', async () => {
  const store = new StoredWorld();
  store.plans.set('a', planNamed('a'));
  store.plans.set('foreign', { ...planNamed('foreign'), projectId: 'p2' });
  // No createRunner is given, so even the plan that exists in the right project ends in an error.
  const chat = newCoordinator({ store });
  const end = await chat.beginTurn();
  const errorOf = async (id: string) => (await chat.answerTo('spawn_agent', runPlan(id))).error;
  expect(await errorOf('')).toContain('No test_plan_id specified');
  // A plan of project p2 gets the same answer as one that does not exist.
  expect(await errorOf('foreign')).toContain('Test plan not found: foreign');
  expect(await errorOf('a')).toContain('cannot be run yet');
  await end();
});

test('rows that nobody graded are no verdicts', () => {
  // A row as it stands when no grading took place: skipped and synthesized. Each case below
  // overrides just what it is about.
  const row = (stepIndex: number, more: Partial<TestPlanV2StepResult> = {}): TestPlanV2StepResult => ({
    stepIndex,
    status: 'skipped',
    synthesized: true,
    ...more,
  });
  // Step 1 was reached, step 2 has a warning with a note, and step 3 was not touched. That gives a
  // stop at step 2 of 3, and steps_graded is false, so that the model takes no row for a verdict.
  const stopped = [row(1, { reached: true }), row(2, { status: 'warning', note: 'Stuck' }), row(3)];
  expect(childRunStepPayload(stopped)).toMatchObject({
    steps_graded: false,
    steps_total: 3,
    stopped_at_step: 2,
    step_results_note: expect.stringContaining('it stopped at step 2 of 3 before grading'),
  });
  // No row was reached or noted, so there is no step to name as the place where it stopped.
  expect(childRunStepPayload([row(1), row(2)]).step_results_note).toContain('before it executed any step');
  // One real failure is enough to make the rows count as results, even though the row is marked as
  // synthesized. The payload is then the plain list, without the remarks about a stop.
  const mixed = [row(1, { status: 'failed', note: 'No total' }), row(2)];
  expect(childRunStepPayload(mixed)).toEqual({
    step_results: [
      { stepIndex: 1, status: 'failed', note: 'No total' },
      { stepIndex: 2, status: 'skipped', note: undefined },
    ],
  });
});

test.each(['a remark', 'a restart'])(
  'runs that were stopped begin again, and %s makes nobody forget how those before them ended',
  async by => {
    const plans = ['doubtful', 'a'].map(planNamed);
    // These are reassigned after a restart, when a second chat is built over the same store.
    let { chat, runner, started } = chatWithPlans(plans, () => 'QA_RECORDS');
    const [first, second] = plans.map(({ id }) =>
      callTool('spawn_agent', { ...runPlan(id), background: false }),
    );
    let remark: Promise<void> | undefined;
    started.mockImplementation(async (...order) => {
      // The first start, and those after the second, behave as usual. The method is taken from the
      // prototype because the one on the runner is the spy itself and would call this function
      // again.
      if (started.mock.calls.length !== 2) return FakeRunner.prototype.startRun.apply(runner, order);
      // The answers for what follows are queued before the turn is broken off, so that they are
      // there when the new message is worked on.
      chat.script(say('Noted.'), second!, say('All passed.'));
      // The promise is kept and not awaited here: it may need this very run to end first.
      remark =
        by === 'a remark'
          ? chat.runtime.sendMessage(chat.session, 'By the way, the zip is 10115')
          : chat.runtime.stop('user_stopped');
      // The run returns, without a record, once the turn has been aborted. Ending sooner, it would
      // look like an ordinary run that did not begin.
      await expect.poll(() => chat.runtime.turn.signal.aborted).toBe(true);
    });
    chat.script(first!, second!);
    await chat.runtime.sendMessage(chat.session, 'Run my plans');
    await remark;
    if (by === 'a restart') {
      // The new chat has its own spy without the behaviour above, so the second plan now runs
      // through. What it knows of the first one comes from the store.
      ({ chat, runner, started } = chatWithPlans(plans, () => 'QA_RECORDS', chat.store));
      chat.script(second!, say('All passed.'));
      await chat.runtime.sendMessage(chat.session, 'Go on with my plans');
    }
    // The finished plan is told as news from before, and the new run is counted on its own. The
    // stopped attempt appears in neither, as it has been repeated since.
    expect(chat.store.messages.at(-1)?.text).toBe(
      'Before your latest message: Saved plans: 1 passed with warnings (Plan doubtful). App under test: shop.test. Saved plans: 1 passed. App under test: shop.test.',
    );
    // That is no news any more.
    chat.script(second!, say('Done.'));
    // The first plan has been told by now, so the text must begin with the new count and no longer
    // with "Before your latest message".
    await chat.runtime.sendMessage(chat.session, 'Run the other one again');
    expect(chat.store.messages.at(-1)?.text).toMatch(/^Saved plans: 1 passed\./);
  },
);

test('how runs ended is the last word, whatever the model makes of them', async () => {
  const store = new StoredWorld();
  store.plans.set('doubtful', planNamed('doubtful'));
  const chat = newCoordinator({
    store,
    deps: { createRunner: (id: string) => new FakeRunner(store, id) },
    question: prompt => (prompt.includes('exactly one token') ? say('QA_RECORDS') : undefined),
  });
  const run = callTool('spawn_agent', { ...runPlan('doubtful'), background: false });
  // The same plan twice: the count is 2, but its name stands once in the brackets.
  chat.script(run, run, say('All passed. You can ship.'));
  await chat.runtime.sendMessage(chat.session, 'Run the plan');
  const said = store.messages.filter(({ role }) => role === 'model').map(({ text }) => text);
  // The model's claim stays in the chat, and the counts follow it as a message of their own.
  expect(said).toEqual([
    'All passed. You can ship.',
    'Saved plans: 2 passed with warnings (Plan doubtful). App under test: shop.test.',
  ]);
});

/** The blog is another app, and of its own place for tests nobody has spoken. */
const placeOfShop = (origin: string): PlanPlace => (origin === 'https://shop.test' ? 'MOVED' : 'NOWHERE');

// In the first row the chat is at the shop and the user names localhost; in the second the chat is
// already on staging and the user names that same place. Either way the cart has to move from
// shop.test, where it was made.
test.each([
  ['https://shop.test/', 'http://localhost:3000'],
  ['https://staging.shop.test', 'https://staging.shop.test'],
])(
  'saved plans run in the place that the user names, and only those of the app: from %s to %s',
  async (initialUrl, place) => {
    const { host } = new URL(place);
    const store = new StoredWorld({ initialUrl });
    // The three steps hold the host in three roles: the address to open, part of an e-mail
    // address, and a check without a scheme. The first and the last have to follow the move, and
    // the e-mail address must not.
    const opening = (id: string, url: string): TestPlanRecord => ({
      ...planNamed(id),
      steps: [
        { text: `Open ${url}`, type: 'action' },
        { text: 'Sign in as anna@shop.test', type: 'action' },
        { text: 'Look', type: 'verify', criteria: [{ check: 'The address begins with shop.test/thanks' }] },
      ],
    });
    const plans = [opening('cart', 'https://shop.test/cart'), opening('blog', 'https://blog.example/')];
    const wish = () => 'QA_RECORDS TEST_AT_1';
    const { chat, started } = chatWithPlans(plans, wish, store, placeOfShop);
    const run = (id: string) =>
      callTool('spawn_agent', { type: 'runner', test_plan_id: id, label: id, prompt: 'Run it' });
    chat.script(run('cart'), run('blog'), say('Done.'));
    await chat.runtime.sendMessage(chat.session, `Run my saved tests on ${host}, but pay nothing`);
    const steps = started.mock.calls.map(([, plan]) => plan.steps.map(({ text }) => text));
    // A single start: the blog was ordered too, but begins at an address for which no place was
    // named.
    expect(steps).toEqual([[`Open ${place}/cart`, 'Sign in as anna@shop.test', 'Look']]);
    expect(store.messages.at(-1)?.text).toContain('Not run: Plan blog (begins at https://blog.example;');
    const [, , options] = started.mock.calls[0] as unknown[];
    // What the user forbade has to reach the runner in the user's words, as the saved plan does
    // not contain it.
    expect(options).toMatchObject({ userWords: expect.stringContaining('pay nothing') });
    expect(started.mock.calls[0]![1].steps[2]?.criteria?.[0]?.check).toContain(`${host}/thanks`);
    // The move is made on a copy. A stored plan that changed along with it would open the wrong
    // place in the next run.
    expect(store.plans.get('cart')?.steps[0]?.text).toBe('Open https://shop.test/cart');
  },
);

// The first two rows run in the chat's own place, staging; the third moves to localhost, which the
// chat was not set up for. "Once more" names no place in any of them, so the earlier one has to be
// remembered.
test.each([
  ['staging', 'QA_RECORDS RUN_PLANS'],
  ['staging.shop.test', 'QA_RECORDS RUN_PLANS'],
  ['localhost:3000', 'QA_RECORDS RUN_PLANS TEST_AT_1'],
])('after "Run my plans on %s", "once more" means the same place', async (place, label) => {
  const store = new StoredWorld({ initialUrl: 'https://staging.shop.test' });
  const plans = ['https://shop.test/cart', 'https://blog.example/'].map((url, index) => ({
    ...planNamed(String(index)),
    steps: [{ text: `Open ${url}`, type: 'action' as const }],
  }));
  const { chat, started } = chatWithPlans(
    plans,
    prompt => (prompt.includes('Once more') ? 'QA_RECORDS RUN_PLANS' : label),
    store,
    placeOfShop,
  );
  const opened: (string | undefined)[][] = [];
  for (const text of [`Run my plans on ${place}`, 'Once more']) {
    // Each message is looked at on its own, so the starts of the one before are dropped.
    started.mockClear();
    chat.script(
      ...plans.map(({ id }) => callTool('spawn_agent', { ...runPlan(id), label: '', prompt: '' })),
      say('Done.'),
    );
    await chat.runtime.sendMessage(chat.session, text);
    opened.push(started.mock.calls.map(([, plan]) => plan.steps[0]?.text));
  }
  // The shop's plan ran and the blog's did not. Without this check, two empty lists would also
  // count as equal.
  expect(opened[0]).toHaveLength(1);
  expect(opened[1]).toEqual(opened[0]);
});

test('the plan of another app runs in the place that is named for it, once somebody has thought about it', async () => {
  const steps = [{ text: 'Open https://admin.shop.test/orders', type: 'action' as const }];
  const wish = () => 'QA_RECORDS TEST_AT_1';
  // The answer about the place is NOWHERE, so the scope of the order is the one thing that points
  // to localhost:4000.
  const { chat, started } = chatWithPlans([{ ...planNamed('a'), steps }], wish, undefined, () => 'NOWHERE');
  const scope = ['http://localhost:4000'];
  const run = callTool('spawn_agent', { ...runPlan('a'), label: '', prompt: '', scope });
  // The same order twice. The first is turned down, and repeating it with the same scope is taken
  // as a decision, so there is one start.
  chat.script(run, run, say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Run the admin plan on localhost:4000');
  expect(started.mock.calls.map(([, plan]) => plan.steps[0]?.text)).toEqual([
    'Open http://localhost:4000/orders',
  ]);
  // The refusal is settled by the run that followed, and must not be told to the user.
  expect(chat.store.messages.at(-1)?.text).not.toContain('Not run');
});

test('of two apps that were tested together, the plans of each run on that one', async () => {
  const places = ['http://localhost:3000', 'http://localhost:4000'];
  const plans = places.map((url, index) => ({
    ...planNamed(String(index)),
    steps: [{ text: `Open ${url}/`, type: 'action' as const }],
  }));
  // The second message gets no address label at all, so the places can only come from the work
  // before and from the plans themselves.
  const { chat, started } = chatWithPlans(plans, prompt =>
    prompt.includes('Run my plans') ? 'QA_RECORDS RUN_PLANS' : 'QA_TASK_SPECIFIC TEST_AT_1 TEST_AT_2',
  );
  const explore = (url: string) =>
    callTool('spawn_agent', { type: 'explorer', label: url.slice(-4), prompt: 'Test it', scope: [url] });
  // Both apps are explored first, one agent each, which makes both of them places of this chat.
  chat.script(...places.map(explore), say('Done.'));
  await chat.runtime.sendMessage(
    chat.session,
    'Test the shop on localhost:3000 and the admin area on localhost:4000',
  );
  const run = (id: string) => callTool('spawn_agent', { ...runPlan(id), label: '', prompt: '' });
  chat.script(...plans.map(({ id }) => run(id)), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Run my plans');
  // Neither plan is moved to the other's port, although both ports were tested in the same chat.
  expect(started.mock.calls.map(([, plan]) => plan.steps[0]?.text)).toEqual([
    'Open http://localhost:3000/',
    'Open http://localhost:4000/',
  ]);
});
