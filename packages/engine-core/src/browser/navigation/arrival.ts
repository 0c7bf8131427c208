// Sends a page somewhere and tells what came of it. The driver throws for all that is no ordinary page; here only a
// site that cannot be reached at all stays an error, since there is nothing to look at.
import { setTimeout as pause } from 'node:timers/promises';
import type { Page, Response } from 'playwright-core';
import { classifyBrowserError } from '../../errors/browserErrors.ts';
import { type NavigationWitness, watchNavigation } from './navigationWitness.ts';

export type Arrival =
  | { kind: 'page' /** The document was ready in time. */; isReady: boolean; response: Response | null }
  | { kind: 'download'; filename: string; url: string }
  /** No new page in time, so the one before is still there. */
  | { kind: 'too late'; error: Error }
  /** The page before it asked whether to leave it, and the agent has cancelled that. */
  | { kind: 'kept' }
  /** The page before it moved on by itself and won. */
  | { kind: 'interrupted' }
  /** The server answered with something that is no page. */
  | { kind: 'no page'; status: number }
  /** The browser shows an error page of its own. */
  | { kind: 'error page'; code: string; status: number | undefined };

export interface Journey {
  /** Where the page is sent, before any redirect. */
  url: string;
  /** Sends the page on its way; called again when something got in between. */
  go: (options: { waitUntil: 'commit'; timeout: number }) => Promise<Response | null>;
  /** Settles when the page before stays on the agent's wish. The driver would wait on. */
  kept?: Promise<void>;
  /** Called before every further attempt. */
  clearWay?: () => Promise<void>;
  /** After it there is no further attempt. */
  signal?: AbortSignal;
}

const MOST_ATTEMPTS = 3;
const ERROR_PAGE_LIMIT_MS = 5_000;
const DOWNLOAD_DETAILS_LIMIT_MS = 2_000;
const STOP_LIMIT_MS = 1_000;
/** What the browser gets to decide between the agent's way and the page's own. */
const RIVALRY_MS = 1_000;
const NO_CONTENT = [204, 205];

/** Waits so long for the document to be ready to be read, and for the server's first word longer if `answerMs` says so. */
export async function arrive(
  page: Page,
  journey: Journey,
  limitMs: number,
  answerMs = limitMs,
): Promise<Arrival> {
  const end = performance.now() + answerMs;
  const left = () => Math.max(1, Math.round(end - performance.now()));
  for (let attempt = 1; ; attempt++) {
    const arrival = await tryToArrive(page, journey, left, limitMs);
    const isLast = attempt === MOST_ATTEMPTS || left() === 1 || journey.signal?.aborted;
    if (arrival.kind !== 'interrupted' || isLast) return arrival;
    await journey.clearWay?.();
  }
}

async function tryToArrive(
  page: Page,
  journey: Journey,
  left: () => number,
  limitMs: number,
): Promise<Arrival> {
  const witness = watchNavigation(page, journey.url);
  try {
    let arrival = await send(page, journey, witness, left());
    if (arrival.kind === 'interrupted' && (await comesAllTheSame(page, witness, left()))) {
      arrival = shown(witness);
    }
    if (arrival.kind !== 'page') return arrival;
    if (await isReplaced(witness)) return { kind: 'interrupted' };
    return { ...arrival, isReady: await reachesReadyDom(page, Math.min(left(), limitMs)) };
  } finally {
    witness.stop();
  }
}

async function send(
  page: Page,
  { go, kept }: Journey,
  witness: NavigationWitness,
  timeout: number,
): Promise<Arrival> {
  try {
    const lost = witness.rival.then(() => whenLost(witness));
    const stays = kept?.then(() => 'kept' as const) ?? lost;
    const response = await Promise.race([stays, go({ waitUntil: 'commit', timeout }), lost]);
    if (response === 'kept') return { kind: 'kept' };
    if (response === 'lost') return { kind: 'interrupted' };
    return { kind: 'page', isReady: false, response };
  } catch (error) {
    return explainFailure(page, error as Error, witness);
  }
}

/** The driver may wait for a navigation that the browser has dropped. */
async function whenLost(witness: NavigationWitness): Promise<'lost'> {
  do await pause(RIVALRY_MS);
  while (witness.isUnderWay());
  return 'lost';
}

const shown = (witness: NavigationWitness): Arrival => ({
  kind: 'page',
  isReady: false,
  response: witness.lastAnswer() ?? null,
});

/** The driver gives up when the page moves on by itself, but the browser may still go where it was sent. */
async function comesAllTheSame(page: Page, witness: NavigationWitness, limitMs: number): Promise<boolean> {
  if (witness.isUnderWay()) await within(limitMs, witness.end);
  if (witness.isUnderWay()) await stopLoading(page);
  return witness.hasArrived();
}

/** A reload that the page before had begun can still take the new one's place. */
async function isReplaced(witness: NavigationWitness): Promise<boolean> {
  if (witness.hasRival()) await within(RIVALRY_MS, witness.rivalEnd);
  return witness.hasBeenReplaced();
}

async function reachesReadyDom(page: Page, timeout: number): Promise<boolean> {
  try {
    await whenReadable(page, timeout);
    return true;
  } catch (error) {
    if ((error as Error).name === 'TimeoutError') return false;
    throw error;
  }
}

/**
 * Waits until the document can be read, and throws when that takes too long. Pages to which somebody goes back may come
 * from the browser's memory: those are there at once, and the driver hears nothing more of them.
 */
export async function whenReadable(page: Page, timeout: number): Promise<void> {
  const loading = page.waitForLoadState('domcontentloaded', { timeout });
  const isThere = page.evaluate<boolean>("document.readyState !== 'loading'").catch(() => false);
  await Promise.race([loading, isThere.then(answer => (answer ? undefined : loading))]);
}

async function explainFailure(page: Page, error: Error, witness: NavigationWitness): Promise<Arrival> {
  const { message } = error;
  if (error.name === 'TimeoutError') {
    await stopLoading(page);
    // It may have come at the last moment.
    if (witness.hasArrived()) return shown(witness);
    return { kind: 'too late', error };
  }
  if (message.includes('Download is starting')) {
    const download = await within(DOWNLOAD_DETAILS_LIMIT_MS, witness.download);
    download?.cancel().catch(() => {}); // It was small and has arrived already.
    return { kind: 'download', filename: download?.suggestedFilename() ?? '', url: download?.url() ?? '' };
  }
  const status = witness.lastAnswer()?.status();
  if (message.includes('net::ERR_ABORTED') || message.includes('interrupted by another navigation')) {
    return status && NO_CONTENT.includes(status) ? { kind: 'no page', status } : { kind: 'interrupted' };
  }
  const code = /net::(ERR_\w+)/.exec(message)?.[1];
  if (!code) throw error;
  // The error page comes a moment later, and would break into whatever is done next.
  await within(ERROR_PAGE_LIMIT_MS, witness.errorPage);
  if (classifyBrowserError(error).errorClass !== 'other') throw error;
  await reachesReadyDom(page, ERROR_PAGE_LIMIT_MS);
  return { kind: 'error page', code, status };
}

/** Ends a navigation that does not get anywhere. As long as it lasts, the browser answers no question about the page. */
export async function stopLoading(page: Page): Promise<void> {
  const devTools = await page.context().newCDPSession(page);
  // While one page gives way to another there is nothing to stop.
  await within(STOP_LIMIT_MS, devTools.send('Page.stopLoading')).catch(() => {});
  devTools.detach().catch(() => {}); // The page is gone.
}

/** Nothing when the work takes longer. */
async function within<T>(milliseconds: number, work: Promise<T>): Promise<T | undefined> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<undefined>(resolve => {
    timer = setTimeout(() => resolve(undefined), milliseconds);
  });
  return Promise.race([work, limit]).finally(() => clearTimeout(timer));
}
