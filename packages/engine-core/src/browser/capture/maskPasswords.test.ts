/*
 * Checks which fields are masked when the page cannot be asked.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { maskPasswords } from './maskPasswords.ts';

test('where a frame is too busy to tell its passwords, the rest of the page stays readable', async () => {
  const busy = { evaluate: () => Promise.reject(new Error('Timeout')) };
  const page = { locator: () => busy } as unknown as Page;
  const field = (ref: string, text: string) => ({ role: 'textbox', ref, text });
  // e1 matches no told password and is never asked. e2 matches, f1e1 lies in a frame that told
  // nothing; both questions fail, which counts as yes.
  const outline = [field('e1', 'Oslo'), field('e2', 'hunter2'), field('f1e1', 'Bergen')];
  await maskPasswords(page, outline, { passwords: ['hunter2'], toldBy: 'main document' });
  expect(outline.map(({ text }) => text)).toEqual(['Oslo', '••••••••', '••••••••']);
});
