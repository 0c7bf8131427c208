import type { ApiClient } from '../../bridge/webClient.ts';
import { type EntityRepositories, withoutSecret } from '../entityRepositories.ts';
import type { CloudCacheStore } from './cloudCache.ts';
import { CloudEntityAdapter } from './cloudEntityAdapter.ts';
import { OfflineEntityAdapter } from './offlineEntityAdapter.ts';

/** The user's records where a web service keeps them. */
export function createEntityRepositories(
  apiClient: ApiClient,
  onQueueChange: () => void,
): EntityRepositories {
  const offline = <T extends { id: string }>(
    entityPath: string,
    cacheStoreName: CloudCacheStore,
    { isLog = false } = {},
  ) => {
    const inner = new CloudEntityAdapter<T>({ apiClient, entityPath, cacheStoreName, isLog });
    return new OfflineEntityAdapter(inner, { apiClient, entityPath, onQueueChange, isLog });
  };
  return {
    projects: offline('projects', 'projects'),
    testPlans: offline('test-plans', 'testPlans'),
    testPlanRuns: offline('test-plan-runs', 'testPlanRuns', { isLog: true }),
    issues: offline('issues', 'issues'),
    labels: offline('labels', 'labels'),
    memory: offline('memory', 'memory'),
    // Never through the outbox, where the secret would lie on the disk until the service takes it.
    credentials: new CloudEntityAdapter({
      apiClient,
      entityPath: 'credentials',
      cacheStoreName: 'credentials',
      toCached: withoutSecret,
    }),
    appMap: offline('app-map', 'appMap'),
    journal: offline('journal', 'journal', { isLog: true }),
  };
}
