import type { DiagnosticSink, SinkEvent } from '../contracts/sink.ts';

/** Mostly nobody listens, and each refused request costs the sender milliseconds. */
const PAUSE_AFTER_FAILURE_MS = 5_000;
const REQUEST_LIMIT_MS = 2_000;
/** A collector that hangs must not make the sender keep every event, screenshots included. */
const MOST_IN_FLIGHT = 100;

/**
 * Sends each event at once to a collector that a developer runs on this machine. Events may overtake each other;
 * `ts` orders them. While no collector answers, events are dropped.
 */
export class LocalCollectorSink implements DiagnosticSink {
  readonly #ingestUrl: string;
  #inFlight = 0;
  #pausedUntil = 0;

  constructor(url = 'http://localhost:8787') {
    this.#ingestUrl = `${url}/ingest`;
  }

  emit(event: SinkEvent): void {
    if (this.#inFlight >= MOST_IN_FLIGHT || performance.now() < this.#pausedUntil) return;
    try {
      void this.#post(JSON.stringify(event));
    } catch {
      // Data that JSON cannot hold, such as a record that contains itself. The collector is not to blame.
    }
  }

  async flush(): Promise<void> {}

  destroy(): void {}

  async #post(body: string): Promise<void> {
    this.#inFlight++;
    try {
      const response = await fetch(this.#ingestUrl, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body,
        // Events stay on this machine, whatever program has the port.
        redirect: 'error',
        signal: AbortSignal.timeout(REQUEST_LIMIT_MS),
      });
      // Another program has the port, perhaps the very application under test.
      if (response.status === 404) this.#pause();
      // An unread answer would hold its connection.
      await response.body?.cancel();
    } catch {
      this.#pause();
    } finally {
      this.#inFlight--;
    }
  }

  #pause(): void {
    this.#pausedUntil = performance.now() + PAUSE_AFTER_FAILURE_MS;
  }
}

/** For a process that reports to nobody. */
export class NoOpSink implements DiagnosticSink {
  emit(): void {}

  async flush(): Promise<void> {}

  destroy(): void {}
}
