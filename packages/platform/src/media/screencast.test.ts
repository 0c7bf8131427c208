/*
 * Tests ScreencastService on a fake host whose frames are sent by hand. The service subscribes to
 * the host once, in its constructor, and the fake keeps that callback so that show can play the
 * part of the host for any session.
 */
import type { DesktopAPI } from '@zorvanta/shared/channels';
import { afterEach, expect, test, vi } from 'vitest';
import { ScreencastService } from './screencast.ts';

afterEach(() => void vi.useRealTimers());

function fakeHost() {
  let show: Parameters<DesktopAPI['screencast']['onFrame']>[0] = () => {};
  const start = vi.fn(async (_sessionId: string) => {});
  const screencast = new ScreencastService({
    start,
    stop: async () => {},
    onFrame: callback => {
      show = callback;
      return () => {};
    },
    onStarted: () => () => {},
    onStopped: () => () => {},
  });
  return {
    screencast,
    start,
    show: (sessionId: string, data: string) => show({ sessionId, data, timestamp: 5 }),
  };
}

test('an agent gets the pictures of its own browser, until it stops', async () => {
  const { screencast, show } = fakeHost();
  const seen: string[] = [];
  const forget = screencast.onFrame('a', ({ data }) => seen.push(data));
  screencast.onFrame('a', ({ data }) => seen.push(`also ${data}`));
  await screencast.startScreencast('a');
  show('a', '1');
  show('b', '2');
  forget();
  show('a', '3');
  await screencast.stopScreencast('a');
  show('a', '4');
  expect(seen).toEqual(['1', 'also 1', 'also 3']);
});

test('a browser that opens late, or anew, is shown as well', async () => {
  vi.useFakeTimers();
  const { screencast, start, show } = fakeHost();
  await screencast.startScreencast('a');
  // One start at once, then one at 1000 and one at 2000 ms, because no picture has come yet.
  await vi.advanceTimersByTimeAsync(2500);
  expect(start).toHaveBeenCalledTimes(3);
  show('a', 'first');
  await vi.advanceTimersByTimeAsync(20_000);
  expect(start).toHaveBeenCalledTimes(3);
  // The last picture came at 2500 ms. The look at 32,000 ms finds 29.5 seconds of silence and
  // waits; the one at 33,000 ms finds 30.5 and starts anew.
  await vi.advanceTimersByTimeAsync(12_000);
  expect(start.mock.calls.length).toBeGreaterThan(3);
  await screencast.stopScreencast('a');
  start.mockClear();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(start).not.toHaveBeenCalled();
});
