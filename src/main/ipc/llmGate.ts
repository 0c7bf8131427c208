/** Providers turn callers away that ask for too much at once. */
export const LLM_MAX_CONCURRENT = 2;
export const LLM_QUEUE_TIMEOUT_MS = 120_000;

interface Waiter {
  proceed(): void;
  turnAway(reason: Error): void;
}

/** Lets a few model calls through at a time; the others wait in the order in which they came. */
export class LlmGate {
  /** Calls that hold a slot. */
  llmActiveCount = 0;
  readonly llmQueue: Waiter[] = [];

  async withLlmSlot<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    await this.acquireLlmSlot();
    try {
      return await work();
    } finally {
      this.releaseLlmSlot();
    }
  }

  async acquireLlmSlot(): Promise<void> {
    if (this.llmActiveCount < LLM_MAX_CONCURRENT) {
      this.llmActiveCount++;
      return;
    }
    await new Promise<void>((resolve, reject) => {
      const timer = setTimeout(() => {
        this.llmQueue.splice(this.llmQueue.indexOf(waiter), 1);
        reject(new Error('LLM request queued too long (timeout)'));
      }, LLM_QUEUE_TIMEOUT_MS);
      const waiter: Waiter = {
        proceed() {
          clearTimeout(timer);
          resolve();
        },
        turnAway(reason) {
          clearTimeout(timer);
          reject(reason);
        },
      };
      this.llmQueue.push(waiter);
    });
  }

  /** The slot passes straight to the next in the queue, so that no newcomer can take it first. */
  releaseLlmSlot(): void {
    const next = this.llmQueue.shift();
    if (next) next.proceed();
    else this.llmActiveCount--;
  }

  turnAwayWaiting(reason: Error): void {
    for (const waiter of this.llmQueue.splice(0)) waiter.turnAway(reason);
  }
}
