// Nothing here calls `openCloudCache`, which is for whoever needs the bare database.
import { type DatabaseShape, requestToPromise } from '../connection.ts';
import { deleteDatabase, openDatabase, runInStores } from '../database.ts';

const store = { keyPath: 'id', indexes: [] };

/** Copies of what the web service keeps, for the time without network. */
export const CloudCacheDatabase = {
  name: 'zorvanta-cloud-cache',
  version: 6,
  isCache: true,
  stores: {
    projects: store,
    testPlans: store,
    testPlanRuns: store,
    issues: store,
    labels: store,
    memory: store,
    credentials: store,
    appMap: store,
    journal: store,
    batchRuns: store,
  },
} satisfies DatabaseShape;

export type CloudCacheStore = keyof typeof CloudCacheDatabase.stores;

export function openCloudCache(): Promise<IDBDatabase> {
  return openDatabase(CloudCacheDatabase);
}

export function deleteCloudCache(): Promise<void> {
  return deleteDatabase(CloudCacheDatabase.name);
}

/** Lists of the web service may leave out large fields, which the cache then keeps. */
export function mergeIntoCache(storeName: CloudCacheStore, records: { id: string }[]): Promise<void> {
  return runInStores(CloudCacheDatabase, [storeName], 'readwrite', async transaction => {
    const cached = transaction.objectStore(storeName);
    for (const record of records) {
      const known: object | undefined = await requestToPromise(cached.get(record.id));
      await requestToPromise(cached.put({ ...known, ...record }));
    }
  });
}
