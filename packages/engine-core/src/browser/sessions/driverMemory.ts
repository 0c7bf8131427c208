import { createRequire } from 'node:module';
import type { Browser, Page } from 'playwright-core';

/** More than any page has under way at once. */
const MOST_RECORDS = 3_000;

interface DriverBundle {
  server?: { setMaxDispatchersForTest?: (most: number) => void };
}

/**
 * The driver remembers the last 10,000 requests and as many answers, with headers and bodies sent: up to 200 MB that
 * nobody reads. It offers no option for it, only this switch of its own tests.
 */
export function limitDriverMemory(): void {
  const bundle = createRequire(import.meta.url)('playwright-core/lib/coreBundle') as DriverBundle;
  bundle.server?.setMaxDispatchersForTest?.(MOST_RECORDS);
}

const MOST_POSTED_BYTES = 64 * 1024;

interface DriverSession {
  send(method: string, params?: object): Promise<unknown>;
}
interface DriverInside {
  _connection?: {
    toImpl?(browser: Browser): { _session?: DriverSession };
    toImpl?(page: Page): { delegate?: { _networkManager?: { _sessions?: Map<DriverSession, unknown> } } };
  };
}
const limited = new WeakSet<object>();

/**
 * The driver has the browser send along whatever a page posts, which nobody here reads. A large upload would hold up all
 * agents, and one of 150 MB end the host. It offers no option for this either.
 */
export async function limitPostedData(browser: Browser): Promise<void> {
  const { _connection: driver } = browser as DriverInside;
  const ofBrowser = driver?.toImpl?.(browser)._session;
  const prototype: DriverSession = ofBrowser && Object.getPrototypeOf(ofBrowser);
  if (prototype && !limited.has(prototype)) {
    limited.add(prototype);
    const { send } = prototype;
    prototype.send = function (method, params) {
      const limit = method === 'Network.enable' && { maxPostDataSize: MOST_POSTED_BYTES };
      return send.call(this, method, limit ? { ...limit, ...params } : params);
    };
  }
  // A browser with a profile has pages from the beginning.
  const pages = browser.contexts().flatMap(context => context.pages());
  const sessions = pages.flatMap(page => [
    ...(driver?.toImpl?.(page).delegate?._networkManager?._sessions?.keys() ?? []),
  ]);
  await Promise.all(sessions.map(session => session.send('Network.enable')));
}
