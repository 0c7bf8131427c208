/*
 * Translates requests about phones, emulators and simulators into calls on the parts of a `Phones`
 * object, which is loaded when a handler needs it. Choosing and examining an app file does without
 * that object, so it works before any phone tooling has been loaded. A lookup or dialog that finds
 * nothing answers null rather than undefined.
 */
import { basename, dirname } from 'node:path';
import type { MemberHandlers } from '@zorvanta/shared/channels';
import type { HostDialogs } from '../hostServices.ts';
import { getApkPackageName, validateAppFile } from '../phones/apps.ts';
import type { Phones } from '../phones/phones.ts';

/**
 * The abort signal comes last in the handlers that take one and is handed on, so that a caller can
 * end a long device command.
 */
export function createDeviceHandlers(
  load: () => Promise<Phones>,
  dialogs: Pick<HostDialogs, 'pickFile'>,
): MemberHandlers<'device'> {
  return {
    'device:list': async signal => (await load()).adb.listDevices(signal),
    'device:list-avds': async signal => (await load()).emulators.listAvds(signal),
    'device:find-running-avd': async (avdName, signal) =>
      (await (await load()).emulators.findRunningEmulatorByAvd(avdName, signal)) ?? null,
    'device:list-simulators': async signal => (await load()).simulators.listSimulators(signal),
    'device:list-real-ios-devices': async signal => (await load()).iphones.listRealDevices(signal),
    'device:check-go-ios-installed': async signal => (await load()).iphones.checkGoIosInstalled(signal),
    'device:check-tunnel-running': async () => (await load()).iphones.checkTunnelRunning(),
    'device:check-wda-status': async (udid, signal) => (await load()).iphones.checkWdaStatus(udid, signal),

    'device:pick-apk': async () => (await dialogs.pickFile(['.apk'])) ?? null,
    'device:pick-app': async () => appOf(await dialogs.pickFile(['.apk', '.ipa', '.plist'])),
    'device:validate-apk': path => validateAppFile(path),
    'device:get-apk-package': path => getApkPackageName(path),

    'device:install-apk': async ({ deviceId, apkPath }, signal) =>
      (await load()).devices.installApk(deviceId, apkPath, signal),
    'device:launch-app': async ({ deviceId, packageName }, signal) =>
      (await load()).devices.launchApp(deviceId, packageName, signal),
    'device:stop-app': async ({ deviceId, packageName }, signal) =>
      (await load()).devices.stopApp(deviceId, packageName, signal),
    'device:uninstall-app': async ({ deviceId, packageName }, signal) =>
      (await load()).devices.uninstallApp(deviceId, packageName, signal),
    'device:clear-app-data': async ({ deviceId, packageName }, signal) =>
      (await load()).devices.clearAppData(deviceId, packageName, signal),
    'device:list-apps': async (deviceId, signal) =>
      (await load()).devices.listInstalledApps(deviceId, signal),

    'device:get-foreground-package': async (deviceId, signal) =>
      (await load()).devices.findOpenedApp(deviceId, signal),
    'device:get-simulator-foreground-app': async (udid, signal) =>
      (await load()).simulators.getForegroundApp(udid, signal),
    'device:get-real-ios-foreground-app': async (udid, signal) =>
      (await load()).iphones.getForegroundApp(udid, signal),
    'device:take-screenshot': async (deviceId, platform, deviceMode, signal) => {
      const { devices, simulators, iphones } = await load();
      // Any mode other than 'device' counts as a simulator, and the mode has no effect unless the
      // platform is 'ios'.
      const onIos = deviceMode === 'device' ? iphones : simulators;
      // For example, 'ios' with 'device' takes the picture from `iphones`, 'ios' with another mode
      // from `simulators`, and any other platform from `devices`.
      const source = platform === 'ios' ? onIos : devices;
      // The type is stated, not detected, so all three sources have to deliver base64 of a PNG.
      return { base64: await source.takeScreenshot(deviceId, signal), mimeType: 'image/png' };
    },
  };
}

/** The app of a simulator is a folder, which no dialog of the window lets the user choose: a file in it names it. */
function appOf(path: string | undefined): string | null {
  // A cancelled dialog gives undefined, which becomes null here.
  if (!path) return null;
  // '/x/Shop.app/Info.plist' becomes '/x/Shop.app', while '/x/shop.apk' stays as it is. A .plist
  // of another name is also returned unchanged.
  return basename(path) === 'Info.plist' ? dirname(path) : path;
}
