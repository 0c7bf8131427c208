/*
 * Keeps one shared online flag, fed by the window's events and, while offline, by a timed request
 * to the service. Both ways end in `#set`, which tells listeners only of real changes. `start`
 * must be given a client first; `stop` ends the following but keeps listeners and the last state.
 */
import type { ApiClient } from '../../bridge/webClient.ts';

const PROBE_INTERVAL_MS = 30_000;
const PROBE_TIMEOUT_MS = 5_000;

/** Follows whether there is a network. Windows miss its return at times, so while offline the service is asked too. */
class ConnectivityMonitor {
  #online = navigator.onLine ?? true;
  #apiClient: ApiClient | undefined;
  #probing: ReturnType<typeof setInterval> | undefined;
  readonly #listeners = new Set<(online: boolean) => void>();

  get online(): boolean {
    return this.#online;
  }

  start(apiClient: ApiClient): void {
    if (this.#apiClient) return;
    this.#apiClient = apiClient;
    window.addEventListener('online', this.#wentOnline);
    window.addEventListener('offline', this.#wentOffline);
    // Events tell only of changes, so the present state is taken over here.
    if (navigator.onLine === false) this.#wentOffline();
    else this.#wentOnline();
  }

  stop(): void {
    this.#apiClient = undefined;
    window.removeEventListener('online', this.#wentOnline);
    window.removeEventListener('offline', this.#wentOffline);
    this.#stopProbing();
  }

  /** Returns a function that removes the listener. */
  onChange(listener: (online: boolean) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  readonly #wentOnline = (): void => {
    this.#stopProbing();
    this.#set(true);
  };

  readonly #wentOffline = (): void => {
    // Repeated offline events keep the timer that already runs.
    this.#probing ??= setInterval(() => void this.#probe(), PROBE_INTERVAL_MS);
    this.#set(false);
  };

  async #probe(): Promise<void> {
    try {
      const signal = AbortSignal.timeout(PROBE_TIMEOUT_MS);
      const response = await this.#apiClient?.fetch('/api/health', { signal, credentials: 'omit' });
      // An `online` event or `stop` may have ended the probing during the request; the late answer
      // then changes nothing.
      if (response?.ok && this.#probing) this.#wentOnline();
    } catch {
      // Still offline.
    }
  }

  #stopProbing(): void {
    clearInterval(this.#probing);
    this.#probing = undefined;
  }

  #set(online: boolean): void {
    if (online === this.#online) return;
    // Set before the listeners run, so that one reading `online` sees the new state.
    this.#online = online;
    console.info(`[connectivityMonitor] Status changed: ${online ? 'online' : 'offline'}`);
    for (const listener of this.#listeners) {
      try {
        listener(online);
      } catch (error) {
        console.error('[connectivityMonitor] Listener error:', error);
      }
    }
  }
}

export const connectivityMonitor = new ConnectivityMonitor();
