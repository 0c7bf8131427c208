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

/** What is known of one address that answers model calls, and the ways to it. */
export class ModelAddress {
  readonly agents = new LlmGate();
  /** A judge is asked while agents wait for their long answers, and somebody waits for the judge. */
  readonly asides = new LlmGate();
  readonly outage = new Outage();
  #closedUntil = 0;

  /** Its limit is reached: whoever asks in the meantime only makes that last longer. */
  closeFor(milliseconds: number): void {
    this.#closedUntil = Math.max(this.#closedUntil, performance.now() + milliseconds);
  }

  get isOpen(): boolean {
    return performance.now() >= this.#closedUntil;
  }

  async untilOpen(signal?: AbortSignal): Promise<void> {
    while (!this.isOpen) {
      await pause(Math.ceil(this.#closedUntil - performance.now()), undefined, { signal });
    }
  }
}

/** Failures that lie further apart have nothing to do with each other. */
const LONGEST_SILENCE_MS = 60_000;

/** How long a provider has been failing. Who calls it in the meantime need not find that out anew. */
class Outage {
  #began = 0;
  #lastFailure = Number.NEGATIVE_INFINITY;

  /** Takes how long the failed try took, and gives the time since the first of them began. */
  noteFailure(durationMs: number): number {
    const now = performance.now();
    if (now - this.#lastFailure > LONGEST_SILENCE_MS) this.#began = now - durationMs;
    this.#lastFailure = now;
    return now - this.#began;
  }

  noteSuccess(): void {
    this.#lastFailure = Number.NEGATIVE_INFINITY;
  }
}
