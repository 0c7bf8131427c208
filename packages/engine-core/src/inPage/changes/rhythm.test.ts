/*
 * Feeds made-up times in milliseconds to a fresh Rhythm in each test; the order of calls matters,
 * because a call both answers and teaches the next.
 */
import { expect, test } from 'vitest';
import { Rhythm } from './rhythm.ts';

const SECOND = [1000, 2000, 3000, 4000];
const TICKER = [50, 100, 150, 200, 250, 300];

test.each([
  ['a clock ticks on', SECOND, 4700, 5000, true],
  ['a clock is set at the moment of the click', SECOND, 4700, 4705, false],
  ['a clock is set by the answer to a click', SECOND, 4100, 4250, false],
  ['a carousel is turned by hand', [5000, 10_000, 15_000], 18_900, 18_910, false],
  ['a busy machine holds up a ticker', TICKER, 310, 480, true],
  ['a place has long been still', TICKER, 5000, 5100, false],
  ['a place has changed once before', [300], 5000, 5100, false],
])('%s', (_, beats, input, change, isRoutine) => {
  const rhythm = new Rhythm();
  // Without any input each beat is unprompted; the first has no finite gap, so [300] teaches none.
  for (const beat of beats) rhythm.isRoutine(beat, Number.NEGATIVE_INFINITY);
  expect(rhythm.isRoutine(change, input)).toBe(isRoutine);
});

// At 200 ms nothing is remembered; at 1300 ms the gap of 2000 matches that between clicks and is
// dropped.
test.each([200, 1300])('the effects of repeated clicks are no rhythm of the page: after %i ms', delay => {
  const rhythm = new Rhythm();
  const clicks = [1000, 3000, 5000, 7000, 9000];
  expect(clicks.map(click => rhythm.isRoutine(click + delay, click))).not.toContain(true);
});

// Ticks lie 5000 apart but inputs 7200, 3600 and 5600, so the gaps are kept.
test('a clock is known by its ticks although somebody acts between them', () => {
  const rhythm = new Rhythm();
  const inputs = [1500, 8700, 12_300, 17_900];
  const ticks = [5000, 10_000, 15_000, 20_000];
  for (const [index, tick] of ticks.entries()) rhythm.isRoutine(tick, inputs[index]!);
  expect(rhythm.isRoutine(25_000, 24_700)).toBe(true);
});
