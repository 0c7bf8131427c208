import type {
  ILoopDetector,
  LoopBreakerConsult,
  LoopProgressSnapshot,
  SupervisorVerdict,
  TaskUnitProgress,
} from '../contracts/guards.ts';
import type { SupervisorActionEntry } from '../contracts/loop.ts';
import { SameGoalAbortTracker } from './sameGoalAbort.ts';
import { SteeringVetoTracker } from './steeringVeto.ts';
import { SupervisorVerdictFreshness } from './verdictFreshness.ts';

/** What the guards of one runtime's loop remember. */
export class LoopGuards {
  readonly steeringVeto = new SteeringVetoTracker();
  readonly sameGoalAbort = new SameGoalAbortTracker();
  readonly supervisorVerdictFreshness = new SupervisorVerdictFreshness();
  /** What the agent did in this loop, as its judges read it. Oldest first; judges who answer later are given a copy. */
  supervisorActionLog: SupervisorActionEntry[] = [];

  /** How often a judge has let the agent go on in this step. */
  loopVisionGrants = 0;
  /** Base64. This and the progress are of the latest extension; the next one is measured against them. */
  loopVisionPrevScreenshot: string | undefined;
  loopVisionPrevProgress: TaskUnitProgress | null = null;
  /** The judge's finding that a stop message may quote. */
  _lastLoopBreakerConsult: LoopBreakerConsult | undefined;

  /** The periodic evaluation in flight. */
  pendingSupervisorVerdict: Promise<void> | null = null;
  /** The latest iteration in which the agent may still write its report; null until it was told to. */
  wrapUpUntil: number | null = null;
  /** Titles of the issues filed in this loop. */
  findings: string[] = [];

  /** Waits for the end of an iteration. */
  resolvedSupervisorVerdict: SupervisorVerdict | null = null;

  /** Null outside a loop. */
  _activeLoopDetector: ILoopDetector | null = null;
  /** The model was told in its latest turn how to work on a canvas. */
  _canvasStrategyActive = false;

  currentLoopProgressState(): LoopProgressSnapshot | null {
    return this._activeLoopDetector?.progressSnapshot() ?? null;
  }

  /** A loop run begins. The loop sets and clears its detector itself. */
  resetForLoop(): void {
    this.resetForStep();
    this.supervisorActionLog = [];
    this.wrapUpUntil = null;
    this.findings = [];
    this._lastLoopBreakerConsult = undefined;
    this.pendingSupervisorVerdict = null;
    this.resolvedSupervisorVerdict = null;
    // An evaluation that is still in flight now counts as outdated.
    this.supervisorVerdictFreshness.reset();
    this._canvasStrategyActive = false;
  }

  /** The agent goes on to another step of its plan. */
  resetForStep(): void {
    this.steeringVeto.reset();
    this.sameGoalAbort.reset();
    this.resetLoopVisionState();
  }

  /** Grants and what they are measured against belong together. */
  resetLoopVisionState(): void {
    this.loopVisionGrants = 0;
    this.loopVisionPrevScreenshot = undefined;
    this.loopVisionPrevProgress = null;
  }
}
