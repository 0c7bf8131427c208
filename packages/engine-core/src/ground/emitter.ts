export type EventListener<Payload> = (payload: Payload) => void;

/**
 * Delivers typed events to listeners in the order they subscribed. A listener that fails is logged and
 * passed over: a broken screen must not end the agent's turn that it shows.
 */
export class TypedEmitter<Events extends object> {
  readonly #listeners = new Map<keyof Events, Map<EventListener<never>, { once: boolean }>>();

  /** Subscribing one listener twice to an event changes nothing. Returns the matching `off`. */
  on<Name extends keyof Events>(event: Name, listener: EventListener<Events[Name]>): () => void {
    return this.#subscribe(event, listener, false);
  }

  once<Name extends keyof Events>(event: Name, listener: EventListener<Events[Name]>): () => void {
    return this.#subscribe(event, listener, true);
  }

  off<Name extends keyof Events>(event: Name, listener: EventListener<Events[Name]>): void {
    this.#listeners.get(event)?.delete(listener);
  }

  /** Tells whether anybody listened. */
  emit<Name extends keyof Events>(event: Name, payload: Events[Name]): boolean {
    const listeners = this.#listeners.get(event);
    if (!listeners?.size) return false;
    // Subscribers who join during the delivery wait for the next event; those who left are passed over.
    for (const [listener, subscription] of [...listeners]) {
      if (listeners.get(listener) !== subscription) continue;
      if (subscription.once) listeners.delete(listener);
      deliver(event, listener as EventListener<Events[Name]>, payload);
    }
    return true;
  }

  #subscribe<Name extends keyof Events>(
    event: Name,
    listener: EventListener<Events[Name]>,
    once: boolean,
  ): () => void {
    const listeners = this.#listeners.get(event) ?? new Map<EventListener<never>, { once: boolean }>();
    this.#listeners.set(event, listeners);
    if (!listeners.has(listener)) listeners.set(listener, { once });
    return () => this.off(event, listener);
  }
}

function deliver<Payload>(event: PropertyKey, listener: EventListener<Payload>, payload: Payload): void {
  const report = (error: unknown) =>
    console.error(`[Emitter] A listener of "${String(event)}" failed:`, error);
  try {
    const outcome: unknown = listener(payload);
    if (outcome instanceof Promise) outcome.catch(report);
  } catch (error) {
    report(error);
  }
}
