/*
 * Tests the detection of the open app, the trimming of a config to its device mode and the check
 * of an APK before saving. One hand-made device API with fixed answers serves them, so no phone or
 * simulator is needed. Detection gets it as an argument, while the save test puts it on a stubbed
 * window, since demandUsableApp takes only a config.
 */
import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { MobileConfig } from '@zorvanta/shared-types';
import { afterEach, expect, test, vi } from 'vitest';
import { detectForegroundApp } from './foregroundApp.ts';
import { demandUsableApp, savedMobileConfig } from './mobileConfig.ts';

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/**
 * Answers repeat the id they were asked for, so a test can tell which device was reached. The
 * double cast lets a partial object pass for the whole API.
 */
const device = {
  findRunningAvd: async avd => (avd === 'Pixel' ? 'emulator-5554' : null),
  listSimulators: async () => [
    { udid: 'on', name: 'iPhone', state: 'Booted', runtime: 'iOS 19' },
    { udid: 'off', name: 'iPad', state: 'Shutdown', runtime: 'iOS 19' },
  ],
  getForegroundPackageName: async id => `app on ${id}`,
  getSimulatorForegroundApp: async udid => `app on ${udid}`,
  // An empty answer leads detectForegroundApp to its general message, as the last row of the table
  // expects.
  getRealIosForegroundApp: async () => '',
  validateApkPath: async path => {
    if (path !== '/shop.apk') throw new Error('This file is no Android app.');
  },
  getApkPackageName: async () => 'com.shop',
} as Partial<DesktopAPI['device']> as DesktopAPI['device'];

test.each<[MobileConfig, string]>([
  [{ deviceMode: 'avd', avdName: 'Pixel' }, 'app on emulator-5554'],
  [{ deviceMode: 'avd', avdName: 'Tablet' }, 'Emulator is not running'],
  [{ deviceMode: 'connected', deviceId: 'phone' }, 'app on phone'],
  [{ deviceMode: 'connected' }, 'No device selected'],
  [{ deviceMode: 'simulator', simulatorUdid: 'on' }, 'app on on'],
  [{ deviceMode: 'simulator', simulatorUdid: 'off' }, 'Simulator is not running'],
  [{ deviceMode: 'device', deviceUdid: 'iphone' }, 'Make sure an app is open on the device'],
])('what is open on %j: %s', async (config, answer) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Error messages become plain results, so one table covers success and failure.
  const found = await detectForegroundApp(device, config).catch(error => error.message);
  expect(found).toContain(answer);
});

test('a project keeps of its device only what belongs to the chosen kind', () => {
  const common = { appIdentifier: 'com.example', shouldReinstallApp: true, appLoadWaitSeconds: 5 };
  // Holds AVD, APK and iPhone fields beside those of the simulator, and only the latter may
  // remain.
  const typed: MobileConfig = {
    ...common,
    platform: 'ios',
    deviceMode: 'simulator',
    avdName: 'Pixel',
    apkPath: '/a.apk',
    deviceUdid: 'iphone',
    simulatorUdid: 'on',
    simulatorName: 'iPhone',
  };
  const simulator = { simulatorUdid: 'on', simulatorName: 'iPhone' };
  expect(savedMobileConfig(typed)).toEqual({
    ...common,
    ...simulator,
    platform: 'ios',
    deviceMode: 'simulator',
  });
});

test('a file is refused on saving when it holds no app, or another than the one under test', async () => {
  vi.stubGlobal('window', { desktopAPI: { device } });
  const save = (choice: MobileConfig) =>
    demandUsableApp({ platform: 'android', ...choice }).then(
      () => 'saved',
      error => error.message,
    );
  expect(await save({ apkPath: '/letter.apk' })).toBe('This file is no Android app.');
  expect(await save({ apkPath: '/shop.apk', appIdentifier: 'com.other' })).toContain(
    'holds the app com.shop',
  );
  expect(await save({ apkPath: '/shop.apk', appIdentifier: 'com.shop' })).toBe('saved');
  // Without an identifier there is nothing to compare, so a valid file is enough.
  expect(await save({ apkPath: '/shop.apk' })).toBe('saved');
});
