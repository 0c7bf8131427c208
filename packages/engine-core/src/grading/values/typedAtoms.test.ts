/*
 * Checks both halves of typed grading: which single value a check text names, and how an observed
 * text compares with such a value. Doubt has its own answer in each, null in the first and
 * "abstain" in the second.
 */
import { expect, test } from 'vitest';
import { compareTyped } from './compareTyped.ts';
import { recognizeTypedAtom } from './typedAtoms.ts';

// Numbers stay as written, while "UK" becomes the country's display name. "Ticket 3 days old"
// keeps its number because a unit follows; "Order #1042" only points at a thing.
test.each([
  ['The billing country is Germany', 'Germany'],
  ['Shows the UK flag', 'United Kingdom'],
  ['Prices are shown in EUR', 'EUR'],
  ['Price shows € and Germany', null],
  ['Total is 1,234.56', '1,234.56'],
  ['The total is €42', '€42'],
  ['Total is not 42', null],
  ["The link doesn't lead to https://shop.test/42", null],
  ['Badge shows 3 or more', null],
  ['Shipping to CA', null],
  ['Row 3 is highlighted', null],
  ['The 2nd row is highlighted', null],
  ['Order #1042 is listed', null],
  ['Invoice No. 17 is shown', null],
  ['Reference 123456 is listed', null],
  ['Ticket 3 days old', '3 days'],
  ['Step 2 shows 5 items', null],
  ['Total 1234567.89', '1234567.89'],
  ['At least 3 results are listed', null],
  ['After saving, the badge shows 3', '3'],
])('"%s" names %s', (check, value) => {
  expect(recognizeTypedAtom(check)?.value ?? null).toBe(value);
});

// "$" might be Canadian or American, so it abstains for USD but contradicts EUR. "1.234" may be a
// thousand or a fraction.
test.each([
  ['Ships from France', 'Germany', 'country', 'mismatch'],
  ['Germany and Austria', 'Germany', 'country', 'abstain'],
  ['Munich', 'Bavaria', 'country', 'abstain'],
  ['50 EUR', '€', 'currency', 'match'],
  ['$5', 'USD', 'currency', 'abstain'],
  ['$5', 'EUR', 'currency', 'mismatch'],
  ['$50 CAD', 'CAD', 'currency', 'match'],
  ['złożone 5', 'EUR', 'currency', 'abstain'],
  ['Total 1,234.56', '1.234,56', 'number', 'match'],
  ['3 items', '5', 'number', 'mismatch'],
  ['none', '5', 'number', 'abstain'],
  ['1.234', '1234', 'number', 'abstain'],
  ['Saved', 'Saved', 'literal', 'abstain'],
] as const)('%s for %s (%s): %s', (observed, expected, matchType, answer) => {
  expect(compareTyped(observed, expected, matchType)).toBe(answer);
});
