/*
 * Turns the name of a virtual device into the serial of an emulator that has booted. A request
 * first asks the emulators that adb lists for their names; if none fits, it starts the emulator
 * program detached and polls adb until one answers with the name. Either way it then polls the
 * phone until its boot is done. A start obeys the signal that SharedWork hands it, not the
 * caller's own.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { startDetached } from '../../shell/startDetached.ts';
import { type Adb, isEmulator } from './adb.ts';
import { findAndroidTool } from './androidTools.ts';
import { linesOf } from './lines.ts';
import { runTool } from './runTool.ts';
import { SharedWork } from './sharedWork.ts';

/**
 * Lasts until adb shows the new emulator. Booting has a limit of its own, so both waits may add up
 * to about 210 seconds.
 */
const START_LIMIT_MS = 120_000;
const START_POLL_MS = 1000;
const BOOT_LIMIT_MS = 90_000;
const BOOT_POLL_MS = 1000;

/** Android's virtual devices (AVDs). Each start gives one another serial. */
export class Emulators {
  readonly #adb: Adb;
  readonly #starts = new SharedWork<string>();

  constructor(adb: Adb) {
    this.#adb = adb;
  }

  async listAvds(signal?: AbortSignal): Promise<string[]> {
    const emulator = findAndroidTool('emulator');
    if (!emulator) return [];
    try {
      const { stdout } = await runTool(emulator, ['-list-avds'], { limitMs: 10_000, signal });
      // Newer versions print notices among the names, which hold no blanks.
      return linesOf(String(stdout)).filter(line => /^\S+$/.test(line));
    } catch {
      // A failed question looks like a computer without virtual devices, so #start takes an empty
      // list as "unknown" and goes on.
      return [];
    }
  }

  async findRunningEmulatorByAvd(avdName: string, signal?: AbortSignal): Promise<string | undefined> {
    const devices = await this.#adb.listDevices(signal);
    // While an emulator is still offline to adb it is passed over, and found by a later poll.
    for (const { id } of devices.filter(({ id, status }) => isEmulator(id) && status === 'device')) {
      const answer = await this.#adb
        .onDevice(id, ['emu', 'avd', 'name'], { limitMs: 5000, signal })
        .catch(() => undefined);
      // The name stands on the first line of the answer. An emulator that fails to answer matches
      // nothing and does not end the search.
      if (linesOf(String(answer?.stdout ?? ''))[0] === avdName) return id;
    }
    return undefined;
  }

  /** Starts and boots the virtual device when it does not run. Answers with its serial. */
  ensureEmulatorRunning(avdName: string, signal?: AbortSignal): Promise<string> {
    return this.#starts.run(avdName, end => this.#start(avdName, end), signal);
  }

  async #start(avdName: string, signal: AbortSignal): Promise<string> {
    const running = await this.findRunningEmulatorByAvd(avdName, signal);
    if (running) {
      console.log(`[DeviceManager] AVD "${avdName}" already running as ${running}`);
      // Somebody may have started it a moment ago.
      await this.#waitForBoot(running, signal);
      return running;
    }
    const emulator = findAndroidTool('emulator');
    if (!emulator) {
      throw new Error("Android emulator not found. Use 'Connected Device' mode for physical devices.");
    }
    const known = await this.listAvds(signal);
    // A mistyped name fails here at once instead of after two minutes of polling.
    if (known.length > 0 && !known.includes(avdName)) {
      throw new Error(
        `The emulator "${avdName}" is not on this computer. Choose one in the project settings.`,
      );
    }
    const end = Date.now() + START_LIMIT_MS;
    await startDetached(emulator, ['-avd', avdName, '-no-audio', '-no-boot-anim']);
    while (Date.now() < end) {
      // An abort ends the loop from within this pause.
      await pause(START_POLL_MS, undefined, { signal });
      const started = await this.findRunningEmulatorByAvd(avdName, signal);
      if (!started) continue;
      await this.#waitForBoot(started, signal);
      return started;
    }
    throw new Error(stillStarting(avdName));
  }

  async #waitForBoot(deviceId: string, signal: AbortSignal): Promise<void> {
    const end = Date.now() + BOOT_LIMIT_MS;
    while (Date.now() < end) {
      const probe = this.#adb.ask(deviceId, ['getprop', 'sys.boot_completed'], { limitMs: 5000, signal });
      // Early in a boot the question itself may fail, which counts as "not yet". An abort is
      // swallowed here as well, but the pause below throws it.
      if ((await probe.catch(() => '')).trim() === '1') return;
      await pause(BOOT_POLL_MS, undefined, { signal });
    }
    throw new Error(stillStarting(deviceId));
  }
}

const stillStarting = (name: string): string =>
  `The emulator "${name}" has not started yet. Wait until it shows its home screen. If it never does, start it in Android Studio by "Cold Boot Now".`;
