import { withLimit } from '../limits.ts';
import type { BrowserSession } from '../sessions/session.ts';

const LIMIT_MS = 5_000;

/**
 * Where a server says nothing of it, browsers show a page as it was for days, and a worker of the page may do so as well.
 * But whoever asks for another test may just have mended the app. Call it before each action of an agent.
 */
export async function forgetFiles(
  session: BrowserSession,
  { action, args }: { action: string; args: Record<string, unknown> },
): Promise<void> {
  const { page, config, route } = session;
  const beginsTurn = args.beginsTurn === true;
  if (beginsTurn) route.mayMeetOldWorkers = true;
  // A page that stays open goes on with its worker: some have no other server.
  const opensAnew = action === 'navigate' && route.mayMeetOldWorkers;
  if (!beginsTurn && !opensAnew) return;
  const urls = opensAnew ? [page.url(), config.initialUrl, args.url].map(url => URL.parse(String(url))) : [];
  const origins = new Set(urls.flatMap(url => (url?.protocol.startsWith('http') ? url.origin : [])));
  if (opensAnew) route.mayMeetOldWorkers = false;
  const devTools = await page.context().newCDPSession(page);
  const forgetting = [
    ...(beginsTurn ? [devTools.send('Network.clearBrowserCache')] : []),
    ...[...origins].map(origin =>
      devTools.send('Storage.clearDataForOrigin', { origin, storageTypes: 'service_workers' }),
    ),
  ];
  await withLimit('forgetting files', LIMIT_MS, Promise.all(forgetting));
  await devTools.detach();
}
