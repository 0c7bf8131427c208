// A real lead agent for tests: its models follow a script, its browser is fake, and its store outlives it.

import type { SessionConfig } from '@zorvanta/shared-types';
import { READING } from '../accounts/plainReader.fixture.ts';
import type { BrowserActionRequest } from '../contracts/browserService.ts';
import type { AgentDependencies } from '../contracts/coordinator.ts';
import type { ToolResponse } from '../contracts/loop.ts';
import type { SinkEvent } from '../contracts/sink.ts';
import { fakeModel, modelAnswer } from '../llm/fakeModel.fixture.ts';
import type { ModelCallOptions } from '../llm/modelClient.ts';
import {
  type Answer,
  callTool,
  contextOf,
  fakeBrowser,
  refuseInvalid,
  say,
  tellWords,
  textOf,
} from '../runtime/runtime.fixture.ts';
import { repositoriesOf, StoredWorld } from '../runtime/storedWorld.fixture.ts';
import { CoordinatorRuntime } from './coordinatorRuntime.ts';

export { callTool, say } from '../runtime/runtime.fixture.ts';
export { StoredWorld } from '../runtime/storedWorld.fixture.ts';

export interface CoordinatorOptions {
  /** The one of an earlier runtime makes this one its successor after a restart. */
  store?: StoredWorld;
  config?: Partial<SessionConfig>;
  deps?: Partial<AgentDependencies>;
  /** Called whenever an agent waits for the world around it. What it returns is waited for: never, if need be. */
  atMoment?: (name: string) => unknown;
  /** The answers of a child whose conversation begins with `task`, in order. The last one is given again. */
  explorer?: (task: string) => Answer[];
  /** Answers calls outside of agents' loops: classifications, titles, rewritings. `tool` is the one it must call. */
  question?: (prompt: string, tool: string | undefined) => Answer | undefined;
  /** Which words of a message it takes for secrets. Without it, it understands the plainest sentences. */
  words?: (prompt: string, tool: string) => Answer;
}

export function newCoordinator(options: CoordinatorOptions = {}) {
  const { store = new StoredWorld(options.config), explorer = () => TESTED, question, deps } = options;
  const { words = tellWords } = options;
  let isKilled = false;
  const moment = async (name: string) => {
    await options.atMoment?.(name);
    if (isKilled) await new Promise(() => {});
  };
  const leadAnswers: Answer[] = [];
  const requests: ModelCallOptions[] = [];
  const readings: ModelCallOptions[] = [];
  const browserActions: BrowserActionRequest[] = [];
  const sinkEvents: SinkEvent[] = [];

  const model = fakeModel(async request => {
    refuseInvalid(request.prompt);
    const tools = request.tools?.map(tool => tool.name) ?? [];
    const prompt = textOf(request.prompt);
    if (prompt.startsWith(READING)) {
      readings.push(request);
      await moment('reading');
      return modelAnswer(words(prompt, tools[0]!));
    }
    requests.push(request);
    if (tools.includes('present_checkpoint')) {
      const answer = leadAnswers.shift() ?? say('Nothing more to do.');
      await moment('lead');
      return modelAnswer(answer);
    }
    if (tools.includes('assistant_v2_report')) {
      await moment('explorer');
      const answers = explorer(textOf(request.prompt.filter(({ role }) => role === 'user').slice(0, 1)));
      const given = request.prompt.filter(({ role }) => role === 'assistant').length;
      return modelAnswer(answers[given] ?? answers.at(-1) ?? say('Nothing more to do.'));
    }
    await moment('question');
    const tool = request.toolChoice?.type === 'required' ? tools[0] : undefined;
    const answer =
      question?.(prompt, tool) ??
      (tool && prompt.includes('Place 1: ') ? workEverywhere(prompt, tool) : undefined) ??
      placePlan(prompt, () => 'WHERE_MADE');
    return modelAnswer(answer ?? (tool ? callTool(tool, NO_OBJECTION) : say('An earlier task was done.')));
  });

  const runtime = new CoordinatorRuntime('chat', {
    model,
    sink: { emit: event => void sinkEvents.push(event), flush: async () => {}, destroy() {} },
    authService: { isAuthRequired: () => false, ensureAuthenticated: async () => true },
    // Its questions would be asked in between.
    supervisorService: undefined,
    computerUseService: fakeBrowser(browserActions, moment),
    ...repositoriesOf(store, moment),
    ...deps,
  });

  const beginTurn = async () => {
    const begun = Promise.withResolvers<void>();
    const ended = Promise.withResolvers<void>();
    const turn = runtime.inLine(store.session, {
      work({ signal }) {
        begun.resolve();
        signal.addEventListener('abort', () => ended.resolve());
        return ended.promise;
      },
    });
    await begun.promise;
    return () => {
      ended.resolve();
      return turn;
    };
  };

  const context = () => contextOf(store.session);

  return {
    runtime,
    store,
    requests,
    /** Before anybody else reads a message, this question alone holds it as it is. */
    readings,
    browserActions,
    sinkEvents,
    get session() {
      return store.session;
    },
    /** What the lead agent's own loop answers from now on. */
    script: (...next: Answer[]) => void leadAnswers.splice(0, leadAnswers.length, ...next),
    /** A turn without any message, for tests of what happens within one. Returns what ends it. */
    beginTurn,
    /** What the model reads of a tool call. */
    answerTo: async (name: string, args: Record<string, unknown> = {}): Promise<ToolResponse> =>
      (await runtime.handleToolCall({ name, args }, context())).response,
    /** The application is killed: whatever this agent waits for never comes. A new one takes over the store. */
    restart(next: Omit<CoordinatorOptions, 'store'> = options) {
      isKilled = true;
      return newCoordinator({ ...next, store });
    },
  };
}

/** Whatever a message names is to be tested. */
const workEverywhere = (prompt: string, tool: string): Answer =>
  callTool(tool, { work: Array.from(prompt.matchAll(/^Place (\d+):/gm), ([, number]) => Number(number)) });

export type PlanPlace = 'MOVED' | 'WHERE_MADE' | 'NOWHERE';

/** Where the user wants the plans to run that begin at the given origin. */
export function placePlan(prompt: string, placeOf: (origin: string) => PlanPlace): Answer | undefined {
  const [, origin] = /^The plans begin at: (\S+)/m.exec(prompt) ?? [];
  return origin ? say(placeOf(origin)) : undefined;
}

/** Of whoever reads what the agents tell. */
const NO_OBJECTION = {
  ...{ faults: [], missing: [] },
  parts: [{ part: 'All', takes: 'To use it', deeds: [1] }],
};

/** What the plans lack that the question is about. */
export const lacking = (prompt: string, checks: (prompt: string) => string[]): Answer | undefined =>
  prompt.includes('that the plan lacks') ? callTool('return_answer', { missing: checks(prompt) }) : undefined;

/** A child files a defect. */
export const reportIssue = callTool('report_issue', {
  title: 'The total is wrong',
  description: 'The cart shows a total of 5 for two products of 3.',
  severity: 'high',
  category: 'logical',
  confidence: 0.9,
  reproSteps: ['Open the cart'],
});

/** A child that notes what the start page shows, tries the cart and reports. */
export const TESTED: Answer[] = [
  callTool('log_observation', {
    decision: 'capture',
    page: 'Home',
    observations: [{ fact: 'Three products are shown', purpose: 'context_only' }],
  }),
  callTool('navigate', { url: 'https://shop.test/cart', intent: 'Open the cart', screen: 'Home' }),
  callTool('click_at', { label: 'Pay', intent: 'Try to pay', screen: 'Cart' }),
  callTool('assistant_v2_report', {
    status: 'ok',
    summary: 'The cart works.',
    coverage: [{ area: 'Cart', tested: ['The cart opens'] }],
  }),
];
