/*
 * Readies an iOS target for a session, either a cabled iPhone or a simulator, and launches the
 * configured app on it. The iPhone path mainly checks that what it depends on is there and throws
 * at the first gap, with advice for the user. The simulator path boots the simulator, then
 * installs, resets or launches as configured. Both bind the device to the session before the app
 * is launched.
 */
import { requireFileOf } from './apps.ts';
import { assertNotProtectedBundle } from './iosSimulator.ts';
import { SessionSetup } from './sessionSetup.ts';

export class IosSetup extends SessionSetup {
  /**
   * True means the launch step was gone through, even if no app is configured; false means the app
   * was already in front and was left as it is.
   */
  run(): Promise<boolean> {
    return this.config.deviceMode === 'device' ? this.#prepareIphone() : this.#prepareSimulator();
  }

  async #prepareIphone(): Promise<boolean> {
    const { iphones, server } = this.phones;
    const udid = this.config.deviceUdid || this.config.deviceId;
    const signal = this.signal;
    if (!udid) throw new Error('No iPhone is chosen for this project. Choose one in its settings.');
    if (!(await iphones.checkGoIosInstalled(signal))) {
      throw new Error(
        'go-ios is not installed. It is required for physical iOS device support. Install it with: npm install -g go-ios',
      );
    }
    // A failed listing comes back as an empty list, so it too ends in the "not found" error below.
    const connected = await iphones.listRealDevices(signal);
    if (!connected.some(device => device.udid === udid)) {
      throw new Error(
        `iOS device ${udid} not found. Reconnect the device via USB and tap "Trust" if prompted.`,
      );
    }
    if (!(await iphones.checkTunnelRunning())) {
      throw new Error(
        'iOS tunnel is not running. Start it in a separate terminal with: sudo ios tunnel start',
      );
    }
    // Another session may be in the middle of a call to another iPhone.
    const { running, installed } = await server.inTurn(async () => {
      // Forward and status check share one turn because both use the same local port: between two
      // turns, another session could point it at its own iPhone, and the answer would be about
      // that one. A forward that fails to come up does not throw here, but shows as not running.
      await iphones.startPortForward(udid);
      return iphones.checkWdaStatus(udid, signal);
    });
    if (!running) {
      throw new Error(
        installed
          ? 'WebDriverAgent is installed but not running. Start it from Xcode: Product > Test.'
          : 'WebDriverAgent is not installed. Open the WDA setup guide in project settings.',
      );
    }
    await this.#takeIos(udid);
    await this.#launchOnIos();
    return true;
  }

  async #prepareSimulator(): Promise<boolean> {
    const { simulators } = this.phones;
    const { simulatorUdid, deviceId, appPath, apkPath, appIdentifier: app, shouldReinstallApp } = this.config;
    const udid = simulatorUdid || deviceId;
    const signal = this.signal;
    if (!udid) throw new Error('No simulator is chosen for this project. Choose one in its settings.');
    // Checked before booting, so a refused bundle leaves the simulator untouched.
    if (app) assertNotProtectedBundle(app);
    await simulators.bootSimulator(udid, signal);
    await this.#takeIos(udid);

    const path = appPath || apkPath;
    // Over the installed one, whose data stays: if it was removed first, a broken file would leave none.
    if (path && app) {
      await this.install(async () => {
        await requireFileOf(app, path);
        await this.call('mobile_install_app', { path });
      });
    }
    // Comes after the install, which keeps old data, and needs the app to be there, since its data
    // container is looked up by bundle. A failure becomes a warning.
    if (shouldReinstallApp && app) {
      await this.attempt(
        () => simulators.clearAppData(udid, app, signal),
        message => void this.warnings.push(`App reset warning: ${message}`),
      );
    }
    // The simulator is asked last, when no setting already demands a fresh launch. After a reset
    // the app has been stopped, so it has to be launched again.
    if (
      app &&
      !shouldReinstallApp &&
      !this.config.beginsAnew &&
      (await this.isInFront(app, () => simulators.getForegroundApp(udid, signal)))
    ) {
      return false;
    }
    await this.#launchOnIos();
    return true;
  }

  async #takeIos(udid: string): Promise<void> {
    await this.phones.agents.connect();
    this.phones.agents.setDevice(this.sessionId, udid, undefined, 'ios');
  }

  async #launchOnIos(): Promise<void> {
    const { appIdentifier: packageName, appLoadWaitSeconds = 0, beginsAnew } = this.config;
    // Without an app there is nothing to open, and the load wait is skipped too.
    if (!packageName) return;
    // One that does not run cannot be stopped.
    if (beginsAnew) {
      await this.attempt(
        () => this.call('mobile_terminate_app', { packageName }),
        () => {},
      );
    }
    await this.open(packageName, () => this.call('mobile_launch_app', { packageName }));
    await this.wait(appLoadWaitSeconds);
  }
}
