/*
 * Takes models of several providers, and of servers at home, through the work of an agent and a
 * judge, against one scripted server that plays them all. Each test first sets the manners of that
 * server with play, then runs its calls, and looks at the answers or at the requests the server
 * has recorded. The helper work brings its own script, so it has to come after play.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { z } from 'zod';
import {
  after,
  type Conditions,
  callTool,
  fetchThroughStand,
  HOME_SERVERS,
  type HomeServer,
  inOrder,
  type ScriptedModel,
  STAND_KEY,
  say,
  startScriptedModel,
  stoppedBy,
} from '../../../../tests/stand/model/index.ts';
import { geminiToModelMessages, modelToGeminiMessages } from '../trace/messageAdapter.ts';
import { askForAnswer } from './askForAnswer.ts';
import { generate, type ModelMessage } from './modelClient.ts';
import { createModel } from './modelFactory.ts';

let stand: ScriptedModel;
beforeAll(async () => {
  stand = await startScriptedModel({ scenario: () => say('') });
});
afterAll(() => stand.close());
beforeEach(() => {
  vi.spyOn(console, 'log').mockReturnValue();
});

/**
 * All three keys are there, and the id picks the provider. Only with a home server is a base URL
 * set; otherwise an OpenAI id is treated as OpenAI's own.
 */
const modelOf = (id: string, home?: HomeServer) =>
  createModel(
    id,
    {
      google: STAND_KEY,
      anthropic: STAND_KEY,
      openai: STAND_KEY,
      ...(home && { openaiBaseURL: stand.homeURL(home) }),
    },
    { fetch: fetchThroughStand(stand.url), hasAnswered: async () => true },
  );

/**
 * The script never fills isCode. If a null came through for it, the check of the call's input in
 * work would fail.
 */
const inputSchema = z.object({ at: z.string(), isCode: z.boolean().optional() });
const tools = { look: { description: 'Look', inputSchema } };
const question: ModelMessage = { role: 'user', content: 'Look at it' };
const schema = z.object({ isTrue: z.boolean() });
const answerTrue = callTool('return_answer', { isTrue: true });

/** Two steps of an agent, with the way through its stored conversation in between, and a judge. */
async function work(model: ReturnType<typeof modelOf>) {
  // Every model is given the same settings, including those that some refuse. Without retries by
  // generate, a failure shows at once.
  const settings = { model, tools, temperature: 0.2, topP: 0.95, topK: 40, maxRetries: 0 };
  // One answer for each of the three questions below: the call of the tool, the words after its
  // result, and the verdict. This replaces the scenario given to play.
  stand.scenario = inOrder(callTool('look', { at: 'cart' }), say('Seen'), answerTrue);
  const first = await generate({ ...settings, messages: [question] });
  const [call] = first.toolCalls;
  // Nothing that the model had no use for.
  expect(call?.input).toEqual({ at: 'cart' });
  // Passing through JSON drops whatever a stored conversation could not hold, such as undefined
  // values.
  const stored = JSON.parse(JSON.stringify(modelToGeminiMessages(first.responseMessages)));
  // The id ties the result to its call, and the second step depends on that surviving the
  // conversion there and back.
  const result = { functionResponse: { name: 'look', response: { status: 'ok' }, id: call!.toolCallId } };
  const messages = geminiToModelMessages([
    { role: 'user', parts: [{ text: 'Look at it' }] },
    ...stored,
    { role: 'user', parts: [result] },
  ]);
  const second = await generate({ ...settings, messages });
  const verdict = await askForAnswer({ model, prompt: 'Is it true?', schema, timeoutMs: 5000 });
  return [second.text, verdict];
}

/**
 * The id that is asked for, the models on offer, and the one expected. For gemini-3-flash-preview,
 * gemini-4-flash wins over the older 3.8, over the lite and image kinds, and over a newer preview.
 */
const GONE: [string, Conditions['offers'], string][] = [
  [
    'google:gemini-3-flash-preview',
    [
      'gemini-4-flash-image',
      'gemini-3.8-flash',
      'gemini-4-flash',
      'gemini-4-flash-lite',
      'gemini-5-flash-preview',
    ],
    'gemini-4-flash',
  ],
  ['google:gemini-flash-latest', ['gemini-5-argon', 'gemini-5-argon-tts'], 'gemini-5-argon'],
  [
    'anthropic:claude-sonnet-4-6',
    ['claude-opus-5-5', 'claude-sonnet-5', 'claude-sonnet-5-5', 'claude-haiku-5-5'],
    'claude-sonnet-5-5',
  ],
  ['openai:gpt-5.4', ['gpt-5.6', 'gpt-6.1', 'gpt-6', 'gpt-6.1-mini', 'gpt-4.1'], 'gpt-6.1'],
];

test.each(GONE)('where %s is gone, the newest of its kind answers', async (id, offers, successor) => {
  stand.play(() => say(''), { offers });
  expect(await work(modelOf(id))).toEqual(['Seen', { isTrue: true }]);
  // Failed requests are recorded as well, so only those that were answered tell who took over.
  const answered = stand.requests.filter(({ status }) => status === 200);
  expect(answered.at(-1)?.conversation?.model).toBe(successor);
});

// The number is how many pieces of reasoning the second step must send back from the first answer.
test.each([
  ['openai:gpt-5.6', 1],
  ['openai:gpt-5.5', 0],
  ['openai:gpt-4.1', 0],
  ['anthropic:claude-opus-4-8', 0],
  ['anthropic:claude-opus-5-5', 1],
])('%s gets the settings that it takes, and its thoughts back', async (id, thoughts) => {
  stand.play(() => say(''), { thinking: 1900 });
  expect(await work(modelOf(id))).toEqual(['Seen', { isTrue: true }]);
  // Whatever a model refuses, it refuses once.
  expect(stand.requests.filter(({ refusal }) => refusal).length).toBeLessThanOrEqual(1);
  // The last request is the judge's, so the one before it is the second step of the agent, which
  // carries the first answer.
  const returned = stand.requests.at(-2)?.conversation?.messages.flatMap(({ parts }) => parts);
  expect(returned?.filter(({ kind }) => kind === 'reasoning')).toHaveLength(thoughts);
});

test.each(Object.keys(HOME_SERVERS) as HomeServer[])('a text-only model on %s works', async home => {
  stand.play(() => say(''));
  expect(await work(modelOf('openai:home-model', home))).toEqual(['Seen', { isTrue: true }]);
  const parts = stand.requests.at(-2)?.conversation?.messages.flatMap(message => message.parts) ?? [];
  const thoughts = parts.filter(({ kind }) => kind === 'reasoning');
  // The exact words are compared, so the blank that withKeptThoughts puts in for an unknown call
  // would not pass.
  expect(thoughts).toEqual(
    HOME_SERVERS[home].wantsThoughts ? [{ kind: 'reasoning', seal: 'I think of 1' }] : [],
  );
});

// An object is found within other words. Where there is no complete one, the result is undefined
// and not an error.
test.each([
  ['prose', say('Well, it is true: {"isTrue": true}. I hope this helps.'), { isTrue: true }],
  ['a fence', say('```json\n{"isTrue": true}\n```'), { isTrue: true }],
  ['nothing but prose', say('It is true.'), undefined],
  ['half an object', stoppedBy('length', say('{"isTrue": tr')), undefined],
])('a judge that answers in %s is heard', async (_form, answer, heard) => {
  stand.play(() => answer);
  const model = modelOf('google:gemini-flash-latest');
  expect(await askForAnswer({ model, prompt: 'Is it true?', schema, timeoutMs: 5000 })).toEqual(heard);
});

test('a judge is waited for as long as its server needs for agents, and not ten times as long as usual', async () => {
  // Only the agent's request offers the look tool and is answered at once. The judge's would take
  // a minute.
  stand.play(({ tools: [tool] }) => (tool?.name === 'look' ? say('Seen') : after(60_000, say(''))));
  const model = modelOf('openai:quick-model', 'vllm');
  // The agent has to go first: its quick answer is what the patience with this server is measured
  // by.
  await generate({ model, messages: [question], tools });
  const started = performance.now();
  await expect(askForAnswer({ model, prompt: 'Is it?', schema, timeoutMs: 500 })).rejects.toThrow('timeout');
  // Ten times the 500 ms would be 5000, so staying below 3000 rules that out and leaves room for a
  // slow machine.
  expect(performance.now() - started).toBeLessThan(3000);
});

test('a server that silently reads only the end of a request is no witness', async () => {
  stand.play(() => say('Fine'), { contextTokens: 4096 });
  // 13 characters 3000 times are 39,000, which askWhole counts as some 9,290 tokens at 4.2
  // characters each. That is far above 4,096, and above the 1000 below which it does not look
  // further.
  const messages: ModelMessage[] = [{ role: 'user', content: 'A long page. '.repeat(3000) }];
  const call = generate({ model: modelOf('openai:home-model', 'ollama'), messages, maxRetries: 0 });
  await expect(call).rejects.toThrow('Your server reads only 4,096 tokens');
});
