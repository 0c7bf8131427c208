import type { SessionConfig } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { registrableDomain } from '../../scope/navigationBoundary.ts';
import { sameHttpOrigin } from '../project/webAddresses.ts';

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

const hostOf = (url: string): string => URL.parse(url)?.host || written(url);
/** Equal for all addresses of one app. */
export const domainOf = (url: string): string => registrableDomain(URL.parse(url)?.hostname ?? '');

function written(url: string): string {
  const { host, pathname } = URL.parse(url) ?? { host: url, pathname: '' };
  return `${host}${pathname}`.replace(/\/$/, '');
}
