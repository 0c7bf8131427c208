import type { BrowserContext } from 'playwright-core';
import type { BrowserSession } from '../sessions/session.ts';

const LIMIT_MS = 5000;

/**
 * Whether the app sends everybody from this address of its own to sign in elsewhere. Apps also pass on to what their users
 * have given them, such as a shortened link or the address of somebody's site: that stays the same, while each request to
 * sign in is a new one. Only the app's own sign-in page (`isSignIn`) may always lead to the same address. Asked as a new
 * visitor, because the agent's own sign-in is under way.
 */
export async function leadsByItself(
  session: BrowserSession,
  way: string,
  { signInHost, isSignIn }: { signInHost: string; isSignIn: boolean },
): Promise<boolean> {
  const visitor = await session.context.browser()?.newContext({ ignoreHTTPSErrors: true });
  if (!visitor) return false;
  try {
    const [one, other] = await Promise.all([
      wayOut(visitor, way, signInHost),
      wayOut(visitor, way, signInHost),
    ]);
    return isSignIn || one !== other;
  } catch {
    // It leads nowhere, or takes too long.
    return false;
  } finally {
    await visitor.close();
  }
}

async function wayOut(visitor: BrowserContext, way: string, signInHost: string): Promise<string> {
  const page = await visitor.newPage();
  const leaving = page.waitForRequest(
    request =>
      request.isNavigationRequest() &&
      request.frame() === page.mainFrame() &&
      new URL(request.url()).host === signInHost,
    { timeout: LIMIT_MS },
  );
  page.goto(way).catch(() => {}); // Closed as soon as it is known where it leads.
  return (await leaving).url();
}
