import type { Route } from 'playwright-core';
import { withLimit } from '../limits.ts';
import { isOpenAddress } from '../navigation/beyondApp.ts';
import type { BrowserSession } from '../sessions/session.ts';

const ASKING_LIMIT_MS = 2000;

/**
 * A page can put a script into an agent's mouth that reads a password and sends it away. While one runs, it reaches the
 * app, what the user has named, and sites that the page itself has asked before.
 */
export async function keepScriptInside<Answer>(
  session: BrowserSession,
  run: () => Promise<Answer>,
): Promise<Answer> {
  const { page, config } = session;
  if (!config.userPlaces) return run();
  const known = await askedBefore(session);
  const isForeign = (url: URL) =>
    /^https?:$/.test(url.protocol) && !known.has(url.host) && !isOpenAddress(session, url.href);
  const refuse = async (route: Route) => {
    const { host } = new URL(route.request().url());
    session.note(
      `The script asked ${host}, which is no part of the app and which the user has not named. That request was not sent.`,
    );
    await route.abort('blockedbyclient');
  };
  await page.route(isForeign, refuse);
  try {
    return await run();
  } finally {
    // The page may have gone with the script.
    await page.unroute(isForeign, refuse).catch(() => {});
  }
}

async function askedBefore({ page }: BrowserSession): Promise<Set<string>> {
  const addressesIn = page.frames().map(frame => {
    const addresses = frame.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name));
    return withLimit('requests', ASKING_LIMIT_MS, addresses).catch((): string[] => []);
  });
  const addresses = [...page.frames().map(frame => frame.url()), ...(await Promise.all(addressesIn)).flat()];
  return new Set(addresses.flatMap(address => URL.parse(address)?.host || []));
}
