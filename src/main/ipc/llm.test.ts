/*
 * Tests the language model channels from the handler down to HTTP, against a scripted model server
 * that stands in for the providers. A test sets the server's behaviour with `stand.play`, calls a
 * channel, mostly through `ask`, and then examines the answer, the requests that arrived, the
 * diagnostics and the announced waits. The server and the temporary folder last for the whole run,
 * while the proxy, the stubs and the recorded lists are renewed before each test. Times are
 * shortened to milliseconds, so several expectations depend on how the configured limits relate to
 * each other.
 */
import { mkdtempSync } from 'node:fs';
import { readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { inspect } from 'node:util';
import { asideWithin } from '@zorvanta/engine-core/llm';
import type { ModelCallRequest } from '@zorvanta/shared/records';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import {
  type Answer,
  after,
  callTool,
  cutOff,
  fail,
  fetchThroughStand,
  type HomeServer,
  inOrder,
  invalidJson,
  lastUserText,
  type ScriptedModel,
  STAND_KEY,
  say,
  startScriptedModel,
} from '../../../tests/stand/model/index.ts';
import type { MainDiagEvent } from '../diagnostics.ts';
import { GeminiClient } from '../gemini/client.ts';
import { ownTemporaryFolder } from '../ownTemporaryFolder.ts';
import { createLlmHandlers, LanguageModelProxy, LLM_TIMES } from './llm.ts';
import { ProvenModels } from './provenModels.ts';

/** Takes the place of the system's temporary folder, where calls leave files behind. */
const folder = mkdtempSync(join(tmpdir(), 'llm-test-'));

let stand: ScriptedModel;
let channels: ReturnType<typeof createLlmHandlers>;
/**
 * Its signal is the default for `ask`, and aborting it after a test ends the calls that are still
 * open.
 */
let pageGone: AbortController;
let diagnosed: MainDiagEvent[];
let printed: unknown[];
/**
 * Holds the texts of announced waits in order. An undefined entry marks the end of a wait.
 */
const waits: (string | undefined)[] = [];

/**
 * In milliseconds. Pauses start at 1 and stop growing at 15, an outage is borne for 250, and one
 * answer may take 1200.
 */
const QUICK = { firstPause: 1, longestPause: 15, longestOutage: 250, longestAnswer: 1200 };

beforeAll(async () => {
  stand = await startScriptedModel({ scenario: () => say('') });
});
afterAll(async () => {
  await stand.close();
  await rm(folder, { recursive: true });
});

// The stubs are set before the channels are opened, so the new proxy finds the test's folder and
// `fetch` from its start.
beforeEach(() => {
  vi.stubEnv('TMPDIR', folder);
  vi.stubGlobal('fetch', fetchThroughStand(stand.url));
  pageGone = new AbortController();
  diagnosed = [];
  printed = [];
  for (const level of ['log', 'warn', 'error'] as const) {
    // Keeps the console quiet and records what was printed, which the test about keys searches
    // later.
    vi.spyOn(console, level).mockImplementation((...values) => printed.push(...values));
  }
  // Emptied in place, because the array is a constant.
  waits.length = 0;
  channels = openChannels();
});

/**
 * Later spreads win: `times` overrides QUICK, which overrides LLM_TIMES. With `{ longestOutage:
 * 5000 }` the first pause is still 1. Calling this again within a test acts as a restart: the
 * proxy is new, while `ProvenModels` works on the same folder.
 */
function openChannels(times: Partial<typeof LLM_TIMES> = {}) {
  const proxy = new LanguageModelProxy({
    gemini: new GeminiClient({ getGeminiKeyOrThrow: async () => STAND_KEY }),
    diagnose: event => diagnosed.push(event),
    proven: new ProvenModels({ folder }),
    announceWait: wait => waits.push(wait?.text),
    times: { ...LLM_TIMES, ...QUICK, ...times },
  });
  return createLlmHandlers(proxy);
}
afterEach(() => {
  // Aborts before the stubs are removed, so that a pending call is not left to carry on with the
  // real `fetch`.
  pageGone.abort();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
});

const apiKeys = { google: STAND_KEY, anthropic: STAND_KEY, openai: STAND_KEY };

const question = (text: string): ModelCallRequest['options'] => ({
  prompt: [{ role: 'user', content: [{ type: 'text', text }] }],
});

/**
 * `request` is spread last, so options given there replace `text` altogether, which is why some
 * callers pass an empty text. The default signal is read at each call and so belongs to the
 * current test.
 */
const ask = (text: string, request: Partial<ModelCallRequest> = {}, signal = pageGone.signal) =>
  channels['llm:do-generate'](
    {
      modelId: 'anthropic:claude-sonnet-4-6',
      apiKeys,
      options: question(text),
      ...request,
    },
    signal,
  );

it('answers what the model said, without sending the pictures of the request back', async () => {
  stand.play(() => callTool('look', { at: 'cart' }));
  const tool = { type: 'function' as const, name: 'look', inputSchema: { type: 'object' as const } };
  const answer = await ask('Look', {
    options: { prompt: [{ role: 'user', content: [{ type: 'text', text: 'Look' }] }], tools: [tool] },
  });
  // The input of a tool call arrives here as JSON text, not as an object.
  expect(answer).toMatchObject({
    content: [{ type: 'tool-call', toolName: 'look', input: '{"at":"cart"}' }],
    finishReason: { unified: 'tool-calls' },
    usage: { inputTokens: { total: expect.any(Number) } },
  });
  // The request would carry the whole prompt back to the caller, pictures included.
  expect(answer.request).toBeUndefined();
});

it('fifty calls at once, whatever the service does to them, each get their outcome and no slot is lost', async () => {
  let running = 0;
  let mostRunning = 0;
  // Remembers whole texts, not outcome names, so each call of a "once" kind meets its trouble one
  // time and succeeds on its repetition.
  const troubled = new Set<string>();
  const once = (text: string, trouble: Answer) => {
    if (troubled.has(text)) return say(text);
    troubled.add(text);
    return trouble;
  };
  // Each row holds the start of the question, the server's reaction and the expected outcome:
  // 'answered', a pattern for the error message, or anything at all. 'never' has to stay last,
  // because the calls below pick it with index -1.
  const outcomes: [string, (text: string) => Answer, unknown][] = [
    ['fine', say, 'answered'],
    ['slow', text => after(100, say(text)), 'answered'],
    ['once busy', text => once(text, fail(429)), 'answered'],
    ['once out of order', text => once(text, fail(500)), 'answered'],
    ['always busy', () => fail(503), /503/],
    ['refused', () => fail(400, { message: 'no such thing' }), /no such thing/],
    ['broken', invalidJson, /could not be read/],
    ['cut off', cutOff, expect.anything()],
    ['gemini', say, 'answered'],
    ['never', () => after(1e8, say('')), /did not answer in time/],
  ];
  stand.play(async conversation => {
    const text = lastUserText(conversation);
    // The others are all of one provider.
    if (!text.startsWith('gemini')) {
      mostRunning = Math.max(mostRunning, ++running);
      // Holds the request for a moment so that simultaneous ones overlap and `mostRunning` can see
      // them.
      await wait(2);
      running--;
    }
    return outcomes.find(([name]) => text.startsWith(name))![1](text);
  });

  // The remainder by 9 runs through the first nine rows, so call 10 is 'slow' and call 17 is
  // 'gemini'. Calls 20 and 21 take the tenth row instead.
  const calls = Array.from({ length: 50 }, (_, index) => {
    // The endless ones twice only, enough to hold both slots: each takes the longest time that a call may.
    const [name, , expected] = outcomes.at(index === 20 || index === 21 ? -1 : index % 9)!;
    // The index tells calls of the same kind apart, so that an answer can be held against its own
    // question.
    const text = `${name} ${index}`;
    const call =
      name === 'gemini'
        ? channels['llm:generate-content']({
            model: 'gemini-flash-lite-latest',
            contents: [{ role: 'user', parts: [{ text }] }],
          })
        : ask(text);
    // Turns success and failure alike into a value at once. Otherwise a call could reject
    // unhandled while the loop below is still awaiting an earlier one.
    const outcome = Promise.resolve(call).then(
      answer => (JSON.stringify(answer).includes(text) ? 'answered' : 'the answer to another call'),
      error => error.message,
    );
    return { text, expected, outcome };
  });
  for (const { text, expected, outcome } of calls) {
    // The text is compared along with the outcome so that a failed expectation names the call.
    expect([text, await outcome]).toEqual([
      text,
      expected instanceof RegExp ? expect.stringMatching(expected) : expected,
    ]);
  }
  // Two at a time is the limit for one provider. Gemini calls were left out of the count because
  // they go to another.
  expect(mostRunning).toBe(2);

  // Both slots are free again.
  const meeting = Promise.withResolvers<void>();
  // The first request is answered when the second has arrived. If a slot had been lost, the second
  // would not get in and the two would not meet.
  let arrived = 0;
  stand.play(async () => {
    if (++arrived === 2) meeting.resolve();
    await meeting.promise;
    return say('met');
  });
  await Promise.all([ask('one'), ask('other')]);
}, 30_000);

describe('a call that fails', () => {
  // Information is left out, so what remains are warnings and errors about failed attempts.
  const failures = () => diagnosed.filter(event => event.level !== 'info').map(event => event.message);
  // A function, because TMPDIR gets its stub just before a test, after the body of `describe` has
  // run.
  const dump = () => join(ownTemporaryFolder('zorvanta-diagnostics'), 'failed-payload.json');

  it('is repeated with growing pauses while the failure may pass', async () => {
    stand.play(inOrder(...[503, 429, 500, 529, 502].map(status => fail(status)), say('Back')));
    expect((await ask('Hi')).content).toMatchObject([{ text: 'Back' }]);
    // The pause doubles from 1 to 8, and the next one, 16, is cut to the `longestPause` of 15.
    expect(failures().map(message => /in (\d+)ms/.exec(message)?.[1])).toEqual(['1', '2', '4', '8', '15']);
  });

  it('leaves its request in a new file that only the user can read', async () => {
    const bait = join(folder, 'bait');
    await writeFile(bait, 'mine');
    // `symlink` fails on an existing path, so a file left by an earlier failure has to go first.
    await rm(dump(), { force: true });
    // A link now lies where the request will be written. Writing through it would change `bait`,
    // so the code has to replace the link with a file of its own.
    await symlink(bait, dump());
    stand.play(() => fail(400, { message: 'too odd' }));
    await expect(ask('An odd question')).rejects.toThrow('too odd');
    // Status 400 is final: one request and no repetition.
    expect(stand.requests).toHaveLength(1);
    expect(failures()).toEqual([expect.stringContaining('FATAL 400 after 0 retries: too odd')]);
    expect(await readFile(dump(), 'utf8')).toContain('An odd question');
    // The mask drops the bits for the file type. 0o600 lets the owner read and write and gives
    // others nothing.
    expect((await stat(dump())).mode & 0o777).toBe(0o600);
    expect(await readFile(bait, 'utf8')).toBe('mine');
  });

  it.each([
    ['the service quotes the key', STAND_KEY, `Is ${STAND_KEY} a good key?`],
    ['the key cannot be sent', 'a key with a\nbreak', 'Hi'],
  ])('shows the key nowhere when %s', async (_case, key, text) => {
    // The service repeats the key in its own error text, so the key has to be removed from
    // messages that come from outside too.
    stand.play(() => fail(400, { message: `Incorrect API key provided: ${key}` }));
    const keys = { google: key, anthropic: key, openai: key };
    const contents = [{ role: 'user', parts: [{ text }] }];
    const outcomes = await Promise.allSettled([
      ...['google:gemini-2.5-flash', 'anthropic:claude', 'openai:gpt'].flatMap(modelId => [
        ask(text, { modelId, apiKeys: keys }),
        channels['llm:generate-text']({
          modelId,
          apiKeys: keys,
          messages: [{ role: 'user', content: 'Hi' }],
        }),
      ]),
      channels['llm:generate-content']({ apiKey: key, model: 'gemini-2.5-flash', contents }),
    ]);
    // Three models on two channels make six calls, and the direct Gemini call is the seventh.
    expect(outcomes.map(outcome => outcome.status)).toEqual(Array(7).fill('rejected'));
    const files = (await readdir(dirname(dump()))).map(name => readFile(join(dirname(dump()), name), 'utf8'));
    // Gathers the places where a key could surface: the errors themselves, the diagnostics, the
    // console and the files beside the dump.
    const told = [
      ...outcomes.map(outcome => outcome.status === 'rejected' && outcome.reason),
      ...diagnosed,
      ...printed,
      ...(await Promise.all(files)),
    ];
    // `inspect` stops at depth 2 by default, and a key could sit deeper, in the cause of an error.
    // The pattern ends before the line break of the second key, because `inspect` prints that
    // escaped.
    for (const text of told) expect(inspect(text, { depth: 9 })).not.toMatch(/stand-key|a key with a/);
  });

  it.each([
    ['openai:gpt-4.1', 'OpenAI API key not configured — add it in Settings.'],
    ['anthropic:claude', 'Anthropic API key not configured — add it in Settings.'],
    ['gemini-2.5-flash', 'Google API key not configured — add it in Settings.'],
    ['azure:gpt', 'Unsupported provider: azure'],
  ])('says what to do without a key for %s', async (modelId, words) => {
    // The empty object replaces the default keys as a whole. The third case has no provider prefix
    // and still counts as Google.
    await expect(ask('Hi', { modelId, apiKeys: {} })).rejects.toThrow(words);
  });

  it.each([
    ['google:gemini-9', 'Google'],
    ['anthropic:claude-9', 'Anthropic'],
    ['openai:gpt-9', 'OpenAI'],
  ])('tells the user of %s what to do about it', async (modelId, provider) => {
    // Gives the message of the failure, or false if the call was answered, which then fails the
    // expectation.
    const failureOf = async (keys = apiKeys) => {
      const [outcome] = await Promise.allSettled([ask('Hi', { modelId, apiKeys: keys })]);
      return outcome.status === 'rejected' && outcome.reason.message;
    };
    const wrong = { google: 'wrong', anthropic: 'wrong', openai: 'wrong' };
    expect(await failureOf(wrong)).toMatch(new RegExp(`^${provider} does not accept the API key.*Settings`));
    stand.play(() => fail(404));
    expect(await failureOf()).toMatch(
      new RegExp(`^${provider} does not offer the model "${modelId.split(':')[1]}"`),
    );
    stand.play(() => fail(429));
    expect(await failureOf()).toContain(`${provider} limits how much it takes in a minute`);
    // The status is 429 as before, and just the wording differs: a limit per day is reported as a
    // used-up quota, not as one that passes within a minute.
    stand.play(() => fail(429, { message: 'You have reached your limit of requests per day.' }));
    expect(await failureOf()).toContain(`quota of ${provider}.`);
  });

  it("names the address of a service of one's own that is not running", async () => {
    // Nothing is expected to listen at this port, so the connection itself fails. The message
    // names host and port without the path.
    const keys = { openai: STAND_KEY, openaiBaseURL: 'http://127.0.0.1:9/v1' };
    await expect(ask('Hi', { modelId: 'openai:own', apiKeys: keys })).rejects.toThrow(
      'The OpenAI-compatible service at 127.0.0.1:9 cannot be reached',
    );
  });

  it.each<[string, Answer, RegExp]>([
    ['out of order', fail(500), /^Waiting for Anthropic, which cannot answer at the moment$/],
    ['overloaded', fail(529), /^Waiting for Anthropic, which cannot answer/],
    ['too busy and does not say for how long', fail(429), /^Waiting for the limit of Anthropic to pass$/],
    ['cut off', cutOff(), /^Waiting for Anthropic/],
    ['behind the page of a network', invalidJson(), /^Waiting for Anthropic/],
  ])(
    'waits for a service that is %s, and says so, and a stop ends the wait',
    async (_name, trouble, words) => {
      // The 250 ms of QUICK could end the calls before thirty requests have been counted.
      channels = openChannels({ longestOutage: 5000 });
      let isAway = true;
      stand.play(() => (isAway ? trouble : say('Back')));
      const stopped = new AbortController();
      const calls = [ask('Hi'), ask('Hi', {}, stopped.signal)];
      // Marked as an aside, it has to survive the outage next to the two ordinary calls.
      const judge = ask('', { options: { ...question('Is it?'), providerOptions: asideWithin(5000) } });
      // More often than a doubtful request would be sent.
      await expect.poll(() => stand.requests.length).toBeGreaterThan(30);
      stopped.abort();
      // The stop ends this one call while the service is still away. The other two go on waiting.
      await expect(calls[1]).rejects.toThrow('aborted');
      isAway = false;
      for (const call of [calls[0], judge]) expect((await call)?.content).toMatchObject([{ text: 'Back' }]);
      // Three waiting calls share one announcement and one end of it, and stopping one of them
      // adds no entry.
      expect(waits).toEqual([expect.stringMatching(words), undefined]);
    },
  );

  it('waits no longer for small questions than the outage itself has lasted', async () => {
    stand.play(() => fail(503));
    await expect(ask('Hi')).rejects.toThrow('cannot answer');
    // Counted after the first call has used up the 250 ms of outage. The second call could wait
    // for 5000 ms by its own limit, yet may add three requests at most.
    const { length } = stand.requests;
    const judge = { ...question('Is it?'), providerOptions: asideWithin(5000) };
    await expect(ask('', { options: judge })).rejects.toThrow('cannot answer');
    expect(stand.requests.length).toBeLessThan(length + 4);
  });

  it('gives a request up that the service cannot digest, while it answers others', async () => {
    stand.play(conversation => (lastUserText(conversation) === 'odd' ? fail(500) : say('Fine')));
    // The expectation is attached before anything else is awaited, so the rejection is handled
    // whenever it comes.
    const refusal = expect(ask('odd')).rejects.toThrow('Anthropic cannot answer at the moment');
    // Only what is answered after its first failure tells that the service is there.
    await expect.poll(() => stand.requests.length, { interval: 1 }).toBeGreaterThan(1);
    await ask('Hi');
    const { length } = stand.requests;
    await refusal;
    // Once 'Hi' has been answered, the trouble lies with the request and not with the service, so
    // at most eight more attempts are accepted.
    expect(stand.requests.length).toBeLessThan(length + 9);
  });

  it('sends a request again that the service has lost, and tells of a slow answer', async () => {
    // The first answer would take 60,000 ms. At 100 the user is told that it is slow, and at 300
    // the request is given up and sent again, which brings 'Here'.
    channels = openChannels({ longestAnswer: 300, slowAnswer: 100, longestOutage: 5000 });
    stand.play(inOrder(after(60_000, say('')), say('Here')));
    expect((await ask('Hi')).content).toMatchObject([{ text: 'Here' }]);
    expect(waits[0]).toBe('Waiting for the answer of Anthropic');
    expect(waits.at(-1)).toBeUndefined();
  });

  it('takes a mistyped model for what it is, and finds a successor for one that has answered before', async () => {
    const requests = { options: question('Hi') };
    stand.play(() => say('Fine'), { offers: ['gpt-5.9', 'o3-2025-04-16'] });
    // Neither is on offer, and neither has answered before, so no successor is sought, not even
    // for 'openai:gpt-5.8'.
    for (const modelId of ['openai:GPT-5.4', 'openai:gpt-5.8']) {
      await expect(ask('', { ...requests, modelId })).rejects.toThrow('does not offer the model');
    }
    stand.play(() => say('Fine'), { offers: ['gpt-5.8'] });
    // This answer is what makes the model count as proven when it disappears in the next step.
    await ask('', { ...requests, modelId: 'openai:gpt-5.8' });
    stand.play(() => say('Fine'), { offers: ['gpt-5.9', 'o3-2025-04-16'] });
    // Also after a restart.
    channels = openChannels();
    const { providerMetadata } = await ask('', { ...requests, modelId: 'openai:gpt-5.8' });
    // The successor is of the same family, 'gpt-5.9', and not the other model on offer. The answer
    // names it, so the caller can learn of the change.
    expect(providerMetadata).toMatchObject({ zorvanta: { successor: 'gpt-5.9' } });
  });
});

it('waits for as long as a provider says, with all who ask it, and tells that it does', async () => {
  channels = openChannels({ longestOutage: 30_000 });
  for (const modelId of ['google:gemini-flash-latest', 'anthropic:claude-sonnet-4-6', 'openai:gpt-4.1']) {
    // Each of the requests is larger than what is left after one of them.
    stand.play(() => say('Fine'), { limit: { tokens: 40, seconds: 1 } });
    // Cleared for each provider, because the expectation below covers the waits of one round.
    waits.length = 0;
    const calls = [1, 2].map(() => ask('A question '.repeat(5), { modelId }));
    for (const call of calls) expect((await call).content).toMatchObject([{ text: 'Fine' }]);
    expect(stand.requests.filter(({ isEarly }) => isEarly)).toEqual([]);
    // Two calls make three requests: one is turned away by the limit and sent again later. The
    // count holds in each round because `stand.play` starts the list of requests afresh.
    expect(stand.requests.length).toBe(3);
    expect(waits).toEqual([expect.stringMatching(/^Waiting for the limit of /), undefined]);
  }
}, 30_000);

it('a judge is heard while agents wait for their long answers', async () => {
  // The 1000 ms of an agent stay below the `longestAnswer` of 1200, so those calls succeed. A
  // judge queued behind them would miss its own limit of 300 ms.
  stand.play(conversation =>
    lastUserText(conversation) === 'Judge' ? after(50, say('Fair')) : after(1000, say('Long')),
  );
  const agents = [1, 2, 3, 4].map(() => ask('Work'));
  const judge = {
    prompt: [{ role: 'user' as const, content: [{ type: 'text' as const, text: 'Judge' }] }],
    providerOptions: asideWithin(300),
  };
  const verdicts = await Promise.all([1, 2, 3, 4, 5, 6, 7, 8, 9].map(() => ask('', { options: judge })));
  expect(verdicts.map(({ content }) => content)).toMatchObject(Array(9).fill([{ text: 'Fair' }]));
  await Promise.all(agents);
});

it('ends calls that nobody waits for, the waiting ones too, and meanwhile other providers answer', async () => {
  stand.play(conversation =>
    lastUserText(conversation) === 'hang' ? after(60_000, say('Too late')) : say('At once'),
  );
  const stopped = new AbortController();
  const calls = Promise.allSettled([1, 2, 3].map(() => ask('hang', {}, stopped.signal)));
  // Two of the three calls fill the provider's slots and reach the server, and the third is still
  // waiting for its turn.
  await expect.poll(() => stand.requests).toHaveLength(2);
  const other = await ask('Hi', { modelId: 'openai:gpt-4.1' });
  expect(other.content).toMatchObject([{ text: 'At once' }]);

  // Queued before the stop, so it can be answered just when the aborted calls give their slots
  // back.
  const next = ask('Hi');
  stopped.abort();
  expect((await calls).map(call => call.status)).toEqual(Array(3).fill('rejected'));
  expect((await next).content).toMatchObject([{ text: 'At once' }]);
  // The first two requests are the hanging ones, since the other calls began after they had
  // arrived. The server learns of a closed connection with some delay, hence the polling.
  const abandoned = () => stand.requests.slice(0, 2).map(request => request.abandoned);
  await expect.poll(() => abandoned()).toEqual([true, true]);
  // A stop by the caller is no failure and must not be diagnosed as an error.
  expect(diagnosed.filter(event => event.level === 'error')).toEqual([]);
});

it("a server of one's own that hangs holds up neither the next one nor OpenAI", async () => {
  stand.play(conversation => (lastUserText(conversation) === 'hang' ? after(60_000, say('')) : say('Here')));
  const at = (home: HomeServer) => ({ openai: STAND_KEY, openaiBaseURL: stand.homeURL(home) });
  const stopped = new AbortController();
  const modelId = 'openai:own';
  // Two hanging calls take up both slots for this address.
  const hung = [1, 2].map(() => ask('hang', { modelId, apiKeys: at('vllm') }, stopped.signal));
  await expect.poll(() => stand.requests).toHaveLength(2);
  // The model has the same 'openai:' prefix but the default keys without a base URL, so slots must
  // be counted by address and not by prefix.
  expect((await ask('Hi', { modelId: 'openai:gpt-4.1' })).content).toMatchObject([{ text: 'Here' }]);
  stopped.abort();
  await Promise.allSettled(hung);
});

it('an error that would fill the memory is not read to its end', async () => {
  // 2 * 2 ** 20 is 2,097,152 characters, about twice what is read of an error.
  stand.play(() => fail(400, { message: 'x'.repeat(2 * 2 ** 20) }));
  await expect(ask('Hi')).rejects.toThrow('more than 1 MB');
  expect(stand.requests).toHaveLength(1);
});

it('generates text with tools that came as plain JSON Schema, and calls none of them', async () => {
  // The model sends the number 5 where the schema asks for a string. The input is passed on as it
  // came, because no tool is run here.
  stand.play(() => callTool('look', { at: 5 }));
  const properties = { at: { type: 'string' } };
  const answer = await channels['llm:generate-text']({
    modelId: 'openai:gpt-4.1',
    apiKeys,
    system: 'You look.',
    messages: [{ role: 'user', content: 'Look' }],
    tools: { look: { description: 'Look at a thing', inputSchema: { type: 'object', properties } } },
  });
  expect(answer).toMatchObject({
    text: '',
    toolCalls: [{ toolName: 'look', input: { at: 5 } }],
    usage: { inputTokens: expect.any(Number) },
    responseMessages: [{ role: 'assistant' }],
  });
  // The request names neither temperature nor output limit, so these values are the channel's
  // defaults.
  expect(stand.requests[0]).toMatchObject({
    raw: { body: { temperature: 0.2, max_tokens: 8192 } },
    conversation: { system: 'You look.', tools: [{ name: 'look', schema: { properties } }] },
  });
});

// Two rounds on two channels make four requests. With the cache in use the second round is
// answered from the first, which leaves two. 'production' keeps the cache off even when it is
// asked for.
it.each([
  [undefined, undefined, 4],
  ['0', undefined, 4],
  ['1', 'production', 4],
  ['1', undefined, 2],
])(
  'answers from earlier calls only when asked to: LLM_CACHE=%s, NODE_ENV=%s',
  async (wish, environment, requests) => {
    // An undefined value removes the variable for this test, so the surrounding environment has no
    // influence.
    vi.stubEnv('LLM_CACHE', wish);
    vi.stubEnv('NODE_ENV', environment);
    stand.play(() => say('An answer'));
    // The questions differ in their time alone, so two requests are enough only if the cache
    // disregards times in the text.
    for (const time of ['2026-01-02T03:04:05Z', '2026-02-03T04:05:06Z']) {
      const text = `It is ${time}`;
      await ask(text);
      await channels['llm:generate-content']({
        model: 'gemini-flash-lite-latest',
        contents: [{ role: 'user', parts: [{ text }] }],
      });
    }
    expect(stand.requests).toHaveLength(requests);
    // The cache holds questions and answers, so its folder must be open to its owner alone.
    if (requests === 2)
      expect((await stat(ownTemporaryFolder('zorvanta-llm-cache'))).mode & 0o777).toBe(0o700);
  },
);
