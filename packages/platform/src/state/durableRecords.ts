import { atom, type SetStateAction, type WritableAtom } from 'jotai';
import { joinOtherWindows } from '../bridge/otherWindows.ts';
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
/** By kind. */
const keepingOwn = new Map<string, (changed: unknown, own: unknown) => unknown>();

/**
 * Small records, by id, that even a power cut must not take, such as what the user has written and not sent. Local
 * storage is no place for them: Chromium writes it to the disk seconds later, and after large changes an hour later.
 * `keepOwn` puts what only this window decides into a record that another window has changed.
 */
export function durableRecordsAtom<Value>(
  kind: string,
  keepOwn?: (changed: Value, own: Value) => Value,
): WritableAtom<DurableRecords<Value>, [SetStateAction<DurableRecords<Value>>], void> {
  if (keepOwn) keepingOwn.set(kind, keepOwn as (changed: unknown, own: unknown) => unknown);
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
  otherWindows = joinOtherWindows(UnfinishedDatabase.name, (record: StoredRecord) => show(withOwn(record)));
  // The user has been told; what they write from now on is kept all the same.
  const stored = await readDurableRecords().catch(() => []);
  appStore.set(recordsAtom, {});
  stored.forEach(show);
  for (const change of takeUnstored()) {
    show(change);
    save(change);
  }
  window.addEventListener('pagehide', leaveUnstored);
}

/** Even a page that goes away can write there, and the same window finds it when it is loaded anew. */
function leaveUnstored({ persisted }: PageTransitionEvent): void {
  const changes = [...new Map([...writing, ...unsaved]).values()];
  // A page that may come back stores them then.
  if (changes.length > 0 && !persisted)
    sessionStorage.setItem(UnfinishedDatabase.name, JSON.stringify(changes));
}

function takeUnstored(): StoredRecord[] {
  try {
    const changes = sessionStorage.getItem(UnfinishedDatabase.name);
    sessionStorage.removeItem(UnfinishedDatabase.name);
    return JSON.parse(changes ?? '[]');
  } catch {
    // A browser may keep nothing for this page.
    return [];
  }
}

export const readDurableRecords = (): Promise<StoredRecord[]> =>
  readRecords<StoredRecord>(UnfinishedDatabase, 'records');

function withOwn(record: StoredRecord): StoredRecord {
  const { kind, id, value } = record;
  const own = appStore.get(recordsAtom)[kind]?.[id];
  const keepOwn = keepingOwn.get(kind);
  return keepOwn && value !== undefined && own !== undefined
    ? { ...record, value: keepOwn(value, own) }
    : record;
}

function show({ kind, id, value }: StoredRecord): void {
  appStore.set(recordsAtom, all => {
    const { [id]: _before, ...others } = all[kind] ?? NONE;
    return { ...all, [kind]: value === undefined ? others : { ...others, [id]: value } };
  });
}

let unsaved = new Map<string, StoredRecord>();
let writing: typeof unsaved = new Map();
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
    writing = unsaved;
    unsaved = new Map();
    try {
      // Until it is stored, a text stands nowhere but in this page. So the next write waits for no safety copy.
      await new Promise<void>((resolve, reject) => {
        storeDurableRecords([...writing.values()], resolve).catch(reject);
      });
    } catch {
      // The user has been told. The next change takes these along.
      unsaved = new Map([...writing, ...unsaved]);
      break;
    }
  }
  writing = new Map();
  isSaving = false;
}

/** `onStored` is called before the safety copy is made. */
export function storeDurableRecords(changes: readonly StoredRecord[], onStored?: () => void): Promise<void> {
  const write = async (transaction: IDBTransaction) => {
    const store = transaction.objectStore('records');
    for (const record of changes) {
      if (record.value === undefined) await requestToPromise(store.delete([record.kind, record.id]));
      else await requestToPromise(store.put(record));
    }
  };
  return runInStores(UnfinishedDatabase, ['records'], 'readwrite', write, onStored);
}
