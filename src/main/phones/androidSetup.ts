import { SessionSetup } from './sessionSetup.ts';

/** Apps on Android show their first screen late. */
const ANDROID_LOAD_SECONDS = 5;

export class AndroidSetup extends SessionSetup {
  async run(): Promise<boolean> {
    const { adb, devices, agents } = this.phones;
    const { deviceMode, avdName, appIdentifier: app, shouldReinstallApp } = this.config;
    const signal = this.signal;
    await adb.ensureServer();
    const deviceId = await this.#findAndroid();
    // By its name it would be started when the phone is lost, which may be another one.
    agents.setDevice(this.sessionId, deviceId, deviceMode === 'avd' ? avdName : undefined, 'android');
    await Promise.all([agents.connect(), devices.prepareDevice(deviceId, signal)]);

    // First, so that a file that is no use costs the user nothing.
    await this.#installApk(deviceId);
    if (shouldReinstallApp && app) {
      console.log('[mobile-session] Clearing app data:', app);
      await this.attempt(
        () => devices.clearAppData(deviceId, app, signal),
        async message => {
          const isInstalled = (await devices.listInstalledApps(deviceId, signal)).includes(app);
          if (isInstalled) this.warnings.push(`App reset warning: ${message}`);
        },
      );
    }
    if (!app) return true;
    if (
      !shouldReinstallApp &&
      (await this.isInFront(app, () => devices.getForegroundPackageName(deviceId, signal)))
    ) {
      return false;
    }
    await this.open(app, () => devices.launchApp(deviceId, app, signal));
    await this.wait(this.config.appLoadWaitSeconds || ANDROID_LOAD_SECONDS);
    return true;
  }

  async #findAndroid(): Promise<string> {
    const { deviceMode, avdName, deviceId } = this.config;
    if (deviceMode === 'avd') {
      if (!avdName) throw new Error('AVD name required for AVD mode');
      return this.phones.emulators.ensureEmulatorRunning(avdName, this.signal);
    }
    if (!deviceId) throw new Error('Device ID required for connected mode');
    await this.phones.devices.validateDevice(deviceId, this.signal);
    return deviceId;
  }

  async #installApk(deviceId: string): Promise<void> {
    const { devices } = this.phones;
    const { apkPath, appIdentifier: app, shouldReinstallApp } = this.config;
    if (!apkPath) return;
    const isMissing = async () =>
      app !== undefined && !(await devices.listInstalledApps(deviceId, this.signal)).includes(app);
    if (!shouldReinstallApp && !(await isMissing())) return;
    console.log('[mobile-session] Installing APK:', apkPath);
    await this.install(() => devices.installApk(deviceId, apkPath, this.signal));
  }
}
