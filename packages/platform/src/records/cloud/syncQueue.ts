// The user's changes on their way to the web service. Of one record at most one change is being sent and one waits behind
// it, which takes in whatever follows. What the service has refused stands apart until the user decides.
// Nothing here calls `openSyncQueue`, which is for whoever needs the bare database.
import { newId } from '@zorvanta/shared-types';
import { type DatabaseShape, requestToPromise } from '../connection.ts';
import { deleteDatabase, openDatabase } from '../database.ts';
import { RecordStore } from '../recordStore.ts';
import { changedFields, layOver, mergeChange } from './mergeChange.ts';
import {
  type Entity,
  isNewRecord,
  isWrittenWhole,
  type RecordChange,
  type StoredFields,
} from './recordChange.ts';

export interface SyncOutboxEntry extends RecordChange {
  id: string;
  /** Who has made it. In anybody else's name it is neither sent nor shown. Null where people do not sign in. */
  userId: string | null;
  createdAt: number;
  retryCount: number;
  lastError: string | null;
  /** "failed": the service has refused it. */
  status: 'pending' | 'in-flight' | 'failed';
}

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

// ---- One change after the other

/** All or none are queued. */
export async function enqueueSyncEntries(changes: RecordChange[], userId: string | null): Promise<void> {
  await entries.inStore('readwrite', async store => {
    for (const change of changes) {
      const before = (await changesOf(store, { ...change, userId })).at(-1);
      await put(store, entryOf(change, userId, Math.max(Date.now(), (before?.createdAt ?? 0) + 1)));
    }
  });
}

/** For a change that was sent before all that waits, and has to go out again. With a reason, only the user can say so. */
export function enqueueFirst(
  change: RecordChange,
  userId: string | null,
  refusal?: string,
): Promise<SyncOutboxEntry> {
  return entries.inStore('readwrite', async store => {
    const next = (await changesOf(store, { ...change, userId })).find(({ status }) => status !== 'failed');
    const entry = entryOf(change, userId, next ? next.createdAt - 1 : Date.now());
    return put(store, refusal ? { ...entry, status: 'failed', lastError: refusal } : entry);
  });
}

/** Those of a record are in the order of `createdAt`. */
const entryOf = (change: RecordChange, userId: string | null, createdAt: number): SyncOutboxEntry => ({
  ...change,
  ...{ id: newId('sync'), userId, createdAt, retryCount: 0, lastError: null, status: 'pending' },
});

/** The next change of the record, from now on being sent. Only whoever holds the record may ask. */
export function takeSyncEntry(
  entity: Entity,
  userId: string | null,
  madeBefore = Number.POSITIVE_INFINITY,
): Promise<SyncOutboxEntry | null> {
  return entries.inStore('readwrite', async store => {
    const waiting = (await changesOf(store, { ...entity, userId })).filter(
      ({ status, createdAt }) => status !== 'failed' && createdAt < madeBefore,
    );
    // Cut off with its window, and older than what waits.
    const next = waiting.find(({ status }) => status === 'in-flight') ?? waiting[0];
    if (!next) return null;
    // Its answer may get lost, or this window may be closed before that comes.
    await requestToPromise(store.put({ ...next, status: 'in-flight', sent: withAttempt(next) }));
    return next;
  });
}

function withAttempt({ entityPath, base, payload, sent }: RecordChange): RecordChange['sent'] {
  if (!payload) return sent;
  if (isWrittenWhole({ entityPath })) return undefined;
  const own = changedFields(base, payload).map(field => [field, [...(sent?.[field] ?? []), payload[field]]]);
  return { ...sent, ...Object.fromEntries(own) };
}

/** The service has taken it, all but the rest. */
export function settleSyncEntry({ id }: SyncOutboxEntry, rest?: SyncOutboxEntry): Promise<void> {
  return entries.inStore('readwrite', async store => {
    await requestToPromise(store.delete(id));
    if (rest) await put(store, { ...rest, status: 'failed' });
  });
}

/** Its turn comes again. Without an error it was not even looked at. */
export async function returnSyncEntry(id: string, error?: string): Promise<void> {
  await changeStatus(id, 'pending', error);
}

/** Gives the change as it stands apart from now on. Nothing when it goes out once more with what followed it. */
export async function refuseSyncEntry(id: string, error: string): Promise<SyncOutboxEntry | undefined> {
  const entry = await changeStatus(id, 'failed', error);
  return entry?.status === 'failed' ? entry : undefined;
}

/** For what was refused, when the user wants it all the same, whatever they have done since. */
export async function sendSyncEntryAgain(id: string): Promise<void> {
  await changeEntry(id, () => ({ status: 'pending', createdAt: Date.now() }));
}

function changeStatus(
  id: string,
  status: SyncOutboxEntry['status'],
  error?: string,
): Promise<SyncOutboxEntry | undefined> {
  return changeEntry(id, ({ retryCount }) =>
    error === undefined ? { status } : { status, lastError: error, retryCount: retryCount + 1 },
  );
}

function changeEntry(
  id: string,
  edit: (entry: SyncOutboxEntry) => Partial<SyncOutboxEntry>,
): Promise<SyncOutboxEntry | undefined> {
  return entries.inStore('readwrite', async store => {
    const entry: SyncOutboxEntry | undefined = await requestToPromise(store.get(id));
    return entry && put(store, { ...entry, ...edit(entry) });
  });
}

/** Of one record at most one change has each status. */
async function put(store: IDBObjectStore, entry: SyncOutboxEntry): Promise<SyncOutboxEntry> {
  const others = await changesOf(store, entry);
  const other = others.find(each => each.id !== entry.id && belongTogether(each, entry));
  const stored = other ? joined(other, entry) : entry;
  // Both have an id of their own.
  for (const { id } of other ? [other, entry] : []) await requestToPromise(store.delete(id));
  await requestToPromise(store.put(stored));
  return stored;
}

function joined(other: SyncOutboxEntry, entry: SyncOutboxEntry): SyncOutboxEntry {
  const [earlier, later] = other.createdAt <= entry.createdAt ? [other, entry] : [entry, other];
  const { lastError, retryCount } = entry;
  const replaces = [...(earlier.replaces ?? []), ...(later.replaces ?? [])];
  // Whatever the user goes on to write in a new record that was refused may be what it lacked.
  const status = [other, entry].some(each => each.status === 'pending') ? 'pending' : entry.status;
  return {
    ...earlier,
    ...joinChanges(earlier, later),
    ...(replaces.length > 0 && { replaces }),
    lastError,
    retryCount,
    status,
  };
}

function belongTogether(one: SyncOutboxEntry, other: SyncOutboxEntry): boolean {
  if (one.status === other.status) return true;
  const isRefused = one.status !== 'in-flight' && other.status !== 'in-flight';
  // What is deleted, or only here, has no truth beside it on which a refused change could wait.
  return isRefused && [one, other].some(change => isNewRecord(change) || !change.payload);
}

/** Two changes as one. */
export function joinChanges(
  earlier: RecordChange,
  later: RecordChange,
): Pick<RecordChange, 'operation' | 'payload' | 'base'> {
  const { operation, payload } = later;
  if (!payload) return { operation, payload, base: earlier.base ?? later.base };
  const isWhole = isWrittenWhole(later) && !later.base;
  if (isWhole) return { operation, payload, base: undefined };
  const isOntoEarlier = earlier.payload && later.base;
  const onto = isOntoEarlier ? layOver(earlier.payload!, later.base, payload) : payload;
  const news = withNews(earlier, later, onto);
  if (news) return { operation, ...news };
  return { operation, payload: onto, base: earlier.payload ? earlier.base : (later.base ?? earlier.base) };
}

/**
 * With what others had done when the user made the later change: they may have taken it back with that. Nothing where the later
 * change was made from a version without the earlier one. `onto` is the later change without the others.
 */
function withNews(
  earlier: RecordChange,
  later: RecordChange,
  onto: StoredFields,
): Pick<RecordChange, 'payload' | 'base'> | undefined {
  if (!earlier.base || !earlier.payload || !later.base) return undefined;
  const together = layOver(later.base, earlier.base, earlier.payload);
  const isMadeFromBoth = changedFields(later.base, together).every(field => field === 'updatedAt');
  if (!isMadeFromBoth) return undefined;
  const { record: base, contested } = mergeChange(earlier.base, earlier.payload, later.base);
  // Where their part cannot be told from the user's, the user's would pass for something that the service has.
  const own = Object.fromEntries(contested.map(field => [field, onto[field]]));
  return { base, payload: { ...later.payload!, ...own } };
}

/** Oldest first. */
async function changesOf(
  store: IDBObjectStore,
  { entityPath, entityId, userId }: Entity & Pick<SyncOutboxEntry, 'userId'>,
): Promise<SyncOutboxEntry[]> {
  const key = [entityPath, entityId];
  const found: SyncOutboxEntry[] = await requestToPromise(store.index('entityKey').getAll(key));
  return found.filter(entry => entry.userId === userId).sort(byAge);
}

// ---- All of them

const byAge = (a: SyncOutboxEntry, b: SyncOutboxEntry) => a.createdAt - b.createdAt;

/** Oldest first. Without a user: of everybody who has worked on this machine. */
export async function listSyncEntries(userId?: string | null): Promise<SyncOutboxEntry[]> {
  const found = await entries.list();
  return found.filter(entry => userId === undefined || entry.userId === userId).sort(byAge);
}

export function listChangesOf(entity: Entity, userId: string | null): Promise<SyncOutboxEntry[]> {
  return entries.inStore('readonly', store => changesOf(store, { ...entity, userId }));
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
