/*
 * Gives typed access to a single IndexedDB store, trimming ids and index values before a lookup
 * and passing stored records through `wholeRecord` on their way out. Single reads, counts and
 * writes go through `inStore`, which opens one transaction on one store. Lists go through
 * `readRecords`, which also copes with damaged records. A key that is empty after trimming ends
 * the call early, with null, an empty list, zero or nothing done.
 */
import { type DatabaseShape, requestToPromise } from './connection.ts';
import { runInStores } from './database.ts';
import { LocalDataError, reportLocalDataProblem } from './localDataError.ts';
import { readWhole } from './tolerantReading.ts';
import { wholeRecord } from './wholeRecords.ts';

/** One store of records that are found by their `id`. Every answer is a fresh copy. */
export class RecordStore<T extends { id: string }> {
  readonly #database: DatabaseShape;
  readonly #name: string;

  constructor(database: DatabaseShape, name: string) {
    this.#database = database;
    this.#name = name;
  }

  list(): Promise<T[]> {
    return readRecords<T>(this.#database, this.#name);
  }

  async listBy(index: string, value: string): Promise<T[]> {
    const key = trimmedId(value);
    return key ? readRecords<T>(this.#database, this.#name, { index, key }) : [];
  }

  async get(id: string): Promise<T | null> {
    const key = trimmedId(id);
    if (!key) return null;
    const stored: T | undefined = await this.inStore('readonly', store => requestToPromise(store.get(key)));
    return stored ? wholeRecord(this.#name, stored) : null;
  }

  /**
   * Replaces the whole record under that id: fields that the given one lacks are gone afterwards.
   */
  async upsert(record: T): Promise<void> {
    await this.inStore('readwrite', store => requestToPromise(store.put(record)));
  }

  /** Nobody else's write can come between the reading and the writing. Null when there is no such record. */
  async change(id: string, edit: (stored: T) => T): Promise<T | null> {
    const key = trimmedId(id);
    if (!key) return null;
    // Reading and writing share one readwrite transaction, which IndexedDB commits once no request
    // is pending. So `edit` is synchronous, and nothing but requests may be awaited in here.
    return this.inStore('readwrite', async store => {
      const stored: T | undefined = await requestToPromise(store.get(key));
      if (!stored) return null;
      const whole = wholeRecord(this.#name, stored);
      const changed = edit(whole);
      // The same object back means no change and saves the write. An `edit` that alters its
      // argument in place and returns it is therefore not stored.
      if (changed !== whole) await requestToPromise(store.put(changed));
      return changed;
    });
  }

  async delete(id: string): Promise<void> {
    const key = trimmedId(id);
    if (key) await this.inStore('readwrite', store => requestToPromise(store.delete(key)));
  }

  async deleteBy(index: string, value: string): Promise<void> {
    const key = trimmedId(value);
    if (key) await this.inStore('readwrite', store => deleteByIndex(store, index, key));
  }

  async countBy(index: string, value: string): Promise<number> {
    const key = trimmedId(value);
    return key ? this.inStore('readonly', store => requestToPromise(store.index(index).count(key))) : 0;
  }

  async clear(): Promise<void> {
    await this.inStore('readwrite', store => requestToPromise(store.clear()));
  }

  /** For several steps that are kept together or not at all. */
  inStore<R>(mode: 'readonly' | 'readwrite', work: (store: IDBObjectStore) => Promise<R>): Promise<R> {
    return runInStores(this.#database, [this.#name], mode, transaction =>
      work(transaction.objectStore(this.#name)),
    );
  }
}

/** Ids also come from addresses and old records, where one may be missing. */
export function trimmedId(id: unknown): string {
  // Null and undefined become '', while 0 becomes '0' and ' a1 ' becomes 'a1'.
  return String(id ?? '').trim();
}

export async function deleteByIndex(store: IDBObjectStore, index: string, key: string): Promise<void> {
  // An index gives the primary keys of its matches, and the store deletes by those. Both steps run
  // in the caller's transaction, which has to be readwrite.
  const keys = await requestToPromise(store.index(index).getAllKeys(key));
  await Promise.all(keys.map(found => requestToPromise(store.delete(found))));
}

export interface RecordSelection {
  /** Absent: by the records' own keys. */
  index?: string;
  key?: IDBValidKey | IDBKeyRange;
  /** How many at most, in the order of the index. */
  count?: number;
}

export async function readRecords<T>(
  database: DatabaseShape,
  storeName: string,
  { index, key, count }: RecordSelection = {},
): Promise<T[]> {
  return runInStores(database, [storeName], 'readonly', async transaction => {
    const store = transaction.objectStore(storeName);
    const found = await readWhole<T>(index ? store.index(index) : store, key, count);
    const records = found.records.map(record => wholeRecord(storeName, record));
    const { damaged, failure } = found;
    if (!failure) return records;
    // An empty list would look like a store without records, so damage that leaves nothing
    // readable is an error.
    if (records.length === 0) throw failure;
    // With 8 good and 2 damaged records the message says 2 of 10. For a cache, the loss goes
    // unmentioned.
    if (!database.isCache) tellDamaged(damaged, records.length + damaged, failure);
    return records;
  });
}

export function tellDamaged(damaged: number, all: number, failure: unknown): void {
  const message = `${damaged} of ${all} stored records are damaged and cannot be shown. The others are complete.`;
  reportLocalDataProblem(new LocalDataError('damaged', message, failure));
}
