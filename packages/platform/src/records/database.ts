import { type DatabaseShape, ended, openConnection } from './connection.ts';
import { noteFilled, noteFilling, readFilling } from './filling.ts';
import { inWords, LocalDataError, reportLocalDataProblem } from './localDataError.ts';
import {
  completeCopy,
  copyBack,
  deleteWithCopy,
  deletionsOf,
  noteWrites,
  type Restored,
  repeatInCopy,
} from './safetyCopy.ts';

/**
 * Runs `work` in one transaction: all of its changes are kept or none, whatever happens in between. The connection
 * lives only as long, so that no window keeps another one from upgrading or deleting the database. `onStored` is called when
 * the changes are certain; their safety copy may have to wait for others.
 */
export async function runInStores<T>(
  shape: DatabaseShape,
  storeNames: string[],
  mode: 'readonly' | 'readwrite',
  work: (transaction: IDBTransaction) => Promise<T>,
  onStored?: () => void,
): Promise<T> {
  try {
    const deleted = deletionsOf(shape);
    const database = await openDatabase(shape);
    try {
      // Strict: what was reported as saved also survives a power cut.
      const transaction = database.transaction(storeNames, mode, { durability: 'strict' });
      // A damaged record ends its transaction as aborted even when all others were read.
      if (mode === 'readonly') return await work(transaction);
      const writes = shape.isCache ? [] : noteWrites(transaction);
      const [result] = await Promise.all([abortOnFailure(transaction, work), ended(transaction)]);
      onStored?.();
      await repeatInCopy(shape, writes, deleted);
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

/** Of each database whether everything that its copy holds is back in it. */
const restorations = new Map<string, Promise<void>>();

export async function openDatabase(shape: DatabaseShape): Promise<IDBDatabase> {
  const database = await openConnection(shape, {
    onUpgrade(event: IDBVersionChangeEvent & { dataLoss?: 'none' | 'total' }) {
      console.info('[db] Upgrading from version', event.oldVersion, 'to', shape.version);
      if (event.oldVersion > 0 || shape.isCache) return;
      // Either there was none before, or Chromium has deleted it. It says the latter of one database, and deletes all.
      noteFilling(event, { wasDamaged: event.dataLoss === 'total' });
      restorations.delete(shape.name);
    },
  });
  if (!shape.isCache) {
    if (!restorations.has(shape.name)) restorations.set(shape.name, restore(shape, database));
    await restorations.get(shape.name);
  }
  return database;
}

/** Begins after damage, and goes on at each start until everything is back. */
async function restore(shape: DatabaseShape, database: IDBDatabase): Promise<void> {
  try {
    // Most are complete, and nobody waits for a lock then.
    if (await readFilling(database)) {
      // What another window writes meanwhile would look like work that was lost.
      await navigator.locks.request(`zorvanta:filling:${shape.name}`, async () => {
        const filling = await readFilling(database);
        if (!filling) return;
        tellRestored(await copyBack(shape, database), filling.wasDamaged);
        await noteFilled(database);
      });
    }
  } catch (error) {
    const message =
      'The copy of your work on this machine could not be read. The next start tries again. What you do until then is saved.';
    reportLocalDataProblem(new LocalDataError('lost', message, error));
  }
  void completeCopy(shape);
}

function tellRestored({ records, isWhole }: Restored, wasDamaged: boolean): void {
  const damaged = 'The files that held your work on this machine were damaged';
  if (records > 0) {
    const rest = isWhole ? 'only the very last changes may be missing' : 'some of it is missing';
    const message = `${damaged}. Your work has been restored from a copy; ${rest}.`;
    reportLocalDataProblem(new LocalDataError('restored', message));
  } else if (wasDamaged && !isWhole) {
    const message = `${damaged}, and the browser has deleted them. What you do from now on is saved again.`;
    reportLocalDataProblem(new LocalDataError('lost', message));
  }
}

/** Done as soon as the deletion is certain; it may have to wait for open connections to close. */
export async function deleteDatabase(name: string, logPrefix = '[db]'): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  await deleteWithCopy(name, () => {
    const request = indexedDB.deleteDatabase(name);
    request.onsuccess = () => resolve();
    request.onerror = () => reject(request.error);
    request.onblocked = () => {
      console.warn(`${logPrefix} deleteDatabase blocked - connections still open`);
      resolve();
    };
  });
  await promise;
}
