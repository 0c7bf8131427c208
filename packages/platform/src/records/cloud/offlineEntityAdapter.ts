import type { ApiClient } from '../../bridge/webClient.ts';
import { type EntityQuery, type EntityRepository, matchesQuery } from '../entityRepositories.ts';
import { type CloudEntityAdapter, changeNewest } from './cloudEntityAdapter.ts';
import { holdingEntities } from './entityLocks.ts';
import {
  enqueueSyncEntries,
  getSyncEntry,
  listSyncEntries,
  removeSyncEntry,
  type SyncOutboxEntry,
} from './syncQueue.ts';

/** After this long the user sees that a change is still waiting. */
export const OFFLINE_WRITE_TIMEOUT_MS = 3000;

export interface OfflineOptions {
  apiClient: ApiClient;
  entityPath: string;
  onQueueChange: () => void;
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

  constructor(inner: CloudEntityAdapter<T>, { apiClient, entityPath, onQueueChange }: OfflineOptions) {
    this.#inner = inner;
    this.#apiClient = apiClient;
    this.#entityPath = entityPath;
    this.#onQueueChange = onQueueChange;
  }

  async list(query?: EntityQuery): Promise<T[]> {
    // Twice, because a change may be taken while the list, which does not have it yet, is on its way.
    const waitingBefore = await this.#waiting();
    const listed = await this.#inner.list(query);
    const waiting = new Map([...waitingBefore, ...(await this.#waiting())]);

    const shown = listed.flatMap(record => {
      const change = waiting.get(record.id);
      return change ? (change.payload ?? []) : record;
    });
    const ids = new Set(listed.map(record => record.id));
    const added = [...waiting.values()].flatMap(({ entityId, payload }) =>
      payload && !ids.has(entityId) && matchesQuery(payload, query) ? payload : [],
    );
    return [...shown, ...added] as T[];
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
      await this.#inner.upsert(record);
      // What has changed since then is newer, and stays.
      if (earlier) await removeSyncEntry(earlier.id);
    });
    this.#onQueueChange();
  }

  async bulkUpsert(records: T[]): Promise<void> {
    if (records.length === 0) return;
    const changes = records.map(record => ({
      operation: 'upsert' as const,
      entityId: record.id,
      payload: record,
    }));
    const entries = await this.#enqueue(changes);
    for (const record of records) await this.#inner.cacheWrite(record).catch(() => {});
    void this.#sendInBackground(entries, current =>
      this.#inner.bulkUpsert(current.map(entry => entry.payload as unknown as T)),
    );
  }

  change(id: string, edit: (stored: T) => T): Promise<T | null> {
    return changeNewest(this, id, edit);
  }

  async delete(id: string): Promise<void> {
    const entries = await this.#enqueue([{ operation: 'delete', entityId: id, payload: null }]);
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
        await Promise.all(current.map(entry => removeSyncEntry(entry.id)));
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
