import { type ApiClient, compareNewestFirst } from '../../bridge/webClient.ts';
import {
  type EntityQuery,
  type EntityRepository,
  type ListOptions,
  matchesQuery,
} from '../entityRepositories.ts';
import { wholeRecord } from '../wholeRecords.ts';
import { deleteNow, storeNow } from './awaitedChanges.ts';
import { copyOf, type EntityPath, hasSecret, readCurrent } from './cloudCache.ts';
import type { CloudEntityAdapter } from './cloudEntityAdapter.ts';
import { holdingChanges } from './entityLocks.ts';
import { userOf } from './entityRequests.ts';
import { changedFields, isSame, layOver } from './mergeChange.ts';
import { knownBase } from './outgoingChange.ts';
import { isPeoplesField } from './peoplesFields.ts';
import {
  type Entity,
  isLog,
  isNewRecord,
  isWrittenWhole,
  type RecordChange,
  type StoredFields,
} from './recordChange.ts';
import { isUnknownToService, sendChanges } from './sendChanges.ts';
import { enqueueSyncEntries, listChangesOf, listSyncEntries, type SyncOutboxEntry } from './syncQueue.ts';

/** After this long the user sees that a change is still waiting. */
const OFFLINE_WRITE_TIMEOUT_MS = 3000;

/** What the screens of this window show of a record. Nothing when they do not. */
export type ShownRecord = (entityPath: EntityPath, id: string) => StoredFields | undefined;

export interface OfflineOptions {
  apiClient: ApiClient;
  entityPath: EntityPath;
  onQueueChange: () => void;
  shownRecord: ShownRecord;
  /** The screens show a record otherwise than it became when others' changes of it and the user's came together. */
  onNews: () => void;
}

/**
 * Records of the web service that can be changed without it. A change is written to the outbox first and leaves it
 * only when the service has taken it, so closing the window at any moment loses nothing. What waits there is laid
 * over everything that is read; what the service has refused is not.
 */
export class OfflineEntityAdapter<T extends { id: string }> implements EntityRepository<T> {
  readonly #inner: CloudEntityAdapter<T>;
  readonly #apiClient: ApiClient;
  readonly #entityPath: EntityPath;
  readonly #onQueueChange: () => void;
  readonly #shownRecord: ShownRecord;
  readonly #onNews: () => void;

  constructor(
    inner: CloudEntityAdapter<T>,
    { apiClient, entityPath, onQueueChange, shownRecord, onNews }: OfflineOptions,
  ) {
    this.#inner = inner;
    this.#apiClient = apiClient;
    this.#entityPath = entityPath;
    this.#onQueueChange = onQueueChange;
    this.#shownRecord = shownRecord;
    this.#onNews = onNews;
  }

  // ---- Reading

  async list(query?: EntityQuery, options?: ListOptions): Promise<T[]> {
    const [listed, waiting] = await readCurrent(this.#entityPath, async () => [
      await this.#listed(query, options),
      await this.#waiting(),
    ]);
    const byRecord = Map.groupBy(waiting, ({ entityId }) => entityId);
    const shown = listed.flatMap(record => {
      const own = byRecord.get(record.id);
      if (!own) return record;
      const changed = this.#withChanges(record, own);
      return changed && matchesQuery(changed, query) ? changed : [];
    });
    const ids = new Set(listed.map(({ id }) => id));
    const added = [...byRecord].flatMap(([id, own]) => {
      const record = ids.has(id) ? null : this.#withChanges(null, own);
      return record && matchesQuery(record, query) ? record : [];
    });
    return added.reduce(putByAge, shown);
  }

  async #listed(query?: EntityQuery, { fromHere = false }: ListOptions = {}): Promise<T[]> {
    const known = fromHere ? await this.#inner.listFromHere(query) : undefined;
    if (known) return known;
    try {
      return await this.#inner.list(query, {
        unsent: async () => new Set((await this.#waiting()).map(({ entityId }) => entityId)),
      });
    } catch (error) {
      const project = { entityPath: 'projects', entityId: query?.projectId ?? '' };
      // Whatever belongs to a new project waits beside it.
      if (await isUnknownToService(project, this.#userId)) return [];
      throw error;
    }
  }

  get(id: string, options?: { bypassCache?: boolean }): Promise<T | null> {
    return readCurrent(this.#entityPath, async () => {
      const own = (await listChangesOf(this.#entity(id), this.#userId)).filter(isShown);
      const isKnownHere = own.some(change => !change.payload || isNewRecord(change));
      const record = isKnownHere ? null : await this.#inner.get(id, options);
      return this.#withChanges(record, own);
    });
  }

  /** Null when they end with its deletion. */
  #withChanges(record: T | null, changes: readonly SyncOutboxEntry[]): T | null {
    return changes.reduce<T | null>((shown, change) => {
      const { payload, base } = change;
      if (!payload) return null;
      const stored = shown as unknown as StoredFields | null;
      const changed = stored && base ? layOver(stored, knownBase(change, stored), payload) : payload;
      return wholeRecord(this.#entityPath, changed as unknown as T);
    }, record);
  }

  /** What is laid over the records of this kind, oldest first. */
  async #waiting(): Promise<SyncOutboxEntry[]> {
    const entries = await listSyncEntries(this.#userId);
    return entries.filter(entry => entry.entityPath === this.#entityPath && isShown(entry));
  }

  // ---- Changing

  change(id: string, edit: (stored: T) => T): Promise<T | null> {
    return holdingChanges(this.#entity(id), async () => {
      // Nobody is asked before a change of the user's is safe: it goes onto what others have done when it is sent.
      const stored = await this.get(id, { bypassCache: isLog({ entityPath: this.#entityPath }) });
      const changed = stored && edit(stored);
      if (!changed || changed === stored) return changed;
      await this.#enqueue([this.#changeOf(changed, this.#asSeen(stored, changed))]);
      return changed;
    });
  }

  async upsert(
    record: T,
    { awaitCloud = false, from, signal }: { awaitCloud?: boolean; from?: T; signal?: AbortSignal } = {},
  ): Promise<void> {
    const change = await this.#wholeChangeOf(record, from);
    if (awaitCloud) await storeNow(this.#apiClient, change, signal).finally(this.#onQueueChange);
    else await this.#enqueue([change]);
  }

  async bulkUpsert(records: T[]): Promise<void> {
    await this.#enqueue(await Promise.all(records.map(record => this.#wholeChangeOf(record))));
  }

  /** Whoever puts a word in the place of another means the one on their screen. Others may have changed it since. */
  #asSeen(stored: T, changed: T): T {
    const seen = this.#shownRecord(this.#entityPath, stored.id);
    if (!seen) return stored;
    const [known, wanted] = [stored, changed] as unknown as StoredFields[];
    const unseen = changedFields(known, wanted!).filter(
      field =>
        isPeoplesField(this.#entityPath, field) &&
        !Array.isArray(wanted![field]) &&
        !isSame(seen[field], known![field]),
    );
    return { ...stored, ...Object.fromEntries(unseen.map(field => [field, seen[field]])) };
  }

  async #wholeChangeOf(record: T, from?: T): Promise<RecordChange> {
    const known = await this.#baseOf(record.id, record);
    const change = this.#changeOf(record, known && (from ?? known));
    return { ...change, ...(await this.#replacedBy(record.id)) };
  }

  async #replacedBy(id: string): Promise<Pick<RecordChange, 'replaces'>> {
    if (!hasSecret(this.#entityPath)) return {};
    const known = await this.#knownHere(id);
    return { replaces: known ? [(known as unknown as StoredFields).updatedAt] : [] };
  }

  #changeOf(record: T, base: T | null): RecordChange {
    const fields = (value: T) => copyOf(this.#entityPath, value) as unknown as StoredFields;
    const from = base ? { base: fields(base) } : {};
    return { ...this.#entity(record.id), operation: 'upsert', payload: fields(record), ...from };
  }

  /** What a whole record was changed from. */
  async #baseOf(id: string, record?: T): Promise<T | null> {
    if (isWrittenWhole(this.#entity(id))) return null;
    const shown = this.#shownRecord(this.#entityPath, id) as T | undefined;
    // Some screens show a record before it is stored.
    return shown && shown !== record ? shown : this.#knownHere(id);
  }

  async #knownHere(id: string): Promise<T | null> {
    const own = (await listChangesOf(this.#entity(id), this.#userId)).filter(isShown);
    return this.#withChanges(await this.#inner.cacheRead(id).catch(() => null), own);
  }

  async delete(id: string, { awaitCloud = false } = {}): Promise<void> {
    if (awaitCloud) {
      const known = (await this.#inner.cacheRead(id).catch(() => null)) as StoredFields | null;
      return deleteNow(this.#apiClient, this.#entity(id), known).finally(this.#onQueueChange);
    }
    const base = await this.#baseOf(id);
    const change: RecordChange = {
      ...{ ...this.#entity(id), operation: 'delete', payload: null },
      // An account may be made anew before the service has heard that it was deleted.
      ...(await this.#replacedBy(id)),
    };
    await this.#enqueue([base ? { ...change, base: base as unknown as StoredFields } : change]);
  }

  patchOrder(id: string, scopeKey: string, sortIndex: number): Promise<unknown> {
    return this.#inner.patchOrder(id, scopeKey, sortIndex);
  }

  rebalanceOrder(scopeKey: string, ids: string[]): Promise<unknown> {
    return this.#inner.rebalanceOrder(scopeKey, ids);
  }

  // ---- Sending

  async #enqueue(changes: RecordChange[]): Promise<void> {
    await enqueueSyncEntries(changes, this.#userId);
    void this.#sendInBackground(changes);
  }

  async #sendInBackground(entities: readonly Entity[]): Promise<void> {
    const slow = setTimeout(this.#onQueueChange, OFFLINE_WRITE_TIMEOUT_MS);
    try {
      for (const entity of entities) await sendChanges(this.#apiClient, entity);
      const news = await Promise.all(entities.map(({ entityId }) => this.#isShownOtherwise(entityId)));
      if (news.includes(true)) this.#onNews();
    } catch (error) {
      console.warn('[sync] A change waits for the next attempt:', error);
    } finally {
      clearTimeout(slow);
      this.#onQueueChange();
    }
  }

  async #isShownOtherwise(id: string): Promise<boolean> {
    const shown = this.#shownRecord(this.#entityPath, id);
    const known = shown && ((await this.#knownHere(id)) as StoredFields | null);
    if (!shown || !known) return false;
    return changedFields(shown, known).some(field => isPeoplesField(this.#entityPath, field));
  }

  #entity(id: string): Entity {
    return { entityPath: this.#entityPath, entityId: id };
  }

  get #userId(): string | null {
    return userOf(this.#apiClient);
  }
}

/** Where the service has refused a change, the record is as the service has it. A new one is nowhere else. */
const isShown = (change: SyncOutboxEntry): boolean => change.status !== 'failed' || isNewRecord(change);

/** Before the first record that is older, whatever order the list has else. */
function putByAge<T extends { id: string }>(records: T[], record: T): T[] {
  const place = records.findIndex(other => compareNewestFirst(record, other) < 0);
  return place < 0 ? [...records, record] : records.toSpliced(place, 0, record);
}
