// The phone that a project is tested on, as its settings name it.
import type { MobileConfig } from '@zorvanta/shared-types';
import type { ActiveDevice, MobileSessionConfig } from '../contracts/mobileService.ts';

// Projects of older versions write the platform's name with a capital letter.
export const isIos = (config: MobileConfig | undefined): boolean => config?.platform?.toLowerCase() === 'ios';

/** Each kind of device goes by a name of its own. */
export function configuredDevice(config: MobileConfig): string | undefined {
  if (isIos(config)) {
    return (config.deviceMode === 'device' ? config.deviceUdid : config.simulatorUdid) ?? config.deviceId;
  }
  return config.deviceMode === 'avd' ? config.avdName : config.deviceId;
}

/** Where the settings name none, the device that the service chose is right. */
export function isConfiguredDevice(active: ActiveDevice, config: MobileConfig): boolean {
  if (!active.deviceId) return false;
  const expected = configuredDevice(config);
  return !expected || expected === (config.deviceMode === 'avd' ? active.avdName : active.deviceId);
}

export const deviceLabel = (config: MobileConfig): string =>
  (isIos(config) && config.deviceMode !== 'device' && config.simulatorName) ||
  configuredDevice(config) ||
  'unknown';

/** What the service needs to find it, and the app on it. */
export function deviceOf(config: MobileConfig): MobileSessionConfig {
  const { deviceMode, avdName, deviceId, simulatorUdid, deviceUdid, apkPath, appPath, appIdentifier } =
    config;
  return {
    deviceType: isIos(config) ? 'ios' : 'android',
    deviceMode,
    avdName,
    deviceId,
    simulatorUdid,
    deviceUdid,
    apkPath,
    appPath,
    appIdentifier,
  };
}
