import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { ScreenElement } from '@zorvanta/engine-core';
import { type Adb, isEmulator, PhoneUnreachableError } from './adb.ts';
import { requireAppName, requireFileOf, validateAppFile } from './apps.ts';
import { linesOf } from './lines.ts';
import { PhoneSettings } from './phoneSettings.ts';
import { ToolError } from './runTool.ts';

/** A phone that has just started, or is busy, takes its time. */
const LIMIT_MS = 30_000;
/** The first start of an app takes longest. */
const LAUNCH_LIMIT_MS = 60_000;
const MOMENT_MS = 500;

const CLOSE_DIALOGS = ['am', 'broadcast', '-a', 'android.intent.action.CLOSE_SYSTEM_DIALOGS'];

/**
 * The keyboard corrects texts by what was typed before, and aids to read the screen change what a tap does. A virtual phone
 * may never have been set up; one that is told that it was not shows no home screen any more, so nobody takes that back.
 */
const ONLY_EMULATORS = [
  ['settings', 'put', 'global', 'device_provisioned', '1'],
  ['settings', 'put', 'secure', 'user_setup_complete', '1'],
  ['pm', 'clear', 'com.google.android.inputmethod.latin'],
  ['settings', 'put', 'secure', 'enabled_accessibility_services', ''],
  ['settings', 'put', 'secure', 'accessibility_enabled', '0'],
];

/** What draws the lock screen. */
const SYSTEM = 'com.android.systemui';
/** The window that has the focus, by its app and activity. */
const IN_FRONT = /mCurrentFocus=Window\{[^}/]*?([\w.-]+)\//;
/** Of the first display, as it is turned. */
const SIZE = /\binit=.* cur=(\d+)x(\d+)/;
const REMOVAL = /mCurrentFocus=Window\{[^}/]*packageinstaller\/[\w.]*\.Uninstall/;
/** Pages of the phone's own settings, by their names in the code, which no language changes: an app's storage, and a reset. */
const DELETION = /\b(?:AppStorageSettings|Ma(?:in|ster)Clear(?:Confirm)?)\{/;
/** As older and newer versions of Android say it. What else they print there about the lock may be a value from their start. */
const LOCKED = /\bm(?:DreamingLockscreen|ShowingLockscreen|IsShowing)=true\b/;
const EACH_WINDOW = /^ *Window #\d+ /m;
const WINDOW_TITLE = /^Window\{\w+ (?:u\d+ )?(\w+)\}/;
const FRAME = /\bm?[Ff]rame=\[(-?\d+),(-?\d+)\]\[(-?\d+),(-?\d+)\]/;
const TOAST = /\bTextToastRecord\{\S+ \d+:([\w.]+)\/.*? text=([\s\S]*?) duration=/;
const UNLOCK_MS = 3000;

/** By a crash, in Java or beneath it, for not answering, or for not getting started. */
const FAILED: ReadonlySet<string> = new Set(['4', '5', '6', '7']);
/** It has left by itself. Some apps do that to begin anew, such as in another language. */
const EXITED = '1';
/** For want of memory, for a permission that was taken away, by the user, or to be updated, alone or with what it needs. */
const ENDED: ReadonlySet<string> = new Set(['3', '8', '10', '11', '12', '15', '16']);

const REFUSALS: readonly [reason: RegExp, advice: string][] = [
  [
    // Nobody but the user can say whether it may go, since there may be no file of it.
    /UPDATE_INCOMPATIBLE|VERSION_DOWNGRADE/,
    'It has another build of this app, which is newer or signed by somebody else. Remove that one by hand to test this file, or take the file out of the project settings to test the installed app.',
  ],
  [/INSUFFICIENT_STORAGE/, 'Its storage is full: make room on it.'],
  [
    /NO_MATCHING_ABIS/,
    'The file was built for another kind of processor. Choose one that was built for this phone, or for all.',
  ],
  [/OLDER_SDK/, 'The app needs a newer version of Android: choose another phone.'],
  [/USER_RESTRICTED/, 'Allow "Install via USB" in its developer options, and confirm on its screen.'],
];

interface Windows {
  /** The app in front is black on all pictures, since it wants that. */
  isUnpictured: boolean;
  /** How far down the keyboard begins, in the phone's pixels. */
  keyboardTop: number | undefined;
  /** Short messages that the system shows for an app. */
  toasts: ScreenElement[];
}

/** Android phones, emulators among them, and the apps on them. */
export class DeviceManagerService {
  readonly settings: PhoneSettings;
  readonly #adb: Adb;
  /** A new server of adb's did not bring these back. */
  readonly #lost = new Set<string>();

  constructor(adb: Adb) {
    this.#adb = adb;
    this.settings = new PhoneSettings(adb);
  }

  async validateDevice(deviceId: string, signal?: AbortSignal): Promise<void> {
    const find = async () => (await this.#adb.listDevices(signal)).find(({ id }) => id === deviceId);
    let device = (await find()) ?? (await this.#adb.connect(deviceId).then(find));
    // For a moment, adb calls one that has gone so as well.
    if (device?.status === 'offline') device = await pause(MOMENT_MS, undefined, { signal }).then(find);
    if (device?.status === 'device') return;
    throw new PhoneUnreachableError(deviceId, device?.status);
  }

  /** A cable that somebody touched takes a phone away for a moment, and so does a new server of adb's. */
  async waitForDevice(deviceId: string, signal?: AbortSignal): Promise<void> {
    await this.#adb.run(['-s', deviceId, 'wait-for-device'], { limitMs: 5000, signal }).catch(() => {});
    await this.validateDevice(deviceId, signal);
  }

  async prepareDevice(deviceId: string, signal?: AbortSignal): Promise<void> {
    const attempt = (what: string, work: Promise<void>) =>
      work.catch(error => {
        signal?.throwIfAborted();
        if (error instanceof PhoneUnreachableError) throw error;
        console.warn('[DeviceManager] prepareDevice command failed:', what, error.message);
      });
    await this.settings.change(deviceId);
    signal?.throwIfAborted();
    // On a person's own phone, the rest is theirs.
    for (const command of [CLOSE_DIALOGS, ...(isEmulator(deviceId) ? ONLY_EMULATORS : [])]) {
      const run = { limitMs: LIMIT_MS, signal };
      await attempt(command.join(' '), this.#adb.tell(deviceId, command, run));
    }
    await this.unlock(deviceId, signal);
    console.log('[DeviceManager] Device prepared for automation');
  }

  /** A lock screen that asks for no secret goes away. Fails with words for the user where it stays. */
  async unlock(deviceId: string, signal?: AbortSignal): Promise<void> {
    const run = { limitMs: LIMIT_MS, signal };
    await this.#adb.ask(deviceId, ['input', 'keyevent', 'KEYCODE_WAKEUP'], run);
    for (let end = Number.POSITIVE_INFINITY; ; await pause(300, undefined, { signal })) {
      const windows = await this.#listWindows(deviceId, signal);
      const [, inFront = SYSTEM] = IN_FRONT.exec(windows) ?? [];
      if (!LOCKED.test(windows) || inFront !== SYSTEM) return;
      if (Date.now() > end) throw new PhoneUnreachableError(deviceId, 'locked');
      // Older versions of Android do not know it.
      await this.#adb.ask(deviceId, ['wm', 'dismiss-keyguard'], run).catch(error => {
        if (!(error instanceof ToolError)) throw error;
      });
      // Only from here on: a busy phone may need longer to tell of its lock alone.
      end = Math.min(end, Date.now() + UNLOCK_MS);
    }
  }

  /** With a screen reader, a tap only tells what it hits. Of a person's own phone it is theirs to switch it off. */
  async hasScreenReader(deviceId: string, signal?: AbortSignal): Promise<boolean> {
    const question = ['settings', 'get', 'secure', 'touch_exploration_enabled'];
    return (await this.#adb.ask(deviceId, question, { limitMs: LIMIT_MS, signal })).trim() === '1';
  }

  #listWindows(deviceId: string, signal?: AbortSignal): Promise<string> {
    return this.#adb.ask(deviceId, ['dumpsys', 'window'], { limitMs: LIMIT_MS, signal });
  }

  /** A PNG in Base64, past the device server: for live pictures. */
  async takeScreenshot(deviceId: string, signal?: AbortSignal): Promise<string> {
    const capture = async () => {
      const run = { limitMs: 5000, signal };
      const { stdout } = await this.#adb.onDevice(deviceId, ['exec-out', 'screencap', '-p'], run);
      this.#lost.delete(deviceId);
      void this.settings.putLeftBack(deviceId);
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

  /** Over the installed version, whose data stays. An older build may not know what to make of that. */
  async installApk(
    deviceId: string,
    apkPath: string,
    signal?: AbortSignal,
    { isEmptied = false } = {},
  ): Promise<void> {
    await validateAppFile(apkPath);
    // What Android Studio builds to run it at once is marked as a test, and refused otherwise.
    const install = ['install', '-r', '-t', ...(isEmptied ? ['-d'] : []), resolve(apkPath)];
    try {
      await this.#adb.onDevice(deviceId, install, { limitMs: 120_000, signal });
    } catch (error) {
      const [, reason] = (error instanceof ToolError && /Failure \[(.+?)\]?\s*$/m.exec(error.message)) || [];
      if (!reason) throw error;
      const [, advice] = REFUSALS.find(([words]) => words.test(reason)) ?? [];
      // Whoever has built the file may look for its name.
      const [code] = reason.split(':');
      const why = advice ? `. ${advice} (${code})` : `: ${reason}.`;
      throw new Error(`The phone refuses the file${why}`, { cause: error });
    }
  }

  /** Whether the installed app comes from this very file: a new build mostly has the version number of the old one. */
  async isInstalledFrom(
    deviceId: string,
    packageName: string,
    apkPath: string,
    signal?: AbortSignal,
  ): Promise<boolean> {
    const run = { limitMs: LIMIT_MS, signal };
    try {
      const places = await this.#adb.ask(deviceId, ['pm', 'path', requireAppName(packageName)], run);
      const [, place = ''] = /^package:(.+\/base\.apk)\s*$/m.exec(places) ?? [];
      const installed = place && (await this.#adb.ask(deviceId, ['sha1sum', place], run));
      const file = createHash('sha1')
        .update(await readFile(apkPath))
        .digest('hex');
      return installed.startsWith(file);
    } catch (error) {
      if (error instanceof PhoneUnreachableError || signal?.aborted) throw error;
      // A phone that does not tell gets the file once more, which costs nothing but time.
      return false;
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
    await requireFileOf(packageName, apkPath);
    await this.installApk(deviceId, apkPath, signal);
    await this.uninstallApp(deviceId, packageName, signal);
  }

  /** An app that is not installed is no error. */
  async uninstallApp(deviceId: string, packageName: string, signal?: AbortSignal): Promise<void> {
    const name = requireAppName(packageName);
    try {
      await this.#adb.onDevice(deviceId, ['uninstall', name], { limitMs: LIMIT_MS, signal });
    } catch (error) {
      // Each version of Android has other words for it.
      const question = ['pm', 'list', 'packages', name];
      const installed = linesOf(await this.#adb.ask(deviceId, question, { limitMs: LIMIT_MS, signal }));
      if (installed.includes(`package:${name}`)) throw error;
    }
  }

  /** On a person's own phone, the apps that came with it hold their home screen, contacts and accounts. */
  async clearAppData(deviceId: string, packageName: string, signal?: AbortSignal): Promise<void> {
    const clear = ['pm', 'clear', requireAppName(packageName)];
    if (!isEmulator(deviceId) && !(await this.listInstalledApps(deviceId, signal)).includes(packageName)) {
      throw new Error(`"${packageName}" came with the phone, so it keeps what it has stored.`);
    }
    await this.#adb.tell(deviceId, clear, { limitMs: LIMIT_MS, signal });
  }

  async launchApp(deviceId: string, packageName: string, signal?: AbortSignal): Promise<void> {
    const find =
      'cmd package resolve-activity --brief -a android.intent.action.MAIN -c android.intent.category.LAUNCHER';
    const question = [...find.split(' '), requireAppName(packageName)];
    const output = await this.#adb.ask(deviceId, question, { limitMs: LIMIT_MS, signal });
    const component = linesOf(output).at(-1);
    if (!component?.includes('/')) {
      throw new Error(`Cannot resolve launcher activity for ${packageName}: ${output.trim()}`);
    }
    await this.#adb.tell(deviceId, ['am', 'start', '-n', component], { limitMs: LAUNCH_LIMIT_MS, signal });
  }

  async stopApp(deviceId: string, packageName: string, signal?: AbortSignal): Promise<void> {
    const stop = ['am', 'force-stop', requireAppName(packageName)];
    await this.#adb.tell(deviceId, stop, { limitMs: LIMIT_MS, signal });
  }

  /** Packages that the user installed. */
  async listInstalledApps(deviceId: string, signal?: AbortSignal): Promise<string[]> {
    const question = ['pm', 'list', 'packages', '-3'];
    const output = await this.#adb.ask(deviceId, question, { limitMs: LIMIT_MS, signal });
    return linesOf(output).flatMap(line => /^package:\s*(\S+)/.exec(line)?.[1] ?? []);
  }

  /** Its number; empty when the app does not run. Where several copies of it do, the known one is told. */
  async findProcess(
    deviceId: string,
    packageName: unknown,
    signal?: AbortSignal,
    known?: unknown,
  ): Promise<string> {
    const question = ['pidof', requireAppName(packageName)];
    try {
      const answer = await this.#adb.ask(deviceId, question, { limitMs: LIMIT_MS, signal });
      const all = answer.trim().split(/\s+/);
      return all.find(each => each === known) ?? all[0]!;
    } catch (error) {
      // To find none is an error to the phone.
      if (error instanceof ToolError) return '';
      throw error;
    }
  }

  /**
   * Whether an app's process ended for another reason than a fault, by the phone's own record. Older versions of Android keep
   * none. What is covered by another app may be closed at any time, so only a recorded fault counts there.
   */
  async wasEnded(
    deviceId: string,
    { app, process, isCovered }: { app: unknown; process: string; isCovered: boolean },
    signal?: AbortSignal,
  ): Promise<boolean> {
    const question = ['dumpsys', 'activity', 'exit-info', requireAppName(app)];
    const record = await this.#adb.ask(deviceId, question, { limitMs: LIMIT_MS, signal }).catch(error => {
      if (error instanceof ToolError) return '';
      throw error;
    });
    const entry = record.split('ApplicationExitInfo').find(each => each.includes(` pid=${process} `));
    const [, reason = ''] = /\breason=(\d+)/.exec(entry ?? '') ?? [];
    const isFault = FAILED.has(reason) || (reason === EXITED && !/\bstatus=0\b/.test(entry!));
    return !isFault && (isCovered || reason === EXITED || ENDED.has(reason));
  }

  /** What a user has opened to have it tested. The home screen is always there, and no app of theirs. */
  async findOpenedApp(deviceId: string, signal?: AbortSignal): Promise<string> {
    const find = 'cmd package resolve-activity --brief -a android.intent.action.MAIN';
    const question = [...find.split(' '), '-c', 'android.intent.category.HOME'];
    const home = await this.#adb.ask(deviceId, question, { limitMs: LIMIT_MS, signal });
    const app = await this.getForegroundPackageName(deviceId, signal);
    if (linesOf(home).at(-1)?.startsWith(`${app}/`)) throw new Error('The home screen is open, and no app.');
    return app;
  }

  /** What lies around and over an app. The phone's inspector tells nothing of it. */
  async readWindows(deviceId: string, signal?: AbortSignal): Promise<Windows> {
    const all = await this.#listWindows(deviceId, signal);
    const windows = all.split(EACH_WINDOW);
    const find = (title: string) => windows.find(each => WINDOW_TITLE.exec(each)?.[1] === title) ?? '';
    const [, inFront] = /mCurrentFocus=(Window\{\w+)/.exec(all) ?? [];
    const window = inFront && windows.find(each => each.startsWith(inFront));
    const [, top] = /touchable region=SkRegion\(\(-?\d+,(\d+),/.exec(find('InputMethod')) ?? [];
    const toast = find('Toast');
    return {
      isUnpictured: /\bfl=.*\bSECURE\b/.test(window || ''),
      keyboardTop: top === undefined ? undefined : Number(top),
      toasts: toast ? await this.#readToasts(deviceId, FRAME.exec(toast), signal) : [],
    };
  }

  /** Those that draw themselves have no text to tell. */
  async #readToasts(
    deviceId: string,
    frame: RegExpExecArray | null,
    signal?: AbortSignal,
  ): Promise<ScreenElement[]> {
    const run = { limitMs: LIMIT_MS, signal };
    const told = await this.#adb.ask(deviceId, ['dumpsys', 'notification'], run).catch(error => {
      if (error instanceof ToolError) return '';
      throw error;
    });
    const [left = 0, top = 0, right = 0, bottom = 0] = (frame ?? []).slice(1).map(Number);
    const rect = { x: left, y: top, width: right - left, height: bottom - top };
    // The others wait until it has gone.
    const [, app, text] = TOAST.exec(told) ?? [];
    return text ? [{ type: 'android.widget.Toast', app, text, rect }] : [];
  }

  /** Whether this app shows the question that Android has for all ways to remove one by hand, or a page that deletes data. */
  async offersToDelete(deviceId: string, app: string, signal?: AbortSignal): Promise<boolean> {
    if (app.endsWith('.packageinstaller')) return REMOVAL.test(await this.#listWindows(deviceId, signal));
    if (!app.endsWith('.settings')) return false;
    const run = { limitMs: LIMIT_MS, signal };
    return DELETION.test(await this.#adb.ask(deviceId, ['dumpsys', 'activity', 'top'], run));
  }

  async getForegroundPackageName(deviceId: string, signal?: AbortSignal): Promise<string> {
    const { app } = await this.readFront(deviceId, signal);
    if (app) return app;
    throw new Error('Could not detect foreground app. Make sure an app is open on the device.');
  }

  /** Which app is in front, and whether the screen is wider than high. */
  async readFront(
    deviceId: string,
    signal?: AbortSignal,
  ): Promise<{ app: string | undefined; isWide: boolean | undefined }> {
    const windows = await this.#listWindows(deviceId, signal);
    const [, width, height] = SIZE.exec(windows) ?? [];
    return { app: IN_FRONT.exec(windows)?.[1], isWide: width ? Number(width) > Number(height) : undefined };
  }
}

/** Of the kinds that a new server of adb's can mend. */
const isConnectionTrouble = (error: unknown): boolean =>
  error instanceof PhoneUnreachableError || (error instanceof ToolError && (error.timedOut || !error.stdout));
