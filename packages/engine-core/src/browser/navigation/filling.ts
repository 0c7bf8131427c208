import type { Page } from 'playwright-core';
import { comeToRest } from '../activity/atRest.ts';
import type { InputSigns } from '../activity/inputSigns.ts';
import { withLimit } from '../limits.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { type Arrival, arrive, type Journey } from './arrival.ts';

/**
 * A frame around nothing costs the agent another look, so a new page gets this time to fetch what belongs in it. More
 * would be lost on pages that never stop asking.
 */
const FILLING_LIMIT_MS = 1_500;

/** For pages that show nothing yet, ask people to wait, or lack the scripts by which their controls work. */
const WORK_LIMIT_MS = 6_000;
/** What the rest of an answer gets to arrive in. */
const REST_MS = 500;

/** Addresses at which something says without end that it is loading. Nobody waits for that again. */
const endless = new WeakMap<Page, Set<string>>();

/** Sends a page somewhere, and lets it bring what belongs there. */
export async function arriveFilled(
  { activity, tabs, signal }: Pick<BrowserSession, 'activity' | 'tabs' | 'signal'>,
  page: Page,
  journey: Journey,
  limitMs: number,
  answerMs?: number,
): Promise<Arrival> {
  const signs = activity.watchInput();
  const arrival = await arrive(page, { ...journey, kept: tabs.whenKept(), signal }, limitMs, answerMs);
  if (arrival.kind === 'page' && arrival.isReady) await waitUntilFilled(page, signs);
  return arrival;
}

/** Waits until a new document holds still and what it asked for has come. `signs` began before it was opened. */
export async function waitUntilFilled(page: Page, signs: InputSigns): Promise<void> {
  const start = performance.now();
  let end = start + FILLING_LIMIT_MS;
  const left = () =>
    (signs.hasOnlyRests ? Math.min(end, signs.answeredAt + REST_MS) : end) - performance.now();
  for (;;) {
    const rest = await comeToRest(page, 0, Math.max(end - performance.now(), 1));
    const known = endless.get(page) ?? new Set();
    const place = page.url().replace(/[?#].*$/s, '');
    const { awaitsCode } = signs;
    if ((rest?.isWorking || awaitsCode) && !known.has(place)) {
      const workLeft = start + WORK_LIMIT_MS - performance.now();
      if (workLeft > 0) {
        if (awaitsCode) await withLimit('code of the page', workLeft, signs.next).catch(() => {}); // It has had its time.
        end = performance.now() + (awaitsCode ? FILLING_LIMIT_MS : REST_MS);
        continue;
      }
      endless.set(page, known.add(place));
    }
    if (!signs.hasUnanswered || left() <= 0) return;
    await withLimit('content of the page', left(), signs.next).catch(() => {}); // It is shown as far as it came.
  }
}
