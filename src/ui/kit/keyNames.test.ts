/*
 * Passes the system in explicitly, so the expected names hold on whatever machine the tests run.
 */
import { expect, test } from 'vitest';
import { keyNames } from './keyNames.ts';

test.each([
  ['Mod+T', '⌘T', 'Ctrl+T'],
  ['Mod+Alt+←', '⌥⌘←', 'Ctrl+Alt+←'],
  ['Alt', '⌥', 'Alt'],
])('%s is named as the keyboard does', (keys, onMac, elsewhere) => {
  expect([keyNames(keys, true), keyNames(keys, false)]).toEqual([onMac, elsewhere]);
});
