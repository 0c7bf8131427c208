// Nothing here calls `openCloudCache`, which is for whoever needs the bare database.
import { joinOtherWindows } from '../../bridge/otherWindows.ts';
import { type DatabaseShape, requestToPromise } from '../connection.ts';
import { deleteDatabase, openDatabase, runInStores } from '../database.ts';
import { RecordStore } from '../recordStore.ts';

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

/** By the names that the web service has for the kinds of records. */
export const CACHE_STORES = {
  projects: 'projects',
  'test-plans': 'testPlans',
  'test-plan-runs': 'testPlanRuns',
  issues: 'issues',
  labels: 'labels',
  memory: 'memory',
  credentials: 'credentials',
  'app-map': 'appMap',
  journal: 'journal',
  'batch-runs': 'batchRuns',
} satisfies Record<string, CloudCacheStore>;

export type EntityPath = keyof typeof CACHE_STORES;

/** Secrets belong to the host's store alone. */
export const hasSecret = (entityPath: string): boolean => entityPath === 'credentials';

/** What may lie on this machine of a record. */
export const copyOf = <T>(entityPath: string, record: T): T =>
  hasSecret(entityPath) ? { ...record, secret: '' } : record;

export function openCloudCache(): Promise<IDBDatabase> {
  return openDatabase(CloudCacheDatabase);
}

export function deleteCloudCache(): Promise<void> {
  localStorage.removeItem(EMPTY_LISTS);
  return deleteDatabase(CloudCacheDatabase.name);
}

/** By record: when this window has asked for what lies here of it, or has put that into the service. */
const knownSince = new Map<string, number>();
/** By kind: when a window of this machine has last heard that the service has taken something. */
const sentAt = new Map<string, number>();
/** Lists are shown in all windows, so one that reads them too early would take back what another one shows. */
const otherWindows = joinOtherWindows('zorvanta-sent', (entityPath: string) =>
  sentAt.set(entityPath, performance.now()),
);

/** Whoever reads such records at this moment reads them again. */
export function noteSent(entityPath: string): void {
  sentAt.set(entityPath, performance.now());
  otherWindows?.postMessage(entityPath);
}

/**
 * Whether an answer to a question of that moment takes the place of what lies here. One that comes late tells of a time before:
 * whoever then takes back what they have done since would seem to change nothing.
 */
export function replacesCopy(entityPath: string, id: string, asked?: number): boolean {
  const name = `${entityPath}/${id}`;
  if (asked === undefined) noteSent(entityPath);
  else if (asked < (knownSince.get(name) ?? 0)) return false;
  knownSince.set(name, asked ?? performance.now());
  return true;
}

/** An answer may lack what the service has taken since it was asked, and what no longer waits in the outbox. Then it is asked again. */
export async function readCurrent<T>(entityPath: string, read: () => Promise<T>): Promise<T> {
  const asked = performance.now();
  const answer = await read();
  return asked < (sentAt.get(entityPath) ?? 0) ? read() : answer;
}

/** The whole record, as the service has it. Without space for it, the service is asked again. */
export async function keepCopy(entityPath: string, record: { id: string }, asked?: number): Promise<void> {
  if (!replacesCopy(entityPath, record.id, asked)) return;
  const copies = copiesOf(entityPath);
  const known = asked === undefined ? null : await copies.get(record.id).catch(() => null);
  if (!isOlder(record, known)) await copies.upsert(copyOf(entityPath, record)).catch(() => {});
}

export async function dropCopy(entityPath: string, id: string, asked?: number): Promise<void> {
  if (!replacesCopy(entityPath, id, asked)) return;
  await copiesOf(entityPath)
    .delete(id)
    .catch(() => {});
}

const copiesOf = (entityPath: string) =>
  new RecordStore(CloudCacheDatabase, CACHE_STORES[entityPath as EntityPath]);

/** No answer takes longer. */
const LATE_MS = 60_000;

/** What this window does not know: that another one has put a newer version into the service since a list was asked for. */
function isOlder(record: Versioned, known: Versioned | null | undefined): boolean {
  const [told, kept] = [Number(record.updatedAt), Number(known?.updatedAt)];
  return told < kept && Math.abs(Date.now() - kept) < LATE_MS;
}

interface Versioned {
  id: string;
  updatedAt?: unknown;
}

/** Lists of the web service may leave out large fields, which the cache then keeps. */
export function mergeIntoCache(storeName: CloudCacheStore, records: { id: string }[]): Promise<void> {
  return runInStores(CloudCacheDatabase, [storeName], 'readwrite', async transaction => {
    const cached = transaction.objectStore(storeName);
    for (const record of records) {
      const known: Versioned | undefined = await requestToPromise(cached.get(record.id));
      if (!isOlder(record, known)) await requestToPromise(cached.put({ ...known, ...record }));
    }
  });
}

/** For whole lists: whatever else of the kind is cached was deleted, on another machine perhaps. */
export function removeFromCache<T extends { id: string }>(
  storeName: CloudCacheStore,
  listed: readonly T[],
  isMissing: (cached: T) => boolean,
): Promise<void> {
  const ids = new Set<IDBValidKey>(listed.map(({ id }) => id));
  return runInStores(CloudCacheDatabase, [storeName], 'readwrite', async transaction => {
    const cached = transaction.objectStore(storeName);
    for (const key of await requestToPromise(cached.getAllKeys())) {
      if (ids.has(key)) continue;
      if (isMissing(await requestToPromise(cached.get(key)))) await requestToPromise(cached.delete(key));
    }
  });
}

/** Lists that had nothing in them when they were read. An empty cache alone does not tell. */
const EMPTY_LISTS = 'cache:emptyLists';

export function wasListEmpty(name: string): boolean {
  return emptyLists().includes(name);
}

export function noteEmptyList(name: string, isEmpty: boolean): void {
  const known = emptyLists();
  if (known.includes(name) === isEmpty) return;
  const names = isEmpty ? [...known, name] : known.filter(each => each !== name);
  try {
    localStorage.setItem(EMPTY_LISTS, JSON.stringify(names));
  } catch {
    // No space is left. Without the service, this list then counts as unread.
  }
}

function emptyLists(): string[] {
  try {
    return JSON.parse(localStorage.getItem(EMPTY_LISTS) ?? '[]');
  } catch {
    return [];
  }
}
