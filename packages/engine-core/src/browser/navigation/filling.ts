import type { Page } from 'playwright-core';
import { comeToRest } from '../activity/atRest.ts';
import type { InputSigns } from '../activity/inputSigns.ts';
import { withLimit } from '../limits.ts';

/**
 * A frame around nothing costs the agent another look, so a new page gets this time to fetch what belongs in it. More
 * would be lost on pages that never stop asking.
 */
const FILLING_LIMIT_MS = 1_500;

/** Waits until a new document holds still and what it asked for has come. `signs` began before it was opened. */
export async function waitUntilFilled(page: Page, signs: InputSigns): Promise<void> {
  const end = performance.now() + FILLING_LIMIT_MS;
  const left = () => end - performance.now();
  while (left() > 0) {
    await comeToRest(page, 0, left());
    if (!signs.hasUnanswered || left() <= 0) return;
    await withLimit('content of the page', left(), signs.next).catch(() => {}); // It is shown as far as it came.
  }
}
