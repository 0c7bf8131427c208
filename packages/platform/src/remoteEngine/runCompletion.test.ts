/*
 * Checks on a fake clock that `RunCompletion` forgives a gap in time, but still reports a real
 * stall.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { RunCompletion } from './runCompletion.ts';

afterEach(() => {
  vi.useRealTimers();
});

test('an engine that nobody could hear, because the computer slept, has not fallen silent', async () => {
  vi.useFakeTimers();
  const work = { endEvent: 'run:completed', stallLimitMs: 120_000, readEnd: async () => undefined };
  const completion = new RunCompletion(work);
  const ended = vi.fn();
  void completion.ended.then(ended);
  completion.noteWork();
  // Moves the clock by an hour without firing the timer, which then runs far later than `LATE_MS`
  // allows and starts a second full wait.
  vi.setSystemTime(Date.now() + 3_600_000);
  await vi.advanceTimersByTimeAsync(120_000);
  expect(ended).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(120_000);
  expect(ended).toHaveBeenCalledWith({
    failure: expect.stringContaining('stalled after 120s'),
    isLost: false,
  });
});
