/*
 * Fixes how the wording of checks and page outlines is read: whether a text carries a negation,
 * whether it claims that a certain target is gone, and whether an outline shows a failed load.
 * Most of the weight lies on lookalikes, where a negative word is present but says nothing about
 * the target. In the first table each text goes through two functions with the same target, and
 * there a row that is absent is also marked, but not the other way round.
 */
import { expect, test } from 'vitest';
import {
  checkTextAssertsAbsence,
  checkTextHasNegation,
  stepCarriesNegationOrAbsenceMarker,
  textCarriesNegationOrAbsenceMarker,
} from './absence.ts';
import { snapshotShowsLoadFailure } from './loadFailure.ts';

// Words that belong to the target itself do not mark a text: a banner that says "No results" is
// unmarked when that is the target. Absence asks for more than a marker. "Lamp stays listed and
// the other items are not shown" is marked, but the lamp is there, and "no longer hidden" turns
// two negatives into presence.
test.each<[string, string, { marked: boolean; absent: boolean }]>([
  ['Verify the banner says No results', 'No results', { marked: false, absent: false }],
  ['Verify the banner says No results', '', { marked: true, absent: false }],
  ['Click Close', '', { marked: true, absent: false }],
  ['Click Close', 'Close', { marked: false, absent: false }],
  ['Verify the item is no longer listed', 'Blue shirt', { marked: true, absent: true }],
  ['Completes in no longer than 5 minutes', 'Done', { marked: true, absent: false }],
  ['The list shows zero results', 'Lamp', { marked: true, absent: false }],
  ['Coupon is removed', 'Coupon removed', { marked: true, absent: false }],
  ['Order isnt shown', 'Lamp', { marked: true, absent: true }],
  ['The panel is no longer hidden', 'Filters', { marked: true, absent: false }],
  ['The items do not disappear after a reload', 'Lamp', { marked: true, absent: false }],
  ['The form is not submitted', 'Name', { marked: true, absent: false }],
  ['Lamp stays listed and the other items are not shown', 'Lamp', { marked: true, absent: false }],
  ['Der Artikel wird nicht mehr angezeigt', 'Lampe', { marked: true, absent: true }],
  ['Die Lampe ist nicht mehr im Warenkorb', 'Lampe', { marked: true, absent: true }],
  // A pinned value that the check does not name is there, whatever else is not.
  ['No error is shown and the total is displayed', '€54.00', { marked: true, absent: false }],
  ['The total without shipping is shown', '€54.00', { marked: true, absent: false }],
  ['The cart is empty and shows a hint', 'Start shopping', { marked: true, absent: false }],
  ['The filter no longer hides the lamp', 'Lamp', { marked: true, absent: false }],
  ['The order is listed at https://shop.test/closed/no', '', { marked: false, absent: false }],
])('%s (%s)', (text, target, { marked, absent }) => {
  expect(textCarriesNegationOrAbsenceMarker(text, target)).toBe(marked);
  expect(checkTextAssertsAbsence(text, target)).toBe(absent);
});

test('a step is marked by any of its checks', () => {
  // Neither the text of the step nor its first check has a negation, so the test fails if the
  // later checks are not read.
  const step = { text: 'Look at the list', criteria: [{ check: 'Lamp' }, { check: 'Nothing else' }] };
  expect(stepCarriesNegationOrAbsenceMarker(step, 'Lamp')).toBe(true);
});

// A word inside an address does not negate, as in `/not/here`, but one before it does. "No." ahead
// of a number is an abbreviation.
test.each([
  ["The menu doesn't lead to https://shop.test/admin", true],
  ['The link leads to any page other than https://shop.test/admin', true],
  ['The link leads to https://shop.test/not/here', false],
  ['Invoice No. 17 is shown', false],
])('%s: negated %s', (text, isNegated) => {
  expect(checkTextHasNegation(text)).toBe(isNegated);
});

// The last three rows must not count as failures: "available" without its "un", an error named
// only in the address of a link, and the digits 500 inside €1500 beside the word "status".
test.each([
  ['- alert: Error 503', true],
  ['- heading "Something went wrong"', true],
  ["- paragraph: We can't reach the server", true],
  ['- alert: Es ist ein Fehler aufgetreten', true],
  ['- alert: Die Seite konnte leider nicht geladen werden', true],
  ['- alert: Une erreur est survenue', true],
  ['- status: Service available', false],
  ['- link "Help":\n  - /url: /server error', false],
  ['- cell "€1500 status"', false],
])('%s: a failure %s', (page, isFailure) => {
  expect(snapshotShowsLoadFailure(page)).toBe(isFailure);
});
