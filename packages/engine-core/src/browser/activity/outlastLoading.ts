import { setTimeout as pause } from 'node:timers/promises';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { comeToRest } from './atRest.ts';

const LIMIT_MS = 6000;
const ROUND_MS = 50;
const REST_LIMIT_MS = 500;

/** Waits for what the last input or the address has begun, so that nobody calls a list empty that is still on its way. */
export async function outlastLoading({ page, activity }: BrowserSession): Promise<void> {
  const end = performance.now() + LIMIT_MS;
  for (;;) {
    const work = await askPage(page, 'workLeft').catch(() => 0); // On its way to another document.
    const left = end - performance.now();
    if (left <= 0 || (work <= 0 && !activity.isLoading)) break;
    await pause(Math.min(left, Math.max(work, ROUND_MS)));
  }
  await comeToRest(page, 0, REST_LIMIT_MS);
}
