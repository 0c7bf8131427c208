/** How often the same value came in a row. */
export class Streak {
  value: string | null = null;
  count = 0;

  add(value: string | null): void {
    this.count = value === this.value ? this.count + 1 : 1;
    this.value = value;
  }

  clear(): void {
    this.value = null;
    this.count = 0;
  }
}

/**
 * Something new is progress, but only so many times: on a page with a clock every view is new, and an agent that
 * is stuck there would never be noticed.
 */
export class Novelty {
  readonly seen = new Set<string>();
  /** How much of the budget is used. */
  used = 0;
  readonly #budget: number;

  constructor(budget: number) {
    this.#budget = budget;
  }

  /** Whether this value is progress. What comes after the budget is spent is remembered all the same. */
  isProgress(value: string): boolean {
    if (this.seen.has(value)) return false;
    this.seen.add(value);
    if (this.used >= this.#budget) return false;
    this.used += 1;
    return true;
  }

  clear(): void {
    this.seen.clear();
    this.used = 0;
  }
}
