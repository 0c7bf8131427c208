// Chromium deletes a whole database when one byte of its files is damaged. What exists only here is therefore written
// a second time, into a storage bucket: that has files of its own.
import { type DatabaseShape, ended, openConnection, requestToPromise } from './connection.ts';

interface StorageBuckets {
  open(name: string): Promise<{ indexedDB: IDBFactory }>;
}

let bucket: Promise<IDBFactory | undefined> | undefined;

/** Nothing in browsers without storage buckets. */
function placeOfCopies(): Promise<IDBFactory | undefined> {
  const { storageBuckets } = navigator as Navigator & { storageBuckets?: StorageBuckets };
  bucket ??= Promise.resolve(storageBuckets?.open('safety-copy')).then(opened => opened?.indexedDB);
  return bucket;
}

/** Makes one change of a store in a transaction on the copy. */
type Write = (copy: IDBTransaction) => void;

/** Gives a list that fills with what is written in the transaction from now on. */
export function noteWrites(transaction: IDBTransaction): readonly Write[] {
  const writes: Write[] = [];
  for (const name of transaction.objectStoreNames) {
    // A transaction has a single object for each store, so all writes go through this one.
    const store = transaction.objectStore(name);
    const { put, delete: remove, clear } = store;
    store.put = value => {
      writes.push(copy => copy.objectStore(name).put(value));
      return put.call(store, value);
    };
    store.delete = key => {
      writes.push(copy => copy.objectStore(name).delete(key));
      return remove.call(store, key);
    };
    store.clear = () => {
      writes.push(copy => copy.objectStore(name).clear());
      return clear.call(store);
    };
  }
  return writes;
}

let copying = Promise.resolve();

/**
 * One after the other. To be awaited, or a crash would leave the copy far behind. Never fails: what the user does is
 * stored all the same.
 */
export async function repeatInCopy(shape: DatabaseShape, writes: readonly Write[]): Promise<void> {
  if (writes.length === 0) return;
  copying = copying
    .then(() => repeat(shape, writes))
    .catch((error: unknown) => console.warn('[db] The safety copy could not be written:', error));
  await copying;
}

async function repeat(shape: DatabaseShape, writes: readonly Write[]): Promise<void> {
  await withCopy(shape, async (copy, isNew) => {
    if (isNew) await withOriginal(shape, original => copyRecords(original, copy));
    const transaction = copy.transaction(copy.objectStoreNames, 'readwrite', { durability: 'relaxed' });
    for (const write of writes) write(transaction);
    await ended(transaction);
  });
}

/** Fills an empty database from its copy. Gives the number of records, or nothing when there was no copy. */
export function copyBack(shape: DatabaseShape): Promise<number | undefined> {
  return withCopy(shape, async (copy, isNew) =>
    isNew ? undefined : withOriginal(shape, original => copyRecords(copy, original)),
  );
}

export async function deleteCopy(name: string): Promise<void> {
  await copying;
  const factory = await placeOfCopies();
  if (factory) await requestToPromise(factory.deleteDatabase(name));
}

async function withCopy<T>(
  shape: DatabaseShape,
  work: (copy: IDBDatabase, isNew: boolean) => Promise<T>,
): Promise<T | undefined> {
  const factory = await placeOfCopies();
  if (!factory) return undefined;
  let isNew = false;
  const copy = await openConnection(shape, {
    factory,
    onUpgrade({ oldVersion }) {
      isNew = oldVersion === 0;
    },
  });
  return work(copy, isNew).finally(() => copy.close());
}

async function withOriginal<T>(
  shape: DatabaseShape,
  work: (original: IDBDatabase) => Promise<T>,
): Promise<T> {
  const original = await openConnection(shape);
  return work(original).finally(() => original.close());
}

/** So many at once: long chats would not fit into memory. */
const RECORDS_AT_ONCE = 200;

async function copyRecords(from: IDBDatabase, to: IDBDatabase): Promise<number> {
  let count = 0;
  for (const name of from.objectStoreNames) {
    let rest: IDBKeyRange | undefined;
    for (;;) {
      const source = from.transaction(name).objectStore(name);
      const [keys, records] = await Promise.all([
        requestToPromise(source.getAllKeys(rest, RECORDS_AT_ONCE)),
        requestToPromise(source.getAll(rest, RECORDS_AT_ONCE)),
      ]);
      if (keys.length === 0) break;
      const transaction = to.transaction(name, 'readwrite');
      for (const record of records) transaction.objectStore(name).put(record);
      await ended(transaction);
      count += keys.length;
      rest = IDBKeyRange.lowerBound(keys.at(-1), true);
    }
  }
  return count;
}
