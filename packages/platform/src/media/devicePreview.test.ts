/*
 * Drives DevicePreview with fake devices and a fake clock, and reads the outcome from two atoms in
 * the shared appStore. Each test calls fakeDevices first, which also sets the preview that
 * afterEach stops. Pictures are due every 300 ms and a retry 5000 ms after an error, so advancing
 * the clock by a known amount gives an exact number of requests.
 */
import type { MobileConfig } from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { appStore } from '../state/appStore.ts';
import { DevicePreview, devicePreviewAtom, devicePreviewFrameAtom } from './devicePreview.ts';

const PHONE: MobileConfig = { platform: 'android', deviceMode: 'connected', deviceId: 'phone' };
const AVD: MobileConfig = { platform: 'android', deviceMode: 'avd', avdName: 'Pixel' };

let preview: DevicePreview;
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  // Comes before the real clock returns, so that the interval is cleared on the fake one. It also
  // voids a retry that is still due and resets the atoms, which outlive a test.
  preview.stop();
  vi.useRealTimers();
});

function fakeDevices() {
  // The picture is the id of the device that was asked, so a frame tells where it came from.
  const takeScreenshot = vi.fn(async (id: string) => ({ base64: id, mimeType: 'image/png' }));
  const findRunningAvd = vi.fn(async (_avd: string): Promise<string | null> => null);
  preview = new DevicePreview({
    takeScreenshot,
    findRunningAvd,
    listDevices: async () => [{ id: 'phone', displayName: 'Pixel 9', status: 'device', details: {} }],
    listSimulators: async () => [],
    listRealIosDevices: async () => [],
  });
  return { takeScreenshot, findRunningAvd };
}
const state = () => appStore.get(devicePreviewAtom);
const picture = () => appStore.get(devicePreviewFrameAtom);

test('a device is asked for one picture at a time, however often it is started', async () => {
  const { takeScreenshot } = fakeDevices();
  await preview.start('p1', PHONE);
  // A copy of the config has the same identity, so this start returns early. Requests at 0, 300,
  // 600 and 900 ms make the four.
  await preview.start('p1', { ...PHONE });
  await vi.advanceTimersByTimeAsync(950);
  expect(state()).toEqual({ status: 'connected', device: { id: 'phone', name: 'Pixel 9' } });
  expect(takeScreenshot).toHaveBeenCalledTimes(4);

  const slow = Promise.withResolvers<{ base64: string; mimeType: string }>();
  takeScreenshot.mockReturnValueOnce(slow.promise);
  await vi.advanceTimersByTimeAsync(3000);
  expect(takeScreenshot).toHaveBeenCalledTimes(5);
  slow.resolve({ base64: 'slow', mimeType: 'image/png' });
  await vi.advanceTimersByTimeAsync(0);
  expect(picture()).toBe('slow');
  preview.stop();
  await vi.advanceTimersByTimeAsync(3000);
  expect(takeScreenshot).toHaveBeenCalledTimes(5);
});

test('a project without a device does not keep the picture of the last one', async () => {
  const { takeScreenshot } = fakeDevices();
  await preview.start('p1', PHONE);
  await vi.advanceTimersByTimeAsync(0);
  expect(picture()).toBe('phone');
  const late = Promise.withResolvers<{ base64: string; mimeType: string }>();
  takeScreenshot.mockReturnValueOnce(late.promise);
  await vi.advanceTimersByTimeAsync(300);
  await preview.start('p2', AVD);
  // The second start has aborted the old watch, so this answer is dropped. The 1000 ms that follow
  // are too short for a retry.
  late.resolve({ base64: 'late', mimeType: 'image/png' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(state()).toMatchObject({
    status: 'error',
    trouble: expect.stringContaining('first test starts it'),
  });
  expect(picture()).toBeUndefined();
});

test('whoever has gone elsewhere while a device was looked for sees nothing of it', async () => {
  const { takeScreenshot, findRunningAvd } = fakeDevices();
  const slow = Promise.withResolvers<string>();
  findRunningAvd.mockReturnValueOnce(slow.promise);
  const starting = preview.start('p1', AVD);
  // Raises the generation while the search is pending, so the id that arrives next is ignored.
  preview.stop();
  slow.resolve('emulator-5554');
  await starting;
  await vi.advanceTimersByTimeAsync(1000);
  expect(state()).toEqual({ status: 'disconnected' });
  expect(takeScreenshot).not.toHaveBeenCalled();
});

test('only five failures in a row end the preview', async () => {
  const { takeScreenshot } = fakeDevices();
  await preview.start('p1', PHONE);
  await vi.advanceTimersByTimeAsync(0);
  const fail = (times: number) => {
    for (let time = 0; time < times; time++) takeScreenshot.mockRejectedValueOnce(new Error('busy'));
  };
  // Misses at 300, 600, 900 and 1200 ms, then a picture at 1500 ms that sets the count back to 0.
  fail(4);
  await vi.advanceTimersByTimeAsync(5 * 300);
  expect(state().status).toBe('connected');
  // The sixth is that of the attempt to connect anew.
  fail(6);
  // The fifth miss, at 3000 ms, restarts the preview at once, so all six rejections are used up
  // within this step. The retry is then due at 8000 ms.
  await vi.advanceTimersByTimeAsync(6 * 300);
  expect(state()).toMatchObject({ status: 'error', device: { name: 'Pixel 9' } });
  takeScreenshot.mockClear();
  await vi.advanceTimersByTimeAsync(3000);
  expect(takeScreenshot).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(3000);
  expect(state().status, 'the phone has come back').toBe('connected');
});

test('an emulator that returns under another id is found again', async () => {
  const { takeScreenshot, findRunningAvd } = fakeDevices();
  findRunningAvd.mockResolvedValueOnce('emulator-5554').mockResolvedValueOnce('emulator-5556');
  await preview.start('p1', AVD);
  await vi.advanceTimersByTimeAsync(0);
  takeScreenshot.mockImplementation(async id => {
    if (id === 'emulator-5554') throw new Error('device not found');
    return { base64: id, mimeType: 'image/png' };
  });
  // Five misses from 300 to 1500 ms lead to a new search, which gets the second queued id.
  await vi.advanceTimersByTimeAsync(7 * 300);
  expect(state()).toEqual({ status: 'connected', device: { id: 'emulator-5556', name: 'Pixel' } });
  expect(picture()).toBe('emulator-5556');
});
