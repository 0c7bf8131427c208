/*
 * Pins down which tokens are replaced and what form the generated values take, with fixed
 * timestamps where the exact result matters.
 */
import { expect, test } from 'vitest';
import { newTimestamp, resolveTokens } from './textTokens.ts';

test.each([
  [0, 'a'],
  [25, 'z'],
  [26, 'ba'],
  [676, 'baa'],
  [-5, 'a'],
])('the timestamp %i in letters is %s', (timestamp, letters) => {
  // 676 is 26 squared, hence three letters; a negative number counts as 0.
  expect(resolveTokens('{{unique}}', timestamp)).toBe(letters);
});

test('every exact token is replaced, anything else in braces stays', () => {
  const text = 'u{{unique}}.{{timestamp}}@x.io {{unique}} {{ unique }} {{Timestamp}} {{unique-email}}';
  const rest = String.raw`\{\{ unique \}\} \{\{Timestamp\}\}`;
  // `\1` demands the same letters for both tokens. A bare number brings no address, so
  // `{{unique-email}}` stays.
  expect(resolveTokens(text, 1_790_000_000)).toMatch(
    new RegExp(String.raw`^u([a-z]{7})\.1790000000@x\.io \1 ${rest} \{\{unique-email\}\}$`),
  );
  const values = { timestamp: 1_790_000_000, email: 'qa+1@x.io' };
  expect(resolveTokens(text, values)).toMatch(/ qa\+1@x\.io$/);
});

test('runs that begin in the same moment have values of their own, always of the same length', () => {
  // Calls within one millisecond still differ, because the counter behind them moves on by at
  // least one each time.
  const values = Array.from({ length: 100 }, newTimestamp);
  expect(new Set(values).size).toBe(100);
  expect(values.every(value => /^[1-9]\d{9}$/.test(`${value}`))).toBe(true);
});
