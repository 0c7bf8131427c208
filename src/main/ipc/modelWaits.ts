import type { ModelWait } from '@zorvanta/shared/records';

/** What all model calls wait for, as the user hears of it: one thing at a time. */
export class ModelWaits {
  readonly #waits = new Set<ModelWait>();
  readonly #announce: (wait: ModelWait | undefined) => void;
  #told: ModelWait | undefined;

  constructor(announce: (wait: ModelWait | undefined) => void) {
    this.#announce = announce;
  }

  begin(wait: ModelWait): void {
    this.#waits.add(wait);
    this.#tell();
  }

  end(wait: ModelWait | undefined): void {
    if (wait && this.#waits.delete(wait)) this.#tell();
  }

  #tell(): void {
    const waits = [...this.#waits];
    const wait = waits.find(({ isStandstill }) => isStandstill) ?? waits[0];
    if (wait?.text === this.#told?.text) return;
    this.#told = wait;
    this.#announce(wait);
  }
}
