// Certificates that no browser trusts. On one's own machine and network hardly any other ones are in use. Anywhere else a
// refused one is a defect, until the user says that it is to be so.
import type { Page } from 'playwright-core';
import { classifyHost } from '../../errors/preflightErrors.ts';
import { appAt } from '../../scope/navigationBoundary.ts';
import type { BrowserSession } from '../sessions/session.ts';

const accepting = new WeakSet<Page>();

/** From now on, on this page. Whether that changes anything. */
export async function acceptCertificates(session: BrowserSession, page: Page, url: string): Promise<boolean> {
  if (accepting.has(page) || !isAcceptable(session, url)) return false;
  accepting.add(page);
  const devTools = await page.context().newCDPSession(page);
  devTools.on('Security.certificateError', ({ eventId, requestURL }) => {
    const action = isAcceptable(session, requestURL) ? 'continue' : 'cancel';
    devTools.send('Security.handleCertificateError', { eventId, action }).catch(() => {}); // The page is gone.
  });
  await devTools.send('Security.enable');
  await devTools.send('Security.setOverrideCertificateErrors', { override: true });
  return true;
}

/** What the user has accepted for the app holds for its API as well. */
function isAcceptable({ config: { acceptedCertificateOf: host } }: BrowserSession, url: string): boolean {
  const { hostname = '' } = URL.parse(url) ?? {};
  return (
    classifyHost(hostname) !== undefined || (host !== undefined && appAt(`https://${host}`) === appAt(url))
  );
}
