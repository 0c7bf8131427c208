import type { BrowserActionRequest } from '../../contracts/browserService.ts';
import { describeHungPage } from '../../errors/lostPage.ts';
import { TimeLimitError, withLimit } from '../limits.ts';
import { openStartPage } from '../navigation/startPage.ts';
import type { HeldSession } from './heldSession.ts';
import { closeBrowser, openBrowser } from './openBrowser.ts';
import { bringBack, isLost, showAgain } from './recovery.ts';
import type { BrowserSession } from './session.ts';
import { type SessionSettings, settingsOf } from './settings.ts';

const RESIZE_LIMIT_MS = 5_000;
const SIGN_IN_STATE_LIMIT_MS = 5_000;

/**
 * Gives the session a browser that fits the request's configuration, and a page that answers. True when this is another
 * page than the agent has seen.
 */
export async function readySession(
  held: HeldSession,
  request: BrowserActionRequest,
  turn: AbortSignal,
): Promise<boolean> {
  const { browser } = held;
  if (!browser) {
    await start(held, request);
    return false;
  }

  // What the agent did to the live page is its own business: only a new configuration changes anything.
  const known = settingsOf(browser.config);
  browser.remember(request.config);
  const wanted = settingsOf(request.config);
  if (known.extensionPath !== wanted.extensionPath) {
    await closeBrowser(held);
    await start(held, request);
    return true;
  }
  if (known.headless !== wanted.headless) {
    await showOrHideBrowser(held, browser);
    return true;
  }
  if (known.screenWidth !== wanted.screenWidth || known.screenHeight !== wanted.screenHeight) {
    await resize(browser, wanted);
  }

  if (!isLost(browser) && !(await answers(browser))) {
    browser.giveUp(browser.page);
    browser.note(describeHungPage(held.host.patience.busyPage / 1000));
  }
  if (!isLost(browser)) return false;
  await bringBack(held, turn, request.action === 'navigate' ? 'any page' : 'its page');
  return true;
}

async function start(held: HeldSession, { action, args, config }: BrowserActionRequest): Promise<void> {
  const browser = await openBrowser(held, config);
  try {
    // An extension shows its own page.
    await browser.tabs.follow();
    await openStartPage(browser);
  } catch (error) {
    const goesElsewhere = action === 'navigate' && args.url !== config.initialUrl;
    if (!goesElsewhere) {
      // The next action tries the start page again.
      await closeBrowser(held);
      throw error;
    }
    browser.note(`The start page could not be opened: ${(error as Error).message}`);
  }
}

/** The agent goes on where it was, and stays signed in. */
async function showOrHideBrowser(held: HeldSession, before: BrowserSession): Promise<void> {
  const url = before.page.url();
  const signInState = before.settings.extensionPath ? undefined : await readSignInState(before);
  await closeBrowser(held, 'for a while');
  const browser = await openBrowser(held, before.config, { from: before, signInState });
  await browser.tabs.pageForNavigation(url);
  await showAgain(browser, url);
}

function readSignInState({ context }: BrowserSession) {
  const reading = context.storageState({ indexedDB: true });
  return withLimit('sign-in state', SIGN_IN_STATE_LIMIT_MS, reading).catch(() => undefined);
}

/** In place, because a new browser would lose what the agent has entered. */
async function resize({ context }: BrowserSession, { screenWidth, screenHeight }: SessionSettings) {
  const size = { width: screenWidth, height: screenHeight };
  const resizing = Promise.all(context.pages().map(page => page.setViewportSize(size)));
  await withLimit('resizing', RESIZE_LIMIT_MS, resizing).catch(() => {}); // A page that is busy keeps its size.
}

/** A page that never lets go of its thread answers nothing, and nothing can be done in it. */
async function answers({ page, host }: BrowserSession): Promise<boolean> {
  try {
    await withLimit('page', host.patience.busyPage, page.evaluate('1'));
    return true;
  } catch (error) {
    return !(error instanceof TimeLimitError);
  }
}
