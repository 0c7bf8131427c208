import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { MobileConfig } from '@zorvanta/shared-types';
import { afterEach, expect, test, vi } from 'vitest';
import { detectForegroundApp } from './foregroundApp.ts';
import { savedMobileConfig } from './mobileConfig.ts';

afterEach(() => void vi.restoreAllMocks());

const device = {
  findRunningAvd: async avd => (avd === 'Pixel' ? 'emulator-5554' : null),
  listSimulators: async () => [
    { udid: 'on', name: 'iPhone', state: 'Booted', runtime: 'iOS 19' },
    { udid: 'off', name: 'iPad', state: 'Shutdown', runtime: 'iOS 19' },
  ],
  getForegroundPackageName: async id => `app on ${id}`,
  getSimulatorForegroundApp: async udid => `app on ${udid}`,
  getRealIosForegroundApp: async () => '',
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
  const found = await detectForegroundApp(device, config).catch(error => error.message);
  expect(found).toContain(answer);
});

test('a project keeps of its device only what belongs to the chosen kind', () => {
  const common = { appIdentifier: 'com.example', shouldReinstallApp: true, appLoadWaitSeconds: 5 };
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
