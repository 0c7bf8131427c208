/*
 * Runs simulators through simctl: it lists and boots them, finds the user's running app, clears an
 * app's data and takes screenshots. Booting polls the same listing that callers get, so a
 * simulator missing from that list counts as not booted. Clearing data deletes files directly on
 * this machine's disk, which is why both the bundle and the folder are checked first.
 */
import { readdir, rm } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { IosSimulator } from '@zorvanta/shared/records';
import { requireAppName } from './apps.ts';
import { runTool, ToolError, type ToolRun } from './runTool.ts';

/**
 * Covers only the polling after the boot command, which has a limit of its own. At one check every
 * 2 seconds, that is about 30 checks at most.
 */
const BOOT_LIMIT_MS = 60_000;
const BOOT_POLL_MS = 2000;

/** By these iOS is driven. */
export const PROTECTED_BUNDLE_IDS = ['com.facebook.WebDriverAgentRunner.xctrunner'];

/**
 * Matches anywhere in the text, so an identifier that merely contains a protected one, such as one
 * with a suffix added, is refused as well.
 */
export function assertNotProtectedBundle(bundleId: string): void {
  if (!PROTECTED_BUNDLE_IDS.some(id => bundleId.includes(id))) return;
  throw new Error(`Refusing to target protected bundle "${bundleId}" — this would break iOS automation.`);
}

interface SimctlDevice {
  name: string;
  udid: string;
  state: string;
  isAvailable?: boolean;
}

const simctl = async (parameters: string[], run: ToolRun): Promise<Buffer> =>
  (await runTool('xcrun', ['simctl', ...parameters], run)).stdout;

/** Simulators of iOS, by the tool that comes with Xcode. */
export class IosSimulatorService {
  async listSimulators(signal?: AbortSignal): Promise<IosSimulator[]> {
    try {
      const output = await simctl(['list', 'devices', 'available', '--json'], { limitMs: 15_000, signal });
      const { devices }: { devices: Record<string, SimctlDevice[]> } = JSON.parse(String(output));
      // The JSON groups simulators by runtime key; they are flattened into one list, each carrying
      // its readable runtime. One without isAvailable is dropped like an unavailable one.
      return Object.entries(devices).flatMap(([runtime, simulators]) =>
        simulators
          .filter(({ isAvailable }) => isAvailable)
          .map(({ name, udid, state }) => ({ name, udid, state, runtime: runtimeName(runtime) })),
      );
    } catch (error) {
      // Only a missing xcrun gives an empty list. Timeouts, aborts and unreadable JSON are thrown,
      // so they don't pass for "no simulators".
      if (!(error instanceof ToolError && error.isMissing)) throw error;
      console.warn('[IosSimulatorService] xcrun not found — Xcode CLI tools not installed');
      return [];
    }
  }

  async bootSimulator(udid: string, signal?: AbortSignal): Promise<void> {
    // simctl reports an error when told to boot a simulator that is already booted, so the state
    // is looked up first.
    if (await this.#isBooted(udid, signal)) {
      console.log(`[IosSimulatorService] Simulator ${udid} already booted`);
      return;
    }
    await simctl(['boot', udid], { limitMs: 60_000, signal });
    const end = Date.now() + BOOT_LIMIT_MS;
    while (Date.now() < end) {
      if (await this.#isBooted(udid, signal)) {
        console.log(`[IosSimulatorService] Simulator ${udid} booted`);
        return;
      }
      // An abort rejects this pause at once, which ends the loop without waiting for the limit.
      await pause(BOOT_POLL_MS, undefined, { signal });
    }
    throw new Error(`Timed out waiting for simulator ${udid} to boot`);
  }

  async #isBooted(udid: string, signal?: AbortSignal): Promise<boolean> {
    const simulators = await this.listSimulators(signal);
    return simulators.some(simulator => simulator.udid === udid && simulator.state === 'Booted');
  }

  /** The user's app that runs there, since the system's own always do. */
  async getForegroundApp(udid: string, signal?: AbortSignal): Promise<string> {
    const output = String(await simctl(['spawn', udid, 'launchctl', 'list'], { limitMs: 15_000, signal }));
    // A line with "UIKitApplication:com.example.shop[1a2b]" gives "com.example.shop": the match
    // stops at the bracket or the line's end. Of several user apps, the first one listed is
    // returned.
    const apps = [...output.matchAll(/UIKitApplication:([^[\n]*)/g)].map(([, id]) => id!.trim());
    const app = apps.find(id => !id.startsWith('com.apple.') && !id.includes('WebDriverAgent'));
    if (app) return app;
    throw new Error('No user app detected. Make sure an app is open on the simulator.');
  }

  /**
   * Stops the app, asks simctl for its data container and empties that folder, keeping the folder
   * itself. Failing to stop the app is ignored unless the signal was aborted; failing to find the
   * container throws before anything is deleted.
   */
  async clearAppData(udid: string, bundleId: string, signal?: AbortSignal): Promise<void> {
    assertNotProtectedBundle(bundleId);
    const app = requireAppName(bundleId);
    // It may not run.
    await simctl(['terminate', udid, app], { limitMs: 10_000, signal }).catch(() => signal?.throwIfAborted());
    const answer = await simctl(['get_app_container', udid, app, 'data'], { limitMs: 10_000, signal });
    const container = String(answer).trim();
    if (!container) throw new Error(`Could not find data container for ${bundleId}`);
    const folder = requireContainer(container, udid);
    for (const entry of await readdir(folder))
      await rm(join(folder, entry), { recursive: true, force: true });
    console.log(`[IosSimulatorService] Cleared app data for ${bundleId}`);
  }

  /** A PNG in Base64. */
  async takeScreenshot(udid: string, signal?: AbortSignal): Promise<string> {
    const picture = await simctl(['io', udid, 'screenshot', '--type=png', '-'], { limitMs: 5000, signal });
    return picture.toString('base64');
  }
}

/** "com.apple.CoreSimulator.SimRuntime.iOS-17-2" */
function runtimeName(key: string): string {
  // The key above gives "iOS 17.2". A key without this pattern, such as one for watchOS, is
  // returned unchanged.
  const [, major, minor] = /iOS[- ](\d+)[- .](\d+)/.exec(key) ?? [];
  return major ? `iOS ${major}.${minor}` : key;
}

/** Everything in it is deleted, so a wrong answer must not name a folder of the user's. */
function requireContainer(path: string, udid: string): string {
  // Resolved first, so that ".." steps cannot lead out of the container after the check.
  const folder = resolve(path);
  // The empty last part adds a closing separator, giving "<udid>/data/Containers/" where the
  // separator is a slash. Something must follow it in the path:
  // ".../Containers/Data/Application/X" passes, while the Containers folder itself or another
  // simulator's path throws.
  const home = [udid, 'data', 'Containers', ''].join(sep);
  if (udid && folder.split(home)[1]) return folder;
  throw new Error(`This is no data container of the simulator: ${path}`);
}
