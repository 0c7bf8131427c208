/*
 * Keeps the callbacks of each session in a set and hands a frame to those of its own session.
 */
import type { ScreencastFrame } from '@zorvanta/engine-core';

type FrameCallback = (frame: ScreencastFrame) => void;

/** Who wants to see the pictures of which session. */
export class FrameCallbacks {
  readonly #callbacks = new Map<string, Set<FrameCallback>>();

  /** Until the returned function is called. */
  add(sessionId: string, callback: FrameCallback): () => void {
    // A wrapper of its own for each call: the same callback added twice is called twice, and each
    // returned function removes just one.
    const own: FrameCallback = frame => callback(frame);
    const callbacks = this.#callbacks.get(sessionId) ?? new Set();
    this.#callbacks.set(sessionId, callbacks.add(own));
    return () => void callbacks.delete(own);
  }

  show(sessionId: string, frame: ScreencastFrame): void {
    for (const callback of this.#callbacks.get(sessionId) ?? []) callback(frame);
  }

  forget(sessionId: string): void {
    this.#callbacks.delete(sessionId);
  }
}
