import type { HeldSession } from './heldSession.ts';
import { closeBrowser } from './openBrowser.ts';

const IDLE_LIMIT_MS = 30_000;

/**
 * Call it after every action. A browser that has shown nothing yet loses nothing when it closes. Any other stays: a
 * paused agent comes back to its page, however late.
 */
export function closeWhenIdle(held: HeldSession): void {
  clearTimeout(held.idleTimer);
  held.hasShownPage ||= showsPage(held);
  if (held.hasShownPage || !held.browser) return;
  held.idleTimer = setTimeout(() => {
    // An action may have begun at this very moment.
    const close = async () => void (showsPage(held) || (await closeBrowser(held)));
    held.inTurn(close).catch(() => {}); // The session was closed meanwhile.
  }, IDLE_LIMIT_MS).unref();
}

function showsPage({ browser }: HeldSession): boolean {
  return browser?.context.pages().some(page => page.url() !== 'about:blank') ?? false;
}
