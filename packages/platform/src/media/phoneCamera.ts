// Pictures of phones. Whoever watches the same phone gets the same ones, so that it is asked for one at a time.
import { drawBoxes, drawTapIndicator, type Rectangle } from '@zorvanta/engine-core';
import type { DesktopAPI } from '@zorvanta/shared/channels';

export interface WatchedPhone {
  id: string;
  platform: 'android' | 'ios';
  deviceMode?: string;
}

export interface PhoneWatcher {
  /** In base64. */
  show(picture: string): void;
  /** The phone gave none. It is asked again. */
  miss(error: unknown): void;
}

type Device = Pick<DesktopAPI['device'], 'takeScreenshot'>;

const POLL_INTERVAL_MS = 300;
const TAP_SHOWN_MS = 600;

export class PhoneCamera {
  readonly phone: WatchedPhone;
  readonly #device: Device;
  readonly #watchers = new Set<PhoneWatcher>();
  /** Agents that act on the phone right now: a picture would get in their way. */
  readonly #acting = new Set<object>();
  #polling?: AbortController;
  #boxes: readonly Rectangle[] = [];
  #isWaiting = false;
  #newest?: string;
  /** How many taps are being shown. */
  #taps = 0;

  constructor(device: Device, phone: WatchedPhone) {
    this.#device = device;
    this.phone = phone;
  }

  /** Until the returned function is called. */
  watch(watcher: PhoneWatcher): () => void {
    this.#watchers.add(watcher);
    if (!this.#polling) this.#poll();
    return () => {
      this.#watchers.delete(watcher);
      if (this.#watchers.size === 0) this.#rest();
    };
  }

  pause(agent: object): void {
    this.#acting.add(agent);
  }

  /** With boxes over what no picture may show, until the agent looks again. */
  resume(agent: object, boxes: readonly Rectangle[] = []): void {
    this.#acting.delete(agent);
    this.#boxes = boxes;
  }

  /** Marks where an agent touches the screen, in the picture that it touches. 0 to 1000 in both axes. */
  async showTap(x: number, y: number): Promise<void> {
    if (!this.#newest) return;
    this.#taps++;
    this.#show(await drawTapIndicator(this.#newest, x, y));
    setTimeout(() => this.#taps--, TAP_SHOWN_MS);
  }

  #poll(): void {
    this.#polling = new AbortController();
    const { signal } = this.#polling;
    void this.#takeNext(signal);
    const timer = setInterval(() => void this.#takeNext(signal), POLL_INTERVAL_MS);
    signal.addEventListener('abort', () => clearInterval(timer));
  }

  #rest(): void {
    this.#polling?.abort();
    this.#polling = undefined;
    this.#newest = undefined;
  }

  async #takeNext(signal: AbortSignal): Promise<void> {
    // A slow phone shows fewer pictures; requests never pile up.
    if (this.#isWaiting || this.#acting.size > 0 || this.#taps > 0) return;
    this.#isWaiting = true;
    try {
      const { id, platform, deviceMode } = this.phone;
      const { base64 } = await this.#device.takeScreenshot(id, platform, deviceMode, signal);
      const picture = await drawBoxes(base64, this.#boxes);
      if (signal.aborted || !picture) return;
      this.#newest = picture;
      if (this.#taps === 0) this.#show(picture);
    } catch (error) {
      if (!signal.aborted) for (const watcher of [...this.#watchers]) watcher.miss(error);
    } finally {
      this.#isWaiting = false;
    }
  }

  #show(picture: string): void {
    for (const watcher of [...this.#watchers]) watcher.show(picture);
  }
}

const camerasOf = new WeakMap<Device, Map<string, PhoneCamera>>();

export function cameraOf(device: Device, phone: WatchedPhone): PhoneCamera {
  const cameras = camerasOf.get(device) ?? new Map<string, PhoneCamera>();
  camerasOf.set(device, cameras);
  const camera = cameras.get(phone.id) ?? new PhoneCamera(device, phone);
  cameras.set(phone.id, camera);
  return camera;
}
