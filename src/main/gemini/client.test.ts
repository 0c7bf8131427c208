import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import {
  cutOff,
  fail,
  fetchThroughStand,
  inOrder,
  type ScriptedModel,
  STAND_KEY,
  say,
  startScriptedModel,
} from '../../../tests/stand/model/index.ts';
import { GeminiClient } from './client.ts';

let stand: ScriptedModel;
let printed: string[];
beforeAll(async () => {
  stand = await startScriptedModel({ scenario: () => say('') });
});
afterAll(() => stand.close());
beforeEach(() => {
  // The client holds the service's address as a constant, so the way to the stand leads through
  // the global `fetch`.
  vi.stubGlobal('fetch', fetchThroughStand(stand.url));
  printed = [];
  vi.spyOn(console, 'log').mockImplementation(line => printed.push(line));
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

const client = new GeminiClient({ getGeminiKeyOrThrow: async () => STAND_KEY });
const contents = [{ role: 'user', parts: [{ text: 'Name\n this chat' }] }];
/**
 * The spaces around the model's name are there on purpose: the client must trim them before it
 * builds the address.
 */
const request = { model: ' gemini-flash-lite-latest ', contents, generationConfig: { temperature: 0.1 } };

it("asks with the user's stored key when the request has none, and prints what went by", async () => {
  stand.play(() => say('Cart totals'));
  // An empty key counts as none, so the stored one is taken.
  const answer = await client.generateContent({ ...request, apiKey: '' });
  expect(answer.candidates?.[0]?.content?.parts).toEqual([{ text: 'Cart totals' }]);
  expect(stand.requests[0]).toMatchObject({
    conversation: { model: 'gemini-flash-lite-latest' },
    raw: { body: { contents, generationConfig: { temperature: 0.1 } } },
  });
  // The length is that of the raw text, 15 with its line break; the words are printed with each
  // run of white space made one space.
  expect(printed).toEqual([
    '[llm] ← request (1 msgs) text(15): "Name this chat"',
    '[llm] → response text(11): "Cart totals"',
  ]);
});

it('tries again after a failure that may pass, a lost connection included', async () => {
  // Trimmed and in lower case this reads "off". It silences the lines about requests and answers,
  // but not the one about retrying.
  vi.stubEnv('ZORVANTA_LLM_DEBUG', ' Off');
  stand.play(inOrder(fail(503, { message: 'Overloaded' }), say('Back')));
  expect(await client.generateContent(request)).toMatchObject({ candidates: [{}] });
  expect(printed).toEqual(['[llm] Retrying (1/3) after 1000ms due to: Overloaded']);

  // The lost connection is worth a second attempt; status 500 is not, so the third never happens.
  stand.play(inOrder(cutOff(), fail(500)));
  await expect(client.generateContent(request)).rejects.toMatchObject({ status: 500 });
  expect(stand.requests).toHaveLength(2);
});

it.each([
  ['model is required', { model: '  ' }],
  [
    `[llm] Content at index 1 is missing 'role' field. Content: {"text":"${'x'.repeat(91)}...`,
    { contents: [...contents, { text: 'x'.repeat(200) }] },
  ],
  ['[llm] Invalid content at index 0: expected object, got object', { contents: [null] }],
  [
    "[llm] Content at index 0 (role: user) has invalid 'parts': expected array",
    { contents: [{ role: 'user' }] },
  ],
])('sends nothing when it can tell the mistake itself: %s', async (failure, mistake) => {
  stand.play(() => say(''));
  const mistaken = { ...request, ...mistake } as typeof request;
  await expect(client.generateContent(mistaken)).rejects.toThrow(failure);
  expect(stand.requests).toEqual([]);
});
