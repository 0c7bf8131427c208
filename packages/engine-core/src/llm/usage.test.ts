/*
 * Checks how usage.ts turns a model call into figures for metering. Provider and model labels,
 * cached tokens and billed units are tested as plain functions from input to result. The reporting
 * of side calls runs against a mocked sink, whose recorded calls show both what is emitted and
 * when nothing is.
 */
import { expect, test, vi } from 'vitest';
import type { MeteringContext } from '../contracts/metering.ts';
import {
  billedUnitsPatch,
  canonicalizeLlmProvider,
  emitAuxiliaryLlmUsage,
  extractCachedInputTokens,
  resolveModelLabel,
} from './usage.ts';

// Known names match anywhere and in any case, in list order, so "Azure-OpenAI" stops at azure
// before openai. Otherwise the text before the first dot stays as written, and an empty one
// becomes undefined.
test.each([
  ['google.generative-ai', 'google'],
  ['Azure-OpenAI', 'azure'],
  ['Mistral.chat', 'Mistral'],
  ['.chat', undefined],
  [5, undefined],
])('the provider %s is counted as %s', (raw, provider) => {
  expect(canonicalizeLlmProvider(raw)).toBe(provider);
});

test('a model is named with its provider, as far as both are known', () => {
  expect(resolveModelLabel({ provider: 'anthropic.messages', modelId: 'claude' })).toBe('anthropic:claude');
  expect(resolveModelLabel({ modelId: 'claude' })).toBe('claude');
  expect(resolveModelLabel({ provider: 'google' })).toBe('unknown');
});

test('cached tokens are found wherever a client puts them, and a reported 0 counts', () => {
  const providerMetadata = { google: { usageMetadata: { cachedContentTokenCount: 7 } } };
  expect(extractCachedInputTokens({ usage: {}, providerMetadata })).toBe(7);
  expect(extractCachedInputTokens({ usage: { cachedInputTokens: 5 }, providerMetadata })).toBe(5);
  // The newer field is looked at first, and its 0 is a number, so the search ends there instead of
  // going on to 5 or 7.
  const usage = { cachedInputTokens: 5, inputTokenDetails: { cacheReadTokens: 0 } };
  expect(extractCachedInputTokens({ usage, providerMetadata })).toBe(0);
});

test('a side call is reported once, with the payer of its context, and never fails', () => {
  const emit = vi.fn();
  const context: MeteringContext = { sink: { emit, flush: async () => {}, destroy() {} }, sessionId: 's' };
  const model = { provider: 'google.generative-ai', modelId: 'gemini' };
  emitAuxiliaryLlmUsage(undefined, model, { usage: { inputTokens: 10 } });
  // Without any tokens there is nothing to count, so the call returns before it reaches the sink.
  emitAuxiliaryLlmUsage(context, model, { usage: { inputTokens: 0, outputTokens: 0 } });
  expect(emit).not.toHaveBeenCalled();

  const answer = { usage: { inputTokens: 10 }, finishReason: 'stop' };
  emitAuxiliaryLlmUsage({ ...context, runId: 'r' }, model, answer, { durationMs: 3 });
  expect(emit.mock.calls).toEqual([
    [
      expect.objectContaining({
        kind: 'llm_usage',
        callKind: 'auxiliary',
        runId: 'r',
        keySource: 'managed',
        llmProvider: 'google',
        model: 'google:gemini',
        promptTokens: 10,
        completionTokens: 0,
        totalTokens: 10,
        durationMs: 3,
        finishReason: 'stop',
      }),
    ],
  ]);

  emit.mockImplementation(() => {
    throw new Error('The sink is gone');
  });
  // There is no expectation here: an error that escaped from the sink would fail the test by
  // itself.
  emitAuxiliaryLlmUsage(context, model, answer);
});

// No calls at all still earn 1, because the marker rule needs at least one name. Beside two
// browser actions the marker adds nothing, which leaves 2.
test.each([
  [[], 1],
  [['signal_step'], 0],
  [['signal_step', 'click_at', 'type_text_at'], 2],
  [['report_issue'], 1],
])('the calls %j earn %i units', (names, billedUnits) => {
  expect(billedUnitsPatch(names, true)).toEqual({ billedUnits });
  expect(billedUnitsPatch(names, false)).toEqual({});
});
