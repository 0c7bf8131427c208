import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { compareNewestFirst } from '../bridge/webClient.ts';
import { requestToPromise } from './connection.ts';
import { readEach, readWhole, type WholeRecords } from './tolerantReading.ts';

/** Each run has a record of its messages beside it. Its key is the run's own with this behind it. */
export const MESSAGES = '#messages';
const isRunKey = (key: IDBValidKey): boolean => !String(key).endsWith(MESSAGES);

/** More than one screen wants of a plan at a time. */
const FEW = 200;

/** Pieces to read before giving up: the runs of a small project lie far apart among those of others. */
const PIECES = 3;

/**
 * The newest runs of a plan or a project, newest first, read in a few large pieces: one request for each run takes
 * several times as long. Undefined when that does not pay.
 */
export async function readNewestRuns(
  store: IDBObjectStore,
  owner: 'testPlanId' | 'projectId',
  id: string,
  count: number,
): Promise<WholeRecords<TestPlanV2Run> | undefined> {
  const ofOwner = store.index(owner);
  if (owner === 'testPlanId') {
    const whole = await readWhole<TestPlanV2Run>(ofOwner, id, FEW + 1);
    if (whole.records.length > FEW) return undefined;
    return { ...whole, records: whole.records.sort(compareNewestFirst).slice(0, count) };
  }
  const keys = await requestToPromise(ofOwner.getAllKeys(id, count));
  if (keys.length < count) {
    const whole = await readEach<TestPlanV2Run>(store, keys.filter(isRunKey));
    return { ...whole, records: whole.records.sort(compareNewestFirst) };
  }

  const byAge = store.index('createdAt');
  const found: WholeRecords<TestPlanV2Run> = { records: [], damaged: 0 };
  let end: IDBValidKey | undefined;
  for (let piece = 0; piece < PIECES; piece++) {
    const missing = count - found.records.length;
    const start = await timeOfNth(byAge, piece === 0 ? missing : 2 * missing, end);
    const whole = await readWhole<TestPlanV2Run>(byAge, between(start, end));
    found.records.push(...whole.records.filter(run => run[owner] === id).sort(compareNewestFirst));
    found.damaged += whole.damaged;
    found.failure ??= whole.failure;
    if (found.records.length >= count || start === undefined) {
      return { ...found, records: found.records.slice(0, count) };
    }
    end = start;
  }
  return undefined;
}

/** When the nth newest record before `end` was made. Undefined when there are fewer. */
async function timeOfNth(byAge: IDBIndex, nth: number, end?: IDBValidKey): Promise<IDBValidKey | undefined> {
  const request = byAge.openKeyCursor(between(undefined, end), 'prev');
  const newest = await requestToPromise(request);
  if (!newest || nth === 1) return newest?.key;
  const skipped = new Promise<IDBCursor | null>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
  newest.advance(nth - 1);
  return (await skipped)?.key;
}

/** From `start` until just before `end`; everything without them. */
function between(start?: IDBValidKey, end?: IDBValidKey): IDBKeyRange | undefined {
  if (start !== undefined && end !== undefined) return IDBKeyRange.bound(start, end, false, true);
  if (start !== undefined) return IDBKeyRange.lowerBound(start);
  return end === undefined ? undefined : IDBKeyRange.upperBound(end, true);
}
