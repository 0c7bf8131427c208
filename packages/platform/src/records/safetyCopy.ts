// Chromium deletes a whole database when one byte of its files is damaged. What exists only here is therefore written
// a second time, into a storage bucket: that has files of its own.
import { type DatabaseShape, ended, openConnection, requestToPromise } from './connection.ts';
import { copyRecords, noteFilled, noteFilling, readFilling } from './filling.ts';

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

/** How often each database was deleted. */
const deletions = new Map<string, number>();

export const deletionsOf = ({ name }: DatabaseShape): number => deletions.get(name) ?? 0;

/**
 * One after the other. To be awaited, or a crash would leave the copy far behind. Never fails: what the user does is
 * stored all the same. `deleted` tells how often the database was deleted before it was opened for these writes.
 */
export async function repeatInCopy(
  shape: DatabaseShape,
  writes: readonly Write[],
  deleted: number,
): Promise<void> {
  if (writes.length === 0) return;
  await inTurn(async () => {
    // They have gone with it, and a copy would bring them back.
    if (deletionsOf(shape) !== deleted) return;
    await withCopy(shape, async copy => {
      await complete(shape, copy);
      const transaction = copy.transaction(Object.keys(shape.stores), 'readwrite', { durability: 'relaxed' });
      for (const write of writes) write(transaction);
      await ended(transaction);
    });
  });
}

/** Goes on where the last window was closed while it made the copy. */
export async function completeCopy(shape: DatabaseShape): Promise<void> {
  await inTurn(() => withCopy(shape, copy => complete(shape, copy)));
}

async function inTurn(work: () => Promise<void>): Promise<void> {
  copying = copying
    .then(work)
    .catch((error: unknown) => console.warn('[db] The safety copy could not be written:', error));
  await copying;
}

/** Which copies this page knows to hold everything. */
const completeCopies = new Set<string>();

async function complete(shape: DatabaseShape, copy: IDBDatabase): Promise<void> {
  if (completeCopies.has(shape.name)) return;
  if (await readFilling(copy)) {
    const original = await openConnection(shape);
    await copyRecords(shape, { from: original, to: copy, by: 'put' }).finally(() => original.close());
    await noteFilled(copy);
  }
  completeCopies.add(shape.name);
}

export interface Restored {
  records: number;
  /** False when the copy is damaged as well, or was never finished. */
  isWhole: boolean;
}

/** Adds to a database what only its copy holds. */
export async function copyBack(shape: DatabaseShape, original: IDBDatabase): Promise<Restored> {
  const restored = await withCopy(shape, async copy => {
    const isComplete = !(await readFilling(copy));
    const { records, damaged } = await copyRecords(shape, { from: copy, to: original, by: 'add' });
    return { records, isWhole: isComplete && damaged === 0 };
  });
  return restored ?? { records: 0, isWhole: false };
}

/** `deleteOriginal` has to ask for that at once: whoever opens the database later means a new one. */
export async function deleteWithCopy(name: string, deleteOriginal: () => void): Promise<void> {
  const deletion = copying.then(async () => {
    const factory = await placeOfCopies();
    if (factory) await requestToPromise(factory.deleteDatabase(name));
    deletions.set(name, (deletions.get(name) ?? 0) + 1);
    deleteOriginal();
  });
  copying = deletion.catch(() => {});
  await deletion;
}

/** Nothing in browsers that have no place for it. */
async function withCopy<T>(
  shape: DatabaseShape,
  work: (copy: IDBDatabase) => Promise<T>,
): Promise<T | undefined> {
  const factory = await placeOfCopies();
  if (!factory) return undefined;
  const copy = await openConnection(shape, {
    factory,
    onUpgrade(event) {
      if (event.oldVersion > 0) return;
      noteFilling(event, { wasDamaged: false });
      completeCopies.delete(shape.name);
    },
  });
  return work(copy).finally(() => copy.close());
}
