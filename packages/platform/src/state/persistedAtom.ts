import { atom, type SetStateAction, type WritableAtom } from 'jotai';
import { appStore } from './appStore.ts';
import { showToast } from './toasts.ts';

/**
 * An atom that is still there after a restart. It lives in local storage, which is small and which every script of
 * the page can read: no secrets, and stored records only as copies for a quick start.
 */
export function persistedAtom<Value>(
  key: string,
  initial: Value,
): WritableAtom<Value, [SetStateAction<Value>], void> {
  // Read at once, because services need the value before any component is on the screen.
  const valueAtom = atom(parse(key, readText(key), initial));
  followOtherWindows(key, text => appStore.set(valueAtom, () => parse(key, text, initial)));

  return atom(
    get => get(valueAtom),
    (get, set, update) => {
      const before = get(valueAtom);
      set(valueAtom, update);
      const value = get(valueAtom);
      if (value !== before) writeText(key, JSON.stringify(value));
    },
  );
}

function readText(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    // Blocked by the browser's settings: the page works, it only forgets.
    return null;
  }
}

function parse<Value>(key: string, text: string | null, initial: Value): Value {
  if (text === null) return initial;
  try {
    const value: unknown = JSON.parse(text);
    if (hasShapeOf(initial, value)) return value as Value;
  } catch {
    // Same as a value of the wrong shape.
  }
  console.warn(`[store] "${key}" holds a damaged value and starts afresh`);
  return initial;
}

/** An older version or a half-written value must not bring down every screen that reads it. */
function hasShapeOf(initial: unknown, value: unknown): boolean {
  if (initial === null) return true;
  if (Array.isArray(initial)) return Array.isArray(value) && !value.includes(null);
  return value !== null && typeof value === typeof initial && !Array.isArray(value);
}

let refused = false;

/** A write that fails takes nothing from the screen: the value stays in memory, and the user learns of it once. */
function writeText(key: string, text: string): void {
  try {
    localStorage.setItem(key, text);
    refused = false;
  } catch (error) {
    console.error(`[store] "${key}" could not be saved:`, error);
    if (refused) return;
    refused = true;
    showToast(
      appStore,
      'Local storage is full. Nothing on the screen is lost, but the latest changes to tabs and settings may be missing after a restart.',
      { id: 'local-storage-full', kind: 'error', durationMs: 0 },
    );
  }
}

/** Without this, the window that writes last would bring back what the user has closed in another. */
function followOtherWindows(key: string, take: (text: string | null) => void): void {
  globalThis.window?.addEventListener('storage', event => {
    if (event.key === key) take(event.newValue);
  });
}
