import { setTimeout as pause } from 'node:timers/promises';

/** Providers turn callers away that ask for too much at once. */
export const LLM_MAX_CONCURRENT = 2;
export const LLM_QUEUE_TIMEOUT_MS = 120_000;

/** Lets a few calls through to one address at a time; the others wait in the order in which they came. */
export class LlmGate {
  /** Calls that hold a slot. */
  llmActiveCount = 0;
  readonly llmQueue: (() => void)[] = [];

  /** The signal also ends the wait for a slot. */
  async withLlmSlot<Answer>(work: () => Promise<Answer>, signal?: AbortSignal): Promise<Answer> {
    await this.acquireLlmSlot(signal);
    try {
      return await work();
    } finally {
      this.releaseLlmSlot();
    }
  }

  async acquireLlmSlot(signal?: AbortSignal): Promise<void> {
    signal?.throwIfAborted();
    if (this.llmActiveCount < LLM_MAX_CONCURRENT) {
      this.llmActiveCount++;
      return;
    }
    const { promise, resolve: proceed, reject } = Promise.withResolvers<void>();
    const leave = (reason: unknown) => {
      this.llmQueue.splice(this.llmQueue.indexOf(proceed), 1);
      reject(reason);
    };
    const giveUp = () => leave(signal?.reason);
    const timer = setTimeout(
      () => leave(new Error('LLM request queued too long (timeout)')),
      LLM_QUEUE_TIMEOUT_MS,
    );
    signal?.addEventListener('abort', giveUp);
    this.llmQueue.push(proceed);
    try {
      await promise;
    } finally {
      clearTimeout(timer);
      signal?.removeEventListener('abort', giveUp);
    }
  }

  /** The slot passes straight to the next in the queue, so that no newcomer can take it first. */
  releaseLlmSlot(): void {
    const next = this.llmQueue.shift();
    if (next) next();
    else this.llmActiveCount--;
  }
}

/** Failures that lie further apart have nothing to do with each other. */
const LONGEST_SILENCE_MS = 60_000;

/** What is known of one address that answers model calls, and the ways to it. */
export class ModelAddress {
  readonly agents = new LlmGate();
  /** A judge is asked while agents wait for their long answers, and somebody waits for the judge. */
  readonly asides = new LlmGate();
  #closedUntil = 0;
  #awaySince = 0;
  #failedAt = Number.NEGATIVE_INFINITY;

  /** Its limit is reached: whoever asks in the meantime only makes that last longer. */
  closeFor(milliseconds: number): void {
    this.#closedUntil = Math.max(this.#closedUntil, performance.now() + milliseconds);
  }

  noteAnswer(): void {
    this.#failedAt = Number.NEGATIVE_INFINITY;
  }

  /** Gives when the first failure came since anybody was answered. */
  noteFailure(): number {
    const now = performance.now();
    if (now - this.#failedAt > LONGEST_SILENCE_MS) this.#awaySince = now;
    this.#failedAt = now;
    return this.#awaySince;
  }

  async untilOpen(signal?: AbortSignal): Promise<void> {
    while (this.#closedFor > 0) await pause(Math.ceil(this.#closedFor), undefined, { signal });
  }

  get #closedFor(): number {
    return this.#closedUntil - performance.now();
  }
}
