import { appStore, changeProject, getDesktopApi, projectByIdAtom } from '@zorvanta/platform';
import type { MobileConfig } from '@zorvanta/shared-types';

/** What a new project starts from. */
export const NEW_MOBILE_CONFIG: MobileConfig = {
  platform: 'android',
  deviceMode: 'avd',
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
  const { avdName, deviceId, simulatorUdid, simulatorName, deviceUdid, apkPath, appPath, ...ofAllKinds } =
    config;
  const { platform, deviceMode, appIdentifier } = config;
  return {
    ...ofAllKinds,
    appIdentifier: appIdentifier || undefined,
    ...(deviceMode === 'avd' && { avdName: avdName ?? '' }),
    ...(deviceMode === 'connected' && { deviceId: deviceId ?? '' }),
    ...(deviceMode === 'simulator' && simulatorUdid && { simulatorUdid, simulatorName }),
    ...(deviceMode === 'device' && deviceUdid && { deviceUdid }),
    ...(platform === 'android' && apkPath && { apkPath }),
    ...(deviceMode === 'simulator' && appPath && { appPath }),
  };
}

/** Fails with a reason for the user: a run would find out only when it is to install the app. */
export async function demandUsableApp(config: MobileConfig): Promise<void> {
  const { apkPath, appPath, appIdentifier } = savedMobileConfig(config);
  const device = getDesktopApi()?.device;
  const path = apkPath ?? appPath;
  if (!device || !path) return;
  await device.validateApkPath(path);
  const held = apkPath && appIdentifier ? await device.getApkPackageName(apkPath) : appIdentifier;
  if (held !== appIdentifier) throw new Error(`The APK holds the app ${held}, and not ${appIdentifier}.`);
}

/** Lays the user's choices over the device and app that a project has by now. */
export async function changeMobileConfig(projectId: string, choices: Partial<MobileConfig>): Promise<void> {
  const withChoices = (stored?: MobileConfig) => ({ ...editedMobileConfig(stored), ...choices });
  if ('apkPath' in choices || 'appPath' in choices || 'appIdentifier' in choices) {
    await demandUsableApp(withChoices(appStore.get(projectByIdAtom)(projectId)?.mobileConfig));
  }
  await changeProject(projectId, ({ mobileConfig }) => ({
    mobileConfig: savedMobileConfig(withChoices(mobileConfig)),
  }));
}
