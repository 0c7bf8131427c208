import type { ChatSession, SessionConfig } from '@zorvanta/shared-types';
import type { FindingsVerdict } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { movedTo } from '../../plans/planAddresses.ts';
import { registrableDomain } from '../../scope/navigationBoundary.ts';
import { readUnfinishedWork } from '../chat/unfinishedWork.ts';
import { areOfOneProduct, isForbidden, isFormerPlace, isSameSite } from '../hearing/targetAddress.ts';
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
  const urls = children.flatMap(({ type, intent, result, isEarlier }) => {
    if (type === 'runner') return [];
    // One of an earlier turn is known by its result alone.
    const start = intent?.area.startUrl ?? initialUrl;
    const { visitedUrls: visited = [] } = result ?? {};
    const own = visited.filter(url => domainOf(url) === domainOf(start));
    if (own.length > 0) return own;
    // Whoever saw no more than a sign-in page elsewhere was in the app all the same. An earlier task may have been about another.
    return [isEarlier ? '' : start, visited[0] ?? start].filter(Boolean);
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

/** "It runs on port 3001 now": nobody finds the page of an earlier issue at the old one any more. */
export function onCurrentPort(
  runtime: LeadAgent,
  session: Pick<ChatSession, 'config'>,
  address = '',
): string {
  const { initialUrl = '' } = session.config;
  const { chat, turn } = runtime;
  const [before, now] = [address, initialUrl].map(url => URL.parse(url));
  // Where nobody has said that it is the same app, whoever has fixed it means no other one.
  const isSameApp =
    areOfOneProduct(chat.unfinished?.testedPlaces ?? [], address, initialUrl) ||
    (turn.isAfterFix && isFormerPlace(runtime, session, address));
  const hasMoved = before?.hostname === now?.hostname && isSameApp;
  return before && now && hasMoved ? movedTo(address, before, now) : address;
}

type IsOfProduct = (address: string) => boolean | undefined;

const MOST_ENTRIES = 50;

/**
 * Whether one of the addresses is of the application that the chat is about, on whatever machine or domain. Two may share one,
 * and only the chat that went from the first to the second was told. Nothing where none was.
 */
export async function readProducts(
  { chat, baseDeps }: LeadAgent,
  { id, projectId, config: { initialUrl = '' } }: ChatSession,
  addresses: readonly (string | undefined)[],
): Promise<IsOfProduct> {
  const known = [chat.unfinished?.testedPlaces ?? []];
  const isOfProduct: IsOfProduct = address =>
    known.map(places => areOfOneProduct(places, address, initialUrl)).find(isOne => isOne !== undefined);
  const isOpen = (address = '') =>
    address !== '' && !isSameSite(address, initialUrl) && isOfProduct(address) === undefined;
  if (!addresses.some(isOpen)) return isOfProduct;
  const entries = (await baseDeps.journalRepo?.list(projectId, MOST_ENTRIES).catch(() => [])) ?? [];
  const others = new Set(entries.map(({ sessionId }) => sessionId));
  others.delete(id);
  const sessions = await Promise.all(
    [...others].map(other => baseDeps.chatRepo.getSession(other).catch(() => null)),
  );
  known.push(...sessions.map(session => readUnfinishedWork(session?.unfinishedWork).testedPlaces ?? []));
  return isOfProduct;
}

/** Without an address it is, and where no chat tells its domain does. */
export async function readApp(
  runtime: LeadAgent,
  session: ChatSession,
  addresses: readonly (string | undefined)[],
): Promise<(address: string | undefined) => boolean> {
  const isOfProduct = await readProducts(runtime, session, addresses);
  const domain = domainOf(session.config.initialUrl ?? '');
  return address => !address || (isOfProduct(address) ?? domainOf(address) === domain);
}
