/*
 * Pins down which amounts a claim says are shown, whether page text holds an amount in another
 * notation, and when a labelled amount on the page contradicts the claim.
 */
import { expect, test } from 'vitest';
import { amountsSaidToBeShown, findRightAmount, showsAmount } from './shownAmounts.ts';

// In the third claim €78.00 stands before "instead of", but "add up" ahead of it rules it out.
test.each([
  ['The total is €30.00 instead of €78.00.', ['€30.00']],
  ['The summary shows $12, but three mugs cost $54.', ['$12']],
  ['The lines add up to €78.00 instead of the shown €30.00', []],
  ['It should be 54 € rather than 18 €', []],
  ['The discount of €5 is missing', []],
])('%s', (claim, amounts) => {
  expect(amountsSaidToBeShown(claim)).toEqual(amounts);
});

test.each([
  ['- text: Total €30.00', '€30', true],
  ['- definition: 1.234,50 €', '€1,234.50', true],
  ['- cell "49"', '$49.00', true],
  ['- definition: €130.00', '€30.00', false],
  ['- text: Send it back within 30 days', '€30.00', false],
  ['- definition: €30.50', '€30', false],
])('%s shows %s: %s', (page, amount, isShown) => {
  expect(showsAmount(page, amount)).toBe(isShown);
});

// The lamps have €145.00 next to them, the very amount called wrong, so the label named before the
// amounts has to decide.
test.each([
  'The total shows €145.00 instead of €435.00 for three lamps.',
  'The total should be €435.00, but it shows €145.00.',
  'Expected: a total of €435.00. Actual: €145.00.',
])('the page refutes "%s"', claim => {
  const page = ['Lamps', '€145.00', 'Total', '€435.00'];
  expect(findRightAmount(claim, page)).toEqual({ label: 'Total', amount: '€435.00' });
});

// €435.00 also follows "Remove", which the claim does not name, so only the line after "Total"
// counts.
test.each([
  ['€435.00', { label: 'Total', amount: '€435.00' }],
  ['€145.00', undefined],
])('a total that is said to be €145 instead of €435, with %s on the page', (total, right) => {
  const page = ['€145.00 each', 'Remove', '€435.00', 'Total', total];
  expect(findRightAmount('The total shows €145.00 instead of €435.00.', page)).toEqual(right);
});
