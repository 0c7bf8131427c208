import { resolve } from 'node:path';
import { type Adb, isEmulator, PhoneUnreachableError } from './adb.ts';
import { getApkPackageName, requireAppName, validateAppFile } from './apps.ts';
import { linesOf } from './lines.ts';
import { ToolError } from './runTool.ts';

/** Nothing may move or cover the screen while an agent looks at it. The phone keeps these settings. */
const PREPARATION = [
  'settings put global window_animation_scale 0',
  'settings put global transition_animation_scale 0',
  'settings put global animator_duration_scale 0',
  'settings put global heads_up_notifications_enabled 0',
  'am broadcast -a android.intent.action.CLOSE_SYSTEM_DIALOGS',
  'settings put global device_provisioned 1',
  'settings put secure user_setup_complete 1',
  'settings put secure clipboard_overlay_enabled 0',
].map(command => command.split(' '));

/** The keyboard corrects texts by what was typed before. On a person's own phone that is theirs. */
const FORGET_TYPING = ['pm', 'clear', 'com.google.android.inputmethod.latin'];

const ACCESSIBILITY_OFF = [
  ['settings', 'put', 'secure', 'enabled_accessibility_services', ''],
  ['settings', 'put', 'secure', 'accessibility_enabled', '0'],
];

/** Nobody but the user can say whether it may go, since there may be no file of it. */
const ANOTHER_BUILD =
  ' It has another build of this app, which is newer or signed by somebody else. Remove that one by hand to test this file.';

/** Android phones, emulators among them, and the apps on them. */
export class DeviceManagerService {
  readonly #adb: Adb;
  /** A new server of adb's did not bring these back. */
  readonly #lost = new Set<string>();

  constructor(adb: Adb) {
    this.#adb = adb;
  }

  async validateDevice(deviceId: string, signal?: AbortSignal): Promise<void> {
    const device = (await this.#adb.listDevices(signal)).find(({ id }) => id === deviceId);
    if (device?.status === 'device') return;
    throw new PhoneUnreachableError(deviceId, device?.status);
  }

  /** A cable that somebody touched takes a phone away for a moment, and so does a new server of adb's. */
  async waitForDevice(deviceId: string, signal?: AbortSignal): Promise<void> {
    await this.#adb.run(['-s', deviceId, 'wait-for-device'], { limitMs: 5000, signal }).catch(() => {});
    await this.validateDevice(deviceId, signal);
  }

  async prepareDevice(deviceId: string, signal?: AbortSignal): Promise<void> {
    const commands = [...PREPARATION, ...(isEmulator(deviceId) ? [FORGET_TYPING] : []), ...ACCESSIBILITY_OFF];
    for (const command of commands) {
      await this.#adb.tell(deviceId, command, { limitMs: 10_000, signal }).catch(error => {
        signal?.throwIfAborted();
        console.warn('[DeviceManager] prepareDevice command failed:', command.join(' '), error.message);
      });
    }
    console.log('[DeviceManager] Device prepared for automation');
  }

  /** A PNG in Base64, past the device server: for live pictures. */
  async takeScreenshot(deviceId: string, signal?: AbortSignal): Promise<string> {
    const capture = async () => {
      const run = { limitMs: 5000, signal };
      const { stdout } = await this.#adb.onDevice(deviceId, ['exec-out', 'screencap', '-p'], run);
      this.#lost.delete(deviceId);
      return stdout.toString('base64');
    };
    try {
      return await capture();
    } catch (error) {
      signal?.throwIfAborted();
      // Live pictures are asked for several times a second, and a restart makes all other chats wait.
      if (!isConnectionTrouble(error) || this.#lost.has(deviceId)) throw error;
      console.warn(
        '[DeviceManager] Recoverable ADB error, restarting ADB server...',
        (error as Error).message,
      );
    }
    this.#lost.add(deviceId);
    await this.#adb.restartServer();
    await this.waitForDevice(deviceId, signal);
    return capture();
  }

  // ---- Apps

  /** Over the installed version, whose data stays. */
  async installApk(deviceId: string, apkPath: string, signal?: AbortSignal): Promise<void> {
    await validateAppFile(apkPath);
    try {
      await this.#adb.onDevice(deviceId, ['install', '-r', resolve(apkPath)], { limitMs: 120_000, signal });
    } catch (error) {
      const [, reason] = (error instanceof ToolError && /Failure \[(.+?)\]?\s*$/m.exec(error.message)) || [];
      if (!reason) throw error;
      const advice = /UPDATE_INCOMPATIBLE|VERSION_DOWNGRADE/.test(reason) ? ANOTHER_BUILD : '';
      throw new Error(`The phone refuses the file: ${reason}.${advice}`, { cause: error });
    }
  }

  /** Only an app that the phone takes back from its file: to install it over itself is the proof. */
  async removeApp(
    deviceId: string,
    packageName: string,
    apkPath: string,
    signal?: AbortSignal,
  ): Promise<void> {
    await validateAppFile(apkPath);
    const held = await getApkPackageName(apkPath);
    if (held !== packageName) throw new Error(`The project's file is that of ${held}`);
    await this.installApk(deviceId, apkPath, signal);
    await this.uninstallApp(deviceId, packageName, signal);
  }

  /** An app that is not installed is no error. */
  async uninstallApp(deviceId: string, packageName: string, signal?: AbortSignal): Promise<void> {
    const name = requireAppName(packageName);
    try {
      await this.#adb.onDevice(deviceId, ['uninstall', name], { limitMs: 30_000, signal });
    } catch (error) {
      // Each version of Android has other words for it.
      const question = ['pm', 'list', 'packages', name];
      const installed = linesOf(await this.#adb.ask(deviceId, question, { limitMs: 15_000, signal }));
      if (installed.includes(`package:${name}`)) throw error;
    }
  }

  async clearAppData(deviceId: string, packageName: string, signal?: AbortSignal): Promise<void> {
    const clear = ['pm', 'clear', requireAppName(packageName)];
    await this.#adb.tell(deviceId, clear, { limitMs: 30_000, signal });
  }

  async launchApp(deviceId: string, packageName: string, signal?: AbortSignal): Promise<void> {
    const find =
      'cmd package resolve-activity --brief -a android.intent.action.MAIN -c android.intent.category.LAUNCHER';
    const question = [...find.split(' '), requireAppName(packageName)];
    const output = await this.#adb.ask(deviceId, question, { limitMs: 10_000, signal });
    const component = linesOf(output).at(-1);
    if (!component?.includes('/')) {
      throw new Error(`Cannot resolve launcher activity for ${packageName}: ${output.trim()}`);
    }
    await this.#adb.tell(deviceId, ['am', 'start', '-n', component], { limitMs: 15_000, signal });
  }

  async stopApp(deviceId: string, packageName: string, signal?: AbortSignal): Promise<void> {
    const stop = ['am', 'force-stop', requireAppName(packageName)];
    await this.#adb.tell(deviceId, stop, { limitMs: 10_000, signal });
  }

  /** Packages that the user installed. */
  async listInstalledApps(deviceId: string, signal?: AbortSignal): Promise<string[]> {
    const question = ['pm', 'list', 'packages', '-3'];
    const output = await this.#adb.ask(deviceId, question, { limitMs: 15_000, signal });
    return linesOf(output).flatMap(line => /^package:\s*(\S+)/.exec(line)?.[1] ?? []);
  }

  async getForegroundPackageName(deviceId: string, signal?: AbortSignal): Promise<string> {
    const output = await this.#adb.ask(deviceId, ['dumpsys', 'window'], { limitMs: 10_000, signal });
    const [, packageName] = /mCurrentFocus=Window\{[^}/]*?([\w.-]+)\//.exec(output) ?? [];
    if (packageName) return packageName;
    throw new Error('Could not detect foreground app. Make sure an app is open on the device.');
  }
}

/** Of the kinds that a new server of adb's can mend. */
const isConnectionTrouble = (error: unknown): boolean =>
  error instanceof PhoneUnreachableError || (error instanceof ToolError && (error.timedOut || !error.stdout));
