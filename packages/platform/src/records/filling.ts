// Fills one database from another. That takes seconds, and in each of them the window may be closed or killed.
import { type DatabaseShape, ended, requestToPromise } from './connection.ts';
import { readWhole } from './tolerantReading.ts';

/** Its one note is there from the creation of a database until everything has arrived in it. */
const NOTES = 'filling';

export interface Filling {
  /** The browser has deleted what was there before. */
  wasDamaged: boolean;
}

/** To be called while the database is created, so that it never exists without the note. */
export function noteFilling({ target }: IDBVersionChangeEvent, filling: Filling): void {
  const { result } = target as IDBOpenDBRequest;
  result.createObjectStore(NOTES).put(filling, NOTES);
}

/** Nothing when the database is complete; those of older releases are, and have no notes. */
export async function readFilling(database: IDBDatabase): Promise<Filling | undefined> {
  if (!database.objectStoreNames.contains(NOTES)) return undefined;
  return requestToPromise(database.transaction(NOTES).objectStore(NOTES).get(NOTES));
}

export async function noteFilled(database: IDBDatabase): Promise<void> {
  const transaction = database.transaction(NOTES, 'readwrite', { durability: 'strict' });
  transaction.objectStore(NOTES).clear();
  await ended(transaction);
}

/** So many at once: long chats would not fit into memory. */
const RECORDS_AT_ONCE = 200;

export interface Copied {
  records: number;
  damaged: number;
}

/** Store by store, as the shape lists them. With `add`, records that are there already stay as they are. */
export async function copyRecords(
  shape: DatabaseShape,
  { from, to, by }: { from: IDBDatabase; to: IDBDatabase; by: 'add' | 'put' },
): Promise<Copied> {
  const copied = { records: 0, damaged: 0 };
  for (const name of Object.keys(shape.stores)) {
    let rest: IDBKeyRange | undefined;
    for (;;) {
      const source = from.transaction(name).objectStore(name);
      const [keys, { records, damaged }] = await Promise.all([
        requestToPromise(source.getAllKeys(rest, RECORDS_AT_ONCE)),
        readWhole(source, rest, RECORDS_AT_ONCE),
      ]);
      if (keys.length === 0) break;
      await write(to, name, records, by);
      copied.records += records.length;
      copied.damaged += damaged;
      rest = IDBKeyRange.lowerBound(keys.at(-1), true);
    }
  }
  return copied;
}

async function write(to: IDBDatabase, name: string, records: unknown[], by: 'add' | 'put'): Promise<void> {
  const transaction = to.transaction(name, 'readwrite', { durability: 'strict' });
  const store = transaction.objectStore(name);
  for (const record of records) {
    const request = store[by](record);
    request.onerror = event => {
      if (request.error?.name === 'ConstraintError') event.preventDefault();
    };
  }
  await ended(transaction);
}
