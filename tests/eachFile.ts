// Runs in every test file.
import { afterAll, afterEach, vi } from 'vitest';
import { learned } from '../packages/engine-core/src/llm/learned.ts';

/** Base64: no word and no address of a test is that long. */
const PICTURE = /[\w+/=-]{1000,}/g;

// A test that fails over a screenshot would print it as thousands of lines of letters.
afterEach(({ task }) => {
  for (const error of task.result?.errors ?? []) {
    for (const [key, value] of Object.entries(error)) {
      if (typeof value === 'string') Object.assign(error, { [key]: value.replace(PICTURE, sayLength) });
    }
  }
});

const sayLength = (picture: string) => `[${picture.length} letters: ${picture.slice(0, 8)}…]`;

// Files that run in pages find what others have stored in the same browser.
if ('indexedDB' in globalThis) {
  localStorage.clear();
  // With the safety copies there, which would be taken for the rest of a damaged database.
  const { storageBuckets } = navigator as never as { storageBuckets: StorageBuckets };
  for (const name of await storageBuckets.keys()) await storageBuckets.delete(name);
  const databases = await indexedDB.databases();
  await Promise.all(databases.map(({ name = '' }) => deleteDatabase(name)));
}

interface StorageBuckets {
  keys(): Promise<string[]>;
  delete(name: string): Promise<void>;
}

function deleteDatabase(name: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.deleteDatabase(name);
    request.onsuccess = () => resolve();
    request.onerror = () => reject(request.error);
  });
}

// The next file may run in the same process.
afterAll(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
  for (const each of Object.values(learned)) each.clear();
});
