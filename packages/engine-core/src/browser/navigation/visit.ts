import type { Page } from 'playwright-core';
import type { BrowserSession } from '../sessions/session.ts';
import type { Arrival, Journey } from './arrival.ts';
import { acceptCertificates } from './certificates.ts';
import { arriveFilled } from './filling.ts';
import { firstOf, isSameDocument } from './navigationWitness.ts';

const BLANK_LIMIT_MS = 2_000;

/**
 * Goes to an address. The first page of a session may do without HTTPS when its certificate is refused: test
 * environments often have none that a browser trusts.
 */
export async function visit(
  session: BrowserSession,
  page: Page,
  url: string,
  limitMs: number,
  answerMs?: number,
): Promise<Arrival> {
  const isFirst = !session.route.hasOpenedPage;
  session.route.hasOpenedPage = true;
  // Also for an app without HTTPS: its API may have one. Later, the browser's own error page would be in the way.
  await acceptCertificates(session, page, url);
  try {
    const arrival = await arriveFilled(session, page, journeyTo(page, url), limitMs, answerMs);
    const status = (arrival.kind === 'page' && arrival.response?.status()) || 200;
    // Error pages may look like any other.
    if (status >= 400) session.note(`The server answered ${url} with HTTP status ${status}.`);
    if (arrival.kind === 'too late') inPlainWords(arrival.error, url);
    return arrival;
  } catch (error) {
    const errorCode = /\bERR_CERT_\w+/.exec((error as Error).message)?.[0];
    const withoutHttps =
      isFirst && errorCode && (await visitWithoutHttps(session, page, url, errorCode, limitMs));
    if (withoutHttps) return withoutHttps;
    throw inPlainWords(error as Error, url);
  }
}

export function journeyTo(page: Page, url: string): Journey {
  return {
    url,
    async go(options) {
      // The driver would only move to the part behind the "#". People who open an address again mean to load it.
      const isAgain = url.includes('#') && URL.parse(url)?.href === page.url();
      const response = await (isAgain ? page.reload(options) : page.goto(url, options));
      // The driver takes a page that came at the same moment for the one that it was sent to.
      const isOther = response && !isSameDocument(firstOf(response.request()).url(), url);
      if (isOther) throw new Error('interrupted by another navigation');
      return response;
    },
    // A page that reloads itself would get in the way again. A blank one has no scripts.
    async clearWay() {
      await page.goto('about:blank', { timeout: BLANK_LIMIT_MS }).catch(() => {});
    },
  };
}

async function visitWithoutHttps(
  session: BrowserSession,
  page: Page,
  originalUrl: string,
  errorCode: string,
  limitMs: number,
): Promise<Arrival | undefined> {
  const fallbackUrl = originalUrl.replace(/^https:/, 'http:');
  const arrival = await arriveFilled(session, page, journeyTo(page, fallbackUrl), limitMs).catch(
    () => undefined,
  );
  // A port that speaks HTTPS only answers with a complaint.
  if (arrival?.kind !== 'page' || (arrival.response?.status() ?? 0) >= 400) return undefined;

  const host = new URL(originalUrl).hostname;
  const message = `The HTTPS version of ${host} had a certificate issue (${errorCode}) — tested against ${fallbackUrl} instead.`;
  session.route.notices.push({
    kind: 'https_cert_fallback',
    message,
    details: { originalUrl, fallbackUrl, host, errorCode },
  });
  session.note(message);
  return arrival;
}

/** Without the driver's log, which is written for a terminal and says nothing more than the address. */
function inPlainWords(error: Error, url: string): Error {
  const words = error.message.split('\nCall log:', 1)[0]!;
  error.message = words.includes('://') ? words : `${words.replace(/\.$/, '')} at ${url}`;
  // Readers take these words for the user's own stop, and an address such as /orders/cancelled may hold them.
  if (/aborted|cancelled/i.test(error.message)) {
    error.message = error.message.replaceAll(url, `${new URL(url).origin}/`);
  }
  return error;
}
