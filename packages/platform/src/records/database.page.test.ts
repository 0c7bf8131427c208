/*
 * Puts the local database through upgrades, failed writes and deletion, using the page's own
 * `indexedDB`. The repositories take the normal path through `runInStores`, while `openRaw` goes
 * around it to leave the database in a state that the normal path then has to cope with. All tests
 * share one database by name, so each begins by deleting it, and a raw connection must be closed
 * by the test that opened it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { chatRepo } from './chatRepo.ts';
import { requestToPromise } from './connection.ts';
import { runInStores } from './database.ts';
import { deleteLocalDatabase, LocalDatabase, openLocalDatabase } from './localDatabase.ts';
import { type LocalDataError, onLocalDataProblem } from './localDataError.ts';
import { labelLocalRepo, projectsLocalRepo } from './localRepos.ts';
import { RecordStore } from './recordStore.ts';

const project = (id: string) => ({ id, name: id, defaultUrl: null, createdAt: 1, updatedAt: 1 });

let told: LocalDataError[] = [];
let stopListening = () => {};
beforeEach(async () => {
  await deleteLocalDatabase();
  told = [];
  stopListening = onLocalDataProblem(problem => told.push(problem));
});
afterEach(() => {
  stopListening();
  vi.restoreAllMocks();
});

/** As another version of the application, or another window, opens it. */
function openRaw(version?: number, upgrade?: (database: IDBDatabase) => void): Promise<IDBDatabase> {
  // Without `version` an existing database opens as it is, and no upgrade runs.
  const request = indexedDB.open(LocalDatabase.name, version);
  request.onupgradeneeded = () => upgrade?.(request.result);
  return requestToPromise(request);
}

test('a database of an older version keeps its records and gets what it lacks', async () => {
  const old = await openRaw(3, database => {
    database.createObjectStore('projects', { keyPath: 'id' }).put(project('p1'));
    // Without the index that sessions are listed by, and with the conversation inside the record.
    const sessions = database.createObjectStore('chatSessions', { keyPath: 'id' });
    sessions.put({
      id: 'chat_1',
      projectId: 'p1',
      title: 'Old',
      createdAt: 1,
      conversationTrace: [{ a: 1 }],
    });
  });
  // This raw connection has no `onversionchange` handler. Left open, it would block the upgrade
  // below until `connect` gives up after ten seconds.
  old.close();

  expect((await projectsLocalRepo.list()).map(({ id }) => id)).toEqual(['p1']);
  expect((await chatRepo.listSessions('p1')).map(({ title }) => title)).toEqual(['Old']);
  await chatRepo.updateSessionTitle('chat_1', 'New');
  expect(await chatRepo.getSession('chat_1')).toMatchObject({ title: 'New', conversationTrace: [{ a: 1 }] });
  expect(await labelLocalRepo.list('p1')).toEqual([]);
});

test('a database that a newer release has upgraded stays usable', async () => {
  (await openLocalDatabase()).close();
  // The 9 has to stay above `LocalDatabase.version`: only then does the next open fail with
  // `VersionError` and fall back to opening without a version.
  (await openRaw(9, database => database.createObjectStore('later'))).close();
  await projectsLocalRepo.upsert(project('p1'));
  expect(await projectsLocalRepo.get('p1')).toEqual(project('p1'));
});

test('of a write that breaks off nothing is stored', async () => {
  const breaking = runInStores(LocalDatabase, ['projects'], 'readwrite', async transaction => {
    // Waiting for the put means that the record is already in the transaction when the error
    // comes, so only the abort can take it out again.
    await requestToPromise(transaction.objectStore('projects').put(project('half')));
    throw new Error('broke off');
  });
  await expect(breaking).rejects.toThrow('broke off');
  expect(await projectsLocalRepo.get('half')).toBeNull();
});

test('a full storage refuses the change in words and keeps what is there', async () => {
  await projectsLocalRepo.upsert(project('p1'));
  // Only the first put fails, which is the one of the changed record; later puts work as usual.
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementationOnce(() => {
    throw new DOMException('', 'QuotaExceededError');
  });
  await expect(projectsLocalRepo.upsert({ ...project('p1'), name: 'new name' })).rejects.toThrow(
    'There is no storage space left, so the last change was not saved.',
  );
  expect(told.map(({ problem }) => problem)).toEqual(['full']);
  expect(await projectsLocalRepo.get('p1')).toEqual(project('p1'));
});

test('deleting the database does not wait for a connection that stays open', async () => {
  (await openLocalDatabase()).close();
  // Nothing closes this connection when the deletion asks for it, so `onblocked` fires, and that
  // is where `deleteDatabase` logs its warning and resolves.
  const other = await openRaw();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  await deleteLocalDatabase();
  expect(warn).toHaveBeenCalledWith('[db] deleteDatabase blocked - connections still open');
  other.close();
});

test('what was being written while its database was deleted comes back from no copy', async () => {
  const projects = new RecordStore<{ id: string }>(LocalDatabase, 'projects');
  await projects.upsert(project('earlier'));
  const deletion = vi.spyOn(indexedDB, 'deleteDatabase');
  const isDeleted = () => deletion.mock.calls.some(([name]) => name === LocalDatabase.name);
  const begun = Promise.withResolvers<void>();
  const writing = projects.inStore('readwrite', async store => {
    // A transaction commits once it has no requests left, so one put after another keeps it open
    // until the deletion has been requested. Resolving `begun` again has no effect.
    while (!isDeleted()) await requestToPromise(store.put(project('late'))).then(() => begun.resolve());
  });
  await begun.promise;
  await deleteLocalDatabase();
  // The write still succeeds, because a closing connection lets its running transaction finish
  // first.
  await writing;
  // As Chromium does with damaged files.
  await requestToPromise(indexedDB.deleteDatabase(LocalDatabase.name));
  // This opens a newly created database, which is filled from the safety copy. Had `earlier` or
  // `late` stayed in the copy, it would show up here.
  expect(await projects.list()).toEqual([]);
});
