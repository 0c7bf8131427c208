/*
 * Runs the provider clients of the AI SDK against one scripted server on a local port and checks
 * what they make of its answers. Each test calls `model.play` first, which sets the scenario and
 * empties the request log, so the tests can share the server but must run one after the other.
 * Successful answers are read through `generateText`, while failures go through `errorOf`, which
 * insists on an `APICallError`. The second group sends malformed conversations and compares the
 * refusal with the wording of each service.
 */
import { createAnthropic } from '@ai-sdk/anthropic';
import { createGoogleGenerativeAI } from '@ai-sdk/google';
import { createOpenAI } from '@ai-sdk/openai';
import { APICallError, generateText, type ModelMessage, tool } from 'ai';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { z } from 'zod';
import {
  type Answer,
  after,
  type Conversation,
  callTool,
  callWithBrokenArguments,
  controlCharacters,
  cutOff,
  emptyAnswer,
  fail,
  fetchThroughStand,
  inOrder,
  invalidJson,
  lastToolResult,
  type Provider,
  refuseImage,
  type ScriptedModel,
  STAND_KEY,
  say,
  startScriptedModel,
  stoppedBy,
  together,
  withOneId,
  withUsage,
} from './index.ts';

let model: ScriptedModel;
beforeAll(async () => {
  // This scenario is only a placeholder until the first test calls `play`.
  model = await startScriptedModel({ scenario: () => say('') });
});
afterAll(() => model.close());

const onePixel =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
const tools = {
  navigate: tool({ description: 'Open a page', inputSchema: z.object({ url: z.string() }) }),
  snapshot: tool({ inputSchema: z.object({}) }),
};

/**
 * The base URL is read at each call, because `model` is assigned only in `beforeAll`. The key can
 * be replaced to provoke a refusal.
 */
function client(provider: Provider, apiKey = STAND_KEY) {
  const settings = { baseURL: model.baseURLs[provider], apiKey };
  // `.chat` selects the Chat Completions API; the provider called directly would speak the
  // Responses API.
  if (provider === 'openai') return createOpenAI(settings).chat('gpt-4.1');
  if (provider === 'google') return createGoogleGenerativeAI(settings)('gemini-3-flash-preview');
  return createAnthropic(settings)('claude-sonnet-4-6');
}

/**
 * Retries are off because each one would use up the next answer of an `inOrder` scenario, and
 * because the SDK wraps the last failure in another error once its retries run out.
 */
const ask = (provider: Provider, messages: ModelMessage[] = [{ role: 'user', content: 'Hello' }]) =>
  generateText({ model: client(provider), system: 'You test.', messages, tools, maxRetries: 0 });

/**
 * A call that succeeds becomes `undefined` here, so it fails the `instanceof` check instead of
 * passing unnoticed.
 */
async function errorOf(call: PromiseLike<unknown>): Promise<APICallError> {
  const error = await Promise.resolve(call).then(
    () => undefined,
    error => error,
  );
  expect(error).toBeInstanceOf(APICallError);
  return error;
}

describe.each(['openai', 'google', 'anthropic'] as const)('through the client of %s', provider => {
  it('carries a whole conversation with a picture, calls, results and usage', async () => {
    let seen: Conversation | undefined;
    model.play(
      inOrder(
        together(say('I look.'), callTool('navigate', { url: 'http://shop' }), callTool('snapshot')),
        conversation => {
          // The scenario keeps the conversation as the server read it, so that the test can
          // inspect it after the client has its answer.
          seen = conversation;
          return withUsage(say('Done.'), { input: 1000, output: 7, cached: 600 });
        },
      ),
    );
    const question: ModelMessage = {
      role: 'user',
      content: [
        { type: 'text', text: 'Test this.' },
        { type: 'image', image: onePixel, mediaType: 'image/png' },
      ],
    };
    const first = await ask(provider, [question]);
    expect(first.text).toBe('I look.');
    expect(first.finishReason).toBe('tool-calls');
    expect(first.toolCalls.map(call => [call.toolName, call.input])).toEqual([
      ['navigate', { url: 'http://shop' }],
      ['snapshot', {}],
    ]);

    // The ids are taken from the first answer, since each result must name the call it belongs to.
    const results = first.toolCalls.map(({ toolCallId, toolName }) => ({
      type: 'tool-result' as const,
      toolCallId,
      toolName,
      output: { type: 'json' as const, value: { status: 'ok', by: toolName } },
    }));
    // The client keeps no state, so the second request repeats the question and the assistant's
    // turn before it adds the results.
    const second = await ask(provider, [
      question,
      ...first.response.messages,
      { role: 'tool', content: results },
    ]);
    expect(second.text).toBe('Done.');
    expect(second.finishReason).toBe('stop');
    // The 600 cached tokens are part of the 1000 input tokens, not an addition to them, whichever
    // way a service reports the two.
    expect(second.usage).toMatchObject({
      inputTokens: 1000,
      outputTokens: 7,
      inputTokenDetails: { cacheReadTokens: 600 },
    });

    // The count is 1 because the first request of this test was answered, and requests of earlier
    // tests went with `play`.
    expect(seen).toMatchObject({ provider, system: 'You test.', earlierRequests: 1, toolChoice: 'auto' });
    expect(seen!.tools.map(({ name, description }) => [name, description])).toEqual([
      ['navigate', 'Open a page'],
      ['snapshot', ''],
    ]);
    // Tool results arrive in a user turn for each provider, although the SDK sends them under the
    // role `tool`. That lets a scenario read one shape for all three.
    expect(seen!.messages.map(({ role, parts }) => [role, parts.map(part => part.kind)])).toEqual([
      ['user', ['text', 'image']],
      ['assistant', ['text', 'toolCall', 'toolCall']],
      ['user', ['toolResult', 'toolResult']],
    ]);
    expect(lastToolResult(seen!)).toMatchObject({
      name: 'snapshot',
      result: { status: 'ok', by: 'snapshot' },
    });
  });

  it('refuses a wrong key and an unknown path in the form of the service', async () => {
    // Emptying the log matters here: the last assertion expects exactly the two refused requests.
    model.play(() => say(''));
    const wrongKey = await errorOf(
      generateText({ model: client(provider, 'other'), prompt: 'Hi', maxRetries: 0 }),
    );
    // Google reports a bad key as a bad request, the other two as unauthorized.
    expect(wrongKey.statusCode).toBe(provider === 'google' ? 400 : 401);
    expect(wrongKey.message).toMatch(/api.key/i);
    // This request carries no key, yet the answer is 404: the unknown path decides.
    const unknown = await fetch(`${model.baseURLs[provider]}/nothing`, { method: 'POST' });
    expect(unknown.status).toBe(404);
    expect(model.requests.map(request => request.refusal)).toEqual([wrongKey.message, expect.any(String)]);
  });

  // Invalid JSON keeps status 200, because the headers are fine and only the body cannot be
  // parsed.
  it.each<[string, Answer, number]>([
    ['a rate limit', fail(429, { retryAfterSeconds: 3 }), 429],
    ['an internal error', fail(500), 500],
    ['a refused image', refuseImage(), 400],
    ['invalid JSON', invalidJson(), 200],
  ])('passes on %s', async (_name, answer, status) => {
    model.play(() => answer);
    const error = await errorOf(ask(provider));
    expect(error.statusCode).toBe(status);
    // Google states the delay in the message, while the others send it in the `retry-after`
    // header. Joining both into one text lets a single assertion cover them: for 3 seconds it
    // reads "… after 3s" where the header is present.
    if (status === 429) {
      const told = `${error.message} after ${error.responseHeaders?.['retry-after']}s`;
      expect(told).toMatch(provider === 'google' ? 'Please retry in 3s' : 'after 3s');
    }
    // Where the client cannot read the error's form, it falls back to the bare status text.
    expect(error.message).not.toMatch(/^(Bad Request|Too Many Requests|Internal Server Error)$/);
  });

  it('can end the connection in the middle, and notes a client that hangs up first', async () => {
    // The delay of a minute outlasts the test, so the second request can only end by the client
    // hanging up.
    model.play(inOrder(cutOff(), after(60_000, say('Too late'))));
    await expect(ask(provider)).rejects.toThrow();
    const hangUp = new AbortController();
    const call = generateText({
      model: client(provider),
      prompt: 'Hi',
      abortSignal: hangUp.signal,
      maxRetries: 0,
    });
    // The first wait takes the request that was cut off, the second the slow one. Waiting for it
    // ensures that the request has reached the server before the abort; otherwise there might be
    // no record to mark.
    await model.nextRequest();
    const slow = await model.nextRequest();
    hangUp.abort();
    await expect(call).rejects.toThrow();
    // The server learns of the closed connection a little after the client's promise rejects,
    // hence the polling.
    await expect.poll(() => slow.abandoned).toBe(true);
  });

  it('gives the answers that no service should give', async () => {
    model.play(
      inOrder(
        emptyAnswer(),
        controlCharacters(),
        callWithBrokenArguments('navigate'),
        withOneId(together(callTool('snapshot'), callTool('snapshot'))),
        stoppedBy('length', say('I wanted to')),
      ),
    );
    // The requests below take the answers in the order listed above, so adding or moving one
    // shifts all that follow.
    const empty = await ask(provider);
    expect([empty.text, empty.toolCalls]).toEqual(['', []]);
    expect((await ask(provider)).text).toContain('\u0008');
    const broken = await ask(provider);
    // Google reports broken arguments as a finish reason of its own. With the others the call
    // itself arrives, and the SDK marks it invalid because its input cannot be parsed.
    if (provider === 'google') expect(broken.rawFinishReason).toBe('MALFORMED_FUNCTION_CALL');
    else expect(broken.toolCalls).toMatchObject([{ toolName: 'navigate', invalid: true }]);
    const [one, other] = (await ask(provider)).toolCalls;
    expect(one!.toolCallId).toBe(other!.toolCallId);
    expect((await ask(provider)).finishReason).toBe('length');
  });

  it('tells a mistake of the scenario', async () => {
    model.play(
      inOrder(callTool('fly'), () => {
        throw new Error('no such button');
      }),
    );
    // Mutes the console while the scenario fails on purpose; it is restored at the end of the
    // test.
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    // A call to a tool that the request did not offer is a mistake too, and the message lists the
    // tools that were offered.
    expect((await errorOf(ask(provider))).message).toMatch(/"fly".*navigate, snapshot/);
    expect((await errorOf(ask(provider))).message).toContain('no such button');
    expect(model.requests.map(request => request.problem)).toEqual([
      expect.stringContaining('fly'),
      expect.stringContaining('no such button'),
    ]);
    log.mockRestore();
  });
});

describe('a conversation that the service would refuse', () => {
  // The prompt type is derived from the client because `doGenerate` takes the SDK's lower-level
  // format, where even a user's text is a list of parts.
  type Prompt = Parameters<ReturnType<typeof client>['doGenerate']>[0]['prompt'];
  const user = (text: string): Prompt[number] => ({ role: 'user', content: [{ type: 'text', text }] });
  // One message holds a call for each id, so `call('1', '2')` is a single turn with two parallel
  // calls and `call('1', '1')` repeats an id within a turn.
  const call = (...ids: string[]): Prompt[number] => ({
    role: 'assistant',
    content: ids.map(toolCallId => ({ type: 'tool-call', toolCallId, toolName: 'snapshot', input: {} })),
  });
  const result = (...ids: string[]): Prompt[number] => ({
    role: 'tool',
    content: ids.map(toolCallId => ({
      type: 'tool-result',
      toolCallId,
      toolName: 'snapshot',
      output: { type: 'text', value: 'ok' },
    })),
  });
  const picture = (data: string): Prompt[number] => ({
    role: 'user',
    content: [{ type: 'file', mediaType: 'image/png', data }],
  });

  // The services word the same refusal differently. The alternatives let one pattern serve the
  // loop over the three providers.
  const missing = /must be followed by tool messages|number of function response parts|without `tool_result`/;
  const unexpected = /must be a response to|not found in|function response|unexpected `tool_use_id`/;
  const cases: [string, Prompt, RegExp][] = [
    ['a call without a result', [user('a'), call('1'), user('b')], missing],
    ['a call at the end', [user('a'), call('1')], missing],
    ['one of two results', [user('a'), call('1', '2'), result('1')], missing],
    ['a text between call and result', [user('a'), call('1'), user('b'), result('1')], missing],
    ['a result without a call', [user('a'), result('1')], unexpected],
    ['a result of another call', [user('a'), call('1'), result('1', '2')], unexpected],
    ['two results for one call', [user('a'), call('1'), result('1', '1')], /duplicate|number of|multiple/i],
    ['two calls with one id', [user('a'), call('1', '1'), result('1')], /duplicate|number of|unique/i],
    ['an empty message', [user('a'), { role: 'assistant', content: [] }, user('b')], /content|parts/],
    ['an empty text', [user('')], /content|data/],
    ['a picture cut short', [picture(onePixel.slice(0, 60))], /image/],
    ['a picture that is none', [picture('aGVsbG8gd29ybGQ=')], /image/],
  ];
  // The picture cut short keeps 60 base64 characters, which decode to 45 bytes, so it starts like
  // a PNG but ends too early.
  it.each(cases)('%s', async (_name, prompt, reason) => {
    model.play(() => say('accepted'));
    for (const provider of ['openai', 'google', 'anthropic'] as const) {
      // `doGenerate` is called directly so that the conversation reaches the provider's client
      // without the checks and conversions of `generateText`.
      const error = await errorOf(client(provider).doGenerate({ prompt }));
      // The provider is part of the compared list so that a failure shows which turn of the loop
      // it came from.
      expect([provider, error.statusCode, error.message]).toEqual([
        provider,
        400,
        expect.stringMatching(reason),
      ]);
    }
  });

  // These rules are each tested with one service only. The repeated id differs from the case
  // above: both calls have their result, but the id returns in a later turn.
  it.each<[string, Provider, Prompt, RegExp]>([
    ['begins with a call', 'google', [call('1'), result('1')], /immediately after a user turn/],
    ['begins with the assistant', 'anthropic', [call('1'), result('1')], /first message must use the "user"/],
    [
      'ends with the assistant',
      'anthropic',
      [user('a'), { role: 'assistant', content: [{ type: 'text', text: 'b' }] }],
      /prefill/,
    ],
    [
      'uses an id twice',
      'anthropic',
      [user('a'), call('1'), result('1'), call('1'), result('1')],
      /ids must be unique/,
    ],
    [
      'labels a JPEG as PNG',
      'anthropic',
      [picture('/9j/4AAQSkZJRgABAQAAAQABAAD/wAALCAABAAEBAREA/9k=')],
      /appears to be a image\/jpeg/,
    ],
  ])('%s, with %s', async (_name, provider, prompt, reason) => {
    model.play(() => say('accepted'));
    expect((await errorOf(client(provider).doGenerate({ prompt }))).message).toMatch(reason);
  });

  it('refuses tool schemas that a service cannot use', async () => {
    // The array does not say what its items are, which is valid JSON Schema, yet both services
    // below refuse it. The message must name the property, `list`.
    const inputSchema = { type: 'object' as const, properties: { list: { type: 'array' as const } } };
    const offered = [{ type: 'function' as const, name: 'snapshot', inputSchema }];
    for (const provider of ['openai', 'google'] as const) {
      const error = await errorOf(client(provider).doGenerate({ prompt: [user('a')], tools: offered }));
      expect(error.message).toMatch(/list.*items/);
    }
  });
});

it('stands in for the services at their own addresses', async () => {
  model.play(() => say('from the stand'));
  // No base URL is set, so the client addresses the real service and the given `fetch` has to lead
  // the request to the stand.
  const google = createGoogleGenerativeAI({ apiKey: STAND_KEY, fetch: fetchThroughStand(model.url) });
  expect((await generateText({ model: google('gemini-2.5-flash'), prompt: 'Hi' })).text).toBe(
    'from the stand',
  );
});
