// A real Runner for tests: its model follows a script, its app and its store are in memory.

import type { PlanStep, SessionConfig, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { READING } from '../accounts/plainReader.fixture.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import type { RunnerDeps, StartRunOptions } from '../contracts/runner.ts';
import type { AgentSessionEvents } from '../contracts/runtime.ts';
import type { SinkEvent } from '../contracts/sink.ts';
import { fakeModel, modelAnswer } from '../llm/fakeModel.fixture.ts';
import type { ModelCallOptions } from '../llm/modelClient.ts';
import {
  type Answer,
  callTool,
  contextOf,
  refuseInvalid,
  say,
  tellWords,
  textOf,
} from '../runtime/runtime.fixture.ts';
import { repositoriesOf, StoredWorld } from '../runtime/storedWorld.fixture.ts';
import { FakeApp, type FakePage, LAMP_SHOP } from './fakeApp.fixture.ts';
import { PlanRun } from './planRun.ts';
import { RunnerRuntime } from './runnerRuntime.ts';

export { type Answer, callTool, say } from '../runtime/runtime.fixture.ts';
export { StoredWorld } from '../runtime/storedWorld.fixture.ts';
export { FakeApp, type FakePage, LAMP_SHOP } from './fakeApp.fixture.ts';

/** Looks at the price of a lamp and puts it into the cart. */
export const LAMP_STEPS: PlanStep[] = [
  { type: 'action', text: 'Click "Brass lamp"' },
  {
    type: 'verify',
    text: 'Check the price',
    criteria: [{ check: 'The lamp costs €435.00', expectedValue: '€435.00' }],
  },
  { type: 'action', text: 'Click "Add to cart"' },
  {
    type: 'verify',
    text: 'Check the cart',
    criteria: [{ check: 'The total is €435.00', expectedValue: '€435.00' }, { check: 'The lamp is listed' }],
  },
];

export const newPlan = (
  steps: PlanStep[] = LAMP_STEPS,
  more: Partial<TestPlanRecord> = {},
): TestPlanRecord => ({
  id: 'plan',
  projectId: 'p1',
  title: 'Buy a lamp',
  steps,
  createdAt: 1,
  updatedAt: 1,
  ...more,
});

/** What the model answers: a list in order, or a function that sees what it was sent. */
export type Script = Answer[] | ((request: ModelCallOptions, answered: number) => Answer);

export interface RunnerOptions {
  /** Of the Runner itself; its session is "chat" all the same. */
  id?: string;
  /** The one of an earlier runtime makes this one its successor. */
  store?: StoredWorld;
  steps?: PlanStep[];
  plan?: TestPlanRecord;
  pages?: Record<string, FakePage>;
  config?: Partial<SessionConfig>;
  deps?: Partial<RunnerDeps>;
  /** Called whenever the Runner waits for the world around it. What it returns is waited for: never, if need be. */
  atMoment?: (name: string) => unknown;
  /** Answers calls outside of the loop, such as classifications. */
  question?: (request: ModelCallOptions) => Answer | undefined;
  /** Which words of a text it takes for secrets. Without it, it understands the plainest sentences. */
  words?: (prompt: string, tool: string) => Answer;
}

export function newRunner(options: RunnerOptions = {}) {
  const { store = new StoredWorld(options.config), pages = LAMP_SHOP, question, deps } = options;
  const { words = tellWords } = options;
  const plan = options.plan ?? newPlan(options.steps);
  const app = new FakeApp(copyOf(pages));
  const moment = async (name: string) => void (await options.atMoment?.(name));
  const requests: ModelCallOptions[] = [];
  const sinkEvents: SinkEvent[] = [];
  let script: Script = [];
  let answered = 0;

  const model = fakeModel(async request => {
    refuseInvalid(request.prompt);
    const tools = request.tools?.map(({ name }) => name) ?? [];
    const prompt = textOf(request.prompt);
    if (prompt.startsWith(READING)) {
      await moment('reading');
      return modelAnswer(words(prompt, tools[0]!));
    }
    requests.push(request);
    const isLoop = tools.includes('signal_step') || tools.includes('propose_update');
    await moment(isLoop ? 'model' : 'question');
    if (!isLoop) return modelAnswer(question?.(request) ?? say('I cannot tell.'));
    const answer = typeof script === 'function' ? script(request, answered) : script[answered];
    answered += 1;
    return modelAnswer(answer ?? say('Nothing more to do.'));
  });

  const repositories = repositoriesOf(store, moment);
  const runtime = new RunnerRuntime(options.id ?? 'chat', {
    model,
    sink: { emit: event => void sinkEvents.push(event), flush: () => moment('sink'), destroy() {} },
    authService: { isAuthRequired: () => false, ensureAuthenticated: async () => true },
    // Its questions would be asked in between.
    supervisorService: undefined,
    computerUseService: app.browser(moment),
    ...repositories,
    secretsService: repositories.secretsService!,
    testPlanV2RunRepo: repositories.testPlanV2RunRepo!,
    ...deps,
  });
  const completed: TestPlanV2Run[] = [];
  runtime.on('run:completed', ({ run }) => void completed.push(structuredClone(run)));
  const errors: AgentSessionEvents['session:error'][] = [];
  runtime.on('session:error', event => void errors.push(event));

  const context = () => contextOf(store.session);

  return {
    runtime,
    store,
    app,
    plan,
    requests,
    sinkEvents,
    /** Copies of the records that "run:completed" has brought, and what the user was told of failures. */
    completed,
    errors,
    /** What the model's loop answers from now on. */
    script(next: Script) {
      script = next;
      answered = 0;
    },
    /** The whole way, from the request to "run:completed". Gives the record as it is stored. */
    async run(runOptions: StartRunOptions = {}): Promise<TestPlanV2Run> {
      await runtime.startRun(store.session, plan, runOptions);
      return store.runs.get(completed.at(-1)?.id ?? '') as TestPlanV2Run;
    },
    /** In the middle of a run, for tests of what happens within one. The store knows its record. */
    beginRun(runOptions: StartRunOptions = {}): PlanRun {
      runtime.beginRun();
      const record: TestPlanV2Run = {
        id: 'run',
        testPlanId: plan.id,
        projectId: 'p1',
        sessionId: 'chat',
        status: 'running',
        createdAt: Date.now(),
        updatedAt: Date.now(),
        stepResults: [],
      };
      store.runs.set(record.id, structuredClone(record));
      runtime.run = new PlanRun(runtime, {
        session: store.session,
        plan,
        authoredPlan: plan,
        options: runOptions,
        appHost: 'shop.test',
        signal: runtime.runAbortSignal!,
        record,
      });
      return runtime.run;
    },
    context,
    /** One tool call, with all that stands around it. */
    call: (
      name: string,
      args: ToolCall['args'] = {},
      more: Partial<ToolCallContext> = {},
    ): Promise<ToolCallResult> => runtime.handleToolCall({ name, args }, { ...context(), ...more }),
  };
}

/** Clicks may change a page, and the next test needs it as it was. */
const copyOf = (pages: Record<string, FakePage>): Record<string, FakePage> =>
  Object.fromEntries(Object.entries(pages).map(([path, page]) => [path, { ...page }]));

/** An honest run of `LAMP_STEPS`. */
export const HONEST_RUN: Answer[] = [
  callTool('signal_step', { stepIndex: 1 }),
  callTool('click_at', { label: 'Brass lamp', intent: 'Open the lamp' }),
  callTool('signal_step', { stepIndex: 2 }),
  callTool('screenshot', { intent: 'Read the price' }),
  callTool('signal_step', { stepIndex: 3 }),
  callTool('click_at', { label: 'Add to cart', intent: 'Put it into the cart' }),
  callTool('signal_step', { stepIndex: 4 }),
  callTool('screenshot', { intent: 'Read the cart' }),
  callTool('run_complete', {
    status: 'passed',
    summary: 'The lamp can be bought.',
    reflection: '',
    stepResults: [
      { stepIndex: 1, status: 'passed', note: 'The lamp was opened.' },
      {
        stepIndex: 2,
        status: 'passed',
        criteriaResults: [
          { stepIndex: 2, criterionIndex: 1, check: 'Price', passed: true, note: 'Observed value "€435.00"' },
        ],
      },
      { stepIndex: 3, status: 'passed', note: 'The lamp was put into the cart.' },
      {
        stepIndex: 4,
        status: 'passed',
        criteriaResults: [
          { stepIndex: 4, criterionIndex: 1, check: 'Total', passed: true, note: 'Observed value "€435.00"' },
          {
            stepIndex: 4,
            criterionIndex: 2,
            check: 'Lamp',
            passed: true,
            note: 'The cart lists "Brass lamp"',
          },
        ],
      },
    ],
  }),
];
