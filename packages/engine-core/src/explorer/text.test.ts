/*
 * Pins down by example how texts are reduced before they are compared or shown, down to the empty
 * and missing ones.
 */
import { expect, test } from 'vitest';
import {
  discoveryAreaKey,
  fuzzyMatch,
  normalizeObservationCoverageText,
  redactPII,
  stableFieldFillFragment,
} from './text.ts';

test.each([
  ['https://Shop.test/Cart//?item=1#top', 'https://shop.test/cart'],
  ['https://shop.test/#/cart/', 'https://shop.test#/cart'],
  [' Settings: Billing ', 'settings: billing'],
  ['  ', undefined],
])('the area %j has the key %j', (raw, key) => {
  expect(discoveryAreaKey(raw)).toBe(key);
});

test('texts are compared and shown without what does not matter', () => {
  expect(redactPII('Log in as [REDACTED]  now\n\n ')).toBe('Log in as now');
  // Paragraphs of a task, and texts that are to be entered as they stand.
  expect(redactPII('Test it.\n\nEnter "a  b"')).toBe('Test it.\n\nEnter "a  b"');
  expect(redactPII(undefined)).toBe('');
  // Words of one or two letters are dropped, so only "the", "login" and "page" are looked for.
  expect(fuzzyMatch('the LOGIN page of it', 'The page for the Login')).toBe(true);
  // Here no word is left, and that counts as no match even for equal texts.
  expect(fuzzyMatch('of it', 'of it')).toBe(false);
  expect(stableFieldFillFragment('Enter Anna in the name field!..')).toBe('Anna in the name field');
  expect(normalizeObservationCoverageText(' “Ｐro”  costs 9 € /  month ')).toBe('"pro" costs 9 €/month');
});
