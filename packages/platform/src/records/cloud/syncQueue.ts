// Nothing here calls `openSyncQueue`, which is for whoever needs the bare database, and only tests call `enqueueSyncEntry`.
import { newId } from '@zorvanta/shared-types';
import { type DatabaseShape, requestToPromise } from '../connection.ts';
import { deleteDatabase, openDatabase } from '../database.ts';
import { RecordStore } from '../recordStore.ts';

export type StoredFields = { id: string } & Record<string, unknown>;

/** A change that the web service has not taken yet. */
export interface SyncOutboxEntry {
  id: string;
  entityPath: string;
  operation: 'upsert' | 'delete';
  entityId: string;
  /** Who has made it. In anybody else's name it is neither sent nor shown. Null where people do not sign in. */
  userId: string | null;
  /** The whole record; null for a deletion. */
  payload: StoredFields | null;
  /** The record of the service from which the change was made. Absent for new ones, and where nobody else writes. */
  base?: StoredFields;
  createdAt: number;
  retryCount: number;
  lastError: string | null;
  status: 'pending' | 'in-flight' | 'failed';
}

/** What a change does to a record, whether it waits or not. */
export type RecordChange = Pick<SyncOutboxEntry, 'entityPath' | 'entityId' | 'base' | 'payload'>;

export const SyncQueueDatabase = {
  name: 'zorvanta-sync-queue',
  version: 1,
  stores: {
    entries: {
      keyPath: 'id',
      indexes: [{ name: 'entityKey', keyPath: ['entityPath', 'entityId'] }, 'status', 'createdAt'],
    },
  },
} satisfies DatabaseShape;

const entries = new RecordStore<SyncOutboxEntry>(SyncQueueDatabase, 'entries');

export function openSyncQueue(): Promise<IDBDatabase> {
  return openDatabase(SyncQueueDatabase);
}

type Change = Pick<SyncOutboxEntry, 'operation' | 'entityId'> & {
  payload: { id: string } | null;
  base?: { id: string };
};

/** All or none are queued. A change holds the whole record, so it replaces whatever of its user waited for that record. */
export function enqueueSyncEntries(
  entityPath: string,
  changes: Change[],
  userId: string | null,
): Promise<SyncOutboxEntry[]> {
  const queued = changes.map(
    change =>
      ({
        ...change,
        id: newId('sync'),
        entityPath,
        userId,
        createdAt: Date.now(),
        retryCount: 0,
        lastError: null,
        status: 'pending',
      }) as SyncOutboxEntry,
  );
  return entries.inStore('readwrite', async store => {
    for (const entry of queued) {
      const [earlier] = await removeWaiting(store, entry);
      // Both are one change of what the service has. Who saves a record after deleting it wants all of it.
      const isAnew = earlier?.operation === 'delete' && entry.operation === 'upsert';
      if (earlier) entry.base = isAnew ? undefined : earlier.base;
      await requestToPromise(store.put(entry));
    }
    return queued;
  });
}

/** One change by itself. */
export async function enqueueSyncEntry(
  entityPath: string,
  operation: SyncOutboxEntry['operation'],
  entityId: string,
  payload: { id: string } | null,
  userId: string | null = null,
): Promise<SyncOutboxEntry> {
  const [entry] = await enqueueSyncEntries(entityPath, [{ operation, entityId, payload }], userId);
  return entry!;
}

export async function markEntryInFlight(id: string): Promise<void> {
  await entries.change(id, entry => ({ ...entry, status: 'in-flight' }));
}

/** As if it had never been sent: the service has not even looked at it. */
export async function markEntryWaiting(id: string): Promise<void> {
  await entries.change(id, entry => ({ ...entry, status: 'pending' }));
}

export async function markEntryFailed(id: string, error: string): Promise<void> {
  await entries.change(id, entry => afterFailure(entry, 'failed', error));
}

export async function markEntryForRetry(id: string, error: string): Promise<void> {
  await entries.change(id, entry => afterFailure(entry, 'pending', error));
}

function afterFailure(
  entry: SyncOutboxEntry,
  status: SyncOutboxEntry['status'],
  lastError: string,
): SyncOutboxEntry {
  return { ...entry, status, lastError, retryCount: entry.retryCount + 1 };
}

async function removeWaiting(store: IDBObjectStore, entry: SyncOutboxEntry): Promise<SyncOutboxEntry[]> {
  const own = await waitingFor(store, entry);
  await Promise.all(own.map(({ id }) => requestToPromise(store.delete(id))));
  return own;
}

async function waitingFor(
  store: IDBObjectStore,
  { entityPath, entityId, userId }: SyncOutboxEntry,
): Promise<SyncOutboxEntry[]> {
  const key = [entityPath, entityId];
  const waiting: SyncOutboxEntry[] = await requestToPromise(store.index('entityKey').getAll(key));
  return waiting.filter(entry => entry.userId === userId);
}

/** The service has taken a change. What the user has changed meanwhile was made from there. */
export function settleSyncEntry(taken: SyncOutboxEntry): Promise<void> {
  return entries.inStore('readwrite', async store => {
    await requestToPromise(store.delete(taken.id));
    const { base, payload } = taken;
    if (!base || !payload) return;
    for (const later of await waitingFor(store, taken)) {
      await requestToPromise(store.put({ ...later, base: payload }));
    }
  });
}

/** Null when a later change has taken its place. */
export function getSyncEntry(id: string): Promise<SyncOutboxEntry | null> {
  return entries.get(id);
}

/** Oldest first. Without a user: of everybody who has worked on this machine. */
export async function listSyncEntries(userId?: string | null): Promise<SyncOutboxEntry[]> {
  const found = await entries.list();
  return found
    .filter(entry => userId === undefined || entry.userId === userId)
    .sort((a, b) => a.createdAt - b.createdAt);
}

export function removeSyncEntry(id: string): Promise<void> {
  return entries.delete(id);
}

/** What somebody else has changed on this machine still waits for them. */
export async function clearSyncEntries(userId: string | null): Promise<void> {
  for (const { id } of await listSyncEntries(userId)) await removeSyncEntry(id);
  if ((await countSyncEntries()) === 0) await deleteSyncQueueDatabase();
}

/** Without a user: of everybody who has worked on this machine. */
export async function countSyncEntries(userId?: string | null): Promise<number> {
  return (await listSyncEntries(userId)).length;
}

export function deleteSyncQueueDatabase(): Promise<void> {
  return deleteDatabase(SyncQueueDatabase.name, '[syncQueue]');
}
