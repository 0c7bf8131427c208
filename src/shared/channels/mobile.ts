// Phones, emulators and simulators. Nothing in the page calls `connect`, `disconnect` and `setDevice`: `initializeSession` does
// all of it.
import type {
  ActiveDevice,
  MobileMcpToolResult,
  MobileScreenshot,
  MobileSessionConfig,
  MobileSessionInitResult,
  ScreenSize,
} from '@zorvanta/engine-core';
import type { AndroidDevice, IosSimulator, RealIosDevice, WdaStatus } from '../records.ts';
import { nothing, record, request, text } from './rows.ts';

const onDevice = (deviceId: string) => [deviceId] as const;
const onIosDevice = (deviceUdid: string) => [deviceUdid] as const;
const packageOn = (deviceId: string, packageName: string) => [{ deviceId, packageName }] as const;

export const device = {
  listDevices: request('device:list', nothing).answers<AndroidDevice[]>(),
  listAvds: request('device:list-avds', nothing).answers<string[]>(),
  /** Answers the running emulator's id. */
  findRunningAvd: request('device:find-running-avd', (avd: string) => [avd], text('avdName')).answers<
    string | null
  >(),
  listSimulators: request('device:list-simulators', nothing).answers<IosSimulator[]>(),
  listRealIosDevices: request('device:list-real-ios-devices', nothing).answers<RealIosDevice[]>(),
  checkGoIosInstalled: request('device:check-go-ios-installed', nothing).answers<boolean>(),
  checkTunnelRunning: request('device:check-tunnel-running', nothing).answers<boolean>(),
  checkWdaStatus: request('device:check-wda-status', onIosDevice, text('deviceUdid')).answers<WdaStatus>(),

  // Both pickers answer null when the user cancels.
  pickApk: request('device:pick-apk', nothing).answers<string | null>(),
  pickApp: request('device:pick-app', nothing).answers<string | null>(),
  /** Fails with the reason when the file is no usable APK. */
  validateApkPath: request('device:validate-apk', (apkPath: string) => [apkPath]).answers<void>(),
  getApkPackageName: request('device:get-apk-package', (apkPath: string) => [apkPath]).answers<string>(),

  installApk: request(
    'device:install-apk',
    (deviceId: string, apkPath: string) => [{ deviceId, apkPath }],
    record(),
  ).answers<void>(),
  launchApp: request('device:launch-app', packageOn, record()).answers<void>(),
  stopApp: request('device:stop-app', packageOn, record()).answers<void>(),
  uninstallApp: request('device:uninstall-app', packageOn).answers<void>(),
  clearAppData: request('device:clear-app-data', packageOn).answers<void>(),
  /** Packages that the user installed. */
  listInstalledApps: request('device:list-apps', onDevice, text('deviceId')).answers<string[]>(),

  getForegroundPackageName: request(
    'device:get-foreground-package',
    onDevice,
    text('deviceId'),
  ).answers<string>(),
  getSimulatorForegroundApp: request(
    'device:get-simulator-foreground-app',
    (udid: string) => [udid],
    text('udid'),
  ).answers<string>(),
  getRealIosForegroundApp: request(
    'device:get-real-ios-foreground-app',
    onIosDevice,
    text('deviceUdid'),
  ).answers<string>(),
  /** The device mode matters on iOS only, where "device" is a real one and anything else a simulator. */
  takeScreenshot: request(
    'device:take-screenshot',
    (deviceId: string, platform: string, deviceMode?: string) => [deviceId, platform, deviceMode],
    text('deviceId'),
  ).answers<MobileScreenshot>(),
};

const ofSession = (sessionId: string) => [{ sessionId }] as const;

export const mobileMcp = {
  connect: request('mobile-mcp:connect', nothing).answers<void>(),
  disconnect: request('mobile-mcp:disconnect', nothing).answers<void>(),
  setDevice: request(
    'mobile-mcp:set-device',
    (sessionId: string, deviceId: string) => [{ sessionId, deviceId }] as const,
  ).answers<void>(),
  callTool: request(
    'mobile-mcp:call-tool',
    (sessionId: string, name: string, args: Record<string, unknown>) => [{ sessionId, name, args }],
  ).answers<MobileMcpToolResult>(),
  getScreenSize: request('mobile-mcp:get-screen-size', ofSession).answers<ScreenSize>(),
  takeScreenshot: request('mobile-mcp:take-screenshot', ofSession).answers<MobileScreenshot>(),
  getActiveDevice: request('mobile-mcp:get-active-device', ofSession).answers<ActiveDevice>(),
  clearFocusedInput: request('mobile-mcp:clear-focused-input', ofSession).answers<void>(),
  /** The session's agent has done with its phone, for now. */
  release: request('mobile-mcp:release', ofSession).answers<void>(),
  /** Makes device and app ready for the session's first action. */
  initializeSession: request(
    'mobile-session:initialize',
    (sessionId: string, config: MobileSessionConfig) => [{ ...config, sessionId }],
  ).answers<MobileSessionInitResult>(),
};
