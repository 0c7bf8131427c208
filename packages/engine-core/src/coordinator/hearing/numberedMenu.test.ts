/*
 * Checks how options are read from a message, which replies count as a pure pick among them, and
 * how the picks become a task.
 */
import { expect, test } from 'vitest';
import { buildMenuSelectionTask, extractNumberedMenu, resolveMenuSelection } from './numberedMenu.ts';

const MENU = 'What next?\n1. Test login\n2) Test signup\n **3. Test checkout**\nType a number.';

// "both" means the first two even of three options. The last reply is 61 characters once trimmed,
// one over the limit, so it picks nothing although its words are allowed.
test.each([
  ['1 and 3', [1, 3]],
  ['1 und 3', [1, 3]],
  ['1 и 3', [1, 3]],
  ['1和3', [1, 3]],
  ['1-3', [1, 2, 3]],
  ['3, 1', [1, 3]],
  ['both', [1, 2]],
  ['All of them!', [1, 2, 3]],
  ['the second one please', [2]],
  ['ok 2', [2]],
  ['Yes, all', [1, 2, 3]],
  ['all ok', undefined],
  ['1 and 2 ok', undefined],
  // Whoever says more than a pick has to be understood.
  ['2 is broken', undefined],
  ['go with 2', undefined],
  ['Кнопка 2 не работает', undefined],
  ['all but 2', undefined],
  ['4', undefined],
  ['two', undefined],
  ['ok', undefined],
  ['', undefined],
  [`1 ${'and 1 '.repeat(10)}`, undefined],
])('"%s" picks %j', (reply, picked) => {
  expect(resolveMenuSelection(MENU, reply)?.selectedIndices).toEqual(picked);
});

test('the task names what was picked, counted anew', () => {
  const selection = resolveMenuSelection(MENU, '1 and 3');
  expect(buildMenuSelectionTask(selection!)).toContain('\n1. Test login\n2. Test checkout');
});

// An option counts only if its number is the next expected: after Alpha that is 2, so Gamma is
// passed over and Beta taken.
test.each([
  ['1. Alpha\n3. Gamma\n2. Beta', ['Alpha', 'Beta']],
  ['1. Only one', undefined],
  ['2. Late\n3. Later', undefined],
  [undefined, undefined],
])('%j offers %j', (text, options) => expect(extractNumberedMenu(text)).toEqual(options));
