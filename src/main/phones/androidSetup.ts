import { requireFileOf, validateAppFile } from './apps.ts';
import { SessionSetup } from './sessionSetup.ts';

/** Apps on Android show their first screen late. */
const ANDROID_LOAD_SECONDS = 5;

const SCREEN_READER =
  "The phone's screen reader is on, so a tap may do nothing but select. That is no fault of the app: if it happens, ask the user to switch the screen reader off.";

export class AndroidSetup extends SessionSetup {
  async run(): Promise<boolean> {
    const { adb, devices, agents } = this.phones;
    const { deviceMode, avdName, appIdentifier: app, shouldReinstallApp, beginsAnew, isAsLeft } = this.config;
    const signal = this.signal;
    await adb.ensureServer();
    const deviceId = await this.#findAndroid();
    // By its name it would be started when the phone is lost, which may be another one.
    agents.setDevice(this.sessionId, deviceId, deviceMode === 'avd' ? avdName : undefined, 'android');
    if (isAsLeft) {
      if (await this.#isUpToDate(deviceId)) return false;
      this.warnings.push("The project's file holds another build of the app by now, which was installed.");
    }
    await Promise.all([agents.connect(), devices.prepareDevice(deviceId, signal)]);

    await this.attempt(
      async () => {
        if (await devices.hasScreenReader(deviceId, signal)) this.warnings.push(SCREEN_READER);
      },
      () => {},
    );

    // First, so that a file that is no use costs the user nothing.
    await this.#installApk(deviceId);
    if (shouldReinstallApp && app) {
      console.log('[mobile-session] Clearing app data:', app);
      await this.attempt(
        () => devices.clearAppData(deviceId, app, signal),
        message => void this.warnings.push(`App reset warning: ${message}`),
      );
    }
    if (!app) return true;
    if (
      !shouldReinstallApp &&
      !beginsAnew &&
      (await this.isInFront(app, () => devices.getForegroundPackageName(deviceId, signal)))
    ) {
      return false;
    }
    await this.open(app, async () => {
      // One that runs would only come to the front.
      if (beginsAnew) await devices.stopApp(deviceId, app, signal);
      await devices.launchApp(deviceId, app, signal);
    });
    await this.wait(this.config.appLoadWaitSeconds || ANDROID_LOAD_SECONDS);
    // Some apps run under another name than their own.
    const isThere = async () =>
      (await devices.findProcess(deviceId, app, signal)) ||
      (await devices.getForegroundPackageName(deviceId, signal).catch(() => '')) === app;
    if (!(await isThere())) {
      this.warnings.push(`The app "${app}" was opened and closed by itself, as when it crashes.`);
    }
    return true;
  }

  async #findAndroid(): Promise<string> {
    const { deviceMode, avdName, deviceId } = this.config;
    if (deviceMode === 'avd') {
      if (!avdName) throw new Error('No emulator is chosen for this project. Choose one in its settings.');
      return this.phones.emulators.ensureEmulatorRunning(avdName, this.signal);
    }
    if (!deviceId) throw new Error('No phone is chosen for this project. Choose one in its settings.');
    await this.phones.devices.validateDevice(deviceId, this.signal);
    return deviceId;
  }

  async #installApk(deviceId: string): Promise<void> {
    const { devices } = this.phones;
    const { apkPath, appIdentifier: app, shouldReinstallApp } = this.config;
    if (!apkPath) return;
    // One that has gone is not to be read as one that was cut off.
    await this.install(() => validateAppFile(apkPath));
    if (app) await this.install(() => requireFileOf(app, apkPath));
    if (!shouldReinstallApp && (await this.#isUpToDate(deviceId))) return;
    console.log('[mobile-session] Installing APK:', apkPath);
    const isEmptied = shouldReinstallApp === true;
    await this.install(() => devices.installApk(deviceId, apkPath, this.signal, { isEmptied }));
  }

  /** An app keeps its data, but not its old build: that would be judged in the place of the file's. */
  async #isUpToDate(deviceId: string): Promise<boolean> {
    const { apkPath, appIdentifier: app } = this.config;
    return !apkPath || !app || this.phones.devices.isInstalledFrom(deviceId, app, apkPath, this.signal);
  }
}
