import { setTimeout as pause } from 'node:timers/promises';
import type { AndroidDevice } from '@zorvanta/shared/records';
import { findAndroidTool } from './androidTools.ts';
import { runTool, ToolError, type ToolOutput, type ToolRun } from './runTool.ts';

/** An install may take longer, but nobody waits for it any more by then. */
const RESTART_PATIENCE_MS = 30_000;
const START_LIMIT_MS = 30_000;
const RETURN_LIMIT_MS = 5000;
/** So long a server that has just started looks for phones. */
const SEARCH_MS = 2000;

export const isEmulator = (deviceId: string): boolean => deviceId.startsWith('emulator-');

/** Its words tell the user what to do. */
export class PhoneUnreachableError extends Error {
  override name = 'PhoneUnreachableError';
  readonly state: string;

  /** The state as adb words it; nothing for a phone that it does not list. */
  constructor(deviceId: string, state: string | undefined, cause?: unknown) {
    const loss = state !== undefined && Object.hasOwn(TROUBLE, state) ? state : 'disconnected';
    const trouble = loss === 'disconnected' && isEmulator(deviceId) ? NO_EMULATOR : TROUBLE[loss];
    super(`Device "${deviceId}" ${trouble} (adb: ${loss})`, { cause });
    this.state = loss;
  }
}

const NO_EMULATOR = 'is not connected. Start the emulator again.';
const TROUBLE: Record<string, string> = {
  disconnected: 'is not connected. Check USB connection and ensure USB debugging is enabled.',
  offline: 'is connected, but does not answer. Unlock it, or plug it in again.',
  unauthorized: 'waits for you: confirm on its screen that this computer may debug it.',
  'no permissions':
    'is connected, but this computer does not let you use it: it needs a udev rule for phones, which the package "android-sdk-platform-tools-common" brings on Debian and Ubuntu. Plug the phone in again afterwards.',
  silent:
    'is connected, but does not answer in time. It may be busy or still starting: wait until its screen reacts, and restart it if it does not.',
  untouchable:
    'is connected, but lets nobody tap from here. Switch on "USB debugging (Security settings)" in its developer options as well, then plug it in again.',
  locked: 'is locked, so no app can be seen. Unlock it, and let its screen stay on.',
};

/**
 * How adb words that a phone is out of reach. Only at the beginning of a line: the command that failed stands in the
 * text as well, with whatever was to be typed.
 */
export function lostStateIn(text: string): string | undefined {
  if (/^(?:adb|error): insufficient permissions/m.test(text)) return 'no permissions';
  if (/^(?:Exception.*: )?java\.lang\.SecurityException: .*INJECT_EVENTS/m.test(text)) return 'untouchable';
  // The phone has gone in the middle of its answer.
  if (/^(?:adb|error): closed$/m.test(text)) return 'not found';
  return /^(?:adb|error): device (?:'.*' )?(not found|offline|unauthorized)/m.exec(text)?.[1];
}

/** Android's debug bridge: its program, and the one server behind it that all phones and all chats share. */
export class Adb {
  #start?: Promise<void>;
  #restart?: Promise<void>;
  #startedAt = 0;
  readonly #uses = new Set<Promise<unknown>>();

  /** Once, unless it fails. */
  ensureServer(): Promise<void> {
    this.#start ??= this.#startServer();
    return this.#start;
  }

  async #startServer(): Promise<void> {
    try {
      await this.#run(['start-server'], { limitMs: START_LIMIT_MS });
    } catch (error) {
      // Whoever asks later tries again, and does not hear of an old failure.
      this.#start = undefined;
      throw error;
    }
  }

  /** Cuts nobody off who uses a phone, unless that takes too long. Callers at the same time share one restart. */
  restartServer(): Promise<void> {
    this.#restart ??= this.#restartNow().finally(() => {
      this.#restart = undefined;
    });
    return this.#restart;
  }

  async #restartNow(): Promise<void> {
    const patience = new AbortController();
    const limit = pause(RESTART_PATIENCE_MS, undefined, patience).catch(() => {});
    await Promise.race([Promise.allSettled(this.#uses), limit]);
    patience.abort();
    const before = await this.#readyPhones();
    await this.#run(['kill-server'], { limitMs: 5000 }).catch(() => {});
    this.#start = this.#startServer();
    await this.#start;
    await Promise.all(before.map(id => this.#connect(id)));
    // It finds them one by one, and whoever uses a phone meanwhile would hear that it is lost.
    for (const end = Date.now() + RETURN_LIMIT_MS; before.length > 0 && Date.now() < end; await pause(100)) {
      const now = await this.#readyPhones();
      if (before.every(id => now.includes(id))) return;
    }
  }

  async #readyPhones(): Promise<string[]> {
    const listed = await this.#run(['devices'], { limitMs: 5000 }).catch(() => undefined);
    return String(listed?.stdout ?? '').match(/^\S+(?=\s+device\b)/gm) ?? [];
  }

  /** Who is reached by network hangs up in its sleep, and a new server does not know it. All others find their way back. */
  connect(deviceId: string): Promise<void> {
    return this.use(() => this.#connect(deviceId));
  }

  async #connect(deviceId: string): Promise<void> {
    if (!/^[\w.-]+:\d+$/.test(deviceId)) return;
    await this.#run(['connect', deviceId], { limitMs: 5000 }).catch(() => {});
  }

  /** Whatever needs the server to live until it has ended. */
  async use<Result>(work: () => Promise<Result>): Promise<Result> {
    await this.#restart?.catch(() => {});
    const running = work();
    this.#uses.add(running);
    try {
      return await running;
    } finally {
      this.#uses.delete(running);
    }
  }

  run(parameters: readonly string[], run: ToolRun): Promise<ToolOutput> {
    return this.use(() => this.#run(parameters, run));
  }

  async #run(parameters: readonly string[], run: ToolRun): Promise<ToolOutput> {
    const program = findAndroidTool('adb');
    if (!program) throw new Error('ADB not found. Install Android SDK and ensure adb is in PATH.');
    const output = await runTool(program, parameters, run);
    if (/^\* daemon started/m.test(`${output.stdout}\n${output.stderr}`)) this.#startedAt = Date.now();
    return output;
  }

  async listDevices(signal?: AbortSignal): Promise<AndroidDevice[]> {
    const { stdout } = await this.run(['devices', '-l'], { limitMs: 10_000, signal });
    // Before that it may tell that its server starts.
    const [, list = ''] = String(stdout).split('List of devices attached');
    const devices = list.split('\n').flatMap(readDevice);
    if (devices.length > 0 || Date.now() > this.#startedAt + SEARCH_MS) return devices;
    await pause(200, undefined, { signal });
    return this.listDevices(signal);
  }

  async onDevice(deviceId: string, parameters: readonly string[], run: ToolRun): Promise<ToolOutput> {
    try {
      return await this.run(['-s', deviceId, ...parameters], run);
    } catch (error) {
      if (!(error instanceof ToolError)) throw error;
      const state = error.timedOut ? 'silent' : lostStateIn(error.message);
      throw state ? new PhoneUnreachableError(deviceId, state, error) : error;
    }
  }

  /** What a command on the phone prints. */
  async ask(deviceId: string, words: readonly string[], run: ToolRun): Promise<string> {
    return String((await this.onDevice(deviceId, ['shell', commandLine(words)], run)).stdout);
  }

  /** For commands that change something: many end well after an error, and only say so. */
  async tell(deviceId: string, words: readonly string[], run: ToolRun): Promise<void> {
    const { stdout, stderr } = await this.onDevice(deviceId, ['shell', commandLine(words)], run);
    const failure = /^(?:Error|Failed|Failure|Exception|Unknown command)\b.*/m.exec(`${stderr}\n${stdout}`);
    if (failure) throw new Error(failure[0]);
  }
}

/** The phone has a shell of its own, which reads what adb hands over. */
function commandLine(words: readonly string[]): string {
  return words
    .map(word => (/^[\w@%+=:,./-]+$/.test(word) ? word : `'${word.replaceAll("'", "'\\''")}'`))
    .join(' ');
}

/** "emulator-5554  device product:sdk_phone model:Pixel_8 transport_id:1" */
function readDevice(line: string): AndroidDevice[] {
  const [, id, status, details = ''] = /^(\S+)\s+(no permissions|\S+)(.*)/.exec(line.trim()) ?? [];
  if (!id || !status) return [];
  const told: Record<string, string> = Object.fromEntries(
    [...details.matchAll(/(?<=\s)(\w+):(\S+)/g)].map(([, name, value]) => [name, value]),
  );
  const displayName = told.model?.replaceAll('_', ' ') ?? told.product ?? id;
  return [{ id, displayName, status, details: told }];
}
