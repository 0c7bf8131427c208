// Everything that the channels of phones call. It loads when somebody first asks for a phone.
import { Adb } from './adb.ts';
import { DeviceManagerService } from './deviceManager.ts';
import { Emulators } from './emulators.ts';
import { IosDeviceService } from './iosDevice.ts';
import { IosSimulatorService } from './iosSimulator.ts';
import type { KeyboardOptions } from './keyboard.ts';
import { MobileMcpService } from './mobileMcp.ts';
import { MobileServer } from './mobileServer.ts';

export type Phones = ReturnType<typeof createPhones>;

export function createPhones(secrets: KeyboardOptions['secrets'], server = new MobileServer()) {
  const adb = new Adb();
  const devices = new DeviceManagerService(adb);
  const emulators = new Emulators(adb);
  const iphones = new IosDeviceService();
  const agents = new MobileMcpService({ server, adb, devices, emulators, iphones, secrets });
  return {
    server,
    adb,
    devices,
    emulators,
    simulators: new IosSimulatorService(),
    iphones,
    /** As agents use them. */
    agents,
    /** Leaves no program running that only we need. An emulator goes on, and so does adb's own server. */
    async end(): Promise<void> {
      await Promise.all([agents.disconnect(), iphones.endPortForward(), devices.settings.putAllBack()]);
    },
  };
}
