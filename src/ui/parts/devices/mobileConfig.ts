import type { MobileConfig } from '@zorvanta/shared-types';

/** What a new project starts from. */
export const NEW_MOBILE_CONFIG: MobileConfig = {
  platform: 'android',
  deviceMode: 'avd',
  shouldReinstallApp: true,
  appLoadWaitSeconds: 5,
};

/** What is stored may lack what has a default. */
export const editedMobileConfig = (stored: MobileConfig = {}): MobileConfig => ({
  ...NEW_MOBILE_CONFIG,
  ...(stored.platform === 'ios' && { deviceMode: 'simulator' }),
  ...stored,
});

/** Only what belongs to the chosen kind of device. The form keeps the rest, in case that the user goes back to it. */
export function savedMobileConfig(config: MobileConfig): MobileConfig {
  const { platform, deviceMode, appIdentifier, mobileAgentMode, shouldReinstallApp, appLoadWaitSeconds } =
    config;
  return {
    platform,
    deviceMode,
    ...(deviceMode === 'avd' && { avdName: config.avdName ?? '' }),
    ...(deviceMode === 'connected' && { deviceId: config.deviceId ?? '' }),
    ...(deviceMode === 'simulator' &&
      config.simulatorUdid && {
        simulatorUdid: config.simulatorUdid,
        simulatorName: config.simulatorName,
      }),
    ...(deviceMode === 'device' && config.deviceUdid && { deviceUdid: config.deviceUdid }),
    ...(platform === 'android' && config.apkPath && { apkPath: config.apkPath }),
    ...(deviceMode === 'simulator' && config.appPath && { appPath: config.appPath }),
    ...(appIdentifier && { appIdentifier }),
    ...(mobileAgentMode && { mobileAgentMode }),
    shouldReinstallApp,
    appLoadWaitSeconds,
  };
}
