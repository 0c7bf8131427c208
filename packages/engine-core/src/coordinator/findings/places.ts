import type { ChatSession, SessionConfig } from '@zorvanta/shared-types';
import type { FindingsVerdict } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { registrableDomain } from '../../scope/navigationBoundary.ts';
import { isForbidden, isOfSameProduct, isSameSite } from '../hearing/targetAddress.ts';
import type { LeadAgent } from '../lead.ts';
import { sameHttpOrigin } from '../project/webAddresses.ts';
import { hasTested } from '../sending/child/testedAreas.ts';
import { NOBODY_SENT } from './notTested.ts';
import { placesOfWork } from './sameWork.ts';

/** Where the agents were in the app, as people write an address. */
export function placesOf(
  children: readonly ChildState[],
  {
    initialUrl = '',
    platform,
    mobileConfig,
  }: Pick<SessionConfig, 'initialUrl' | 'platform' | 'mobileConfig'>,
): string[] {
  if (platform === 'mobile') return [mobileConfig?.appIdentifier || []].flat();
  const urls = children.flatMap(({ type, intent, result }) => {
    if (type === 'runner') return [];
    // One of an earlier turn is known by its result alone.
    const start = intent?.area.startUrl ?? initialUrl;
    const { visitedUrls: visited = [] } = result ?? {};
    const own = visited.filter(url => domainOf(url) === domainOf(start));
    // An earlier task may have been about another app.
    return own.length > 0 ? own : (visited[0] ?? start);
  });
  // Only the user's own address tells apart two apps on one server.
  return [...new Set(urls.map(url => (sameHttpOrigin(url, initialUrl) ? written(initialUrl) : hostOf(url))))];
}

/** Where the user wants the same tested, and nobody has. Agents of two places may go by one name, and hide that. */
export function placesLeftOut(
  runtime: LeadAgent,
  { config: { initialUrl = '' } }: Pick<ChatSession, 'config'>,
  children: readonly ChildState[],
): FindingsVerdict['not_tested'] {
  const { turn } = runtime;
  const { alsoAt = [], wasPlaceUnclear } = turn;
  const testers = children.filter(hasTested);
  // Where nothing was tested at all, the card says why.
  if (alsoAt.length === 0 || wasPlaceUnclear || testers.length === 0) return [];
  const tested = [
    ...testers.flatMap(({ intent, result, run }) => [
      run?.startUrl ?? intent?.area.startUrl ?? initialUrl,
      ...(result?.visitedUrls ?? []),
    ]),
    ...placesOfWork(turn).map(place => `http://${place}`),
  ];
  return [initialUrl, ...alsoAt]
    .filter(place => !isForbidden(runtime, place) && !tested.some(url => isSameSite(url, place)))
    .map(place => ({ area: hostOf(place), reason: NOBODY_SENT }));
}

const hostOf = (url: string): string => URL.parse(url)?.host || written(url);
/** Equal for all addresses of one app. */
export const domainOf = (url: string): string => registrableDomain(URL.parse(url)?.hostname ?? '');

function written(url: string): string {
  const { host, pathname } = URL.parse(url) ?? { host: url, pathname: '' };
  return `${host}${pathname}`.replace(/\/$/, '');
}

/** Whether an address is of the application that the chat is about. Without one it is. */
export function isOfApp(runtime: LeadAgent, session: ChatSession, address = ''): boolean {
  const { initialUrl = '' } = session.config;
  return (
    !address || (isOfSameProduct(runtime, session, address) ?? domainOf(address) === domainOf(initialUrl))
  );
}
