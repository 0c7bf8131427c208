import type { ChatSession } from '@zorvanta/shared-types';
import { movedTo } from '../../plans/planAddresses.ts';
import { appAt, isCounterpart } from '../../scope/navigationBoundary.ts';
import { placesIn } from '../../scope/userPlaces.ts';
import { isForbidden, isFormerPlace, isSameSite, leftPlaces } from '../hearing/targetAddress.ts';
import type { LeadAgent } from '../lead.ts';
import { isAlsoMeant, isNamedSite } from '../scoping/ownSite.ts';

/**
 * "Run my plans on staging", "It runs on port 3001 now, go ahead": a plan names the place where it was made, and the user has
 * gone on from there with this chat. Plans of other apps stay as they are.
 */
export function inPlaceOfChat<Plan>(
  runtime: LeadAgent,
  session: ChatSession,
  plan: Plan,
  address: string | undefined,
): Plan {
  const [from, to] = [address, session.config.initialUrl].map(url => URL.parse(url ?? ''));
  if (!from || !to || isSameSite(from.href, to.href)) return plan;
  // The chat may have been there from its beginning.
  const isNamed = isAlsoMeant(runtime, to.href) || isNamedSite(placesIn([runtime.turn.goal]), to.href);
  // A plan of staging may be meant for production, and for the user's own machine, but none of the manual for either.
  const former = leftPlaces(runtime, session.config).filter(left => isFormerPlace(runtime, session, left));
  const isOfApp = [to.href, ...former].some(place => isCounterpart(place, from.href));
  const isWanted =
    ((isNamed || runtime.turn.runsThere) && isOfApp) || (isNamed && appAt(from.href) === appAt(to.href));
  const isLeft = isFormerPlace(runtime, session, from.href) || isForbidden(runtime, from.href);
  return isWanted || isLeft ? movedTo(plan, from, to) : plan;
}
