/*
 * Puts together one repository per kind of record: a cloud adapter that talks to the service,
 * wrapped in an offline adapter that shares its client and path and gets the callbacks.
 * Credentials have the wrapper only if a desktop bridge is found during the call, so a host that
 * appears later counts only once the repositories are made again.
 */
import { getDesktopApi } from '../../bridge/desktopApi.ts';
import type { ApiClient } from '../../bridge/webClient.ts';
import type { EntityRepositories } from '../entityRepositories.ts';
import type { EntityPath } from './cloudCache.ts';
import { CloudEntityAdapter } from './cloudEntityAdapter.ts';
import { OfflineEntityAdapter, type ShownRecord } from './offlineEntityAdapter.ts';

/** The user's records where a web service keeps them. */
export function createEntityRepositories(
  apiClient: ApiClient,
  onQueueChange: () => void,
  shownRecord: ShownRecord = () => undefined,
  onNews = () => {},
): EntityRepositories {
  // One argument names the path for both adapters, so they cannot disagree.
  const offline = <T extends { id: string }>(entityPath: EntityPath) =>
    new OfflineEntityAdapter(new CloudEntityAdapter<T>({ apiClient, entityPath }), {
      apiClient,
      entityPath,
      onQueueChange,
      shownRecord,
      onNews,
    });
  return {
    projects: offline('projects'),
    testPlans: offline('test-plans'),
    testPlanRuns: offline('test-plan-runs'),
    issues: offline('issues'),
    labels: offline('labels'),
    memory: offline('memory'),
    // A browser has no place where a secret could wait for the service.
    credentials: getDesktopApi()
      ? offline('credentials')
      : new CloudEntityAdapter({ apiClient, entityPath: 'credentials' }),
    appMap: offline('app-map'),
    journal: offline('journal'),
    batchRuns: offline('batch-runs'),
  };
}
