/*
 * Keeps changes meant for the web service in an IndexedDB database of their own until they are
 * removed. A change enters as pending, can be marked in flight, and after an error goes either to
 * failed or back to pending; removal is a separate call, and nothing here sends. All functions
 * work on the one `entries` store, and queueing first removes what is stored for the same record.
 * Callers therefore have to expect that an entry they hold has been replaced in the meantime.
 */
import { newId } from '@zorvanta/shared-types';
import { type DatabaseShape, requestToPromise } from '../connection.ts';
import { deleteDatabase, openDatabase } from '../database.ts';
import { RecordStore } from '../recordStore.ts';

/** A change that the web service has not taken yet. */
export interface SyncOutboxEntry {
  id: string;
  entityPath: string;
  operation: 'upsert' | 'delete';
  entityId: string;
  /** The whole record; null for a deletion. */
  payload: ({ id: string } & Record<string, unknown>) | null;
  createdAt: number;
  retryCount: number;
  lastError: string | null;
  status: 'pending' | 'in-flight' | 'failed';
}

/**
 * The compound index finds what is queued for one record. Its key is an array, so a lookup has to
 * give path and id in this order.
 */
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

type Change = Pick<SyncOutboxEntry, 'operation' | 'entityId'> & { payload: { id: string } | null };

/** All or none are queued. A change holds the whole record, so it replaces whatever waited for that record. */
export function enqueueSyncEntries(entityPath: string, changes: Change[]): Promise<SyncOutboxEntry[]> {
  // The entries are complete before the transaction opens. Those of one batch can share the same
  // `createdAt`, so the time alone does not order them.
  const queued = changes.map(
    change =>
      ({
        ...change,
        id: newId('sync'),
        entityPath,
        createdAt: Date.now(),
        retryCount: 0,
        lastError: null,
        status: 'pending',
      }) as SyncOutboxEntry,
  );
  return entries.inStore('readwrite', async store => {
    // One after the other, so that a record named twice in a batch ends with its last change: an
    // upsert and then a deletion of `r1` leave only the deletion stored, though both entries are
    // returned. Only requests of this transaction are awaited, since IndexedDB commits a
    // transaction that has none left.
    for (const entry of queued) {
      await removeFrom(store, entityPath, entry.entityId);
      await requestToPromise(store.put(entry));
    }
    return queued;
  });
}

export async function enqueueSyncEntry(
  entityPath: string,
  operation: SyncOutboxEntry['operation'],
  entityId: string,
  payload: { id: string } | null,
): Promise<SyncOutboxEntry> {
  const [entry] = await enqueueSyncEntries(entityPath, [{ operation, entityId, payload }]);
  // One change gives exactly one entry.
  return entry!;
}

export async function markEntryInFlight(id: string): Promise<void> {
  await entries.change(id, entry => ({ ...entry, status: 'in-flight' }));
}

export async function markEntryFailed(id: string, error: string): Promise<void> {
  // A failed entry drops out of `listPendingEntries`, while one marked for retry stays in it.
  await entries.change(id, entry => afterFailure(entry, 'failed', error));
}

export async function markEntryForRetry(id: string, error: string): Promise<void> {
  await entries.change(id, entry => afterFailure(entry, 'pending', error));
}

/**
 * Both outcomes count as an attempt: after one retry and one final failure `retryCount` is 2. A
 * newer change of the record is a new entry and starts at 0 again.
 */
function afterFailure(
  entry: SyncOutboxEntry,
  status: SyncOutboxEntry['status'],
  lastError: string,
): SyncOutboxEntry {
  return { ...entry, status, lastError, retryCount: entry.retryCount + 1 };
}

export function removeEntityEntries(entityPath: string, entityId: string): Promise<void> {
  return entries.inStore('readwrite', store => removeFrom(store, entityPath, entityId));
}

/**
 * Runs inside the caller's transaction, so that removing and putting succeed or fail together. The
 * status is not looked at: an entry in flight goes too. Without a match there is nothing to
 * delete.
 */
async function removeFrom(store: IDBObjectStore, entityPath: string, entityId: string): Promise<void> {
  const keys = await requestToPromise(store.index('entityKey').getAllKeys([entityPath, entityId]));
  await Promise.all(keys.map(key => requestToPromise(store.delete(key))));
}

/** Null when a later change has taken its place. */
export function getSyncEntry(id: string): Promise<SyncOutboxEntry | null> {
  return entries.get(id);
}

/** Oldest first. */
export async function listSyncEntries(): Promise<SyncOutboxEntry[]> {
  return (await entries.list()).sort((a, b) => a.createdAt - b.createdAt);
}

export async function listPendingEntries(): Promise<SyncOutboxEntry[]> {
  return (await listSyncEntries()).filter(entry => entry.status === 'pending');
}

export function removeSyncEntry(id: string): Promise<void> {
  return entries.delete(id);
}

export function clearSyncEntries(): Promise<void> {
  return entries.clear();
}

export async function countSyncEntries(status?: SyncOutboxEntry['status']): Promise<number> {
  // Without a status, entries of every status count.
  return status ? entries.countBy('status', status) : (await entries.list()).length;
}

export function deleteSyncQueueDatabase(): Promise<void> {
  return deleteDatabase(SyncQueueDatabase.name, '[syncQueue]');
}
