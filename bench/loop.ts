// What an agent's loop costs beside the model, the browser and the store, which all answer at once here.
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import {
  BaseRuntime,
  type ChatRepo,
  type EnvState,
  type IComputerUseService,
  type LanguageModel,
  NoOpSink,
  type ToolCall,
  type ToolCallContext,
  type ToolCallResult,
  type ToolSet,
} from '@zorvanta/engine-core';
import type { ChatSession } from '@zorvanta/shared-types';
import { z } from 'zod';
import { median, type Report } from './figure.ts';
import { measureModelCost } from './modelCost.ts';
import { outlineOf } from './outline.ts';

const ITERATIONS = 300;
/** The first iterations run before the code is compiled for speed. */
const WARMED_UP = 100;
const SCREENSHOT_CHARS = 150_000;
/** In one piece, as browsers give them: a repeated text is put together when the agent first looks at it, in milliseconds. */
const PICTURE = Buffer.alloc(SCREENSHOT_CHARS + 4 * ITERATIONS, 'A').toString('latin1');

export async function measure(report: Report): Promise<void> {
  await measureOwnTime(report);
  await measureModelCost(report);
}

async function measureOwnTime(report: Report): Promise<void> {
  const log = console.log;
  // An agent tells the console what it does; the figures go there too.
  console.log = () => {};
  try {
    const { starts, heapMegabytes, readMegabytes } = await runAgent();
    const times = starts.slice(1).map((start, index) => start - starts[index]!);
    console.log = log;
    report({ name: `loop iteration, median of ${ITERATIONS}`, value: median(times), unit: 'ms', goal: 15 });
    const early = median(times.slice(WARMED_UP, WARMED_UP + 50));
    const late = median(times.slice(-50));
    report({
      name: 'loop iteration, last 50',
      value: late,
      unit: 'ms',
      against: early,
      ratio: late / early,
    });
    // The conversation has to keep what the model goes on reading; the loop may keep little beside it.
    const read = growth(readMegabytes);
    report({ name: 'text that the model goes on reading', value: read, unit: 'MB' });
    report({
      name: `heap growth over ${ITERATIONS - WARMED_UP} iterations beside that text`,
      value: growth(heapMegabytes) - read,
      unit: 'MB',
      goal: 1,
    });
  } finally {
    console.log = log;
  }
}

const growth = ([before, after]: number[]): number => after! - before!;

interface AgentCost {
  /** The moments at which the model was asked. */
  starts: number[];
  /** After the warm-up and at the end. */
  heapMegabytes: number[];
  /** What the model read at these two moments. */
  readMegabytes: number[];
}

async function runAgent(): Promise<AgentCost> {
  const starts: number[] = [];
  const heapMegabytes: number[] = [];
  const readMegabytes: number[] = [];
  const model = instantModel(prompt => {
    if (starts.length === WARMED_UP || starts.length === ITERATIONS - 1) {
      heapMegabytes.push(heapAfterCleaning());
      readMegabytes.push(textIn(prompt));
    }
    starts.push(performance.now());
  });
  const agent = new BenchAgent('bench', {
    model,
    sink: new NoOpSink(),
    chatRepo: instantStore,
    computerUseService: instantBrowser(),
  });
  agent.beginRun();
  agent.systemPromptText = 'You test shops.';
  agent.conversationTrace.push(
    { role: 'user', parts: [{ text: agent.systemPromptText }] },
    { role: 'user', parts: [{ text: 'Test the shop.' }] },
  );
  const { lastIteration, blockedReason } = await agent.runLoop({
    session,
    maxIterations: ITERATIONS,
    isMobile: false,
    snapshotOnly: false,
  });
  agent.endRun();
  if (lastIteration < ITERATIONS) throw new Error(`The loop ended early: ${blockedReason}`);
  return { starts, heapMegabytes, readMegabytes };
}

function heapAfterCleaning(): number {
  setFlagsFromString('--expose-gc');
  const clean = runInNewContext('gc');
  // Compiled code that nobody has run for a while goes only after several rounds.
  for (let round = 0; round < 5; round++) clean();
  const { heapUsed, arrayBuffers } = process.memoryUsage();
  return (heapUsed + arrayBuffers) / 2 ** 20;
}

/** In megabytes, each text once. */
function textIn(prompt: unknown): number {
  const texts = new Set<string>();
  JSON.stringify(prompt, (_, value) => {
    if (typeof value === 'string') texts.add(value);
    return value;
  });
  return Buffer.byteLength([...texts].join('')) / 2 ** 20;
}

class BenchAgent extends BaseRuntime {
  getToolSet(): ToolSet {
    return { navigate: { description: 'Open a page', inputSchema: z.object({ url: z.string() }) } };
  }

  handleToolCall(call: ToolCall, context: ToolCallContext): Promise<ToolCallResult> {
    return this.actionPaths.executeAction(call, context);
  }
}

const session: ChatSession = {
  id: 'bench',
  projectId: 'bench',
  title: 'Bench',
  kind: 'test_run',
  createdAt: 0,
  updatedAt: 0,
  isArchived: false,
  status: 'running',
  config: { model: 'bench:instant', screenWidth: 1280, screenHeight: 720 },
};

/** Always wants to see another page. */
function instantModel(onAsked: (prompt: unknown) => void): LanguageModel {
  let asked = 0;
  return {
    specificationVersion: 'v3',
    provider: 'bench',
    modelId: 'instant',
    supportedUrls: {},
    async doGenerate({ prompt }) {
      onAsked(prompt);
      const input = JSON.stringify({ url: `https://shop.test/${++asked}` });
      return {
        content: [{ type: 'tool-call', toolCallId: `call-${asked}`, toolName: 'navigate', input }],
        finishReason: { unified: 'tool-calls', raw: 'tool_calls' },
        usage: {
          inputTokens: { total: 1, noCache: 1, cacheRead: 0, cacheWrite: 0 },
          outputTokens: { total: 1, text: 1, reasoning: 0 },
        },
        warnings: [],
      };
    },
    doStream: () => Promise.reject(new Error('The agents never stream.')),
  };
}

/** No page is like another, or the agent would be stopped for going in circles. */
function instantBrowser(): IComputerUseService {
  let pages = 0;
  return {
    async invoke({ args }): Promise<EnvState> {
      pages += 1;
      return {
        url: String(args.url),
        aiSnapshot: outlineOf(pages),
        screenshot: PICTURE.slice(0, SCREENSHOT_CHARS + 4 * pages),
      };
    },
    async cleanupSession() {},
  };
}

/** Copies what it is given, as the page's database does before it answers. */
const instantStore: ChatRepo = {
  getSession: async () => session,
  upsertSession: async changed => void structuredClone(changed),
  updateSessionFields: async (_id, fields) => void structuredClone(fields),
  addMessage: async message => void structuredClone(message),
  listMessages: async () => [],
};
