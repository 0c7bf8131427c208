import { type ApiClient, compareNewestFirst } from '../../bridge/webClient.ts';
import { type EntityQuery, type EntityRepository, matchesQuery } from '../entityRepositories.ts';
import { type CloudEntityAdapter, changeNewest } from './cloudEntityAdapter.ts';
import { holdingEntities } from './entityLocks.ts';
import { recordToSend } from './outgoingChange.ts';
import {
  enqueueSyncEntries,
  getSyncEntry,
  listSyncEntries,
  removeSyncEntry,
  type SyncOutboxEntry,
  settleSyncEntry,
} from './syncQueue.ts';

/** After this long the user sees that a change is still waiting. */
export const OFFLINE_WRITE_TIMEOUT_MS = 3000;

export interface OfflineOptions {
  apiClient: ApiClient;
  entityPath: string;
  onQueueChange: () => void;
  /** Only the machine that has made such a record writes to it. */
  isLog?: boolean;
}

/**
 * Records of the web service that can be changed without it. A change is written to the outbox first and leaves it
 * only when the service has taken it, so closing the window at any moment loses nothing. What waits there is laid
 * over everything that is read.
 */
export class OfflineEntityAdapter<T extends { id: string }> implements EntityRepository<T> {
  readonly #inner: CloudEntityAdapter<T>;
  readonly #apiClient: ApiClient;
  readonly #entityPath: string;
  readonly #onQueueChange: () => void;
  readonly #isLog: boolean;

  constructor(inner: CloudEntityAdapter<T>, options: OfflineOptions) {
    const { apiClient, entityPath, onQueueChange, isLog = false } = options;
    this.#inner = inner;
    this.#apiClient = apiClient;
    this.#entityPath = entityPath;
    this.#onQueueChange = onQueueChange;
    this.#isLog = isLog;
  }

  async list(query?: EntityQuery): Promise<T[]> {
    // Twice, because a change may be taken while the list, which does not have it yet, is on its way.
    const waitingBefore = await this.#waiting();
    const waitingSince = async () => new Map([...waitingBefore, ...(await this.#waiting())]);
    const listed = await this.#inner.list(query, async () => new Set((await waitingSince()).keys()));
    const waiting = await waitingSince();

    const shown = listed.flatMap(record => {
      const change = waiting.get(record.id);
      return change ? ((change.payload ?? []) as T | []) : record;
    });
    const ids = new Set(listed.map(record => record.id));
    const added = [...waiting.values()].flatMap(({ entityId, payload }) =>
      payload && !ids.has(entityId) && matchesQuery(payload, query) ? (payload as unknown as T) : [],
    );
    return added.reduce(putByAge, shown);
  }

  async get(id: string, options?: { bypassCache?: boolean }): Promise<T | null> {
    const change = (await this.#waiting()).get(id);
    return change ? (change.payload as T | null) : this.#inner.get(id, options);
  }

  async upsert(record: T, { awaitCloud = false } = {}): Promise<void> {
    if (!awaitCloud) return this.bulkUpsert([record]);
    const entity = { entityPath: this.#entityPath, entityId: record.id };
    await holdingEntities([entity], async () => {
      const earlier = (await this.#waiting()).get(record.id);
      const base = earlier ? earlier.base : await this.#baseOf(record.id);
      const merged = await recordToSend(this.#apiClient, { ...entity, base, payload: record });
      if (!merged) throw new Error('It has been deleted on another machine.');
      await this.#inner.upsert(merged as unknown as T);
      await this.#cacheAsShown(record);
      // What has changed since then is newer, and stays.
      if (earlier) await removeSyncEntry(earlier.id);
    });
    this.#onQueueChange();
  }

  async bulkUpsert(records: T[]): Promise<void> {
    if (records.length === 0) return;
    const changes = await Promise.all(
      records.map(async record => ({
        operation: 'upsert' as const,
        entityId: record.id,
        payload: record,
        base: await this.#baseOf(record.id),
      })),
    );
    const entries = await this.#enqueue(changes);
    for (const record of records) await this.#inner.cacheWrite(record).catch(() => {});
    void this.#sendInBackground(entries, async current => {
      const merged = await Promise.all(current.map(entry => recordToSend(this.#apiClient, entry)));
      await this.#inner.bulkUpsert(merged.filter(record => record !== null) as unknown as T[]);
      for (const { payload } of current) await this.#cacheAsShown(payload as unknown as T);
    });
  }

  /** The next change is made from what the user sees. What others have changed shows with the next list. */
  async #cacheAsShown(record: T): Promise<void> {
    if (!this.#isLog) await this.#inner.cacheWrite(record).catch(() => {});
  }

  /** The record as the service last gave it. */
  async #baseOf(id: string): Promise<T | undefined> {
    return this.#isLog ? undefined : this.#inner.cacheReadUnmended(id).catch(() => undefined);
  }

  change(id: string, edit: (stored: T) => T): Promise<T | null> {
    return changeNewest(this, id, edit);
  }

  async delete(id: string): Promise<void> {
    const base = await this.#baseOf(id);
    const entries = await this.#enqueue([{ operation: 'delete', entityId: id, payload: null, base }]);
    await this.#inner.cacheRemove(id).catch(() => {});
    void this.#sendInBackground(entries, () => this.#inner.delete(id));
  }

  patchOrder(id: string, scopeKey: string, sortIndex: number): Promise<unknown> {
    return this.#inner.patchOrder(id, scopeKey, sortIndex);
  }

  rebalanceOrder(scopeKey: string, ids: string[]): Promise<unknown> {
    return this.#inner.rebalanceOrder(scopeKey, ids);
  }

  #enqueue(changes: Parameters<typeof enqueueSyncEntries>[1]): Promise<SyncOutboxEntry[]> {
    return enqueueSyncEntries(this.#entityPath, changes, this.#userId);
  }

  get #userId(): string | null {
    return this.#apiClient.userId?.() ?? null;
  }

  /** Never fails: what could not be sent stays in the outbox for the next drain. */
  async #sendInBackground(
    entries: SyncOutboxEntry[],
    send: (current: SyncOutboxEntry[]) => Promise<void>,
  ): Promise<void> {
    const slow = setTimeout(this.#onQueueChange, OFFLINE_WRITE_TIMEOUT_MS);
    try {
      await holdingEntities(entries, async () => {
        const found = await Promise.all(entries.map(entry => getSyncEntry(entry.id)));
        const current = found.filter(entry => entry !== null);
        if (current.length > 0) await send(current);
        await Promise.all(current.map(settleSyncEntry));
      });
    } catch (error) {
      const [{ operation }, ...others] = entries as [SyncOutboxEntry, ...SyncOutboxEntry[]];
      const what =
        others.length > 0
          ? `bulkUpsert failed, enqueueing ${entries.length} entries:`
          : `${operation} failed, enqueueing:`;
      console.warn(
        `[OfflineEntityAdapter] ${this.#entityPath} ${what}`,
        error instanceof Error ? error.message : error,
      );
    } finally {
      clearTimeout(slow);
      this.#onQueueChange();
    }
  }

  /** By record id. */
  async #waiting(): Promise<Map<string, SyncOutboxEntry>> {
    const entries = await listSyncEntries(this.#userId);
    return new Map(
      entries.filter(entry => entry.entityPath === this.#entityPath).map(entry => [entry.entityId, entry]),
    );
  }
}

/** Before the first record that is older, whatever order the list has else. */
function putByAge<T extends { id: string }>(records: T[], record: T): T[] {
  const place = records.findIndex(other => compareNewestFirst(record, other) < 0);
  return place < 0 ? [...records, record] : records.toSpliced(place, 0, record);
}
