/*
 * Covers fresh ids, the split of model ids and the exact phrases that launch a saved plan.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { isExactLaunchCommand, newId, parseModelId } from './basics.ts';

afterEach(() => vi.unstubAllGlobals());

test('ids are fresh version-4 UUIDs, also where a page has no randomUUID', () => {
  const { crypto } = globalThis;
  // The stub offers no `randomUUID`, and `getRandomValues` must stay bound because it fails on a
  // foreign `this`.
  vi.stubGlobal('crypto', { getRandomValues: crypto.getRandomValues.bind(crypto) });
  const ids = Array.from({ length: 200 }, () => newId('msg'));
  expect(new Set(ids).size).toBe(ids.length);
  for (const id of ids) {
    // Masking byte 8 to 0x80–0xbf leaves 8, 9, a or b as its first digit.
    expect(id).toMatch(/^msg_[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
  }
});

test.each([
  ['gemini-3', 'google', 'gemini-3'],
  ['openrouter:vendor/model:free', 'openrouter', 'vendor/model:free'],
  [':model', '', 'model'],
])('the model id %s is split at its first colon', (id, provider, modelName) => {
  expect(parseModelId(id)).toEqual({ provider, modelName });
});

// Only outer blanks and case are forgiven; a doubled inner blank is not.
test.each([
  [' Run The Test Plan\n', true],
  ['run the  test', false],
  ['run.', false],
  ['please run', false],
])('whether %j starts the plan: %s', (text, launches) => {
  expect(isExactLaunchCommand(text)).toBe(launches);
});
