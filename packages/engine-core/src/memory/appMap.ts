import type { AppMap, AppMapSurface } from '@zorvanta/shared-types';

export const EMPTY_APP_MAP: AppMap = { surfaces: [], entities: [], flows: [] };

/** Whether somebody has looked around in the whole app. A test of one area leaves its page with a description only. */
export const isAppDiscovered = (map: AppMap | null | undefined, address?: string): boolean =>
  areasOfApp(map, address).length > 0;

/** Those that were found by looking around in the whole app. */
export const areasOfApp = (map: AppMap | null | undefined, address?: string): AppMapSurface[] =>
  map?.surfaces.filter(({ description, url }) => !description && isThere(url, address)) ?? [];

/** A map of the live site says nothing of the one under development. */
function isThere(url = '', address = ''): boolean {
  const [host, wanted] = [url, address].map(each => URL.parse(each)?.host.replace(/^www\./, ''));
  return !host || !wanted || host === wanted;
}

/** The whole map as models read it. How to authenticate at an endpoint is the business of whoever calls it. */
export const describeAppMap = ({ entities, ...rest }: AppMap = EMPTY_APP_MAP): string =>
  JSON.stringify({
    ...rest,
    entities: entities.map(entity => ({
      ...entity,
      service_endpoints: entity.service_endpoints?.map(({ auth, ...endpoint }) => endpoint),
    })),
  });
