import type { SupervisorVerdict, TaskUnitProgress, VerdictFreshnessSnapshot } from '../contracts/guards.ts';

/** Tells whether a verdict that was long in coming still fits what the agent has done since. */
export class SupervisorVerdictFreshness {
  #epoch = 0;

  capture(actionCount = 0): VerdictFreshnessSnapshot {
    return { progressEpoch: this.#epoch, actionCount };
  }

  recordProgress(): void {
    this.#epoch += 1;
  }

  isCurrent(
    snapshot: VerdictFreshnessSnapshot,
    action: SupervisorVerdict['action'] = 'continue',
    actionCount = snapshot.actionCount,
  ): boolean {
    if (snapshot.progressEpoch !== this.#epoch) return false;
    // Nothing may end the run on a state that the agent has already left.
    return action !== 'block' || actionCount === snapshot.actionCount;
  }

  /** What was judged in an earlier loop run says nothing about the next one. */
  reset(): void {
    this.#epoch += 1;
  }
}

/** Whether a judge has named a concrete advance since it was last asked. */
export function hasTaskUnitDelta(
  prior: TaskUnitProgress | null,
  current: TaskUnitProgress | null,
  canvasDominant = false,
): boolean {
  if (!current) return false;
  if (prior && current.done > prior.done) return true;
  // Work on a canvas is often nothing that can be counted.
  if (prior && !canvasDominant) return false;
  return typeof current.delta_evidence === 'string' && current.delta_evidence.trim() !== '';
}
