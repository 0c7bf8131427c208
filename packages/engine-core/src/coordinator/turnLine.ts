interface WaitingTurn {
  live(): Promise<boolean>;
  replaced?: WaitingTurn;
}

/** Work on a chat that must not run at the same time, in the order in which it was asked for. */
export class TurnLine {
  #last: Promise<unknown> = Promise.resolve();
  #next: WaitingTurn | undefined;

  /**
   * Only the latest turn is of interest: it takes the place of any that still waits. `live` answers whether anybody
   * wanted it after all. If not, the one that it had replaced gets its time.
   */
  async takeTurn(live: () => Promise<boolean>): Promise<void> {
    const turn = { live, replaced: this.#next };
    this.#next = turn;
    await this.wait(async () => {
      if (this.#next !== turn) return;
      let next: WaitingTurn | undefined = turn;
      while (next) {
        this.#next = undefined;
        const isWanted = await next.live();
        next = isWanted || this.#next ? undefined : next.replaced;
      }
    });
  }

  dropWaitingTurn(): void {
    this.#next = undefined;
  }

  /** For work that is never dropped. */
  wait<Result>(work: () => Promise<Result>): Promise<Result> {
    const outcome = this.#last.then(work);
    this.#last = outcome.catch(() => {});
    return outcome;
  }
}
