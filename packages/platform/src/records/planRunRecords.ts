// How runs lie in their store. A run's messages lie beside it under a key of their own, because a project has thousands
// of runs and lists show none of their messages. Records of older versions have everything in one piece.
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { requestToPromise } from './connection.ts';
import { type EntityQuery, selectRecords } from './entityRepositories.ts';
import { MESSAGES, readNewestRuns } from './newestRuns.ts';
import { tellDamaged } from './recordStore.ts';
import { readEach, tolerant, type WholeRecords } from './tolerantReading.ts';
import { wholeRecord } from './wholeRecords.ts';

const messagesId = (runId: string) => `${runId}${MESSAGES}`;

export async function readRun(store: IDBObjectStore, id: string): Promise<TestPlanV2Run | null> {
  const [run, beside] = await Promise.all([
    requestToPromise<TestPlanV2Run | undefined>(store.get(id)),
    // The verdict counts without them.
    tolerant<Pick<TestPlanV2Run, 'messages'> | undefined>(store.get(messagesId(id))).catch(() => undefined),
  ]);
  if (!run) return null;
  return wholeRecord(store.name, beside ? { ...run, messages: beside.messages } : run);
}

/** A run without the field `messages`, as lists give it, leaves the stored ones alone. */
export async function writeRun(store: IDBObjectStore, run: TestPlanV2Run): Promise<void> {
  const { messages, ...rest } = run;
  await Promise.all([
    requestToPromise(store.put(rest)),
    // The project's id lets them go with the project.
    messages && requestToPromise(store.put({ id: messagesId(run.id), projectId: run.projectId, messages })),
  ]);
}

export async function deleteRun(store: IDBObjectStore, id: string): Promise<void> {
  await Promise.all([id, messagesId(id)].map(key => requestToPromise(store.delete(key))));
}

const INDEXES = ['testPlanId', 'projectId'] as const;

/** Newest first. Reads only the runs that are wanted, wherever it can tell without reading the others. */
export async function listRuns(store: IDBObjectStore, query: EntityQuery = {}): Promise<TestPlanV2Run[]> {
  const { limit, offset = '0', ...wanted } = query;
  const index = INDEXES.find(name => wanted[name] !== undefined);
  const isDecidedByKeys = Object.keys(wanted).every(name => name === index);
  const start = Number(offset);
  const end = limit && isDecidedByKeys ? start + Number(limit) : undefined;
  const newest = index && end ? await readNewestRuns(store, index, wanted[index]!, end) : undefined;
  const found = newest ?? (await readByKeys(store, index, wanted, end));
  const records = found.records.map(run => wholeRecord(store.name, run));
  const { damaged, failure } = found;
  if (failure) tellDamaged(damaged, records.length + damaged, failure);
  return isDecidedByKeys ? records.slice(start) : selectRecords(records, query);
}

/** Up to the run at `end`, newest first. */
async function readByKeys(
  store: IDBObjectStore,
  index: (typeof INDEXES)[number] | undefined,
  wanted: EntityQuery,
  end: number | undefined,
): Promise<WholeRecords<TestPlanV2Run>> {
  const [byAge, ofIndex] = await Promise.all([
    requestToPromise(store.index('createdAt').getAllKeys()),
    index ? requestToPromise(store.index(index).getAllKeys(wanted[index])) : undefined,
  ]);
  const own = ofIndex && new Set(ofIndex);
  const keys = byAge.reverse().filter(key => !own || own.has(key));
  return readEach(store, keys.slice(0, end));
}
