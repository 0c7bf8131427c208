import type { IScreencastService, Rectangle, ScreencastFrame } from '@zorvanta/engine-core';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import { FrameCallbacks } from './frameCallbacks.ts';
import { cameraOf, type PhoneCamera, type WatchedPhone } from './phoneCamera.ts';

interface Running {
  camera: PhoneCamera;
  startedAt: number;
  stopWatching: () => void;
}

/** Simulators go by a UUID, real iPhones by other ids. */
const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;

/** The pictures of the phones that one chat's agents drive. */
export class PhoneScreencast implements IScreencastService {
  readonly #host: Pick<DesktopAPI, 'device' | 'mobileMcp'>;
  readonly #callbacks = new FrameCallbacks();
  readonly #running = new Map<string, Running>();

  constructor(host: Pick<DesktopAPI, 'device' | 'mobileMcp'>) {
    this.#host = host;
  }

  onFrame(sessionId: string, callback: (frame: ScreencastFrame) => void): () => void {
    return this.#callbacks.add(sessionId, callback);
  }

  async startScreencast(sessionId: string, signal?: AbortSignal): Promise<void> {
    this.#end(sessionId);
    const phone = await this.#phoneOf(sessionId);
    signal?.throwIfAborted();
    if (!phone) throw new Error('This session has no phone that shows a live picture.');
    this.#watch(sessionId, phone, performance.now());
  }

  async stopScreencast(sessionId: string): Promise<void> {
    this.#end(sessionId);
    this.#callbacks.forget(sessionId);
  }

  showTapIndicator(x: number, y: number): void {
    for (const { camera } of this.#running.values()) void camera.showTap(x, y);
  }

  pausePolling(): void {
    for (const { camera } of this.#running.values()) camera.pause(this);
  }

  resumePolling(boxes?: readonly Rectangle[]): void {
    for (const { camera } of this.#running.values()) camera.resume(this, boxes);
  }

  /** Pictures of a real iPhone take too long for a live view. */
  async #phoneOf(sessionId: string): Promise<WatchedPhone | undefined> {
    const { deviceId: id, platform } = await this.#host.mobileMcp.getActiveDevice(sessionId);
    if (!id || !platform || (platform === 'ios' && !UUID.test(id))) return undefined;
    return { id, platform };
  }

  #watch(sessionId: string, phone: WatchedPhone, startedAt: number): void {
    const camera = cameraOf(this.#host.device, phone);
    const stopWatching = camera.watch({
      show: data =>
        this.#callbacks.show(sessionId, { data, timestamp: Math.round(performance.now() - startedAt) }),
      miss: () => void this.#follow(sessionId, camera),
    });
    this.#running.set(sessionId, { camera, startedAt, stopWatching });
  }

  /** An emulator that had to be started anew goes by another id. */
  async #follow(sessionId: string, lost: PhoneCamera): Promise<void> {
    const phone = await this.#phoneOf(sessionId).catch(() => undefined);
    const running = this.#running.get(sessionId);
    if (!phone || phone.id === lost.phone.id || running?.camera !== lost) return;
    this.#end(sessionId);
    this.#watch(sessionId, phone, running.startedAt);
  }

  #end(sessionId: string): void {
    const running = this.#running.get(sessionId);
    this.#running.delete(sessionId);
    running?.stopWatching();
    // An agent that was stopped in the middle of an action says no more that it is over.
    running?.camera.resume(this);
  }
}
