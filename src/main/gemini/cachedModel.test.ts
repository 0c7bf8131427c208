/*
 * Counts the calls of a fake model to tell whether two prompts shared one kept answer. The helper
 * puts a real cached model around the fake, with its answers in a temporary folder that is new for
 * each test, so no case finds what another one left.
 */
import { mkdir, mkdtemp, readdir, rm, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { LanguageModel, ModelCallOptions } from '@zorvanta/engine-core';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { CachedLanguageModel } from './cachedModel.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'cached-model-'));
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(folder, { recursive: true });
});

function cachedModel() {
  // Even with empty content the answer is an object and so truthy; a kept one therefore counts as
  // a hit.
  const doGenerate = vi.fn(async () => ({ content: [] }));
  const inner = { provider: 'google', modelId: 'gemini', supportedUrls: {}, doGenerate };
  const model = new CachedLanguageModel(inner as unknown as LanguageModel, folder);
  const ask = (text: string, image = 'AAAA') => {
    const file = { type: 'file', mediaType: 'image/png', data: image };
    const prompt = [{ role: 'user', content: [{ type: 'text', text }, file] }];
    return model.doGenerate({ prompt } as ModelCallOptions);
  };
  return { ask, doGenerate };
}

it.each([
  ['a picture', 'Look', 'Look', true],
  ['a time', 'at 2026-01-02T03:04:05.678Z', 'at 2026-01-02T03:05:06.789Z', true],
  [
    'an identifier',
    'run_a1 of 3f2b8c1e-0d4a-4b6f-9c7e-1a2b3c4d5e6f',
    'run_b2 of 1a2b8c1e-0d4a-4b6f-9c7e-1a2b3c4d5e6f',
    true,
  ],
  ['a millisecond', 'since 1767323045678', 'since 1767323049999', true],
  ['the number of an element', 'click ref=e12', 'click ref=e7', true],
  ['the words', 'Buy one', 'Buy two', false],
])('prompts that differ by %s', async (_difference, first, second, shareAnswer) => {
  // Every row gets a different picture for its second prompt, so pictures are left out of the
  // comparison throughout.
  const { ask, doGenerate } = cachedModel();
  const answer = await ask(first, 'AAAA');
  // The fake gives equal answers each time, so this holds for a miss too. Only the number of calls
  // tells the two apart.
  expect(await ask(second, 'BBBB')).toEqual(answer);
  expect(doGenerate).toHaveBeenCalledTimes(shareAnswer ? 1 : 2);
});

it('neither reads nor writes answers in a folder that leads elsewhere', async () => {
  const elsewhere = join(folder, 'elsewhere');
  await mkdir(elsewhere);
  // `lstat` looks at the link itself and finds no directory. The read then counts as a miss, and
  // the failed write ends in a warning.
  await symlink(elsewhere, join(folder, 'llm-cache'));
  const { ask, doGenerate } = cachedModel();
  await ask('Look');
  await ask('Look');
  expect(doGenerate).toHaveBeenCalledTimes(2);
  expect(await readdir(elsewhere)).toEqual([]);
});
