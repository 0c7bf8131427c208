import { inWords, LocalDataError, reportLocalDataProblem } from './localDataError.ts';

export interface StoreShape {
  keyPath: string | string[];
  /** Each index is named after its field, or has the fields of a compound key listed. */
  indexes: readonly (string | { name: string; keyPath: string[] })[];
}

export interface DatabaseShape {
  name: string;
  version: number;
  stores: Readonly<Record<string, StoreShape>>;
  /** Everything in it can be fetched again, so the user need not hear of its failures. */
  isCache?: boolean;
}

const BLOCKED_PATIENCE_MS = 10_000;

/**
 * Runs `work` in one transaction: all of its changes are kept or none, whatever happens in between. The connection
 * lives only as long, so that no window keeps another one from upgrading or deleting the database.
 */
export async function runInStores<T>(
  shape: DatabaseShape,
  storeNames: string[],
  mode: 'readonly' | 'readwrite',
  work: (transaction: IDBTransaction) => Promise<T>,
): Promise<T> {
  try {
    const database = await openDatabase(shape);
    try {
      // Strict: what was reported as saved also survives a power cut.
      const transaction = database.transaction(storeNames, mode, { durability: 'strict' });
      // A damaged record ends its transaction as aborted even when all others were read.
      if (mode === 'readonly') return await work(transaction);
      const [result] = await Promise.all([abortOnFailure(transaction, work), ended(transaction)]);
      return result;
    } finally {
      database.close();
    }
  } catch (error) {
    const told = inWords(error, mode);
    if (told instanceof LocalDataError && !shape.isCache) reportLocalDataProblem(told);
    throw told;
  }
}

async function abortOnFailure<T>(
  transaction: IDBTransaction,
  work: (transaction: IDBTransaction) => Promise<T>,
): Promise<T> {
  try {
    return await work(transaction);
  } catch (error) {
    try {
      transaction.abort();
    } catch {
      // It has ended already, because of the same failure.
    }
    throw error;
  }
}

function ended(transaction: IDBTransaction): Promise<void> {
  return new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () =>
      reject(transaction.error ?? new DOMException('The transaction was aborted', 'AbortError'));
  });
}

export function requestToPromise<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

export async function openDatabase(shape: DatabaseShape): Promise<IDBDatabase> {
  try {
    return await connect(shape, shape.version);
  } catch (error) {
    // A newer release was here. Releases only ever add to the database, so this one can go on using it.
    if (error instanceof DOMException && error.name === 'VersionError') return connect(shape);
    throw error;
  }
}

function connect(shape: DatabaseShape, version?: number): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(shape.name, version);
    let patience: ReturnType<typeof setTimeout> | undefined;
    let gaveUp = false;
    request.onblocked = () => {
      patience = setTimeout(() => {
        gaveUp = true;
        const message = 'Another window still uses your data in an older form. Close it, then try again.';
        reject(new LocalDataError('blocked', message));
      }, BLOCKED_PATIENCE_MS);
    };
    request.onupgradeneeded = event => {
      console.info('[db] Upgrading from version', event.oldVersion, 'to', shape.version);
      addMissingStores(shape, request.transaction!);
    };
    request.onerror = () => {
      clearTimeout(patience);
      reject(request.error);
    };
    request.onsuccess = () => {
      clearTimeout(patience);
      const database = request.result;
      database.onversionchange = () => database.close();
      if (gaveUp) database.close();
      else resolve(database);
    };
  });
}

/** Works for every older version, because it only adds what is not there. */
function addMissingStores(shape: DatabaseShape, upgrade: IDBTransaction): void {
  for (const [name, { keyPath, indexes }] of Object.entries(shape.stores)) {
    const store = upgrade.db.objectStoreNames.contains(name)
      ? upgrade.objectStore(name)
      : upgrade.db.createObjectStore(name, { keyPath });
    for (const index of indexes) {
      const { name: indexName, keyPath: fields } =
        typeof index === 'string' ? { name: index, keyPath: index } : index;
      if (!store.indexNames.contains(indexName)) store.createIndex(indexName, fields);
    }
  }
}

/** Done as soon as the deletion is certain; it may have to wait for open connections to close. */
export function deleteDatabase(name: string, logPrefix = '[db]'): Promise<void> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.deleteDatabase(name);
    request.onsuccess = () => resolve();
    request.onerror = () => reject(request.error);
    request.onblocked = () => {
      console.warn(`${logPrefix} deleteDatabase blocked - connections still open`);
      resolve();
    };
  });
}
