/*
 * Runs PhoneScreencast together with the real PhoneCamera on a fake host and a fake clock. Session
 * a is subscribed from the outset and its pictures gather in seen, while takeScreenshot counts
 * what the phone was asked for. Each fakePhone has a device object of its own, and cameras are
 * kept by that object, so no test shares a camera with another.
 */
import type { ActiveDevice } from '@zorvanta/engine-core';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import { base64Of, bytesOf } from '@zorvanta/shared-types';
import { decode, encode } from 'fast-png';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PhoneScreencast } from './phoneScreencast.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function fakePhone(active: Partial<ActiveDevice> = {}) {
  // getActiveDevice hands out this same object each time, so a test can change the id in the
  // middle of a run.
  const device: ActiveDevice = { deviceId: 'phone', avdName: null, platform: 'android', ...active };
  const takeScreenshot = vi.fn(async (id: string) => ({ base64: id, mimeType: 'image/png' }));
  const screencast = new PhoneScreencast({
    device: { takeScreenshot },
    mobileMcp: { getActiveDevice: async () => device },
  } as unknown as DesktopAPI);
  const seen: string[] = [];
  screencast.onFrame('a', ({ data }) => seen.push(data));
  return { device, takeScreenshot, screencast, seen };
}

test('an agent shows its phone from start to stop, except while it acts on it', async () => {
  const { screencast, takeScreenshot, seen } = fakePhone();
  await screencast.startScreencast('a');
  // Requests at 0, 300 and 600 ms.
  await vi.advanceTimersByTimeAsync(650);
  expect(seen).toEqual(['phone', 'phone', 'phone']);
  screencast.pausePolling();
  await vi.advanceTimersByTimeAsync(3000);
  expect(takeScreenshot).toHaveBeenCalledTimes(3);
  screencast.resumePolling();
  await vi.advanceTimersByTimeAsync(300);
  expect(takeScreenshot).toHaveBeenCalledTimes(4);

  // Stopped in the middle of an action, which never says that it is over.
  screencast.pausePolling();
  // Stopping also takes this agent off the camera's list of those acting. The next start gets the
  // same camera, and would stay at four requests if the pause were still in force.
  await screencast.stopScreencast('a');
  await vi.advanceTimersByTimeAsync(3000);
  expect(takeScreenshot).toHaveBeenCalledTimes(4);
  await screencast.startScreencast('a');
  await vi.advanceTimersByTimeAsync(300);
  expect(takeScreenshot).toHaveBeenCalledTimes(6);
});

test('where an agent taps is marked at once, and for a moment', async () => {
  // Four bytes for each pixel: 100 × 200 × 4 = 80,000, all white and opaque.
  const plain = base64Of(encode({ width: 100, height: 200, data: new Uint8Array(80_000).fill(255) }));
  const { screencast, takeScreenshot, seen } = fakePhone();
  takeScreenshot.mockResolvedValue({ base64: plain, mimeType: 'image/png' });
  await screencast.startScreencast('a');
  await vi.advanceTimersByTimeAsync(0);
  // Draws on the newest picture, so it needs the one taken just before. The pause that follows
  // holds back requests, not this marked picture.
  screencast.showTapIndicator(500, 500);
  // An agent acts now.
  screencast.pausePolling();
  // Advancing the fake clock does not wait for a dynamic import, so imports that the drawing may
  // set off are awaited separately.
  await vi.dynamicImportSettled();
  await vi.advanceTimersByTimeAsync(0);
  expect(seen).toEqual([plain, expect.not.stringMatching(plain.slice(0, 200))]);
  // The mark holds back new pictures for 600 ms, apart from the pause, so both must be over before
  // a plain one follows.
  await vi.advanceTimersByTimeAsync(600);
  screencast.resumePolling();
  await vi.advanceTimersByTimeAsync(300);
  expect(seen[2]).toBe(plain);
});

test('nobody sees what the agent may not, until it looks again', async () => {
  const plain = base64Of(encode({ width: 10, height: 10, data: new Uint8Array(400).fill(255) }));
  const { screencast, takeScreenshot, seen } = fakePhone();
  takeScreenshot.mockResolvedValue({ base64: plain, mimeType: 'image/png' });
  await screencast.startScreencast('a');
  const next = async () => {
    seen.length = 0;
    await vi.advanceTimersByTimeAsync(300);
    await vi.dynamicImportSettled();
    await vi.advanceTimersByTimeAsync(0);
    // Keeps the first of the four channels, which leaves one number for each pixel, row by row.
    return decode(bytesOf(seen.at(-1)!)).data.filter((_, index) => index % 4 === 0);
  };
  // Boxes are fractions of the picture: y 0.5 of 10 rows starts at row 5, so the first grey pixel
  // has index 5 × 10 = 50.
  screencast.resumePolling([{ x: 0, y: 0.5, width: 1, height: 0.2 }]);
  expect((await next()).indexOf(128)).toBe(50);
  screencast.resumePolling([]);
  expect([...(await next())]).toEqual(Array(100).fill(255));
});

test('two who watch the same phone ask it once', async () => {
  const { screencast, takeScreenshot, seen } = fakePhone();
  screencast.onFrame('b', ({ data }) => seen.push(`b ${data}`));
  await screencast.startScreencast('a');
  await screencast.startScreencast('b');
  await vi.advanceTimersByTimeAsync(300);
  // One request at 0 and one at 300 ms; a camera for each session would make four.
  expect(takeScreenshot).toHaveBeenCalledTimes(2);
  expect(seen).toContain('b phone');
});

test('an emulator that returns under another id is shown on', async () => {
  const { screencast, device, takeScreenshot, seen } = fakePhone();
  await screencast.startScreencast('a');
  await vi.advanceTimersByTimeAsync(0);
  takeScreenshot.mockImplementation(async id => {
    if (id === 'phone') throw new Error('device not found');
    return { base64: id, mimeType: 'image/png' };
  });
  // The misses at 300 and 600 ms look up the active device but find the same id, so the session
  // stays with its camera. The miss at 900 ms finds the new one and moves over.
  await vi.advanceTimersByTimeAsync(600);
  device.deviceId = 'returned';
  await vi.advanceTimersByTimeAsync(600);
  expect(seen.at(-1)).toBe('returned');
});

test.each<[string, Partial<ActiveDevice>, boolean]>([
  ['a simulator', { platform: 'ios', deviceId: '1B9C6A5E-0D0F-4C3B-9E57-0A4F2D1C8E7B' }, true],
  ['a real iPhone', { platform: 'ios', deviceId: '00008110-001A2B3C4D5E801E' }, false],
  ['no phone at all', { platform: null, deviceId: null }, false],
])('%s', async (_, active, isShown) => {
  const { screencast, takeScreenshot } = fakePhone(active);
  const started = await screencast.startScreencast('a').then(
    () => true,
    () => false,
  );
  await vi.advanceTimersByTimeAsync(300);
  expect([started, takeScreenshot.mock.calls.length > 0]).toEqual([isShown, isShown]);
});
