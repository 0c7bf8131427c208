import { setTimeout as pause } from 'node:timers/promises';
import type { DrainResult } from '../../contracts/browserService.ts';
import type { BrowserSession } from '../sessions/session.ts';
import type { SentRequest } from './requestLog.ts';

const PAUSE_MS = 25;
/** A request without an end would otherwise hold up every action. */
const FORGOTTEN_AFTER_MS = 30_000;

/**
 * Applications ask for news in this way, too, and get them after a minute. So a request that hangs says once that the
 * server does not answer, however many actions come after it.
 */
const blamed = new WeakSet<SentRequest>();

/** Waits until the session's pages have had an answer to every change that they sent to their own servers. */
export async function waitForWrites(
  session: BrowserSession,
  timeoutMs: number,
  signal?: AbortSignal,
): Promise<DrainResult> {
  const start = performance.now();
  const waited = () => performance.now() - start;
  let pending = pendingWrites(session);
  const pendingAtStart = pending.length;
  while (pending.length > 0 && waited() < timeoutMs && !signal?.aborted) {
    await pause(PAUSE_MS);
    pending = pendingWrites(session);
  }
  const drained = pending.length === 0;
  const aborted = !drained && signal?.aborted === true;
  const timedOut = !aborted && pending.some(write => !blamed.has(write));
  if (timedOut) for (const write of pending) blamed.add(write);
  return {
    drained,
    waitedMs: pendingAtStart === 0 ? 0 : Math.round(waited()),
    pendingAtStart,
    pendingAtEnd: pending.length,
    oldestAgeMs: drained ? null : Math.round(Math.max(...pending.map(ageOf))),
    timedOut,
    aborted,
  };
}

function pendingWrites({ activity, context }: BrowserSession): SentRequest[] {
  const origins = new Set(context.pages().map(page => originOf(page.url())));
  return activity
    .unansweredWrites()
    .filter(write => origins.has(originOf(write.url)) && ageOf(write) < FORGOTTEN_AFTER_MS);
}

const ageOf = ({ sentAt }: SentRequest): number => performance.now() - sentAt;

const originOf = (url: string): string | undefined => URL.parse(url)?.origin;
