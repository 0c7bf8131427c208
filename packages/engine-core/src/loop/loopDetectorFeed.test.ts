/*
 * Checks which calls updateLoopDetector makes for a tool result, and in which order. The helper
 * replaces three methods of a real LoopDetector with recorders that write into one list, so a test
 * sees the order across the methods as well as their arguments. The progress bus is a mock of its
 * own and is asserted separately.
 */
import { expect, test, vi } from 'vitest';
import type { ToolCallResult } from '../contracts/loop.ts';
import { LoopDetector } from './loopDetector.ts';
import { updateLoopDetector } from './loopDetectorFeed.ts';

function feed(result: ToolCallResult, skipScreenContent = false, actionName?: string) {
  const recordDrainResult = vi.fn();
  const detector = new LoopDetector();
  const calls: unknown[][] = [];
  for (const name of ['updateUrl', 'updateScreenContent', 'recordDrainResult'] as const) {
    // The mock stands in for the real method, so the detector's own state plays no part in these
    // tests.
    vi.spyOn(detector, name).mockImplementation((...args: unknown[]) => void calls.push([name, ...args]));
  }
  updateLoopDetector(
    { loopGuards: { progressBus: { recordDrainResult } } },
    detector,
    result,
    skipScreenContent,
    actionName,
  );
  return { calls, recordDrainResult };
}

test('a browser action tells address, screen and backend', () => {
  const drain = { url: 'https://draw.test/', drainTimedOut: false };
  const { calls, recordDrainResult } = feed(
    {
      response: {},
      screenshotBase64: 'AAAA',
      loopDetectorUpdate: { ...drain, screenContent: 'canvas', screenshotSize: 4, canvasDominant: true },
    },
    false,
    'scroll_at',
  );
  expect(calls).toEqual([
    ['updateUrl', 'https://draw.test/'],
    ['updateScreenContent', 'canvas', 4, true, { pixelHash: expect.any(String) }],
    ['recordDrainResult', drain],
  ]);
  // Matches only because the feed builds a new object from the address and the drain outcome; the
  // whole update, with its screen fields, would not equal `drain`.
  expect(recordDrainResult).toHaveBeenCalledWith(drain);
});

test('what an action did not observe stays as it was', () => {
  const update = { url: '', screenContent: 'Login', screenshotSize: 9 };
  expect(feed({ response: {} }).calls).toEqual([]);
  // The empty address and the absent drain outcome leave the screen as the only thing to tell, and
  // the flag holds that back too.
  expect(feed({ response: {}, loopDetectorUpdate: update }, true, 'mobile_tap').calls).toEqual([]);
  expect(feed({ response: {}, loopDetectorUpdate: update }, false, 'mobile_tap').calls).toEqual([
    ['updateScreenContent', 'Login', 9, false, undefined],
  ]);
});
