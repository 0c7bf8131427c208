/** The children of one turn, for whoever waits for them. */
export class ChildWork {
  #nextChange = Promise.withResolvers<void>();
  readonly #underWay = new Set<Promise<unknown>>();
  #lastInSharedBrowser: Promise<unknown> = Promise.resolve();

  /** Only for those who have looked at the state first: what was before is not told again. */
  get nextChange(): Promise<void> {
    return this.#nextChange.promise;
  }

  announceChange(): void {
    const { resolve } = this.#nextChange;
    this.#nextChange = Promise.withResolvers();
    resolve();
  }

  /** `life` lasts from the request for a child until its end is stored. */
  async track<T>(life: Promise<T>): Promise<T> {
    this.#underWay.add(life);
    try {
      return await life;
    } finally {
      this.#underWay.delete(life);
    }
  }

  /** Two children at once in one browser would get in each other's way. */
  inSharedBrowser<T>(work: () => Promise<T>): Promise<T> {
    const outcome = this.#lastInSharedBrowser.then(work);
    this.#lastInSharedBrowser = outcome.catch(() => {});
    return outcome;
  }

  async allEnded(): Promise<void> {
    while (this.#underWay.size > 0) await Promise.allSettled(this.#underWay);
  }
}
