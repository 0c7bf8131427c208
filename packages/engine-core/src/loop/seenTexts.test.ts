/*
 * Checks that SeenTexts calls each text new just once, even while 20,000 of them make its table
 * grow from 1,024 to 32,768 places.
 */
import { expect, test } from 'vitest';
import { SeenTexts } from './seenTexts.ts';

test('of thousands of texts that are nearly the same, each is new once', () => {
  const seen = new SeenTexts();
  const countNew = () =>
    Array.from({ length: 20_000 }, (_, index) => seen.add(`Product ${index}`)).filter(Boolean).length;
  expect(countNew()).toBe(20_000);
  expect(countNew()).toBe(0);
  expect([seen.add(''), seen.add('')]).toEqual([true, false]);
  seen.clear();
  expect(countNew()).toBe(20_000);
});
