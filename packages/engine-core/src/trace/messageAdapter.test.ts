/*
 * Checks the translation between the stored trace and the messages that model clients take, in
 * both directions. One table of damaged conversations serves two tests: the first compares the
 * answers that each call ends up with, the second sends the same conversations through clients for
 * three providers to a scripted model. The remaining tests pin down what a model is spared, such
 * as an address it already knows, and what must survive the way there and back.
 */
import type { TraceEntry, TracePart } from '@zorvanta/shared-types';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { z } from 'zod';
import {
  type Conversation,
  fetchThroughStand,
  type ScriptedModel,
  STAND_KEY,
  say,
  startScriptedModel,
} from '../../../../tests/stand/model/index.ts';
import { generate, type ModelMessage } from '../llm/modelClient.ts';
import { createModel } from '../llm/modelFactory.ts';
import { geminiToModelMessages, modelToGeminiMessages } from './messageAdapter.ts';

const user = (...parts: TracePart[]): TraceEntry => ({ role: 'user', parts });
const model = (...parts: TracePart[]): TraceEntry => ({ role: 'model', parts });
const text = (text: string): TracePart => ({ text });
/**
 * An undefined id stands for a call that came without one. The name defaults to the same tool as
 * in result, so that a pair matches unless a case says otherwise.
 */
const call = (id: string | undefined, name = 'click_at', args = {}): TracePart => ({
  functionCall: { id, name, args },
});
const result = (id: string | undefined, response: object, name = 'click_at'): TracePart => ({
  functionResponse: { id, name, response: response as Record<string, unknown> },
});
/**
 * The type is whatever the case claims, not what the data holds. The table uses that to send
 * pictures under a wrong type.
 */
const picture = (data: string, mimeType = 'image/png'): TracePart => ({ inlineData: { data, mimeType } });

const png =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
const jpeg = Buffer.from([0xff, 0xd8, 0xff, 0xdb, 0, 2, 0xff, 0xd9]).toString('base64');
/**
 * Only the status is compared, so the wording of such an answer may change without breaking the
 * cases.
 */
const interrupted = expect.objectContaining({ status: 'interrupted' });

/** The results as the model reads them, by the id of their call. */
function answersIn(messages: ModelMessage[]) {
  // Keeps the order and any repetition, so a missing, doubled or misplaced answer fails the
  // comparison. The value is an object for plain results and a string where a page is told.
  return messages.flatMap(message =>
    message.role === 'tool' ? message.content.map(part => [part.toolCallId, part.output.value]) : [],
  );
}

describe('a damaged conversation', () => {
  // Without answers, a case expects no tool result at all. Where two results answer one call, the
  // later counts: { ok: 2 } replaces { ok: 1 }, and the one for x, which nobody called, is
  // dropped. An id that is missing, already used or not acceptable becomes call_ and the position
  // of the call in the conversation: of three calls named a, the second is call_2 and the third
  // call_3. A call without any result is answered as interrupted.
  const damaged: Record<string, { trace: TraceEntry[]; answers?: unknown[] }> = {
    'a stop between two calls': {
      trace: [
        user(text('Go')),
        model(call('a'), call('b')),
        user(result('a', { ok: 1 })),
        user(text('Go on')),
      ],
      answers: [
        ['a', { ok: 1 }],
        ['b', interrupted],
      ],
    },
    'an error before any result, twice': {
      trace: [user(text('Go')), model(call('a')), model(call('b'))],
      answers: [
        ['a', interrupted],
        ['b', interrupted],
      ],
    },
    'a second result, and one to no call': {
      trace: [
        user(text('Go')),
        model(call('a')),
        user(result('a', { ok: 1 })),
        user(text('Stop that'), result('a', { ok: 2 }), result('x', { ok: 3 })),
      ],
      answers: [['a', { ok: 2 }]],
    },
    'calls under one id, in one answer and in the next': {
      trace: [
        user(text('Go')),
        model(call('a'), call('a')),
        user(result('a', { ok: 1 }), result('a', { ok: 2 })),
        model(call('a')),
        user(result('a', { ok: 3 })),
      ],
      answers: [
        ['a', { ok: 1 }],
        ['call_2', { ok: 2 }],
        ['call_3', { ok: 3 }],
      ],
    },
    'calls without ids, and ids that only their own server takes': {
      trace: [
        user(text('Go')),
        model(call(undefined), call(undefined), call('functions.click:0')),
        user(
          result(undefined, { ok: 1 }),
          result(undefined, { ok: 2 }),
          result('functions.click:0', { ok: 3 }),
        ),
      ],
      answers: [
        ['call_1', { ok: 1 }],
        ['call_2', { ok: 2 }],
        ['call_3', { ok: 3 }],
      ],
    },
    'a beginning that a summary cut off': {
      trace: [user(result('x', { ok: 1 })), user(), model(call('a')), user(result('a', { ok: 2 }))],
      answers: [['a', { ok: 2 }]],
    },
    'entries with nothing in them': {
      trace: [
        user(text('Go')),
        model(text('Yes')),
        user(),
        model(text(' \n')),
        model(),
        model(call('a')),
        user(),
      ],
      answers: [['a', interrupted]],
    },
    'pages among the results': {
      trace: [
        user(text('Go')),
        model(call('a'), call('b')),
        user(
          result('a', { url: '/', pageSnapshot: '- link "Lamp"\n- text: \ud83d' }),
          result('b', { pageSnapshot: '- link "Lamp"', snapshotKind: 'incremental' }),
        ),
      ],
      answers: [
        ['a', '{"url":"/"}\n- link "Lamp"\n- text: \ufffd'],
        ['b', '- link "Lamp"'],
      ],
    },
    'the model had the last word': { trace: [user(text('Go')), model(text('Done'))] },
    'no entry at all': { trace: [] },
    'pictures under a wrong name or of no use': {
      trace: [user(picture(jpeg), picture(png, 'image/jpeg'), picture('R0lGODlh', 'image/gif'), picture(''))],
    },
    'an invented tool with arguments that are none, and half a character': {
      trace: [
        user(text('Go \ud83d')),
        model(call('a', 'default_api:fly', null as unknown as object)),
        user(result('a', { error: ['No such tool \ud83d'] }, 'default_api:fly')),
      ],
      answers: [['a', { error: ['No such tool \ufffd'] }]],
    },
  };

  test.each(Object.entries(damaged))('%s: each call has its own answer', (_name, { trace, answers = [] }) => {
    expect(answersIn(geminiToModelMessages(trace))).toEqual(answers);
  });

  let stand: ScriptedModel;
  beforeAll(async () => {
    // One server does for all three models; each test sets its own script with play.
    stand = await startScriptedModel({ scenario: () => say('Fine') });
  });
  afterAll(() => stand.close());
  beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}));

  test.each(['google:gemini-3-flash-preview', 'anthropic:claude-sonnet-4-6', 'openai:gpt-4.1'])(
    'is accepted by %s in every case',
    async modelId => {
      const apiKeys = { google: STAND_KEY, anthropic: STAND_KEY, openai: STAND_KEY };
      const client = createModel(modelId, apiKeys, { fetch: fetchThroughStand(stand.url) });
      // One of the cases calls a tool that is not declared here. Its conversation has to be
      // accepted all the same.
      const tools = { click_at: { description: 'Click', inputSchema: z.object({}) } };
      let seen: Conversation | undefined;
      stand.play(conversation => {
        // Each request overwrites the one before, so after the loop this holds the last case of
        // the table. That is the one with half a character in its texts, and it has to stay last
        // for the check at the end to mean anything.
        seen = conversation;
        return say('Fine');
      });
      for (const [name, { trace }] of Object.entries(damaged)) {
        const messages = geminiToModelMessages(trace);
        // Without retries a refusal shows at once. The error is turned into a value, so that the
        // comparison below fails with the name of the case instead of ending the test without it.
        const answer = await generate({
          model: client,
          system: 'You test.',
          messages,
          tools,
          maxRetries: 0,
        }).catch(error => error);
        expect(answer, name).toMatchObject({ text: 'Fine' });
      }
      // JSON writes half of a surrogate pair as an escape, so finding this one would mean that a
      // broken character had reached the provider.
      expect(JSON.stringify(seen)).not.toContain('\\ud83d');
    },
  );
});

test('an address is told when it is a new one, and a write in a line', () => {
  // A later field wins, which is how the third result gets its status of error.
  const at = (url: string, more = {}) => ({ status: 'ok', url, ...more });
  const recentWrites = [{ method: 'PUT', url: 'https://a.test/cart?x=1', status: 204, durationMs: 5 }];
  const trace = [
    user(text('Go')),
    model(call('a'), call('b'), call('c')),
    user(
      result('a', at('/')),
      result('b', at('/', { events: { recentWrites } })),
      result('c', at('/', { status: 'error' })),
    ),
    model(call('d')),
    user(result('d', at('/cart'))),
  ];
  // The second and third results leave out "/", since the first has told it, and the fourth names
  // its address because it differs. A status is told only when it is not ok. The write shrinks to
  // method, path with query, and status; host and duration are dropped.
  expect(answersIn(geminiToModelMessages(trace))).toEqual([
    ['a', { url: '/' }],
    ['b', { events: { recentWrites: ['PUT /cart?x=1 204'] } }],
    ['c', { status: 'error' }],
    ['d', { url: '/cart' }],
  ]);
});

test('an arrival is told once, unless the page was loaded anew', () => {
  // The address stands here twice, as a field and in the note below the page, and the model should
  // read it once.
  const arrived = {
    status: 'ok',
    url: 'https://a.test/cart',
    pageSnapshot: '- heading "Cart"\n\n[Between screenshots]\nnavigated to https://a.test/cart',
  };
  const trace = [user(text('Go')), model(call('a'), call('b'))];
  trace.push(user(result('a', arrived), result('b', arrived)));
  // In the first answer the field tells the new address, so the note goes. In the second the
  // address is no news and the field goes, but the note stays, as the only sign that the page was
  // loaded again.
  expect(answersIn(geminiToModelMessages(trace))).toEqual([
    ['a', '{"url":"https://a.test/cart"}\n- heading "Cart"'],
    ['b', arrived.pageSnapshot],
  ]);
});

test('a model reads of a clicked control what is so, and not what is not', () => {
  // An empty role, a text that equals the accessible name, and a flag that is false: none of them
  // is among the fields expected below.
  const control = { tag: 'button', role: '', text: 'Pay', accessibleName: 'Pay', inert: false };
  const response = {
    status: 'ok',
    verbatimInputSource: { sourceActionId: 'w1' },
    clickTarget: {
      ...control,
      ...{ disabled: true, disabledReason: 'native-disabled', affordance: { cursorPointer: true } },
      form: { unmetRequiredFields: [] },
    },
  };
  const trace = [user(text('Go')), model(call('a')), user(result('a', response))];
  // A deep copy, because a shallow one would share the nested results and change along with them
  // if the translation altered the trace in place.
  const before = structuredClone(trace);
  const clickTarget = {
    tag: 'button',
    accessibleName: 'Pay',
    disabled: true,
    disabledReason: 'native-disabled',
  };
  expect(answersIn(geminiToModelMessages(trace))).toEqual([['a', { clickTarget }]]);
  // Guards and gates read the rest there.
  expect(trace).toEqual(before);
});

// Reasoning without provider metadata is dropped, while reasoning that carries some comes back
// along with it.
test('an answer of the model goes back to it as it was, each seal on the part that it came with', () => {
  const signature = { google: { thoughtSignature: 'sig' } };
  const sealed = { openai: { itemId: 'rs_1', reasoningEncryptedContent: 'abc' } };
  // Only the first of the two calls carries a signature. If it moved to the second, or were given
  // to both, the comparison below would fail.
  const trace = modelToGeminiMessages([
    { role: 'system', content: 'You test.' },
    {
      role: 'assistant',
      content: [
        { type: 'reasoning', text: 'Seen by nobody' },
        { type: 'text', text: 'I click' },
        { type: 'reasoning', text: 'Hm', providerMetadata: sealed },
        ...['a', 'b'].map(toolCallId => ({
          type: 'tool-call' as const,
          toolCallId,
          toolName: 'click_at',
          input: { x: 1 },
          ...(toolCallId === 'a' && { providerMetadata: signature }),
        })),
      ],
    },
  ]);
  // The user's entry put in front takes index 0, so the answer is at 1; the system message leaves
  // no message of its own. What arrived as providerMetadata has to go back as providerOptions, the
  // field in which the client expects it.
  expect(geminiToModelMessages([user(text('Go')), ...trace])[1]).toEqual({
    role: 'assistant',
    content: [
      { type: 'text', text: 'I click' },
      { type: 'reasoning', text: 'Hm', providerOptions: sealed },
      {
        type: 'tool-call',
        toolCallId: 'a',
        toolName: 'click_at',
        input: { x: 1 },
        providerOptions: signature,
      },
      { type: 'tool-call', toolCallId: 'b', toolName: 'click_at', input: { x: 1 } },
    ],
  });
});

test('what the user said and what tools answered survives the way there and back', () => {
  // The last result has nothing but its status, and here the ok is kept, unlike beside an address.
  const trace = [
    user(text('Compare'), picture(png), picture('JVBERi0=', 'application/pdf')),
    model(call('a')),
    user(result('a', { status: 'ok' })),
    user(text('Thanks')),
  ];
  const messages = geminiToModelMessages(trace);
  // The trace files tool results under the user, whereas the client wants them under a role of
  // their own. The text that follows must therefore stay a separate message, or the way back could
  // not restore four entries.
  expect(messages.map(message => message.role)).toEqual(['user', 'assistant', 'tool', 'user']);
  expect(messages.at(-1)).toEqual({ role: 'user', content: 'Thanks' });
  expect(modelToGeminiMessages(messages)).toEqual(trace);
});
