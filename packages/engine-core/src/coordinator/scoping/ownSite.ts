// Where agents are sent. Pages name other sites, and an agent that took one of them for the app would test, and trust, that.
import type { AreaIntent, ChatSession } from '@zorvanta/shared-types';
import type { UserPlaces } from '../../contracts/browserService.ts';
import { movedTo } from '../../plans/planAddresses.ts';
import { appAt, isCounterpart } from '../../scope/navigationBoundary.ts';
import { isNamedAddress, placesIn } from '../../scope/userPlaces.ts';
import { isForbidden, isFormerPlace, isSameSite, leftPlaces } from '../hearing/targetAddress.ts';
import type { LeadAgent } from '../lead.ts';

/** Those that are neither the app's nor the user's. */
export async function foreignAddresses(
  runtime: LeadAgent,
  session: ChatSession,
  addresses: readonly string[],
): Promise<string[]> {
  const { chat, turn } = runtime;
  // An issue is tested again where it was found.
  const isRetest = turn.retested !== undefined;
  const { initialUrl = '' } = session.config;
  // Staging often links to production, and the chat may have come from there.
  const isElsewhere = (address: string) =>
    !isRetest &&
    !isAlsoMeant(runtime, address) &&
    (isFormerPlace(runtime, session, address) ||
      // Who means a place without saying its address leaves that to the lead agent.
      (!turn.wasPlaceUnclear && isCounterpart(initialUrl, address)));
  // The app itself may have led to another site.
  const seen = [initialUrl, ...(turn.alsoAt ?? []), ...chat.observedUrls];
  const own = seen.map((url = '') => appAt(url)).filter(Boolean);
  const others = addresses.filter(
    address =>
      /^https?:/i.test(address.trim()) &&
      (!own.includes(appAt(address)) || isElsewhere(address) || isForbidden(runtime, address)),
  );
  // Without an app there is nothing yet that could have named them.
  if (own.length === 0 || others.length === 0) return [];
  const chosen = placesAskedFor(runtime);
  const typed = await runtime.readUserPlaces(session);
  // Who picks one of several places by its number has named it, too.
  const places = { ...typed, hosts: [...typed.hosts, ...chosen.hosts] };
  // What the user has left for another app counts only when the task means it again.
  const asked = turn.isPlaceUnclear ? places : chosen;
  // Of production and staging each has to be named.
  const isNamed = (address: string) =>
    isElsewhere(address)
      ? isNamedSite(asked, address)
      : isNamedAddress(isInLeftApp(runtime, session, address) ? asked : places, address);
  return others.filter(address => (!isRetest && isForbidden(runtime, address)) || !isNamed(address));
}

/** The same is to be tested there as well. */
export const isAlsoMeant = ({ turn }: Pick<LeadAgent, 'turn'>, address: string): boolean =>
  turn.alsoAt?.some(place => isSameSite(place, address)) === true;

/** Those that the user has named since the tests run where they do. */
export function placesAskedFor({ chat, turn }: LeadAgent): UserPlaces {
  const saidWhere = [chat.unfinished?.moves?.at(-1), turn.asked.findLast(({ alsoAt }) => alsoAt)];
  const since = Math.max(...saidWhere.map(each => each?.at ?? 0));
  return placesIn(turn.asked.flatMap(({ text, at }) => (at >= since ? [text] : [])));
}

/** This very host, and not only its domain. */
export const isNamedSite = ({ hosts }: Pick<UserPlaces, 'hosts'>, address: string): boolean =>
  hosts.some(host => isSameSite(`${URL.parse(address)?.protocol}//${host}`, address));

/** Pages of staging link to production, and are to be tested where they are. */
export const onOwnSite = <Value>(value: Value, urls: readonly (string | undefined)[], app: string): Value =>
  urls
    .flatMap(url => (url && isCounterpart(app, url) ? new URL(url) : []))
    .reduce((moved, url) => movedTo(moved, url, new URL(app)), value);

/** The user has named another app since. */
export const isInLeftApp = (runtime: LeadAgent, { config }: ChatSession, address: string): boolean =>
  leftPlaces(runtime, config).some(place => appAt(place) === appAt(address));

export const isLeftPlace = (runtime: LeadAgent, { config }: ChatSession, address: string): boolean =>
  leftPlaces(runtime, config).some(place => isSameSite(place, address));

/** The agent begins in the app instead, and goes on from there wherever the app leads. */
export function withoutAddresses(intent: AreaIntent, foreign: readonly string[]): AreaIntent {
  if (foreign.length === 0) return intent;
  const { scope: _scope, startUrl, ...rest } = intent;
  const scope = intent.scope?.filter(address => !foreign.includes(address));
  return {
    ...rest,
    ...(scope?.length && { scope }),
    ...(startUrl && !foreign.includes(startUrl) && { startUrl }),
  };
}
