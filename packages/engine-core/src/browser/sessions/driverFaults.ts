import { createRequire } from 'node:module';
import type { APIRequestContext, Browser, Page } from 'playwright-core';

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

/**
 * Has the browser send along whatever a page posts, which nobody here reads. A large upload would hold up all agents, and
 * one of 150 MB end the host.
 */
const MOST_POSTED_BYTES = 64 * 1024;

/** Tells what styles write before and behind an element as part of the page, also where the element itself is not shown. */
const READS_STYLES = 'function getCSSContent(element, pseudo) {';
const ONLY_WHERE_DRAWN = `if (pseudo && !(${isDrawn})(element)) return undefined;`;

/** Runs in the page. */
function isDrawn(element: Element): boolean {
  if (element.checkVisibility()) return true;
  // Such an element has no box of its own, and what is in it shows all the same.
  if (getComputedStyle(element).display !== 'contents') return false;
  return element.parentElement === null || isDrawn(element.parentElement);
}

interface DriverSession {
  send(method: string, params?: object): Promise<unknown>;
}
interface DriverInside {
  _connection?: {
    toImpl?(browser: Browser): { _session?: DriverSession };
    toImpl?(page: Page): { delegate?: { _networkManager?: { _sessions?: Map<DriverSession, unknown> } } };
    toImpl?(requests: APIRequestContext): { _ensureAgent?: () => undefined };
  };
}
const mended = new WeakSet<object>();

/** It offers no option for these either. */
export async function mendCalls(browser: Browser): Promise<void> {
  const { _connection: driver } = browser as DriverInside;
  const ofBrowser = driver?.toImpl?.(browser)._session;
  const prototype: DriverSession = ofBrowser && Object.getPrototypeOf(ofBrowser);
  if (prototype && !mended.has(prototype)) {
    mended.add(prototype);
    const { send } = prototype;
    prototype.send = function (method, params) {
      return send.call(this, method, mendedParams(method, params));
    };
  }
  // A browser with a profile has pages from the beginning.
  const pages = browser.contexts().flatMap(context => context.pages());
  const sessions = pages.flatMap(page => [
    ...(driver?.toImpl?.(page).delegate?._networkManager?._sessions?.keys() ?? []),
  ]);
  await Promise.all(sessions.map(session => session.send('Network.enable')));
}

/** The driver's own connections know no proxy. Without them, requests leave this machine as all others of the process do. */
export function followProxy(requests: APIRequestContext, isWanted: boolean): void {
  const inside = (requests as DriverInside)._connection?.toImpl?.(requests);
  if (isWanted && inside) inside._ensureAgent = () => undefined;
  else delete inside?._ensureAgent;
}

function mendedParams(method: string, params: { expression?: string } = {}): object {
  if (method === 'Network.enable') return { maxPostDataSize: MOST_POSTED_BYTES, ...params };
  if (method !== 'Runtime.evaluate' || !params.expression?.includes(READS_STYLES)) return params;
  return {
    ...params,
    expression: params.expression.replace(READS_STYLES, () => READS_STYLES + ONLY_WHERE_DRAWN),
  };
}
