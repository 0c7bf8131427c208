/*
 * Runs tables of typed and shown text through both checks, one for fields with masks and one for
 * editors.
 */
import { expect, test } from 'vitest';
import { editorKeepsText, keepsText } from './keepsText.ts';

// "12.50" has a sign after two digits and "1250" has none, so it fails. "!!!" fails because no
// letters or digits are left to compare.
test.each([
  ['5551234567', '(555) 123-4567', true],
  ['4111 1111 1111 1111', '4111111111111111', true],
  ['01.02.2026', '01/02/2026', true],
  ['170123456', '+49 170 123456', true],
  ['1234.5', '$1,234.5', true],
  ['€12.50', '12.50 €', true],
  ['promo-5', 'PROMO-5', true],
  ['12.50', '1250', false],
  ['-5', '5', false],
  ['2025-11-03', '20/25/1103', false],
  ['11/3/2025', '11/32/025', false],
  ['-5.0', '5.0', false],
  ['two words', 'twowords', false],
  ['new', 'oldnew', false],
  ['!!!', '???', false],
])('"%s" shown as "%s": %s', (typed, shown, keeps) => {
  expect(keepsText(typed, shown)).toBe(keeps);
});

// "OneTwo" has all the letters but has lost the line break.
test.each([
  ['**Bold** words', 'Bold words', true],
  ['One\nTwo', 'One\n\nTwo', true],
  ['One\nTwo', 'OneTwo', false],
  ['First and more', 'more', false],
])('an editor that shows "%s" as "%s": %s', (typed, shown, keeps) => {
  expect(editorKeepsText(typed, shown)).toBe(keeps);
});
