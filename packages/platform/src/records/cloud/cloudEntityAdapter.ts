import { readInTime } from '../../bridge/readInTime.ts';
import {
  type ApiClient,
  isAuthExpiredStatus,
  type RequestError,
  toRequestError,
} from '../../bridge/webClient.ts';
import {
  type EntityQuery,
  type EntityRepository,
  type ListOptions,
  matchesQuery,
  selectRecords,
} from '../entityRepositories.ts';
import { RecordStore } from '../recordStore.ts';
import { hasId, wholeRecord } from '../wholeRecords.ts';
import {
  CACHE_STORES,
  CloudCacheDatabase,
  copyOf,
  dropCopy,
  type EntityPath,
  hasSecret,
  keepCopy,
  mergeIntoCache,
  noteEmptyList,
  noteSent,
  removeFromCache,
  replacesCopy,
  wasListEmpty,
} from './cloudCache.ts';
import {
  jsonOf,
  readAnswer,
  readEntity,
  refusalOf,
  sendEntityRequest,
  UNREADABLE,
} from './entityRequests.ts';
import { isLog } from './recordChange.ts';

export interface CloudEntityOptions {
  apiClient: ApiClient;
  /** How the web service names the kind in its addresses. */
  entityPath: EntityPath;
  /** Sent with every list request. */
  listQueryParams?: EntityQuery;
}

/** One kind of records in the web service. Reads fall back to the cache; writes fail when the service refuses. */
export class CloudEntityAdapter<T extends { id: string }> implements EntityRepository<T> {
  readonly #options: CloudEntityOptions;
  readonly #cache: RecordStore<T>;

  constructor(options: CloudEntityOptions) {
    this.#options = options;
    this.#cache = new RecordStore(CloudCacheDatabase, CACHE_STORES[options.entityPath]);
  }

  /** The service knows no such change, so what somebody else writes in the same moment wins or loses as a whole. */
  async change(id: string, edit: (stored: T) => T): Promise<T | null> {
    const stored = await this.get(id, { bypassCache: true });
    const changed = stored && edit(stored);
    if (changed && changed !== stored) await this.upsert(changed);
    return changed;
  }

  /** `unsent` names the records that the service cannot know yet. Fails when nothing is known but that the service fails. */
  async list(
    query: EntityQuery = {},
    { unsent = async () => new Set() }: ListOptions & { unsent?: () => Promise<ReadonlySet<string>> } = {},
  ): Promise<T[]> {
    const { apiClient, entityPath } = this.#options;
    try {
      return await readInTime(apiClient, this.#readList(query, unsent));
    } catch (error) {
      console.warn(`[CloudEntityAdapter] API fetch failed for ${entityPath}, falling back to cache`, error);
      const stale = await this.cacheReadAll(query);
      console.warn(`[CloudEntityAdapter] ${entityPath} cache fallback returned ${stale.length} stale items`);
      if (stale.length === 0 && !query.offset && !wasListEmpty(this.#nameOf(query))) throw error;
      return stale;
    }
  }

  /** Also kept when it comes too late for whoever has asked. */
  async #readList(query: EntityQuery, unsent: () => Promise<ReadonlySet<string>>): Promise<T[]> {
    const { entityPath, listQueryParams } = this.#options;
    const parameters = new URLSearchParams({ ...listQueryParams, ...query }).toString();
    const asked = performance.now();
    const response = await this.#request('GET', parameters && `?${parameters}`);
    if (response.status === 403) return this.cacheReadAll(query);
    const { items } = await readAnswer<{ items: T[] }>(response);
    const listed = Array.isArray(items) ? items.filter(hasId) : [];
    // An empty list in its place would make the user's records vanish from the screen.
    if (listed.length === 0 && items?.length !== 0) throw new Error(UNREADABLE);
    console.debug(`[CloudEntityAdapter] ${entityPath}.list() → ${listed.length} items from API`);
    this.#keepList(listed, asked, query, unsent).catch(() => {});
    return listed.map(record => wholeRecord(entityPath, record));
  }

  async #keepList(
    items: T[],
    asked: number,
    query: EntityQuery,
    unsent: () => Promise<ReadonlySet<string>>,
  ): Promise<void> {
    const { entityPath } = this.#options;
    if (!query.offset) noteEmptyList(this.#nameOf(query), items.length === 0);
    await this.#keepAll(items, asked);
    const isWhole = !query.offset && !(items.length >= Number(query.limit ?? Number.POSITIVE_INFINITY));
    // Of those there are thousands, which nobody deletes one by one.
    if (!isWhole || isLog({ entityPath })) return;
    const kept = await unsent();
    await removeFromCache<T>(
      CACHE_STORES[entityPath],
      items,
      cached =>
        !kept.has(cached.id) && matchesQuery(cached, query) && replacesCopy(entityPath, cached.id, asked),
    );
  }

  #nameOf({ limit: _, ...wanted }: EntityQuery): string {
    return `${this.#options.entityPath}?${new URLSearchParams(wanted)}`;
  }

  /** Null when there is no such record, or nobody may see it. */
  async get(id: string, { bypassCache = false } = {}): Promise<T | null> {
    const cached = await this.cacheRead(id).catch(() => null);
    const { apiClient, entityPath } = this.#options;
    // A cached record with something taken out is no answer while the service can give the whole one.
    if (cached && !bypassCache && !hasSecret(entityPath)) return cached;
    const asked = performance.now();
    try {
      const record = await readInTime(apiClient, readEntity<T>(apiClient, entityPath, id));
      if (record) await keepCopy(entityPath, record, asked);
      if (record === null) await dropCopy(entityPath, id, asked);
      return record === undefined ? cached : record && wholeRecord(entityPath, record);
    } catch (error) {
      if ((error as Partial<RequestError>).status === 403) return null;
      if (cached) return cached;
      throw error;
    }
  }

  async upsert(record: T): Promise<void> {
    const path = `/${encodeURIComponent(record.id)}`;
    await this.#change('PUT', path, record, `Failed to upsert ${this.#options.entityPath}`);
    await keepCopy(this.#options.entityPath, record);
  }

  async bulkUpsert(records: T[]): Promise<void> {
    if (records.length === 0) return;
    if (records.length === 1) return this.upsert(records[0]!);
    await this.#change(
      'POST',
      '/bulk',
      { items: records },
      `Failed to bulk upsert ${this.#options.entityPath}`,
    );
    await this.#keepAll(records).catch(() => {});
  }

  async delete(id: string): Promise<void> {
    const path = `/${encodeURIComponent(id)}`;
    await this.#change('DELETE', path, undefined, `Failed to delete ${this.#options.entityPath}`);
    await dropCopy(this.#options.entityPath, id);
  }

  async patchOrder(id: string, scopeKey: string, sortIndex: number): Promise<unknown> {
    const path = `/${encodeURIComponent(id)}/order`;
    const failure = `Failed to patch order for ${this.#options.entityPath}`;
    return jsonOf(await this.#change('PATCH', path, { scopeKey, sortIndex }, failure));
  }

  async rebalanceOrder(scopeKey: string, ids: string[]): Promise<unknown> {
    const failure = `Failed to rebalance order for ${this.#options.entityPath}`;
    return jsonOf(await this.#change('POST', '/order/rebalance', { scopeKey, ids }, failure));
  }

  /** As it was last read. Nothing when it never was. */
  async listFromHere(query: EntityQuery = {}): Promise<T[] | undefined> {
    const cached = await this.cacheReadAll(query).catch(() => []);
    return cached.length > 0 || wasListEmpty(this.#nameOf(query)) ? cached : undefined;
  }

  cacheReadAll(query?: EntityQuery): Promise<T[]> {
    return this.#cache.list().then(records => selectRecords(records, query));
  }

  cacheRead(id: string): Promise<T | null> {
    return this.#cache.get(id);
  }

  #keepAll(records: T[], asked?: number): Promise<void> {
    const { entityPath } = this.#options;
    const latest = records.filter(({ id }) => replacesCopy(entityPath, id, asked));
    return mergeIntoCache(
      CACHE_STORES[entityPath],
      latest.map(record => copyOf(entityPath, record)),
    );
  }

  async #change(method: string, path: string, body: unknown, failure: string): Promise<Response> {
    const response = await this.#request(method, path, body);
    if (isAuthExpiredStatus(response.status)) {
      throw toRequestError(response.status, null, 'Authentication expired');
    }
    if (!response.ok) throw await refusalOf(response, failure);
    noteSent(this.#options.entityPath);
    return response;
  }

  #request(method: string, path: string, body?: unknown): Promise<Response> {
    return sendEntityRequest(this.#options.apiClient, this.#options.entityPath, method, path, body);
  }
}
