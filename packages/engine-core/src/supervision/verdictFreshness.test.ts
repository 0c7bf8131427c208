/*
 * Checks when a late supervisor verdict may still be applied and when two progress reports count
 * as an advance. The first test carries one snapshot through a changed action count and then a
 * progress mark, so its steps depend on their order. The table then compares prior and current
 * reports.
 */
import { expect, test } from 'vitest';
import type { TaskUnitProgress } from '../contracts/guards.ts';
import { hasTaskUnitDelta, SupervisorVerdictFreshness } from './verdictFreshness.ts';

test('a stop counts only for the very state it was given on, other advice until there is progress', () => {
  const freshness = new SupervisorVerdictFreshness();
  const snapshot = freshness.capture(12);
  expect(freshness.isCurrent(snapshot, 'block', 12)).toBe(true);
  expect(freshness.isCurrent(snapshot, 'block', 13)).toBe(false);
  expect(freshness.isCurrent(snapshot, 'redirect', 13)).toBe(true);
  freshness.recordProgress();
  expect(freshness.isCurrent(snapshot, 'redirect', 12)).toBe(false);
});

const progress = (done: number, delta_evidence = ''): TaskUnitProgress => ({
  unit: 'notes',
  done,
  total: 15,
  delta_evidence,
});

// Growth from 12 to 15 is enough by itself. At an equal count, evidence helps only on a canvas,
// and a blank string is no evidence. Without a prior report the count proves nothing, so 3 without
// evidence is no advance.
test.each([
  [progress(12), progress(15), false, true],
  [progress(12), progress(12, 'note 12 is longer'), false, false],
  [progress(12), progress(12, 'note 12 is longer'), true, true],
  [progress(12), progress(12, ' '), true, false],
  [null, progress(0, 'first note'), false, true],
  [null, progress(3), false, false],
  [progress(12), null, true, false],
])('from %j to %j (canvas: %s) is an advance: %s', (prior, current, canvas, advance) => {
  expect(hasTaskUnitDelta(prior, current, canvas)).toBe(advance);
});
