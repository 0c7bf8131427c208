import { atom, type SetStateAction, type WritableAtom } from 'jotai';
import { requestToPromise } from '../records/connection.ts';
import { runInStores } from '../records/database.ts';
import { UnfinishedDatabase } from '../records/localDatabase.ts';
import { readRecords } from '../records/recordStore.ts';
import { appStore } from './appStore.ts';

export type DurableRecords<Value> = Readonly<Record<string, Value | undefined>>;

export interface StoredRecord {
  kind: string;
  id: string;
  /** Absent when the record is gone. */
  value?: unknown;
}

/** By kind, then by id. */
const recordsAtom = atom<Readonly<Record<string, DurableRecords<unknown>>>>({});
const NONE: DurableRecords<never> = {};

/**
 * Small records, by id, that even a power cut must not take, such as what the user has written and not sent. Local
 * storage is no place for them: Chromium writes it to the disk seconds later, and after large changes an hour later.
 */
export function durableRecordsAtom<Value>(
  kind: string,
): WritableAtom<DurableRecords<Value>, [SetStateAction<DurableRecords<Value>>], void> {
  const ofKind = (all: Readonly<Record<string, DurableRecords<unknown>>>) =>
    (all[kind] ?? NONE) as DurableRecords<Value>;
  return atom(
    get => ofKind(get(recordsAtom)),
    (get, set, update) => {
      const before = ofKind(get(recordsAtom));
      const after = typeof update === 'function' ? update(before) : update;
      set(recordsAtom, all => ({ ...all, [kind]: after }));
      for (const id of Object.keys({ ...before, ...after })) {
        if (after[id] !== before[id]) save({ kind, id, value: after[id] });
      }
    },
  );
}

let otherWindows: BroadcastChannel | undefined;

/** Brings the records back. To be called before the first screen. */
export async function loadDurableRecords(): Promise<void> {
  otherWindows?.close();
  otherWindows = new BroadcastChannel(UnfinishedDatabase.name);
  otherWindows.onmessage = ({ data }: MessageEvent<StoredRecord>) => show(data);
  // The user has been told; what they write from now on is kept all the same.
  const stored = await readDurableRecords().catch(() => []);
  appStore.set(recordsAtom, {});
  stored.forEach(show);
}

export const readDurableRecords = (): Promise<StoredRecord[]> =>
  readRecords<StoredRecord>(UnfinishedDatabase, 'records');

function show({ kind, id, value }: StoredRecord): void {
  appStore.set(recordsAtom, all => {
    const { [id]: _before, ...others } = all[kind] ?? NONE;
    return { ...all, [kind]: value === undefined ? others : { ...others, [id]: value } };
  });
}

let unsaved = new Map<string, StoredRecord>();
let isSaving = false;
let saving = Promise.resolve();

/** Resolves when every change until now is stored, or the user has been told that it could not be. */
export const durableRecordsSaved = (): Promise<void> => saving;

function save(record: StoredRecord): void {
  unsaved.set(`${record.kind}/${record.id}`, record);
  otherWindows?.postMessage(record);
  if (!isSaving) saving = saveAll();
}

/** One write at a time, each with everything that has changed since the last: people type faster than disks write. */
async function saveAll(): Promise<void> {
  isSaving = true;
  // A message that goes back to its draft changes two records. They are saved together or not at all.
  await Promise.resolve();
  while (unsaved.size > 0) {
    const changes = unsaved;
    unsaved = new Map();
    try {
      await storeDurableRecords([...changes.values()]);
    } catch {
      // The user has been told. The next change takes these along.
      unsaved = new Map([...changes, ...unsaved]);
      break;
    }
  }
  isSaving = false;
}

export function storeDurableRecords(changes: readonly StoredRecord[]): Promise<void> {
  return runInStores(UnfinishedDatabase, ['records'], 'readwrite', async transaction => {
    const store = transaction.objectStore('records');
    for (const record of changes) {
      if (record.value === undefined) await requestToPromise(store.delete([record.kind, record.id]));
      else await requestToPromise(store.put(record));
    }
  });
}
