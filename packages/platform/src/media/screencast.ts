import type { IScreencastService, ScreencastFrame } from '@zorvanta/engine-core';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import { FrameCallbacks } from './frameCallbacks.ts';

interface Running {
  timer: ReturnType<typeof setInterval>;
  lastFrameAt?: number;
}

/** How long a browser may show nothing new. The host sends a picture of a page at rest more often than that. */
const LONGEST_SILENCE_MS = 30_000;
const LOOK_EVERY_MS = 1000;

/** The pictures of the browsers that agents drive, handed to whoever asked for those of a session. */
export class ScreencastService implements IScreencastService {
  readonly #host: DesktopAPI['screencast'];
  readonly #callbacks = new FrameCallbacks();
  readonly #running = new Map<string, Running>();

  constructor(host: DesktopAPI['screencast']) {
    this.#host = host;
    host.onFrame(({ sessionId, data, timestamp }) => {
      const running = this.#running.get(sessionId);
      if (running) running.lastFrameAt = performance.now();
      this.#callbacks.show(sessionId, { data, timestamp });
    });
  }

  onFrame(sessionId: string, callback: (frame: ScreencastFrame) => void): () => void {
    return this.#callbacks.add(sessionId, callback);
  }

  async startScreencast(sessionId: string, signal?: AbortSignal): Promise<void> {
    this.#forget(sessionId);
    this.#running.set(sessionId, { timer: setInterval(() => this.#startAnew(sessionId), LOOK_EVERY_MS) });
    await this.#host.start(sessionId, signal);
  }

  async stopScreencast(sessionId: string): Promise<void> {
    this.#forget(sessionId);
    this.#callbacks.forget(sessionId);
    await this.#host.stop(sessionId);
  }

  /** The host takes no note of a session whose browser is not open yet, or opens anew. */
  #startAnew(sessionId: string): void {
    const lastFrameAt = this.#running.get(sessionId)?.lastFrameAt;
    if (lastFrameAt !== undefined && performance.now() - lastFrameAt < LONGEST_SILENCE_MS) return;
    this.#host.start(sessionId).catch(() => {}); // The next look tries again.
  }

  #forget(sessionId: string): void {
    clearInterval(this.#running.get(sessionId)?.timer);
    this.#running.delete(sessionId);
  }
}
