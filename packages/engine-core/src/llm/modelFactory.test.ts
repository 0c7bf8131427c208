/*
 * Checks where a model id and a set of keys lead, which combinations are refused, and how answers
 * are logged. The routing cases run `createModel` against a local scripted model, shared by the
 * whole run, and read the provider and model name from the request it recorded. The refusals need
 * no request, since `createModel` throws before it returns a model. The logging test calls the
 * middleware directly with made-up answers and compares the printed lines.
 */
import { DEFAULT_MODEL, parseModelId } from '@zorvanta/shared-types';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import {
  fetchThroughStand,
  type ScriptedModel,
  STAND_KEY,
  say,
  startScriptedModel,
} from '../../../../tests/stand/model/index.ts';
import { createLoggingMiddleware } from './loggingMiddleware.ts';
import type { ModelCallAnswer } from './modelClient.ts';
import { createModel } from './modelFactory.ts';

let stand: ScriptedModel;
beforeAll(async () => {
  stand = await startScriptedModel({ scenario: () => say('Hello') });
});
afterAll(() => stand.close());
// Environment and console belong to the whole process, so a stub left behind would reach the next
// test.
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

const question = {
  prompt: [{ role: 'user' as const, content: [{ type: 'text' as const, text: 'Hi' }] }],
};
const defaultName = parseModelId(DEFAULT_MODEL).modelName;

// An id without a prefix means Google, and only the first colon splits: `openai:vendor:gpt` asks
// for `vendor:gpt`. Without a key for its provider, a model gives way to the default one if there
// is a Google key, else to Anthropic's before OpenAI's.
test.each([
  ['gemini-2.5-flash', ['google'], 'google', 'gemini-2.5-flash'],
  ['anthropic:claude-sonnet-4-6', ['google', 'anthropic'], 'anthropic', 'claude-sonnet-4-6'],
  ['openai:vendor:gpt', ['openai'], 'openai', 'vendor:gpt'],
  ['anthropic:claude-sonnet-4-6', ['google', 'openai'], 'google', defaultName],
  [DEFAULT_MODEL, ['anthropic', 'openai'], 'anthropic', 'claude-sonnet-4-6'],
  [DEFAULT_MODEL, ['openai'], 'openai', 'gpt-5.4'],
] as const)('%s with the keys %j asks %s for %s', async (modelId, keys, provider, modelName) => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  // Where a developer's shell would send the user's key.
  for (const name of ['ANTHROPIC_BASE_URL', 'OPENAI_BASE_URL']) vi.stubEnv(name, 'http://127.0.0.1:9');
  stand.play(() => say('Hello'));
  const apiKeys = Object.fromEntries(keys.map(key => [key, STAND_KEY]));
  const model = createModel(modelId, apiKeys, { fetch: fetchThroughStand(stand.url) });
  expect((await model.doGenerate(question)).content).toMatchObject([{ text: 'Hello' }]);
  // Arrays must match in length too, so a second request would fail this.
  expect(stand.requests).toMatchObject([{ provider, conversation: { model: modelName } }]);
});

// `constructor` is there because every plain object inherits that name, and a careless lookup
// would find it.
test.each([
  ['gemini-2.5-flash', {}, 'Google API key required for model: gemini-2.5-flash'],
  ['anthropic:claude', {}, 'Anthropic API key required for model: anthropic:claude'],
  ['openai:gpt', { google: '' }, 'OpenAI API key required for model: openai:gpt (set OPENAI_API_KEY)'],
  ['azure:gpt', { google: 'key' }, 'Unsupported provider: azure'],
  ['constructor:x', { google: 'key' }, 'Unsupported provider: constructor'],
])('%s with the keys %j fails', (modelId, apiKeys, failure) => {
  expect(() => createModel(modelId, apiKeys)).toThrow(failure);
});

test('each answer is one line that tells what the model chose', async () => {
  const lines: string[] = [];
  vi.spyOn(console, 'log').mockImplementation(line => lines.push(line));
  const call = (input: string) => ({ type: 'tool-call', toolCallId: '1', toolName: 'click', input }) as const;
  const model = { provider: 'google', modelId: `model of ${Date.now()}` };
  const run = (answer: Partial<ModelCallAnswer> | Error, prompt: object[] = question.prompt) =>
    createLoggingMiddleware().wrapGenerate!({
      doGenerate: async () => {
        if (answer instanceof Error) throw answer;
        return answer;
      },
      params: { prompt },
      model,
    } as unknown as Parameters<NonNullable<ReturnType<typeof createLoggingMiddleware>['wrapGenerate']>>[0]);

  await run({
    content: [
      { type: 'text', text: 'I\nclick' },
      call('{"intent":"Buy","x":0,"y":0}'),
      call('{"intent":""}'),
      call('{"x"'),
      call('null'),
    ],
    finishReason: { unified: 'tool-calls', raw: undefined },
    usage: { inputTokens: { total: 12 }, outputTokens: { total: 3 } } as ModelCallAnswer['usage'],
  });
  // A failure passes through unchanged and prints no line, though it uses up a number.
  await expect(run(new Error('busy'))).rejects.toThrow('busy');
  await run({}, [{ role: 'system' }, ...question.prompt]);

  // The count may have begun earlier, so it is read from the output: if the first call is #7, the
  // failed one is #8 and the last #9.
  const first = Number(/#(\d+)/.exec(lines[1]!)?.[1]);
  expect(lines).toEqual([
    `[llm] model: google:${model.modelId}`,
    `[supervisor] #${first} 12→3 tool-calls [I click, click "Buy" @0,0, click, click, click]`,
    `[llm] #${first + 2} ?→? ? []`,
  ]);
});
