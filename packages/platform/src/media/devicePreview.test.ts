import type { MobileConfig } from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { appStore } from '../state/appStore.ts';
import { DevicePreview, devicePreviewAtom, devicePreviewFrameAtom } from './devicePreview.ts';

const PHONE: MobileConfig = { platform: 'android', deviceMode: 'connected', deviceId: 'phone' };

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function fakeDevices() {
  const takeScreenshot = vi.fn(async (id: string) => ({ base64: id, mimeType: 'image/png' }));
  const preview = new DevicePreview({
    takeScreenshot,
    findRunningAvd: async () => null,
    listDevices: async () => [{ id: 'phone', displayName: 'Pixel 9', status: 'device', details: {} }],
    listSimulators: async () => [],
    listRealIosDevices: async () => [],
  });
  return { preview, takeScreenshot };
}
const state = () => appStore.get(devicePreviewAtom);
const picture = () => appStore.get(devicePreviewFrameAtom)?.base64;

test('a device is shown until an agent shows it, and then again', async () => {
  const { preview, takeScreenshot } = fakeDevices();
  await preview.start('p1', PHONE);
  await preview.start('p1', { ...PHONE });
  expect(state()).toEqual({
    status: 'connected',
    device: { id: 'phone', name: 'Pixel 9', platform: 'android' },
  });
  await vi.advanceTimersByTimeAsync(950);
  // One to try, and three for the user: the second start changed nothing.
  expect(takeScreenshot).toHaveBeenCalledTimes(4);
  expect(picture()).toBe('phone');

  preview.pause();
  await vi.advanceTimersByTimeAsync(2000);
  expect(takeScreenshot).toHaveBeenCalledTimes(4);
  await preview.start('p1', PHONE);
  await vi.advanceTimersByTimeAsync(300);
  expect(takeScreenshot).toHaveBeenCalledTimes(5);
});

test('a project without a device does not keep the picture of the last one', async () => {
  const { preview } = fakeDevices();
  await preview.start('p1', PHONE);
  await vi.advanceTimersByTimeAsync(300);
  expect(picture()).toBe('phone');
  await preview.start('p2', { platform: 'android', deviceMode: 'avd', avdName: 'not_running' });
  expect(state()).toEqual({ status: 'error' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(picture()).toBeUndefined();
});

test('whoever has gone elsewhere meanwhile sees nothing of a slow device', async () => {
  const { preview, takeScreenshot } = fakeDevices();
  const slow = Promise.withResolvers<{ base64: string; mimeType: string }>();
  takeScreenshot.mockReturnValueOnce(slow.promise);
  const starting = preview.start('p1', PHONE);
  await vi.advanceTimersByTimeAsync(0);
  preview.stop();
  slow.resolve({ base64: 'late', mimeType: 'image/png' });
  await starting;
  await vi.advanceTimersByTimeAsync(1000);
  expect(state()).toEqual({ status: 'disconnected' });
  expect(takeScreenshot).toHaveBeenCalledOnce();
});

test('only five failures in a row end the preview', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { preview, takeScreenshot } = fakeDevices();
  await preview.start('p1', PHONE);
  const fail = (times: number) => {
    for (let time = 0; time < times; time++) takeScreenshot.mockRejectedValueOnce(new Error('busy'));
  };
  fail(4);
  await vi.advanceTimersByTimeAsync(5 * 300);
  expect(state().status).toBe('connected');
  fail(5);
  await vi.advanceTimersByTimeAsync(5 * 300);
  expect(state()).toMatchObject({ status: 'error', device: { name: 'Pixel 9' } });
});
