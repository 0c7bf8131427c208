import type { Page, Route } from 'playwright-core';
import { withLimit } from '../limits.ts';
import { isOpenAddress } from '../navigation/beyondApp.ts';
import type { BrowserSession } from '../sessions/session.ts';

const ASKING_LIMIT_MS = 2000;

/** What ends the guard of each page that has one. */
const guarded = new WeakMap<Page, () => Promise<void>>();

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
  const lift = guarded.get(page) ?? (await guard(session));
  try {
    return await run();
  } finally {
    page.off('domcontentloaded', lift);
    // A timer outlasts the script that has set it. Where a password stands in a field, it may be what the timer is for.
    if (await holdsPassword(page)) page.once('domcontentloaded', lift);
    else await lift();
  }
}

async function guard(session: BrowserSession): Promise<() => Promise<void>> {
  const { page } = session;
  const { refusedHosts } = session.guards;
  const known = await askedBefore(session);
  const isForeign = (url: URL) =>
    /^https?:$/.test(url.protocol) &&
    (!known.has(url.host) || refusedHosts.has(url.host)) &&
    !isOpenAddress(session, url.href);
  const refuse = async (route: Route) => {
    const { host } = new URL(route.request().url());
    refusedHosts.add(host);
    session.note(
      `The script asked ${host}, which is no part of the app and which the user has not named. That request was not sent.`,
    );
    await route.abort('blockedbyclient');
  };
  await page.route(isForeign, refuse);
  const lift = async () => {
    guarded.delete(page);
    // The page may have gone with the script.
    await page.unroute(isForeign, refuse).catch(() => {});
  };
  guarded.set(page, lift);
  return lift;
}

async function holdsPassword(page: Page): Promise<boolean> {
  const inFrames = page.frames().map(frame => {
    const filled = frame.locator('input[type=password]').evaluateAll(FILLED);
    return withLimit('passwords', ASKING_LIMIT_MS, filled).catch(() => false);
  });
  return (await Promise.all(inFrames)).includes(true);
}

const FILLED = (fields: (Element & { value?: string })[]): boolean =>
  fields.some(({ value }) => value !== '');

async function askedBefore({ page }: BrowserSession): Promise<Set<string>> {
  const addressesIn = page.frames().map(frame => {
    const addresses = frame.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name));
    return withLimit('requests', ASKING_LIMIT_MS, addresses).catch((): string[] => []);
  });
  const addresses = [...page.frames().map(frame => frame.url()), ...(await Promise.all(addressesIn)).flat()];
  return new Set(addresses.flatMap(address => URL.parse(address)?.host || []));
}
