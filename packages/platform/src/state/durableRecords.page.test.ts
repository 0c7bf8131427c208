/*
 * Checks that a change to durable records reaches the database while another connection keeps the
 * safety copy busy. The test stores one note, occupies the copy, then reads the database itself
 * after each further change.
 */
import { expect, onTestFinished, test } from 'vitest';
import { requestToPromise } from '../records/connection.ts';
import { UnfinishedDatabase } from '../records/localDatabase.ts';
import { appStore } from './appStore.ts';
import {
  durableRecordsAtom,
  durableRecordsSaved,
  loadDurableRecords,
  readDurableRecords,
} from './durableRecords.ts';

const notesAtom = durableRecordsAtom<string>('notes');

const storedNote = async () => (await readDurableRecords()).find(({ kind }) => kind === 'notes')?.value;

/** As another window does that writes much: whoever comes later waits. */
async function occupySafetyCopy(): Promise<void> {
  const { storageBuckets } = navigator as unknown as {
    storageBuckets: { open(name: string): Promise<{ indexedDB: IDBFactory }> };
  };
  const { indexedDB: copies } = await storageBuckets.open('safety-copy');
  const database = await requestToPromise(copies.open(UnfinishedDatabase.name));
  const records = database.transaction('records', 'readwrite').objectStore('records');
  let isOver = false;
  const goOn = () => {
    // Each count that succeeds asks for the next, so the transaction never runs out of requests
    // and cannot commit. Until it ends, other transactions on this store have to wait.
    if (!isOver) records.count().onsuccess = goOn;
  };
  goOn();
  onTestFinished(() => {
    isOver = true;
    database.close();
  });
}

test('what the user writes is stored before the safety copy of an earlier change is made', async () => {
  await loadDurableRecords();
  appStore.set(notesAtom, { note: 'L' });
  await durableRecordsSaved();
  await occupySafetyCopy();
  // The second text is the real proof: it is written only once the save of the first has stopped
  // waiting.
  for (const text of ['Lo', 'Look']) {
    appStore.set(notesAtom, { note: text });
    // Chromium ends what stands in the way of others, but not so soon.
    await expect.poll(storedNote, { timeout: 3000 }).toBe(text);
  }
});
