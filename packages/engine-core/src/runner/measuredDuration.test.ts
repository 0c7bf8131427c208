/*
 * Pins down how milliseconds become text: 59,500 round up to 60 seconds, hence "1m".
 */
import { expect, test } from 'vitest';
import { formatMeasuredDuration } from './measuredDuration.ts';

test.each([
  [-1, '0s'],
  [59_400, '59s'],
  [59_500, '1m'],
  [125_000, '2m 05s'],
  [3_600_000, '60m'],
])('%i ms are %s', (milliseconds, text) => {
  expect(formatMeasuredDuration(milliseconds)).toBe(text);
});
