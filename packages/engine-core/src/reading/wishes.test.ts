/*
 * Runs `isWishedAt` on the first place of each amount that a sentence holds.
 */
import { expect, test } from 'vitest';
import { isWishedAt } from './wishes.ts';

test.each([
  ['The total should be €54 rather than €18', ['€54']],
  ['The total is €18 instead of €54', ['€54']],
  ['Expected: a total of €54. Actual: €18', ['€54']],
  ['The total ought to be €54, but it shows €18', ['€54']],
  ['It shows €18; €54 was expected', ['€54']],
  ['Statt 54 € zeigt die Seite 18 €, richtig wären 54 €', ['54 €']],
  ['The total shows €54 and €18', []],
])('%s', (text, wished) => {
  // Spellings that the text lacks drop out here, as `indexOf` would give -1 for them and a
  // senseless span.
  const amounts = ['€54', '€18', '54 €', '18 €'].filter(amount => text.includes(amount));
  expect(
    amounts.filter(amount => isWishedAt(text, text.indexOf(amount), text.indexOf(amount) + amount.length)),
  ).toEqual(wished);
});
