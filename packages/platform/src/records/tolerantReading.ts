import { requestToPromise } from './connection.ts';

/** Like `requestToPromise`, but its failure leaves the transaction usable. */
export function tolerant<T>(request: IDBRequest<T>): Promise<T> {
  request.addEventListener('error', event => {
    event.preventDefault();
    event.stopPropagation();
  });
  return requestToPromise(request);
}

export interface WholeRecords<T> {
  records: T[];
  /** How many could not be read. */
  damaged: number;
  failure?: unknown;
}

/** One damaged record must not hide the others, so when they cannot be read at once they are read one by one. */
export async function readWhole<T>(
  source: IDBObjectStore | IDBIndex,
  range?: IDBValidKey | IDBKeyRange,
  count?: number,
): Promise<WholeRecords<T>> {
  try {
    return { records: await tolerant<T[]>(source.getAll(range, count)), damaged: 0 };
  } catch (failure) {
    const store = source instanceof IDBIndex ? source.objectStore : source;
    const keys = await requestToPromise(source.getAllKeys(range, count));
    return { ...(await readEach<T>(store, keys)), failure };
  }
}

export async function readEach<T>(store: IDBObjectStore, keys: IDBValidKey[]): Promise<WholeRecords<T>> {
  const results = await Promise.allSettled(keys.map(key => tolerant<T>(store.get(key))));
  const records = results.flatMap(result => (result.status === 'fulfilled' ? [result.value] : []));
  const failure = results.find(result => result.status === 'rejected')?.reason;
  return { records, damaged: keys.length - records.length, failure };
}
