// A small agent with a scripted model, a browser and a store of its own, for tests of whole turns.

import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import { z } from 'zod';
import { readPlainly } from '../accounts/plainReader.fixture.ts';
import type { BrowserActionRequest, IComputerUseService } from '../contracts/browserService.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import type { BaseDeps } from '../contracts/runtime.ts';
import type { SinkEvent } from '../contracts/sink.ts';
import { fakeModel, modelAnswer } from '../llm/fakeModel.fixture.ts';
import type { ModelCallAnswer, ModelCallOptions, ToolSet } from '../llm/modelClient.ts';
import { trimDanglingToolCalls } from '../trace/upkeep.ts';
import { BaseRuntime } from './baseRuntime.ts';

export type Answer = ModelCallAnswer['content'];

export const say = (text: string): Answer => [{ type: 'text', text }];

/**
 * Shared by everything in the module, so ids stay distinct even between two agents. Tests should
 * not count on a certain number.
 */
let calls = 0;
export const callTool = (toolName: string, input: object): Answer => [
  { type: 'tool-call', toolCallId: `call-${++calls}`, toolName, input: JSON.stringify(input) },
];

/** What a model reads. */
export const textOf = (prompt: ModelCallOptions['prompt']): string =>
  prompt
    .flatMap(({ content }) =>
      typeof content === 'string' ? content : content.map(part => ('text' in part ? part.text : '')),
    )
    .join('\n');

/** Says which words of a message are secrets. */
export const tellWords = (prompt: string, tool: string): Answer =>
  callTool(tool, { secrets: readPlainly(prompt) });

/** Of a first call on a web page. */
export const contextOf = (session: ChatSession): ToolCallContext => ({
  isMobile: false,
  snapshotOnly: false,
  iteration: 1,
  sessionId: session.id,
  session,
  callIndex: 0,
  calls: [],
  skipScreenshotSet: new Set(),
  stepIndex: 1,
  turnTimestamp: 1,
});

/**
 * `finish` is answered by `SmallAgent` itself; the others go through the action paths to the
 * browser.
 */
const TOOLS: ToolSet = {
  navigate: { description: 'Open a page', inputSchema: z.object({ url: z.string() }) },
  type_text_at: {
    description: 'Type',
    inputSchema: z.object({ ref: z.string(), text: z.string() }),
  },
  click_at: { description: 'Click', inputSchema: z.object({ ref: z.string() }) },
  finish: { description: 'End the test', inputSchema: z.object({ summary: z.string() }) },
};

/**
 * Has the least that a runtime needs to go through whole turns: a name, a tool set, the handling
 * of calls, and a `sendMessage` that frames the loop with `beginRun` and `endRun`.
 */
export class SmallAgent extends BaseRuntime {
  override get runtimeName(): string {
    return 'SmallAgent';
  }

  override getToolSet(): ToolSet {
    return TOOLS;
  }

  override async handleToolCall(call: ToolCall, context: ToolCallContext): Promise<ToolCallResult> {
    if (call.name !== 'finish') return this.actionPaths.executeAction(call, context);
    return { response: { status: 'ok' }, isMetaTool: true, done: true };
  }

  async sendMessage(session: ChatSession, text: string): Promise<void> {
    this.beginRun();
    try {
      const trace = await this.ensureConversationTraceLoaded(session);
      this.systemPromptText = 'You test shops.';
      // The system prompt enters the trace once, as its first entry. Later messages add only their
      // own text.
      if (trace.length === 0) trace.push({ role: 'user', parts: [{ text: this.systemPromptText }] });
      trace.push({ role: 'user', parts: [{ text }] });
      // Stored before the loop begins, so the user's message is kept even when the model fails on
      // its first call.
      await this.persistConversationTrace(session, trace);
      await this.runLoop({ session, maxIterations: 10, isMobile: false, snapshotOnly: false });
    } catch (error) {
      // With a stop reason, the error is taken for a result of the stop and goes no further.
      // Without one the run is marked first, because the `finally` below works out how the turn
      // ended before the caller sees the error.
      if (!this.runState.getStopReason()) {
        this.runState.markRunErrored();
        throw error;
      }
      // A stop can fall between a call and its result. Such a call is cut off before the trace is
      // stored, or the next turn would send a prompt that `refuseInvalid` rejects.
      trimDanglingToolCalls(this, this.conversationTrace);
      await this.persistConversationTrace(session, this.conversationTrace);
    } finally {
      this.endRun();
    }
  }
}

/**
 * `atMoment` is called whenever the agent waits for the world around it: for its model, its browser or its store.
 */
export function newSmallAgent(
  options: { deps?: Partial<BaseDeps>; atMoment?: (name: string) => void; sessionId?: string } = {},
) {
  const { deps, atMoment = () => {}, sessionId = 's1' } = options;
  // Calls `atMoment` at once and then gives way for a microtask. A test can thus stop the agent,
  // or change the script, at a precise point of the turn.
  const moment = async (name: string) => {
    atMoment(name);
    await Promise.resolve();
  };
  const session: ChatSession = {
    id: sessionId,
    projectId: 'p1',
    title: 'Shop',
    kind: 'assistant_v2',
    createdAt: 1,
    updatedAt: 1,
    isArchived: false,
    status: 'idle',
    config: { model: 'test:model', screenWidth: 1280, screenHeight: 720 },
  };
  // Copied on the way in and on the way out, as a real store would do. A change that the agent
  // makes without storing it does not show up here.
  const stored = { session: structuredClone(session), messages: [] as ChatMessage[] };
  const sinkEvents: SinkEvent[] = [];
  const requests: ModelCallOptions[] = [];
  const browserActions: BrowserActionRequest[] = [];
  const answers: Answer[] = [];

  const model = fakeModel(async request => {
    // Comes before the request is noted, so `requests` holds only prompts that passed.
    refuseInvalid(request.prompt);
    requests.push(request);
    await moment('model');
    // Taken after the wait, so `atMoment('model')` can still set the answer to this very request.
    // With the script used up, the model answers with plain text and no call.
    return modelAnswer(answers.shift() ?? say('Nothing more to do.'));
  });

  // The `deps` of the caller are spread last and replace the defaults given here, the model, the
  // store and the browser included.
  const agent = new SmallAgent(session.id, {
    model,
    sink: { emit: event => void sinkEvents.push(event), flush: () => moment('sink'), destroy() {} },
    chatRepo: {
      async getSession() {
        await moment('read session');
        return structuredClone(stored.session);
      },
      async upsertSession(changed) {
        await moment('store session');
        stored.session = structuredClone(changed);
      },
      async updateSessionFields(_id, fields) {
        // Merges the fields into the one stored session, whatever id was asked for.
        await moment('store fields');
        Object.assign(stored.session, structuredClone(fields));
      },
      async addMessage(message) {
        await moment('store message');
        stored.messages.push(structuredClone(message));
      },
      async listMessages() {
        await moment('read messages');
        return structuredClone(stored.messages);
      },
    },
    computerUseService: fakeBrowser(browserActions, moment),
    // Its questions would take the answers that a script has for the agent.
    supervisorService: undefined,
    ...deps,
  });

  return {
    agent,
    session,
    stored,
    sinkEvents,
    requests,
    browserActions,
    /** What the model answers from now on. */
    script: (...next: Answer[]) => void answers.splice(0, answers.length, ...next),
  };
}

/** Notes what it is asked for. Every page has a heading, and every field of it is a password field. */
export const fakeBrowser = (
  actions: BrowserActionRequest[],
  moment: (name: string) => Promise<void>,
): IComputerUseService => ({
  async invoke(request) {
    // Noted before the wait, so an action counts as asked for even when the turn is stopped during
    // it.
    actions.push(request);
    await moment(request.action);
    const url = typeof request.args.url === 'string' ? request.args.url : 'https://shop.test/';
    // The number is the count of actions so far: the first gives "Page 1", the second "Page 2".
    // Each snapshot thus differs from the one before, even without a new address.
    const aiSnapshot = `- heading "Page ${actions.length}"`;
    return { screenshot: 'UE5H', url, aiSnapshot, metadata: { inputType: 'password' } };
  },
  async cleanupSession() {},
});

/** As strict as the model services: every call has its result right behind it, and nothing is empty. */
export function refuseInvalid(prompt: ModelCallOptions['prompt']): void {
  prompt.forEach((message, index) => {
    if (message.content.length === 0) throw new Error(`Message ${index} is empty`);
    const before = prompt[index - 1];
    // Only the message directly before counts. After calls `call-1` and `call-2`, this one must be
    // a tool message with both results in that order. A result with no call before it fails as
    // well, since the lists are compared in both directions.
    const open = before?.role === 'assistant' ? idsOf(before.content, 'tool-call') : [];
    const answered = message.role === 'tool' ? idsOf(message.content, 'tool-result') : [];
    if (open.join() !== answered.join()) {
      throw new Error(`Message ${index} answers "${answered}" where "${open}" were called`);
    }
  });
  // Also catches calls at the very end, which the loop above cannot see because no message follows
  // them.
  if (prompt.at(-1)?.role === 'assistant') throw new Error('Nothing is asked');
}

function idsOf(content: { type: string; toolCallId?: string }[], type: string): (string | undefined)[] {
  return content.filter(part => part.type === type).map(part => part.toolCallId);
}
