/** Work on a chat that must not run at the same time, in the order in which it was asked for. */
export class TurnLine {
  #last: Promise<unknown> = Promise.resolve();
  #next: object | undefined;

  /** Only the latest turn is of interest: it takes the place of any that still waits. */
  async takeTurn(work: () => Promise<void>): Promise<void> {
    const place = {};
    this.#next = place;
    await this.wait(async () => {
      if (this.#next === place) await work();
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
