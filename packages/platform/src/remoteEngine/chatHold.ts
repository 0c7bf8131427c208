/**
 * Of all windows that show a chat, only one speaks with its engine: two would tell everything twice, and give back the test
 * accounts that the other one uses.
 */
export class ChatHold {
  readonly #name: string;
  readonly #onTaken: () => void;
  #release: (() => void) | undefined;

  /** `onTaken`: the user works with the chat in another window by now. */
  constructor(sessionId: string, onTaken: () => void) {
    this.#name = `zorvanta:engine-chat:${sessionId}`;
    this.#onTaken = onTaken;
  }

  get isHeld(): boolean {
    return this.#release !== undefined;
  }

  /** Whether this window has it now. Not when another one does, unless the user `insists`. */
  take(insists: boolean): Promise<boolean> {
    const taken = Promise.withResolvers<boolean>();
    const hold = (lock: Lock | null) => {
      taken.resolve(lock !== null);
      return lock && new Promise<void>(resolve => (this.#release = resolve));
    };
    navigator.locks.request(this.#name, insists ? { steal: true } : { ifAvailable: true }, hold).catch(() => {
      this.#release = undefined;
      this.#onTaken();
    });
    return taken.promise;
  }

  /** The browser does it for a window that is closed. */
  release(): void {
    this.#release?.();
    this.#release = undefined;
  }
}
