import { LocalDataError } from './localDataError.ts';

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

export interface ConnectionOptions {
  /** Where the database lies; among the page's own ones when absent. */
  factory?: IDBFactory;
  /** The database was just created, or is of an older version. */
  onUpgrade?: (event: IDBVersionChangeEvent) => void;
}

export async function openConnection(
  shape: DatabaseShape,
  options: ConnectionOptions = {},
): Promise<IDBDatabase> {
  try {
    return await connect(shape, options, shape.version);
  } catch (error) {
    // A newer release was here. Releases only ever add to the database, so this one can go on using it.
    if (error instanceof DOMException && error.name === 'VersionError') return connect(shape, options);
    throw error;
  }
}

function connect(
  shape: DatabaseShape,
  { factory = indexedDB, onUpgrade }: ConnectionOptions,
  version?: number,
): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = factory.open(shape.name, version);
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
      addMissingStores(shape, request.transaction!);
      onUpgrade?.(event);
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

/** Fails when the transaction was not kept. */
export function ended(transaction: IDBTransaction): Promise<void> {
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
