// Certificates that no browser trusts. On one's own machine and network hardly any other ones are in use. Anywhere else a
// refused one is a defect, until the user says that it is to be so.
import type { Page } from 'playwright-core';
import { classifyHost } from '../../errors/preflightErrors.ts';
import { appAt } from '../../scope/navigationBoundary.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { holdDocuments, letGo } from './heldDocuments.ts';

const accepting = new WeakSet<Page>();

/** From now on, on this page. */
export async function acceptCertificates(session: BrowserSession, page: Page, url: string): Promise<void> {
  if (accepting.has(page) || !isAcceptable(session, url)) return;
  accepting.add(page);
  const devTools = await page.context().newCDPSession(page);
  devTools.on('Security.certificateError', ({ eventId, requestURL }) => {
    const action = isAcceptable(session, requestURL) ? 'continue' : 'cancel';
    devTools.send('Security.handleCertificateError', { eventId, action }).catch(() => {}); // The page is gone.
  });
  // To judge each certificate keeps the browser from showing a page as it was left to whoever goes back. So that is done
  // only on the way to other sites.
  let judgesEach = false;
  const judge = async (each: boolean) => {
    judgesEach = each;
    // The browser does one or the other, and only what comes first can be refused.
    const ways = [
      ['Security.setIgnoreCertificateErrors', { ignore: !each }],
      ['Security.setOverrideCertificateErrors', { override: each }],
    ] as const;
    await Promise.all((each ? ways : ways.toReversed()).map(([way, how]) => devTools.send(way, how)));
  };
  const judgeAt = async (url: string) => {
    const isElsewhere = !isAcceptable(session, url);
    if (isElsewhere !== judgesEach) await judge(isElsewhere);
  };
  // The browser holds a page up until it knows how to judge it.
  devTools.on('Fetch.requestPaused', async held => {
    try {
      await judgeAt(held.request.url);
      await letGo(devTools, held);
    } catch {} // The page is gone.
  });
  // One without HTTPS has no certificate of its own, and need not wait.
  page.on('request', request => {
    const url = request.url();
    if (request.isNavigationRequest() && url.startsWith('http:')) judgeAt(url).catch(() => {}); // The page is gone.
  });
  await devTools.send('Security.enable');
  await holdDocuments(devTools, page.context(), 'https://*');
  await judge(false);
}

/** What the user has accepted for the app holds for its API as well. */
function isAcceptable({ config: { acceptedCertificateOf: host } }: BrowserSession, url: string): boolean {
  const { hostname = '' } = URL.parse(url) ?? {};
  return (
    classifyHost(hostname) !== undefined || (host !== undefined && appAt(`https://${host}`) === appAt(url))
  );
}
