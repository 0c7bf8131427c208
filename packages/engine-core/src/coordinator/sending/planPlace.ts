import type { ChatSession } from '@zorvanta/shared-types';
import { movedTo } from '../../plans/planAddresses.ts';
import { appAt, isCrossEnvironmentEscape, serviceAt } from '../../scope/navigationBoundary.ts';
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
  return from && to && isToMove(runtime, session, from.href, to.href) ? movedTo(plan, from, to) : plan;
}

/** That the shop has a staging says nothing of where its admin area has one, and the plan would work on real data. */
export function isNowhereThere(runtime: LeadAgent, session: ChatSession, address = ''): boolean {
  const { initialUrl: to = '' } = session.config;
  return (
    isWanted(runtime, to) &&
    isCrossEnvironmentEscape(to, address) &&
    !isToMove(runtime, session, address, to) &&
    !isNamedSite(placesIn([runtime.turn.goal]), address)
  );
}

function isToMove(runtime: LeadAgent, session: ChatSession, from: string, to: string): boolean {
  if (isSameSite(from, to)) return false;
  // A plan of staging may be meant for production, and for the user's own machine, but none of the manual for either.
  const former = leftPlaces(runtime, session.config).filter(left => isFormerPlace(runtime, session, left));
  const isOfApp = [to, ...former].some(
    place => appAt(place) === appAt(from) && ['', serviceAt(place)].includes(serviceAt(from)),
  );
  return (
    (isWanted(runtime, to) && isOfApp) || isFormerPlace(runtime, session, from) || isForbidden(runtime, from)
  );
}

/** The user says where. The chat may have been there from its beginning. */
const isWanted = (runtime: LeadAgent, to: string): boolean =>
  runtime.turn.runsThere || isAlsoMeant(runtime, to) || isNamedSite(placesIn([runtime.turn.goal]), to);
