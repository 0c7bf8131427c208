import type { Page } from 'playwright-core';
import type { BrowserSessionConfig, SessionNotice } from '../../contracts/browserService.ts';
import type { BoundaryVerdict, ExternalLoginNecessity } from '../../scope/navigationBoundary.ts';
import { readAddress } from './address.ts';

/** Where the session has been, and what it learned about the origins on its way. */
export class SessionRoute {
  readonly notices: SessionNotice[] = [];
  /** Set once a page was opened: only the first navigation may fall back to HTTP. */
  hasOpenedPage = false;
  /** Since the turn began, the agent has opened no page by its address. */
  mayMeetOldWorkers = false;
  /**
   * The session was sent to the app and has touched nothing since. Wherever it arrives, the app's own redirects have
   * led it there.
   */
  isArriving = false;
  /** Where the app's own address has led. */
  readonly canonicalOrigins = new Set<string>();
  /** Other hosts that turned out to be part of the app. */
  readonly ownOrigins = new Set<string>();
  /** Host of the outside sign-in that the agent is going through. Its later pages need not look like a sign-in. */
  signInHost: string | undefined;
  /** All of them in this session. */
  readonly signInHosts = new Set<string>();
  /** By the entrances of the app: hosts, and whether it leads there for signing in. */
  readonly appsSignIns = new Map<string, Map<string, Promise<boolean | undefined>>>();
  /** Other ways lead to the same address. */
  private isOnNewWay = false;
  /** The first address that an agent opened: the app under test of a session that starts without one. */
  firstOpenedUrl: string | undefined;
  readonly boundaryVerdicts = new Map<string, Promise<BoundaryVerdict | undefined>>();
  readonly loginNecessities = new Map<string, Promise<ExternalLoginNecessity | undefined>>();
  externalLoginRecoveries = 0;
  private readonly lastInside = new WeakMap<Page, string>();
  private lastLooked: { page: Page; url: string } | undefined;

  /** False while the agent has stayed where it was at the last look. */
  hasMoved(page: Page): boolean {
    return this.isOnNewWay || this.lastLooked?.page !== page || this.lastLooked.url !== page.url();
  }

  stayedInside(page: Page): void {
    const url = page.url();
    this.lastLooked = { page, url };
    this.isOnNewWay = false;
    if (isSite(url)) this.lastInside.set(page, url);
  }

  opened(url: string): void {
    if (isSite(url)) this.firstOpenedUrl ??= url;
  }

  lastPageInside(page: Page): string | undefined {
    return this.lastInside.get(page);
  }

  /** The agent is about to open an address by itself. */
  headsFor(url: string, config: BrowserSessionConfig): void {
    this.isOnNewWay = true;
    const app = appUnderTestUrl(config, this);
    const start = readAddress(config.initialUrl).url;
    this.isArriving = app === undefined || url === app || url === start;
  }

  get certificateFallbackHost(): string | undefined {
    return this.notices.find(notice => notice.kind === 'https_cert_fallback')?.details.host;
  }

  /** The address that works, for a host whose certificate was refused. */
  withoutRefusedCertificate(url: string): string {
    const address = URL.parse(url);
    if (address?.protocol !== 'https:' || address.hostname !== this.certificateFallbackHost) return url;
    return url.replace(/^https:/i, 'http:');
  }
}

/** Address of the app under test; nothing before the first page of a session that starts without one. */
export function appUnderTestUrl(config: BrowserSessionConfig, route: SessionRoute): string | undefined {
  const configured = [config.appUnderTestOrigin, config.initialUrl].map(text => readAddress(text).url);
  return configured.find(url => url && isSite(url)) ?? route.firstOpenedUrl;
}

function isSite(url: string): boolean {
  return /^(?:https?|file):/.test(url);
}
