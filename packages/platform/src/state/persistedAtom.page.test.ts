/*
 * Checks in a page that atoms of persistedAtom come back from local storage, outlast a full
 * storage, drop damaged values and follow other windows. All tests share one store and one
 * storage, so stored values and toasts are cleared before each.
 */
import { beforeEach, expect, test } from 'vitest';
import { appStore } from './appStore.ts';
import { persistedAtom } from './persistedAtom.ts';
import { toastsAtom } from './toasts.ts';

beforeEach(() => {
  localStorage.clear();
  appStore.set(toastsAtom, []);
});

test('a value is there again after a restart', () => {
  appStore.set(persistedAtom<string[]>('list', []), list => [...list, 'a']);
  expect(appStore.get(persistedAtom<string[]>('list', []))).toEqual(['a']);
});

test('a full storage takes nothing from the screen, and the user is told once', () => {
  const tabs = persistedAtom<string[]>('tabs', []);
  const plans = persistedAtom<string[]>('plans', []);
  // Five million characters is all that the browser gives.
  localStorage.setItem('filler', 'x'.repeat(5 * 1024 * 1024 - 'filler'.length - 50));

  // The filler leaves room for fifty characters, and these values have more than five hundred
  // each, so neither can be stored.
  appStore.set(tabs, ['first'.repeat(100)]);
  appStore.set(plans, ['second'.repeat(100)]);
  // A screen that comes back reads the value anew.
  appStore.sub(tabs, () => {})();
  appStore.sub(tabs, () => {});

  expect(appStore.get(tabs)).toEqual(['first'.repeat(100)]);
  expect(appStore.get(toastsAtom)).toMatchObject([{ kind: 'error', message: /storage is full/ }]);

  // The next change stores the whole list, so the entry that found no room earlier is saved along
  // with the new one.
  localStorage.removeItem('filler');
  appStore.set(tabs, list => [...list, 'third']);
  expect(JSON.parse(localStorage.getItem('tabs')!)).toHaveLength(2);
});

test.each(['{"half', 'null', '{"a":1}', '"text"', '[null]'])('a damaged value (%s) starts afresh', stored => {
  localStorage.setItem('damaged', stored);
  expect(appStore.get(persistedAtom<string[]>('damaged', []))).toEqual([]);
});

test('what another window changes shows here, and is not overwritten by an older value', () => {
  const projects = persistedAtom<string[]>('projects', []);
  // Browsers send this event only to the other windows, so the test sends it itself. Local storage
  // is not touched: the value can come only from the event.
  window.dispatchEvent(new StorageEvent('storage', { key: 'projects', newValue: '["from there"]' }));
  appStore.set(projects, list => [...list, 'from here']);
  expect(appStore.get(projects)).toEqual(['from there', 'from here']);
});
