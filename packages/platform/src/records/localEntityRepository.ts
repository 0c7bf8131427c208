/*
 * Gives each kind of record a repository over one store of its own, spread over two databases. A
 * query is narrowed by the first index it names and then goes through `selectRecords`, while whole
 * records pass through a conversion before they are stored. Runs replace most of this, because
 * their messages lie in separate records of the same store, and deleting a project also deletes
 * what carries its id in both databases. Changes of order read and write within one transaction,
 * so that they build on what is stored at that moment.
 */
import type { ProjectRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { type DatabaseShape, requestToPromise, type StoreShape } from './connection.ts';
import { runInStores } from './database.ts';
import {
  type EntityQuery,
  type EntityRepositories,
  type EntityRepository,
  selectRecords,
  withoutSecret,
} from './entityRepositories.ts';
import { LocalDatabase, LocalKnowledgeDatabase } from './localDatabase.ts';
import { deleteRun, listRuns, readRun, writeRun } from './planRunRecords.ts';
import { deleteByIndex, RecordStore } from './recordStore.ts';

/** The user's records where no web service keeps them: this machine has the only copy. */
export function createLocalEntityRepositories(): EntityRepositories {
  return {
    projects: new LocalProjectRepository(LocalDatabase, 'projects'),
    testPlans: new LocalEntityRepository(LocalDatabase, 'testPlansV2'),
    testPlanRuns: new LocalRunRepository(LocalDatabase, 'testPlanV2Runs'),
    issues: new LocalEntityRepository(LocalDatabase, 'issues'),
    labels: new LocalEntityRepository(LocalDatabase, 'labels'),
    memory: new LocalEntityRepository(LocalDatabase, 'projectMemoryItems'),
    credentials: new LocalEntityRepository(LocalKnowledgeDatabase, 'credentials', withoutSecret),
    appMap: new LocalEntityRepository(LocalKnowledgeDatabase, 'appMap'),
    journal: new LocalEntityRepository(LocalKnowledgeDatabase, 'journal'),
  };
}

type SortIndices = { sortIndices?: Record<string, number> };

class LocalEntityRepository<T extends { id: string }> implements EntityRepository<T> {
  /**
   * Taken from the shape of the database: an index added there is used by `list` without a change
   * here.
   */
  readonly #indexes: StoreShape['indexes'];
  protected readonly records: RecordStore<T>;
  /**
   * Applied in this class to each whole record on its way in. For credentials it empties the
   * secret, so that it does not reach the disk.
   */
  readonly #toStored: (record: T) => T;

  constructor(database: DatabaseShape, storeName: string, toStored: (record: T) => T = record => record) {
    // A store name that the shape does not have fails here, when the repository is made, and not
    // at the first read.
    this.#indexes = database.stores[storeName]!.indexes;
    this.records = new RecordStore(database, storeName);
    this.#toStored = toStored;
  }

  async list(query: EntityQuery = {}): Promise<T[]> {
    // The first index in the order of the shape wins. For issues, `{ status: 'pending', projectId:
    // 'p1' }` is read by `projectId`, because that index stands first, and the rest of the query
    // is left to `selectRecords`.
    const index = this.#indexes.find(
      (name): name is string => typeof name === 'string' && query[name] !== undefined,
    );
    const found = index ? await this.records.listBy(index, query[index]!) : await this.records.list();
    return selectRecords(found, query);
  }

  get(id: string): Promise<T | null> {
    return this.records.get(id);
  }

  upsert(record: T): Promise<void> {
    return this.records.upsert(this.#toStored(record));
  }

  bulkUpsert(records: T[]): Promise<void> {
    // One transaction for all records instead of one for each.
    return this.records.inStore('readwrite', async store => {
      await Promise.all(records.map(record => requestToPromise(store.put(this.#toStored(record)))));
    });
  }

  change(id: string, edit: (stored: T) => T): Promise<T | null> {
    // The conversion comes after `edit`, so an edit cannot bring back what it takes out.
    return this.records.change(id, stored => this.#toStored(edit(stored)));
  }

  delete(id: string): Promise<void> {
    return this.records.delete(id);
  }

  async patchOrder(id: string, scopeKey: string, sortIndex: number): Promise<void> {
    await this.records.inStore('readwrite', store => place(store, id, scopeKey, sortIndex));
  }

  async rebalanceOrder(scopeKey: string, ids: string[]): Promise<void> {
    await this.records.inStore('readwrite', async store => {
      // Positions count from 1, and an id that is gone leaves a gap: `['b', 'gone', 'a']` gives b
      // 1 and a 3, which keeps their order.
      await Promise.all(ids.map((id, position) => place(store, id, scopeKey, position + 1)));
    });
  }
}

/**
 * Runs inside the caller's transaction. Nothing but requests of that transaction may be awaited
 * between the get and the put, or it would close before the put.
 */
async function place(store: IDBObjectStore, id: string, scopeKey: string, sortIndex: number): Promise<void> {
  const record: SortIndices | undefined = await requestToPromise(store.get(id));
  // Without a stored record there would be no `id` to put it under.
  if (!record) return;
  // Other scopes keep their positions: `{ _global: 3 }` with `lbl_1` set to -0.5 becomes `{
  // _global: 3, lbl_1: -0.5 }`.
  const sortIndices = { ...record.sortIndices, [scopeKey]: sortIndex };
  await requestToPromise(store.put({ ...record, sortIndices }));
}

class LocalRunRepository extends LocalEntityRepository<TestPlanV2Run> {
  /** Without their messages. */
  override list(query?: EntityQuery): Promise<TestPlanV2Run[]> {
    return this.records.inStore('readonly', store => listRuns(store, query));
  }
  override get(id: string): Promise<TestPlanV2Run | null> {
    return this.records.inStore('readonly', store => readRun(store, id));
  }
  /**
   * A single run takes the same way as many, so that `writeRun` is called in one place.
   */
  override upsert(run: TestPlanV2Run): Promise<void> {
    return this.bulkUpsert([run]);
  }
  override async bulkUpsert(runs: TestPlanV2Run[]): Promise<void> {
    await this.records.inStore('readwrite', store => Promise.all(runs.map(run => writeRun(store, run))));
  }
  /**
   * A plain delete by id would leave the messages behind, since their record has another key.
   */
  override async delete(id: string): Promise<void> {
    await this.records.inStore('readwrite', store => deleteRun(store, id));
  }
}

/** Nobody else removes what belongs to a deleted project. */
class LocalProjectRepository extends LocalEntityRepository<ProjectRecord> {
  override async delete(id: string): Promise<void> {
    await deleteProjectRecords(id, { andProject: true });
  }
}

/** All that a project has but its chats: these go with `chatRepo`, as their files do. */
export async function deleteProjectRecords(id: string, { andProject = false } = {}): Promise<void> {
  // Each of these stores needs an index on `projectId`. A new store of this database with records
  // of a project has to be added here, while those of the knowledge database are taken from its
  // shape below.
  const owned = ['testPlansV2', 'testPlanV2Runs', 'issues', 'labels', 'projectMemoryItems'];
  // `projects` is named even when the project stays, because a transaction reaches just the stores
  // it was opened with.
  await runInStores(LocalDatabase, ['projects', ...owned], 'readwrite', async transaction => {
    if (andProject) await requestToPromise(transaction.objectStore('projects').delete(id));
    await Promise.all(owned.map(store => deleteByIndex(transaction.objectStore(store), 'projectId', id)));
  });
  // A transaction cannot span two databases, so this is a second one. When it fails, what the
  // first has deleted stays deleted.
  const known = Object.keys(LocalKnowledgeDatabase.stores);
  await runInStores(LocalKnowledgeDatabase, known, 'readwrite', async transaction => {
    await Promise.all(known.map(store => deleteByIndex(transaction.objectStore(store), 'projectId', id)));
  });
}
