import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { MobileConfig } from '@zorvanta/shared-types';

/** A device that a project can be tested on. */
export interface PreviewDeviceOption {
  id: string;
  name: string;
  mode: 'connected' | 'avd' | 'simulator';
}

type DeviceLists = Pick<DesktopAPI['device'], 'listDevices' | 'listAvds' | 'listSimulators'>;

/** What the machine has of each kind. Real iPhones show no live picture, so they are chosen in the settings alone. */
export async function listPreviewDevices(device: DeviceLists): Promise<PreviewDeviceOption[]> {
  // Whoever tests on Android alone has no simulators, and nobody needs to hear of it.
  const listed = <Item>(list: Promise<Item[]>) => list.catch(() => []);
  const [phones, avds, simulators] = await Promise.all([
    listed(device.listDevices()),
    listed(device.listAvds()),
    listed(device.listSimulators()),
  ]);
  // A running emulator is listed by its AVD, whose name stays the same.
  const isOwn = (id: string) => avds.length === 0 || !id.startsWith('emulator-');
  return [
    ...phones
      .filter(({ id, status }) => status === 'device' && isOwn(id))
      .map(({ id, displayName }) => ({ id, name: displayName, mode: 'connected' as const })),
    ...avds.map(id => ({ id, name: id.replaceAll('_', ' '), mode: 'avd' as const })),
    ...simulators.map(({ udid, name }) => ({ id: udid, name, mode: 'simulator' as const })),
  ];
}

export function deviceConfigOf({ id, name, mode }: PreviewDeviceOption): MobileConfig {
  if (mode === 'simulator') {
    return { platform: 'ios', deviceMode: mode, simulatorUdid: id, simulatorName: name };
  }
  return { platform: 'android', deviceMode: mode, ...(mode === 'avd' ? { avdName: id } : { deviceId: id }) };
}

/** As the project names it, until the device itself has told more. */
export function configuredDeviceName(config: MobileConfig): string | undefined {
  const { deviceMode, avdName, deviceId, simulatorName, simulatorUdid, deviceUdid } = config;
  if (deviceMode === 'device') return deviceUdid;
  if (deviceMode === 'simulator') return simulatorName ?? simulatorUdid;
  return (deviceMode === 'avd' ? avdName?.replaceAll('_', ' ') : deviceId) || undefined;
}
