/*
 * Runs a work limit on a fake clock, across a standstill in the middle.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { afterWorkOf, noteStandstill } from './standstill.ts';

afterEach(() => {
  noteStandstill(false);
  vi.useRealTimers();
});

test('a limit of work does not run out while nobody can work', () => {
  vi.useFakeTimers();
  const ended = vi.fn();
  afterWorkOf(600, ended);
  vi.advanceTimersByTime(100);
  noteStandstill(true);
  vi.advanceTimersByTime(900);
  noteStandstill(false);
  // The timer finds 500 ms missed at 600 and 400 more at 1100, so the limit ends at 1500: 1490 is
  // too early, 1510 is past it.
  vi.advanceTimersByTime(490);
  expect(ended).not.toHaveBeenCalled();
  vi.advanceTimersByTime(20);
  expect(ended).toHaveBeenCalledOnce();
  afterWorkOf(600, ended)();
  vi.advanceTimersByTime(900);
  expect(ended).toHaveBeenCalledOnce();
});
