/*
 * Checks which marker counts as current just before, between and ahead of the markers.
 */
import { expect, test } from 'vitest';
import { markerAt } from './videoMarkers.ts';

test('a player that was sent to an action tells of that action, though it stands a microsecond before it', () => {
  const markers = [300, 1203].map(timestamp => ({ timestamp, actionName: 'click_at', label: 'Pay' }));
  // 1.202999 plus the rounding of 0.001 is 1.203999, which reaches the marker at 1.203.
  expect(markerAt(markers, 1.202999)).toBe(markers[1]);
  expect(markerAt(markers, 1.1)).toBe(markers[0]);
  expect(markerAt(markers, 0.1)).toBeUndefined();
});
