// Brings back what an agent has lost through no doing of its own: the page, or the browser with everything in it.
import { recoverPageGuardError } from '../../errors/blockErrors.ts';
import { withLimit } from '../limits.ts';
import { visit } from '../navigation/visit.ts';
import type { HeldSession } from './heldSession.ts';
import { closeContext, openBrowser } from './openBrowser.ts';
import type { BrowserSession } from './session.ts';

const CLOSE_LIMIT_MS = 5_000;
const PAGE_LIMIT_MS = 10_000;

/** Does the work with the session. When that loses its page, brings it back, and does there what is right by now. */
export async function withRecovery<T>(
  held: HeldSession,
  turn: AbortSignal,
  work: (session: BrowserSession) => Promise<T>,
  afterLoss = work,
): Promise<T> {
  const session = isLost(held.browser!) ? await bringBack(held, turn) : held.browser!;
  try {
    const result = await work(session);
    // Some pages crash while all that is left is to wait.
    if (!isLost(session)) return result;
  } catch (error) {
    const isAboutPage = recoverPageGuardError(error) !== undefined;
    if (turn.aborted || isAboutPage || !(isLost(session) || session.page.isClosed())) throw error;
    session.log('the page was lost during an action', { error: String(error) }, 'warn');
  }
  const restored = await bringBack(held, turn);
  return afterLoss(restored).catch(failRecovery);
}

/** A page that closed by itself is not lost: it meant to. */
export function isLost(session: BrowserSession): boolean {
  return session.context.isClosed() || session.hasLost(session.page);
}

/** Opens what the session showed last. An agent that is about to go elsewhere only needs a page. */
export async function bringBack(
  held: HeldSession,
  turn: AbortSignal,
  needs: 'its page' | 'any page' = 'its page',
): Promise<BrowserSession> {
  turn.throwIfAborted();
  const before = held.browser!;
  const { page } = before;
  const wasLost = isLost(before);
  try {
    const session = (await replacePage(before)) ?? (await replaceBrowser(held, before));
    if (!wasLost || needs === 'any page') return session;
    if (session !== before) await session.tabs.pageForNavigation(page.url());
    await showAgain(session, page.url());
    return session;
  } catch (error) {
    return failRecovery(error);
  }
}

function failRecovery(error: unknown): never {
  // The driver adds all that the browser has ever said.
  const [reason] = (error as Error).message.split('\n');
  const failure = new Error(`Browser session recovery failed: ${reason}`, { cause: error });
  throw recoverPageGuardError(error) ?? failure;
}

/** Keeps everything but the page. Nothing when the browser is no longer up to it. */
async function replacePage(session: BrowserSession): Promise<BrowserSession | undefined> {
  const { context, page, tabs } = session;
  if (context.isClosed()) return undefined;
  try {
    await withLimit('closing a page', CLOSE_LIMIT_MS, page.close());
    await tabs.follow();
    const { page: next } = session;
    if (session.hasLost(page) && next.url() !== 'about:blank' && next.url() !== page.url()) {
      // The other tab has taken its place, and must not suffer what was meant for this one.
      await context.newPage();
      await tabs.follow();
    }
    return session;
  } catch (error) {
    session.log('the page could not be replaced', { error: String(error) }, 'warn');
    return undefined;
  }
}

async function replaceBrowser(held: HeldSession, before: BrowserSession): Promise<BrowserSession> {
  void closeContext(before.context);
  return openBrowser(held, before.config, { from: before });
}

export async function showAgain(session: BrowserSession, url: string): Promise<void> {
  if (/^(?:about|chrome-error):/.test(url) || session.page.url() === url) return;
  try {
    await visit(session, session.page, url, PAGE_LIMIT_MS);
    session.note(`${url} had to be opened again. What had been entered there is gone.`);
  } catch (error) {
    session.note(`${url} had to be opened again, which failed: ${(error as Error).message}`);
  }
}
