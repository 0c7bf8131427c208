/*
 * Checks when a refused Google model gives way to one of Anthropic's, with a fetch that answers by
 * itself, so nothing leaves the machine. The helper ask builds the model, sends one prompt and
 * returns the first part of the answer or the error, together with the ids that onFallback was
 * told. Each test compares these two.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createModelWithProviderFallback, type ProviderFallbackNotice } from './providerFallback.ts';

// Vitest takes a function returned from this hook for a cleanup and would call it. A spy is a
// function, so void keeps it back.
beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

/**
 * The code in the body stays 400 even where a test sends another HTTP status.
 */
const refusal = (message: string) => ({ error: { code: 400, message, status: 'FAILED_PRECONDITION' } });
const ANSWER = {
  type: 'message',
  id: '1',
  role: 'assistant',
  model: 'm',
  content: [{ type: 'text', text: 'Hello' }],
  stop_reason: 'end_turn',
  usage: { input_tokens: 1, output_tokens: 1 },
};

/** Asks a Google model, and answers with what came back and which models were tried in its place. */
async function ask(
  keys: { anthropic?: string },
  answers: { google?: object; googleStatus?: number; anthropicStatus?: number } = {},
  fallbackModelIds?: string[],
) {
  // Defaults also replace an undefined value, so a row without a status gets 200 from Anthropic.
  const {
    google = refusal('User location is not supported for the API use.'),
    googleStatus = 400,
    anthropicStatus = 200,
  } = answers;
  const notices: ProviderFallbackNotice[] = [];
  const model = createModelWithProviderFallback(
    'google:gemini',
    { google: 'key', ...keys },
    {
      fallbackModelIds,
      onFallback: notice => notices.push(notice),
      // The host in the address decides who answers. A failing Anthropic still sends ANSWER, and
      // only its status tells the failure.
      fetch: async url =>
        String(url).includes('anthropic')
          ? Response.json(ANSWER, { status: anthropicStatus })
          : Response.json(google, { status: googleStatus }),
    },
  );
  const prompt = [{ role: 'user' as const, content: [{ type: 'text' as const, text: 'Hi' }] }];
  // Success and failure end in the same value, so one matcher serves both.
  const outcome = await Promise.resolve(model.doGenerate({ prompt })).then(
    ({ content }) => content[0],
    error => error as Error,
  );
  return { outcome, tried: notices.map(({ fallbackModelId }) => fallbackModelId) };
}

test('another provider answers where the first refuses the place', async () => {
  expect(await ask({ anthropic: 'key' })).toMatchObject({
    outcome: { text: 'Hello' },
    tried: ['anthropic:claude-sonnet-4-6'],
  });
});

// A single undefined means one notice that names no fallback. The wanted list holds just the
// refused model itself, which is filtered out and leaves nobody to ask.
test.each([
  { why: 'there is no key for another', keys: {}, tried: [undefined] },
  { why: 'no other is wanted', keys: { anthropic: 'key' }, wanted: ['google:gemini'], tried: [undefined] },
  { why: 'the other fails too', keys: { anthropic: 'key' }, status: 500, tried: [expect.any(String)] },
])('the refusal stands when $why', async ({ keys, wanted, status, tried }) => {
  const result = await ask(keys, { anthropicStatus: status }, wanted);
  expect(result).toMatchObject({
    outcome: { name: 'ProviderUnavailableForLocationError', cause: expect.any(Error) },
    tried,
  });
});

// The empty list shows that onFallback was not called at all: the error is thrown again before any
// notice is made.
test('other failures are no reason to change the provider', async () => {
  const tooMany = { google: refusal('Quota exceeded'), googleStatus: 429 };
  expect(await ask({ anthropic: 'key' }, tooMany)).toMatchObject({
    outcome: { message: 'Quota exceeded' },
    tried: [],
  });
});
