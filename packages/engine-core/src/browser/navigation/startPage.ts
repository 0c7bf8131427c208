import type { Page } from 'playwright-core';
import type { StartupNavigateMilestone } from '../../contracts/browserService.ts';
import { SlowSiteError } from '../../errors/blockErrors.ts';
import { PreflightError, type PreflightFailure, reasonToMessage } from '../../errors/preflightErrors.ts';
import { draw } from '../capture/picture.ts';
import { TimeLimitError, withLimit } from '../limits.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { readAddress } from './address.ts';
import type { Arrival } from './arrival.ts';
import { describeArrival } from './openPage.ts';
import { findObstacle } from './preflight.ts';
import { visit } from './visit.ts';

const PICTURE_LIMIT_MS = 5_000;
const MOST_ATTEMPTS = 2;

/**
 * Opens the session's start address, right after its browser context was made. Throws when there is no site to test:
 * the address leads nowhere, or the site is too slow for a first picture.
 */
export async function openStartPage(session: BrowserSession): Promise<void> {
  const { config, route, settings, host } = session;
  // With an extension the agent starts on the extension's own page.
  if (!config.initialUrl || config.initialUrl === 'about:blank' || settings.extensionPath) return;
  const { url } = readAddress(config.initialUrl);
  if (!url) throw new PreflightError({ reason: 'invalid_url', message: reasonToMessage('invalid_url', '') });

  const obstacle = findObstacle(url);
  for (let attempt = 1; attempt <= MOST_ATTEMPTS; attempt++) {
    route.isArriving = true;
    if (await showsStartPage(session, url, obstacle)) return;
    if (attempt < MOST_ATTEMPTS) report(session, 'slow_site_retry', { url, attempt });
  }
  const totalTimeoutMs = MOST_ATTEMPTS * (host.patience.startPage + PICTURE_LIMIT_MS);
  report(session, 'slow_site_error', { url, totalTimeoutMs });
  throw new SlowSiteError({ url, totalTimeoutMs, attemptCount: MOST_ATTEMPTS });
}

/** False when the site was too slow. */
async function showsStartPage(
  session: BrowserSession,
  url: string,
  obstacle: Promise<PreflightFailure | undefined>,
): Promise<boolean> {
  const { page } = session;
  report(session, 'goto_start', { url });
  const arrival = await reach(session, url, obstacle);
  report(session, 'goto_done', { url: page.url(), outcome: arrival.kind });
  if (arrival.kind === 'too late') return false;
  const { error, note } = describeArrival(session, arrival, url);
  for (const text of [error, note]) if (text) session.note(text);

  report(session, 'first_screenshot_start');
  const isDrawn = await drawsInTime(page);
  if (isDrawn) report(session, 'first_screenshot_done');
  return isDrawn;
}

/** The browser decides whether there is a way: the system may know one that the preflight does not, such as a proxy. */
async function reach(
  session: BrowserSession,
  url: string,
  obstacle: Promise<PreflightFailure | undefined>,
): Promise<Arrival> {
  const arrival = await visit(session, session.page, url, session.host.patience.startPage).catch(
    (error: Error) => error,
  );
  if (!(arrival instanceof Error) && arrival.kind !== 'too late') return arrival;
  const failure = await obstacle;
  if (failure) throw new PreflightError(failure);
  if (arrival instanceof Error) throw arrival;
  return arrival;
}

/** One point of the page tells as much as the whole picture, and costs little. */
async function drawsInTime(page: Page): Promise<boolean> {
  const clip = { x: 0, y: 0, width: 1, height: 1, scale: 1 };
  const devTools = await page.context().newCDPSession(page);
  try {
    await withLimit('first screenshot', PICTURE_LIMIT_MS, draw(devTools, { clip, optimizeForSpeed: true }));
    return true;
  } catch (error) {
    // Any other failure is the page's own swapping; the real picture follows anyway.
    return !(error instanceof TimeLimitError);
  } finally {
    devTools.detach().catch(() => {}); // The page is gone.
  }
}

function report(
  session: BrowserSession,
  milestone: StartupNavigateMilestone,
  data?: Record<string, unknown>,
): void {
  session.host.startupNavigateReporter?.(session.id, milestone, data);
}
