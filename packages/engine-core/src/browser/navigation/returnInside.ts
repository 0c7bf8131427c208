/*
 * Tries the ways back in order of how much state survives them: closing a popup, stepping back in
 * history, loading the last page inside, and opening the app's own address. A way that fails falls
 * through to the next, and the answer names the one that worked. Arriving is not enough, because a
 * redirect may lead out again, so the address reached is judged as well.
 */
import {
  INCIDENTAL_EXTERNAL_LOGIN_RETURN_NAV_TIMEOUT_MS as RETURN_LIMIT_MS,
  type ReturnRoute,
} from '../../scope/navigationBoundary.ts';
import type { BrowserSession } from '../sessions/session.ts';
import type { Journey } from './arrival.ts';
import { acceptArrival, assess } from './boundary.ts';
import { arriveFilled } from './filling.ts';
import { neighbourInHistory, stepTo } from './history.ts';
import { appUnderTestUrl } from './sessionRoute.ts';
import { journeyTo } from './visit.ts';

/**
 * Brings the browser back to the app, the way that loses least of its state. `leftByItself`: the agent did nothing, so
 * its last page would only send it away again. Nothing when every way leads outside.
 */
export async function returnInside(
  session: BrowserSession,
  { leftByItself }: { leftByItself: boolean },
): Promise<ReturnRoute | undefined> {
  const { page, route } = session;
  const lastPage = route.lastPageInside(page);
  // A tab that has once been inside is brought back itself; closing is tried only for one with no
  // such page.
  if (!lastPage && (await session.tabs.closeActive())) return 'popup_closed';

  if (lastPage && !leftByItself) {
    // The neighbour is compared before any step, so history is used only when it leads straight to
    // the last page inside. A failed lookup counts as no match.
    const before = await neighbourInHistory(page, 'back').catch(() => undefined);
    if (before === lastPage && (await leadsInside(session, stepTo(page, lastPage, 'back')))) {
      return 'history_back';
    }
    if (await leadsInside(session, journeyTo(page, lastPage))) return 'last_page_inside';
  }
  const app = appUnderTestUrl(session.config, route);
  if (!app || !(await leadsSomewhere(session, journeyTo(page, app)))) return undefined;
  // Must be set before acceptArrival is called: wherever the app's address has led, its own
  // redirects chose the place.
  route.isArriving = true;
  return acceptArrival(session) ? 'start_page' : undefined;
}

async function leadsInside(session: BrowserSession, journey: Journey): Promise<boolean> {
  if (!(await leadsSomewhere(session, journey))) return false;
  // Judges the address now shown, not the one asked for.
  const { kind, leaning } = assess(session, session.page.url());
  return leaning === 'allow' && kind !== 'no_website';
}

async function leadsSomewhere(session: BrowserSession, journey: Journey): Promise<boolean> {
  const arriving = arriveFilled(session, session.page, journey, RETURN_LIMIT_MS);
  return (await arriving.catch(() => undefined))?.kind === 'page';
}
