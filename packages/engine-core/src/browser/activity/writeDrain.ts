import { setTimeout as pause } from 'node:timers/promises';
import type { DrainResult } from '../../contracts/browserService.ts';
import type { BrowserSession } from '../sessions/session.ts';

const PAUSE_MS = 25;
/** A request without an end would otherwise hold up every action. */
const FORGOTTEN_AFTER_MS = 30_000;

/** Waits until the session's pages have had an answer to every change that they sent to their own servers. */
export async function waitForWrites(
  session: BrowserSession,
  timeoutMs: number,
  signal?: AbortSignal,
): Promise<DrainResult> {
  const start = performance.now();
  const waited = () => performance.now() - start;
  const pendingAtStart = pendingAges(session).length;
  let ages = pendingAges(session);
  while (ages.length > 0 && waited() < timeoutMs && !signal?.aborted) {
    await pause(PAUSE_MS);
    ages = pendingAges(session);
  }
  const drained = ages.length === 0;
  const aborted = !drained && signal?.aborted === true;
  return {
    drained,
    waitedMs: pendingAtStart === 0 ? 0 : Math.round(waited()),
    pendingAtStart,
    pendingAtEnd: ages.length,
    oldestAgeMs: drained ? null : Math.round(Math.max(...ages)),
    timedOut: !drained && !aborted,
    aborted,
  };
}

function pendingAges({ activity, context }: BrowserSession): number[] {
  const origins = new Set(context.pages().map(page => originOf(page.url())));
  return activity
    .unansweredWrites()
    .filter(({ url }) => origins.has(originOf(url)))
    .map(({ sentAt }) => performance.now() - sentAt)
    .filter(age => age < FORGOTTEN_AFTER_MS);
}

const originOf = (url: string): string | undefined => URL.parse(url)?.origin;
