import type { SupervisorVerdict } from '../contracts/guards.ts';

export const SAME_GOAL_ABORT_THRESHOLD = 8;

/** An agent that is redirected again and again and gets nowhere has to give the goal up. */
export class SameGoalAbortTracker {
  #consecutiveRedirects = 0;
  #firesSinceReset = 0;

  /** Redirects in a row. */
  get count(): number {
    return this.#consecutiveRedirects;
  }

  /** Full rows of redirects since the last progress. */
  get fires(): number {
    return this.#firesSinceReset;
  }

  /** What the verdict has to become, or null when it stands as it is. Only for verdicts that are applied. */
  observeVerdict(action: SupervisorVerdict['action']): 'abort' | 'block' | null {
    if (action !== 'redirect') {
      this.#consecutiveRedirects = 0;
      return null;
    }
    this.#consecutiveRedirects += 1;
    if (this.#consecutiveRedirects < SAME_GOAL_ABORT_THRESHOLD) return null;

    this.#consecutiveRedirects = 0;
    this.#firesSinceReset += 1;
    return this.#firesSinceReset >= 2 ? 'block' : 'abort';
  }

  /** Progress forgives everything. */
  recordMilestone(): void {
    this.reset();
  }

  reset(): void {
    this.#consecutiveRedirects = 0;
    this.#firesSinceReset = 0;
  }
}
