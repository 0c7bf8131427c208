import {
  type ApiClient,
  isAuthExpiredStatus,
  isWebPage,
  toRequestError,
  WEB_PAGE_ANSWERED,
} from '../../bridge/webClient.ts';
import { type EntityQuery, type EntityRepository, selectRecords } from '../entityRepositories.ts';
import { RecordStore } from '../recordStore.ts';
import { CloudCacheDatabase, type CloudCacheStore, mergeIntoCache } from './cloudCache.ts';

export interface CloudEntityOptions<T> {
  apiClient: ApiClient;
  /** How the web service names the kind in its addresses. */
  entityPath: string;
  cacheStoreName: CloudCacheStore;
  /** Sent with every list request. */
  listQueryParams?: EntityQuery;
  /** Takes out what must not lie on this machine. */
  toCached?: (record: T) => T;
}

/** The service knows no such change, so what somebody else writes in the same moment wins or loses as a whole. */
export async function changeNewest<T extends { id: string }>(
  records: Pick<EntityRepository<T>, 'get' | 'upsert'>,
  id: string,
  edit: (stored: T) => T,
): Promise<T | null> {
  const stored = await records.get(id, { bypassCache: true });
  if (!stored) return null;
  const changed = edit(stored);
  if (changed !== stored) await records.upsert(changed);
  return changed;
}

/** One kind of records in the web service. Reads fall back to the cache; writes fail when the service refuses. */
export class CloudEntityAdapter<T extends { id: string }> implements EntityRepository<T> {
  readonly #options: CloudEntityOptions<T>;
  readonly #cache: RecordStore<T>;

  constructor(options: CloudEntityOptions<T>) {
    this.#options = options;
    this.#cache = new RecordStore(CloudCacheDatabase, options.cacheStoreName);
  }

  change(id: string, edit: (stored: T) => T): Promise<T | null> {
    return changeNewest(this, id, edit);
  }

  async list(query?: EntityQuery): Promise<T[]> {
    const { entityPath, listQueryParams } = this.#options;
    const parameters = new URLSearchParams({ ...listQueryParams, ...query }).toString();
    try {
      const response = await this.#request('GET', parameters && `?${parameters}`);
      if (response.status === 401 || response.status === 403) return this.cacheReadAll(query);
      if (!response.ok) throw new Error(`HTTP ${response.status}`);
      const body: { items?: unknown } | null = await response.json();
      // An empty list in its place would make the user's records vanish from the screen.
      if (!Array.isArray(body?.items)) throw new Error('The answer holds no list');
      const items = body.items as T[];
      console.debug(`[CloudEntityAdapter] ${entityPath}.list() → ${items.length} items from API`);
      this.cacheWriteAll(items).catch(() => {});
      return items;
    } catch (error) {
      console.warn(`[CloudEntityAdapter] API fetch failed for ${entityPath}, falling back to cache`, error);
      const stale = await this.cacheReadAll(query);
      console.warn(`[CloudEntityAdapter] ${entityPath} cache fallback returned ${stale.length} stale items`);
      return stale;
    }
  }

  async get(id: string, { bypassCache = false } = {}): Promise<T | null> {
    // A cached record with something taken out is no answer while the service can give the whole one.
    const useCacheLast = bypassCache || this.#options.toCached !== undefined;
    const cached = await this.cacheRead(id).catch(() => null);
    if (cached && !useCacheLast) return cached;
    const fallback = useCacheLast ? cached : null;
    try {
      const response = await this.#request('GET', `/${encodeURIComponent(id)}`);
      if (response.status === 401 || response.status === 403) return null;
      const body: { entity?: T; item?: T } | null = response.ok ? await response.json() : null;
      const record = body?.entity ?? body?.item;
      if (!record) return fallback;
      await this.cacheWrite(record).catch(() => {});
      return record;
    } catch {
      return fallback;
    }
  }

  async upsert(record: T): Promise<void> {
    const path = `/${encodeURIComponent(record.id)}`;
    await this.#change('PUT', path, record, `Failed to upsert ${this.#options.entityPath}`);
    await this.cacheWrite(record).catch(() => {});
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
    await this.cacheWriteAll(records).catch(() => {});
  }

  async delete(id: string): Promise<void> {
    const path = `/${encodeURIComponent(id)}`;
    await this.#change('DELETE', path, undefined, `Failed to delete ${this.#options.entityPath}`);
    await this.cacheRemove(id).catch(() => {});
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

  cacheReadAll(query?: EntityQuery): Promise<T[]> {
    return this.#cache.list().then(records => selectRecords(records, query));
  }

  cacheRead(id: string): Promise<T | null> {
    return this.#cache.get(id);
  }

  cacheWrite(record: T): Promise<void> {
    return this.#cache.upsert(this.#toCached(record));
  }

  cacheWriteAll(records: T[]): Promise<void> {
    return mergeIntoCache(
      this.#options.cacheStoreName,
      records.map(record => this.#toCached(record)),
    );
  }

  cacheRemove(id: string): Promise<void> {
    return this.#cache.delete(id);
  }

  #toCached(record: T): T {
    return this.#options.toCached?.(record) ?? record;
  }

  async #change(method: string, path: string, body: unknown, failure: string): Promise<Response> {
    const response = await this.#request(method, path, body);
    if (isAuthExpiredStatus(response.status)) {
      throw toRequestError(response.status, null, 'Authentication expired');
    }
    if (!response.ok) throw await refusalOf(response, failure);
    return response;
  }

  #request(method: string, path: string, body?: unknown): Promise<Response> {
    return sendEntityRequest(this.#options.apiClient, this.#options.entityPath, method, path, body);
  }
}

/** A service that says nothing must not hold up what waits behind this. */
const PATIENCE_MS = 30_000;

export async function sendEntityRequest(
  apiClient: ApiClient,
  entityPath: string,
  method: string,
  path: string,
  body?: unknown,
): Promise<Response> {
  const request = {
    method,
    headers: { 'Content-Type': 'application/json' },
    ...(body !== undefined && { body: JSON.stringify(body) }),
    signal: AbortSignal.timeout(PATIENCE_MS),
  };
  const response = await apiClient
    .fetch(`/api/sync/entities/${entityPath}${path}`, request)
    .catch((cause: unknown) => {
      // The browser only says "Failed to fetch", and screens show this text.
      throw new Error('The web service could not be reached. Check your connection, then try again.', {
        cause,
      });
    });
  if (method !== 'GET' && isWebPage(response)) throw new Error(WEB_PAGE_ANSWERED);
  return response;
}

/** The error of an answer that is no success. */
export async function refusalOf(response: Response, fallback: string): Promise<Error> {
  const body = await response.json().catch(() => ({ error: `HTTP ${response.status}` }));
  return toRequestError(response.status, body, fallback);
}

function jsonOf(response: Response): Promise<unknown> {
  return response.json().catch(() => ({}));
}
