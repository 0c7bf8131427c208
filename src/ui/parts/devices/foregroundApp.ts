/*
 * Finds out which app is open on the device that a config names. First finderFor checks that a
 * device is chosen and, for a simulator or emulator, that it runs, and returns the fitting call.
 * Then detectForegroundApp makes that call and turns a failure or an empty answer into a message
 * for the user.
 */
import { phoneTroubleIn } from '@zorvanta/engine-core';
import { hostFailureText } from '@zorvanta/platform';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { MobileConfig } from '@zorvanta/shared-types';

type DeviceApi = DesktopAPI['device'];

/** The app that is open on the chosen device. Fails with a reason for the user. */
export async function detectForegroundApp(device: DeviceApi, config: MobileConfig): Promise<string> {
  // Stands outside the try, so that reasons such as "No device selected." reach the user
  // unchanged.
  const detect = await finderFor(device, config);
  try {
    const app = await detect();
    if (app) return app;
  } catch (error) {
    const trouble = phoneTroubleIn(hostFailureText(error));
    if (trouble) throw new Error(trouble);
    console.warn('[devices] Failed to detect the foreground app:', error);
  }
  const where = config.deviceMode === 'simulator' ? 'simulator' : 'device';
  throw new Error(`Could not detect the foreground app. Make sure an app is open on the ${where}.`);
}

async function finderFor(device: DeviceApi, config: MobileConfig): Promise<() => Promise<string>> {
  const { deviceMode, deviceUdid, simulatorUdid, deviceId, avdName } = config;
  if (deviceMode === 'device') {
    if (!deviceUdid) throw new Error('No device selected.');
    return () => device.getRealIosForegroundApp(deviceUdid);
  }
  if (deviceMode === 'simulator') {
    if (!simulatorUdid) throw new Error('No simulator selected.');
    // The user may have started it since the list was made.
    const simulators = await device.listSimulators().catch(() => []);
    // A failed listing or an unknown id also counts as not running.
    if (simulators.find(({ udid }) => udid === simulatorUdid)?.state !== 'Booted')
      throw new Error('Simulator is not running. Boot the simulator first, then detect.');
    return () => device.getSimulatorForegroundApp(simulatorUdid);
  }
  if (deviceMode === 'connected') {
    if (!deviceId) throw new Error('No device selected.');
    return () => device.getForegroundPackageName(deviceId);
  }
  // An emulator is addressed by the id of its running instance, not by its AVD name: in the tests
  // "Pixel" becomes "emulator-5554".
  const emulator = avdName && (await device.findRunningAvd(avdName).catch(() => null));
  if (!emulator) throw new Error('Emulator is not running. Start the emulator first, then detect.');
  return () => device.getForegroundPackageName(emulator);
}
