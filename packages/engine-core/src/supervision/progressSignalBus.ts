/*
 * Gathers what one dispatched call reveals about progress and turns it into a single event when
 * flushed. The record methods fill a pending set in any order; a flush reads it, appends the
 * supervisor entry, if there is one, to the action log and starts an empty set. What is recorded
 * after a flush therefore belongs to the next event.
 */
import type { NavigateMeta } from '../contracts/browserService.ts';
import type { DrainObservation, LoopCheckResult, SupervisorActionEntry } from '../contracts/guards.ts';
import { detectPreviewRequiresAuth, type PreviewAuthFinding } from '../scope/navigateNotes.ts';

/** What one dispatched call told about the agent's progress. */
export interface ProgressEvent {
  iter: number;
  /**
   * Set by any recorded navigation; addresses are not compared here.
   */
  urlDelta: boolean;
  originChanged: boolean;
  domDelta: Record<string, unknown>;
  narrationDelta: boolean;
  currentNarration?: string;
  previewAuthDetected: PreviewAuthFinding | null;
  loopStatus: LoopCheckResult;
  supervisorEntry?: SupervisorActionEntry;
  drainResult: DrainObservation | null;
}

interface PendingSignals {
  navigate: NavigateMeta | null;
  domDelta: Record<string, unknown>;
  narration?: string;
  supervisorEntry?: SupervisorActionEntry;
  drainResult: DrainObservation | null;
}

/**
 * A function, because each set needs its own `domDelta`: the object is written to and then handed
 * out in the event.
 */
const noSignals = (): PendingSignals => ({ navigate: null, domDelta: {}, drainResult: null });

/** Collects the signals of a call until it is flushed, and keeps the action log that the judges read. */
export class ProgressSignalBus {
  readonly #log: SupervisorActionEntry[] = [];
  #pending = noSignals();
  #previousNarration: string | undefined;

  /** Oldest first. A live view: judges who answer later are given a copy. */
  get supervisorActionLog(): readonly SupervisorActionEntry[] {
    return this.#log;
  }

  recordNavigate(navigate: NavigateMeta): void {
    this.#pending.navigate = navigate;
  }

  recordDomState(delta: Record<string, unknown>): void {
    // Later keys win: { a: 1 } and then { a: 2, b: 3 } leave { a: 2, b: 3 }.
    Object.assign(this.#pending.domDelta, delta);
  }

  recordNarration(subgoal: string): void {
    this.#pending.narration = subgoal;
  }

  recordSupervisorEntry(entry: SupervisorActionEntry): void {
    this.#pending.supervisorEntry = entry;
  }

  recordDrainResult(drainResult: DrainObservation): void {
    this.#pending.drainResult = drainResult;
  }

  flush(iteration: number, loopStatus: LoopCheckResult): ProgressEvent {
    const { navigate, domDelta, narration, supervisorEntry, drainResult } = this.#pending;
    const event: ProgressEvent = {
      iter: iteration,
      urlDelta: navigate !== null,
      originChanged: navigate?.originChanged ?? false,
      domDelta,
      narrationDelta: narration !== this.#previousNarration,
      currentNarration: narration,
      previewAuthDetected: navigate && detectPreviewRequiresAuth(navigate),
      loopStatus,
      supervisorEntry,
      drainResult,
    };
    if (supervisorEntry) this.#log.push(supervisorEntry);
    // Stored even when undefined, so a text repeated after a silent call counts as new: "A",
    // nothing, "A" gives three deltas.
    this.#previousNarration = narration;
    this.#pending = noSignals();
    return event;
  }

  resetSupervisorLog(): void {
    // Emptied in place, so that views handed out earlier still show the current log.
    this.#log.length = 0;
    this.#previousNarration = undefined;
    this.#pending = noSignals();
  }
}
