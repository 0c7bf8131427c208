import { setTimeout as pause } from 'node:timers/promises';
import { type Adb, PhoneUnreachableError } from './adb.ts';

/** Nothing may move or cover the screen while an agent looks at it, and no phone lock itself while a model thinks. */
const WHILE_TESTED: readonly [setting: string, value: string][] = [
  ['global window_animation_scale', '0'],
  ['global transition_animation_scale', '0'],
  ['global animator_duration_scale', '0'],
  ['global heads_up_notifications_enabled', '0'],
  ['secure clipboard_overlay_enabled', '0'],
  ['global stay_on_while_plugged_in', '7'],
  // Who is reached by network has no plug. The phone may be taken along like this, so it is no longer than a model thinks.
  ['system screen_off_timeout', '300000'],
];

/** The phone keeps them: whoever changes them may be ended hard, or the cable pulled, before they are put back. */
const BEFORE = 'global zorvanta_settings_before';

const LIMIT_MS = 30_000;
/** Whoever quits the application waits for it. */
const QUIT_LIMIT_MS = 3000;

/** The settings of phones while agents work on them. Most phones belong to a person, who gets the old ones back. */
export class PhoneSettings {
  readonly #adb: Adb;
  /** By phone, while agents have it. */
  readonly #changes = new Map<string, Promise<void>>();
  /** What comes next on the phone waits for it, or it would take ours for the person's. */
  readonly #returns = new Map<string, Promise<void>>();

  constructor(adb: Adb) {
    this.#adb = adb;
  }

  /** Once until they are put back. */
  async change(deviceId: string): Promise<void> {
    const change = this.#changes.get(deviceId) ?? this.#change(deviceId);
    this.#changes.set(deviceId, change);
    try {
      await change;
    } catch (error) {
      if (this.#changes.get(deviceId) === change) this.#changes.delete(deviceId);
      throw error;
    }
  }

  async #change(deviceId: string): Promise<void> {
    await this.#returns.get(deviceId);
    const questions = [BEFORE, ...WHILE_TESTED.map(([setting]) => setting)].map(
      name => `settings get ${name}`,
    );
    const orders = WHILE_TESTED.map(([setting, value]) => `settings put ${setting} ${value}`);
    try {
      const [kept, ...now] = (await this.#run(deviceId, questions)).trim().split(/\r?\n/);
      if (kept === 'null') orders.unshift(`settings put ${BEFORE} ${now.map(plainValue).join()}`);
      await this.#run(deviceId, orders);
    } catch (error) {
      if (error instanceof PhoneUnreachableError) throw error;
      // Some makers let nobody change them, and apps can be tested all the same.
      console.warn('[PhoneSettings] The phone keeps its own:', (error as Error).message);
    }
  }

  /** At once, so that a person can unplug the phone after a test. One that is gone gets them when it is met again. */
  async putBack(deviceId: string): Promise<void> {
    const change = this.#changes.get(deviceId);
    const known = this.#returns.get(deviceId);
    if (!change && known) return known;
    this.#changes.delete(deviceId);
    const work = Promise.resolve(change)
      .then(() => this.#putBack(deviceId))
      .catch(() => void this.#returns.delete(deviceId));
    this.#returns.set(deviceId, work);
    await work;
  }

  /** What a test has left behind that did not come to its end. */
  async putLeftBack(deviceId: string): Promise<void> {
    if (!this.#changes.has(deviceId)) await this.putBack(deviceId);
  }

  async #putBack(deviceId: string): Promise<void> {
    const kept = (await this.#run(deviceId, [`settings get ${BEFORE}`])).trim();
    if (kept === 'null') return;
    const values = kept.split(',');
    const orders = WHILE_TESTED.flatMap(([setting], index) => {
      const value = values[index];
      if (value === 'null') return `settings delete ${setting}`;
      return value ? `settings put ${setting} ${value}` : [];
    });
    await this.#run(deviceId, [...orders, `settings delete ${BEFORE}`]);
  }

  async putAllBack(): Promise<void> {
    const phones = new Set([...this.#changes.keys(), ...this.#returns.keys()]);
    const work = Promise.all([...phones].map(deviceId => this.putBack(deviceId)));
    await Promise.race([work, pause(QUIT_LIMIT_MS, undefined, { ref: false })]);
  }

  async #run(deviceId: string, orders: readonly string[]): Promise<string> {
    const run = { limitMs: LIMIT_MS };
    const { stdout } = await this.#adb.onDevice(deviceId, ['shell', orders.join('; ')], run);
    return String(stdout);
  }
}

/** Nothing for what a shell might read as more than a word. */
const plainValue = (value: string): string => (/^[\w.]+$/.test(value) ? value : '');
