import { type DatabaseShape, ended, openConnection } from './connection.ts';
import { inWords, LocalDataError, reportLocalDataProblem } from './localDataError.ts';
import { copyBack, deleteCopy, noteWrites, repeatInCopy } from './safetyCopy.ts';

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
      const writes = shape.isCache ? [] : noteWrites(transaction);
      const [result] = await Promise.all([abortOnFailure(transaction, work), ended(transaction)]);
      await repeatInCopy(shape, writes);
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

const restorations = new Map<string, Promise<void>>();

export async function openDatabase(shape: DatabaseShape): Promise<IDBDatabase> {
  const database = await openConnection(shape, {
    onUpgrade({ oldVersion, dataLoss }: IDBVersionChangeEvent & { dataLoss?: 'none' | 'total' }) {
      console.info('[db] Upgrading from version', oldVersion, 'to', shape.version);
      // Either there was none before, or Chromium has deleted it. It says the latter of one database, and deletes all.
      if (oldVersion === 0 && !shape.isCache) {
        restorations.set(shape.name, restore(shape, dataLoss === 'total'));
      }
    },
  });
  await restorations.get(shape.name);
  return database;
}

async function restore(shape: DatabaseShape, wasDamaged: boolean): Promise<void> {
  const restored = await copyBack(shape).catch((error: unknown) => {
    console.error('[db] The copy could not be read:', error);
    return undefined;
  });
  if (restored) {
    const message =
      'The files that held your work on this machine were damaged. Your work has been restored from a copy; only the very last changes may be missing.';
    reportLocalDataProblem(new LocalDataError('restored', message));
  } else if (wasDamaged && restored === undefined) {
    const message =
      'The files that held your work on this machine were damaged, and the browser has deleted them. What you do from now on is saved again.';
    reportLocalDataProblem(new LocalDataError('lost', message));
  }
}

/** Done as soon as the deletion is certain; it may have to wait for open connections to close. */
export async function deleteDatabase(name: string, logPrefix = '[db]'): Promise<void> {
  await deleteCopy(name);
  await new Promise<void>((resolve, reject) => {
    const request = indexedDB.deleteDatabase(name);
    request.onsuccess = () => resolve();
    request.onerror = () => reject(request.error);
    request.onblocked = () => {
      console.warn(`${logPrefix} deleteDatabase blocked - connections still open`);
      resolve();
    };
  });
}
