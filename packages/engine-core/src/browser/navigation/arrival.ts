// Sends a page somewhere and tells what came of it. The driver throws for all that is no ordinary page; here only a
// site that cannot be reached at all stays an error, since there is nothing to look at.
import type { Page, Response } from 'playwright-core';
import { classifyBrowserError } from '../../errors/browserErrors.ts';
import { type NavigationWitness, watchNavigation } from './navigationWitness.ts';

export type Arrival =
  | { kind: 'page' /** The document was ready in time. */; isReady: boolean; response: Response | null }
  | { kind: 'download'; filename: string; url: string }
  /** No new page in time, so the one before is still there. */
  | { kind: 'too late'; error: Error }
  /** The page before it moved on by itself and won. */
  | { kind: 'interrupted' }
  /** The server answered with something that is no page. */
  | { kind: 'no page'; status: number }
  /** The browser shows an error page of its own. */
  | { kind: 'error page'; code: string; status: number | undefined };

/** Sends the page on its way; called again when something got in between. */
export type Go = (options: { waitUntil: 'commit'; timeout: number }) => Promise<Response | null>;

const MOST_ATTEMPTS = 3;
const ERROR_PAGE_LIMIT_MS = 5_000;
const DOWNLOAD_DETAILS_LIMIT_MS = 2_000;
const STOP_LIMIT_MS = 1_000;
/** The later of two navigations mostly wins, so the earlier one need not be the agent's. */
const RIVALRY_MS = 300;
const NO_CONTENT = [204, 205];

export async function arrive(page: Page, go: Go, limitMs: number): Promise<Arrival> {
  const end = performance.now() + limitMs;
  for (let attempt = 1; ; attempt++) {
    const remaining = Math.max(1, Math.round(end - performance.now()));
    const arrival = await tryToArrive(page, go, remaining);
    if (arrival.kind !== 'interrupted' || attempt === MOST_ATTEMPTS) return arrival;
  }
}

async function tryToArrive(page: Page, go: Go, limitMs: number): Promise<Arrival> {
  const start = performance.now();
  const urlBefore = page.url();
  const witness = watchNavigation(page);
  try {
    const going = go({ waitUntil: 'commit', timeout: limitMs });
    const lost = witness.rival.then(() => within(RIVALRY_MS, going)).then(() => 'interrupted' as const);
    const response = await Promise.race([going, lost]);
    if (response === 'interrupted' || (witness.hasRival() && (await returnsTo(page, urlBefore)))) {
      return { kind: 'interrupted' };
    }
    const remaining = Math.max(1, limitMs - Math.round(performance.now() - start));
    return { kind: 'page', isReady: await reachesReadyDom(page, remaining), response };
  } catch (error) {
    return await explainFailure(page, error as Error, witness);
  } finally {
    witness.stop();
  }
}

/** A reload that the page before had begun can still replace the new one. */
async function returnsTo(page: Page, urlBefore: string): Promise<boolean> {
  if (page.url() === urlBefore) return false;
  const returning = page.waitForURL(urlBefore, { waitUntil: 'commit', timeout: RIVALRY_MS });
  return returning.then(
    () => true,
    () => false,
  );
}

async function reachesReadyDom(page: Page, timeout: number): Promise<boolean> {
  try {
    await page.waitForLoadState('domcontentloaded', { timeout });
    return true;
  } catch (error) {
    if ((error as Error).name === 'TimeoutError') return false;
    throw error;
  }
}

async function explainFailure(page: Page, error: Error, witness: NavigationWitness): Promise<Arrival> {
  const { message } = error;
  if (error.name === 'TimeoutError') {
    await stopLoading(page);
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
  await within(STOP_LIMIT_MS, devTools.send('Page.stopLoading'));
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
