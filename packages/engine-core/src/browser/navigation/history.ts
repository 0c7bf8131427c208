import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import type { BrowserSession } from '../sessions/session.ts';
import type { Journey } from './arrival.ts';
import { arriveFilled } from './filling.ts';
import { describeArrival } from './openPage.ts';

type Direction = 'back' | 'forward';

const PAGE_SWAP_LIMIT_MS = 2_000;

/** One step in the page's history. */
export async function goThroughHistory(
  session: BrowserSession,
  direction: Direction,
): Promise<EnvStateMetadata> {
  const { page } = session;
  const url = await neighbourInHistory(page, direction);
  // Every tab begins blank, which no user would call a page.
  if (!url || url === 'about:blank') {
    return { note: `There is no page to go ${direction} to, so the page stayed as it was.` };
  }
  const journey = stepTo(page, url, direction);
  const { patience } = session.host;
  const arrival = await arriveFilled(session, page, journey, patience.page, patience.server);
  return describeArrival(session, arrival, url);
}

/** One step, also when it is asked for again because something got in between. */
export function stepTo(page: Page, url: string, direction: Direction): Journey {
  let isRetry = false;
  return {
    url,
    async go(options) {
      if (isRetry && page.url() === url) return null;
      isRetry = true;
      return direction === 'back' ? page.goBack(options) : page.goForward(options);
    },
  };
}

export async function neighbourInHistory(page: Page, direction: Direction): Promise<string | undefined> {
  const devTools = await page.context().newCDPSession(page);
  try {
    const { currentIndex, entries } = await whenAttached(() => devTools.send('Page.getNavigationHistory'));
    return entries[currentIndex + (direction === 'back' ? -1 : 1)]?.url;
  } finally {
    devTools.detach().catch(() => {}); // The page is gone.
  }
}

/** While the browser swaps one page for another, it answers no questions about either. */
async function whenAttached<T>(ask: () => Promise<T>): Promise<T> {
  const end = performance.now() + PAGE_SWAP_LIMIT_MS;
  for (;;) {
    try {
      return await ask();
    } catch (error) {
      const isSwapping = (error as Error).message.includes('Not attached to an active page');
      if (!isSwapping || performance.now() > end) throw error;
      await pause(50);
    }
  }
}
