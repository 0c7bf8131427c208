/** What carries messages between the application's page and its host; the shell supplies it, the bridge uses it. */
export interface PagePort {
  /** Sends a request and gives the host's answer; rejects with the host's error text. The signal ends the wait and the work. */
  request(channel: string, args: readonly unknown[], signal?: AbortSignal): Promise<unknown>;
  /** Sends a notice that nobody answers. */
  notify(channel: string, args: readonly unknown[]): void;
  /** Listens to one event channel; the returned function removes exactly this listener. */
  subscribe(channel: string, listener: (payload: unknown) => void): () => void;
}
