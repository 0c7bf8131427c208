import { expect, test } from 'vitest';
import { compareTyped } from './compareTyped.ts';
import { citedValueForType, explainTypedAtomVeto, recognizeTypedAtom } from './typedAtoms.ts';

test.each([
  ['The billing country is Germany', 'Germany', null],
  ['Shows the UK flag', 'United Kingdom', null],
  ['Prices are shown in EUR', 'EUR', null],
  ['Price shows € and Germany', null, null],
  ['Total is 1,234.56', '1,234.56', null],
  ['The total is €42', '€42', null],
  ['Total is not 42', null, null],
  ["The link doesn't lead to https://shop.test/42", null, null],
  ['Badge shows 3 or more', null, 'disjunction'],
  ['Shipping to CA', null, 'country_ambiguity'],
  ['Row 3 is highlighted', null, 'selector'],
  ['The 2nd row is highlighted', null, 'selector'],
  ['Order #1042 is listed', null, 'identifier'],
  ['Invoice No. 17 is shown', null, 'identifier'],
  ['Reference 123456 is listed', null, 'identifier'],
  ['Ticket 3 days old', '3 days', null],
  ['Step 2 shows 5 items', null, null],
  ['Total 1234567.89', '1234567.89', null],
  ['At least 3 results are listed', null, null],
  ['After saving, the badge shows 3', '3', null],
])('"%s" names %s (%s)', (check, value, veto) => {
  expect(recognizeTypedAtom(check)?.value ?? null).toBe(value);
  expect(explainTypedAtomVeto(check)).toBe(veto);
});

test('a text with several values cites none', () => {
  expect(citedValueForType('42 and 42', 'number')).toBe('42');
  expect(citedValueForType('Total 42 and 43', 'number')).toBeNull();
  expect(citedValueForType('€50 or £40', 'currency')).toBeNull();
  expect(citedValueForType('42', 'url')).toBeNull();
});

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
