/*
 * Runs generate and generateText against scripted models, so that no request leaves the process.
 * Each test lines up steps, one for each expected request, and then looks at the answer, at the
 * error or at the requests the model has recorded. Together they cover how answers are read and
 * sent back, what becomes of odd arguments and call ids, and when a request is stopped, repeated
 * or given up. Tests with pauses run on fake timers and must start the call before they move the
 * clock.
 */
import { APICallError } from 'ai';
import { afterEach, expect, test, vi } from 'vitest';
import { z } from 'zod';
import { fakeModel } from './fakeModel.fixture.ts';
import { generate, generateText, type ModelCallAnswer, type ModelCallOptions } from './modelClient.ts';

type Content = ModelCallAnswer['content'];
type Step = (options: ModelCallOptions) => Promise<ModelCallAnswer>;

/** A model that takes one step after the other and keeps what it was asked. */
function scripted(...steps: Step[]) {
  // Holds one entry for each attempt, also for those that fail or never end, so its length tells
  // how often the model was asked.
  const requests: ModelCallOptions[] = [];
  const model = fakeModel(options => {
    requests.push(options);
    // The request is already recorded here, hence the minus one. Asking more often than scripted
    // rejects with a plain Error, which generate does not retry, so a surplus request shows up as
    // a failure.
    const step = steps[requests.length - 1];
    return step ? step(options) : Promise.reject(new Error('The script is over'));
  });
  return { model, requests };
}

/**
 * `raw` is the provider's own word for the ending. It differs from `unified` only where a test
 * passes it.
 */
const says =
  (content: Content, unified: 'stop' | 'tool-calls' | 'error' = 'stop', raw: string = unified): Step =>
  async () => ({
    content,
    finishReason: { unified, raw },
    usage: {
      inputTokens: { total: 12, noCache: 8, cacheRead: 4, cacheWrite: 0 },
      outputTokens: { total: 3, text: 3, reasoning: 0 },
    },
    warnings: [],
  });

/**
 * Calls share one id unless a test names another, so two of them in one answer collide.
 */
const calls = (toolName: string, input: string, toolCallId = 'call-1'): Content[number] => ({
  type: 'tool-call',
  toolCallId,
  toolName,
  input,
});

const refusal = (statusCode: number, data?: unknown) =>
  new APICallError({ message: `status ${statusCode}`, url: '', requestBodyValues: {}, statusCode, data });
const fails =
  (error: unknown): Step =>
  () =>
    Promise.reject(error);

/**
 * `tab` has a default, which shows whether the schema has completed the arguments: {"url":"/cart"}
 * becomes { url: '/cart', tab: 1 }.
 */
const tools = {
  navigate: {
    description: 'Open a page',
    inputSchema: z.object({ url: z.string(), tab: z.number().default(1) }),
  },
};
const messages = [{ role: 'user' as const, content: 'Test the shop' }];

// Runs after a failed test, too; otherwise the next one would inherit a clock that stands still.
afterEach(() => {
  vi.useRealTimers();
});

test('an answer with text and calls comes back whole and can be sent again with the results', async () => {
  const signature = { google: { thoughtSignature: 'sig' } };
  const { model, requests } = scripted(
    says(
      [
        { type: 'text', text: 'Opening it.', providerMetadata: signature },
        calls('navigate', '{"url":"/cart"}'),
      ],
      'tool-calls',
    ),
    says([{ type: 'text', text: 'Done.' }]),
  );
  const first = await generate({ model, system: 'You test.', messages, tools, toolChoice: 'required' });

  expect(first).toMatchObject({
    text: 'Opening it.',
    toolCalls: [{ toolCallId: 'call-1', toolName: 'navigate', input: { url: '/cart', tab: 1 } }],
    usage: { inputTokens: 12, outputTokens: 3, inputTokenDetails: { cacheReadTokens: 4 } },
    finishReason: 'tool-calls',
  });
  // The model is told that only `url` is required, because a field with a default may be left out.
  expect(requests[0]).toMatchObject({
    prompt: [{ role: 'system', content: 'You test.' }, { role: 'user' }],
    tools: [{ name: 'navigate', inputSchema: { required: ['url'] } }],
    toolChoice: { type: 'required' },
  });

  const result = {
    type: 'tool-result' as const,
    toolCallId: 'call-1',
    toolName: 'navigate',
    output: { type: 'json' as const, value: { status: 'ok' } },
  };
  await generate({
    model,
    messages: [...messages, ...first.responseMessages, { role: 'tool', content: [result] }],
    tools,
  });
  expect(requests[1]?.prompt.map(message => message.role)).toEqual(['user', 'assistant', 'tool']);
  // What arrived as providerMetadata has to go back as providerOptions, or the provider would miss
  // its own signature in the next request.
  expect(requests[1]?.prompt[1]?.content[0]).toMatchObject({ providerOptions: signature });
});

test('text in place of a required call is an answer, not an error', async () => {
  const { model } = scripted(says([{ type: 'text', text: 'All is tested.' }]));
  const answer = await generate({ model, messages, tools, toolChoice: 'required' });
  expect(answer.text).toBe('All is tested.');
});

// The first row is valid JSON that fails the schema, so it stays as written and gets no default
// `tab`. Empty arguments are read as {}. Only text that is no JSON object, such as half a string
// or a list, is reported as malformed and leaves the input empty.
test.each([
  { written: '{"url":5}', input: { url: 5 }, malformed: undefined },
  { written: '', input: {}, malformed: undefined },
  { written: '{"url":"/ca', input: {}, malformed: '{"url":"/ca' },
  { written: '["/cart"]', input: {}, malformed: '["/cart"]' },
])('arguments that do not fit reach the handler: $written', async ({ written, input, malformed }) => {
  const { model } = scripted(says([calls('navigate', written)], 'tool-calls'));
  const answer = await generate({ model, messages, tools });

  expect(answer.toolCalls).toHaveLength(1);
  expect(answer.toolCalls[0]?.input).toEqual(input);
  expect(answer.toolCalls[0]?.malformedInput).toBe(malformed);
  // Providers refuse a conversation in which a call's arguments are no object.
  expect(answer.responseMessages[0]?.content).toEqual([
    expect.objectContaining({ type: 'tool-call', input }),
  ]);
});

test('calls under one id or none stay apart, and unknown tools are passed on', async () => {
  const { model } = scripted(
    says([
      calls('navigate', '{"url":"/a"}'),
      calls('fly', '{"to":"/b"}'),
      calls('navigate', '{"url":"/c"}', ''),
    ]),
  );
  const { toolCalls } = await generate({ model, messages, tools });
  expect(toolCalls.map(call => call.input)).toMatchObject([{ url: '/a' }, { to: '/b' }, { url: '/c' }]);
  // The first call keeps call-1, the repeated one and the empty one get new ids. Empty ids are
  // filtered out first, so one left as it was would make the count 2.
  expect(new Set(toolCalls.map(call => call.toolCallId).filter(Boolean)).size).toBe(3);
});

test('a stop ends the wait for a model that takes no notice, without a retry', async () => {
  const { model, requests } = scripted(() => new Promise(() => {}));
  const stop = new AbortController();
  const answer = generate({ model, messages, maxRetries: 7, abortSignal: stop.signal });
  // generate does some asynchronous work before it asks the model. Stopping earlier would test a
  // signal that was aborted beforehand, which is the second case below.
  await expect.poll(() => requests).toHaveLength(1);
  stop.abort('user_stopped');
  await expect(answer).rejects.toMatchObject({ name: 'AbortError' });
  await expect(generate({ model, messages, abortSignal: stop.signal })).rejects.toMatchObject({
    name: 'AbortError',
  });
  // Neither the seven allowed retries nor the call with the spent signal has reached the model.
  expect(requests).toHaveLength(1);
});

test('a passing failure is retried, and the last error arrives as the provider gave it', async () => {
  vi.useFakeTimers();
  const last = refusal(400, { error: { message: 'INVALID_ARGUMENT' } });
  const recovering = scripted(fails(refusal(503)), says([{ type: 'text', text: 'Back.' }]));
  const refusing = scripted(fails(refusal(429)), fails(last));
  const exhausted = scripted(fails(refusal(429)), fails(refusal(500)));
  // All four start together, and allSettled takes up their rejections before the clock moves. The
  // second stops at status 400 although retries are left; the third has used up its only retry
  // when status 500 arrives.
  const outcomes = Promise.allSettled([
    generate({ model: recovering.model, messages, maxRetries: 1 }),
    generate({ model: refusing.model, messages, maxRetries: 7 }),
    generate({ model: exhausted.model, messages, maxRetries: 1 }),
    generate({ model: scripted(fails(last)).model, messages, maxRetries: 0 }),
  ]);
  await vi.runAllTimersAsync();
  expect(await outcomes).toMatchObject([
    { value: { text: 'Back.' } },
    { reason: last },
    { reason: { statusCode: 500 } },
    { reason: last },
  ]);
});

test('a provider that names the pause before the next request gets it', async () => {
  vi.useFakeTimers();
  const busy = new APICallError({
    message: 'busy',
    url: '',
    requestBodyValues: {},
    statusCode: 429,
    responseHeaders: { 'retry-after': '45' },
  });
  const { model, requests } = scripted(fails(busy), says([{ type: 'text', text: 'Back.' }]));
  const answer = generate({ model, messages });
  // The header asks for 45 seconds: nothing may happen after 44.9, and the request must go out by
  // 45.1. The module's own first pause would be 2 seconds and its longest 30, so this also shows
  // that a requested wait is not cut to that limit.
  await vi.advanceTimersByTimeAsync(44_900);
  expect(requests).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(200);
  expect((await answer).text).toBe('Back.');
});

test('a broken answer counts as a failed request, an empty one as an answer', async () => {
  // The first case pauses before its retry, since a broken answer is thrown as a retryable error.
  // An empty content list with a proper finish reason passes, whereas an answer without any
  // content list is refused.
  vi.useFakeTimers();
  const broken = says([{ type: 'text', text: 'I will click' }], 'error', 'MALFORMED_FUNCTION_CALL');
  const shapeless: Step = async () => ({}) as ModelCallAnswer;
  const outcomes = Promise.allSettled([
    generateText({ model: scripted(broken, says([{ type: 'text', text: 'yes' }])).model, prompt: 'Is it?' }),
    generateText({ model: scripted(broken).model, prompt: 'Is it?', maxRetries: 0 }),
    generateText({ model: scripted(shapeless).model, prompt: 'Is it?', maxRetries: 0 }),
    generateText({ model: scripted(says([])).model, prompt: 'Is it?' }),
  ]);
  await vi.runAllTimersAsync();
  expect(await outcomes).toMatchObject([
    { value: { text: 'yes' } },
    { reason: { message: expect.stringContaining('MALFORMED_FUNCTION_CALL') } },
    { status: 'rejected' },
    { value: { text: '', toolCalls: [], responseMessages: [], finishReason: 'stop' } },
  ]);
});
