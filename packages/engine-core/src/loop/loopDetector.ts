import type { LoopDetectorConfig } from '@zorvanta/shared-types';
import type {
  DrainObservation,
  ILoopDetector,
  LoopBlockMechanism,
  LoopCheckResult,
  LoopDetectorMode,
  LoopForceBlock,
  LoopProgressSnapshot,
  ProgressMilestone,
  StructuralBlockDiagnostics,
} from '../contracts/guards.ts';
import { buildKey } from './actionKey.ts';
import { Novelty, Streak } from './loopCounters.ts';
import { type LoopLimits, NOVEL_SCREEN_BUDGET, NOVEL_URL_BUDGET, resolveLoopLimits } from './loopLimits.ts';
import { loopStopMessages, loopWarnings } from './loopMessages.ts';

export { loopUrlNoveltyRearmEnabled } from '../featureFlags.ts';

/** Waiting and looking are no attempts at anything. */
export const DEFAULT_FILLER_ACTIONS: ReadonlySet<string> = new Set([
  'signal_step',
  'wait',
  'wait_5_seconds',
  'screenshot',
  'full_page_screenshot',
  'snapshot',
  'open_web_browser',
  'mobile_screenshot',
]);

const TAB_ACTIONS: ReadonlySet<string> = new Set(['switch_tab', 'close_tab']);

/**
 * Notices when an agent goes in circles. It is fed what every action showed and then asked about that action.
 * One detector serves one loop run.
 */
export class LoopDetector implements ILoopDetector {
  readonly #limits: LoopLimits;
  readonly #onProgressMilestone: ((signal: ProgressMilestone) => void) | undefined;
  readonly #onDiagnosticEmit: ((state: StructuralBlockDiagnostics) => void) | undefined;
  readonly #fillerActions: ReadonlySet<string>;
  #mode: LoopDetectorMode = 'execution';

  #lastUrl: string | null = null;
  #lastScreen: string | null = null;
  readonly #sameAction = new Streak();
  readonly #drainTimeouts = new Streak();

  readonly #screenSizes = new Set<number>();
  #screenRevisits = 0;
  #warnings = 0;

  #actionsSinceProgress = 0;
  readonly #urls: Novelty;
  readonly #refs: Novelty;
  readonly #outlines = new Novelty(NOVEL_SCREEN_BUDGET);
  readonly #canvasPictures = new Novelty(NOVEL_SCREEN_BUDGET);

  constructor(
    onProgressMilestone?: (signal: ProgressMilestone) => void,
    config: LoopDetectorConfig = {},
    onDiagnosticEmit?: (state: StructuralBlockDiagnostics) => void,
    fillerActions: ReadonlySet<string> = DEFAULT_FILLER_ACTIONS,
  ) {
    this.#onProgressMilestone = onProgressMilestone;
    this.#limits = resolveLoopLimits(config);
    this.#onDiagnosticEmit = onDiagnosticEmit;
    this.#fillerActions = fillerActions;
    this.#urls = new Novelty(this.#limits.rearmUrlNovelty ? NOVEL_URL_BUDGET : Number.POSITIVE_INFINITY);
    this.#refs = new Novelty(this.#limits.novelRefBudget);
  }

  setMode(mode: LoopDetectorMode): void {
    this.#mode = mode;
  }

  // ---- What an action showed

  updateUrl(url: string): void {
    if (this.#lastUrl !== null && this.#lastUrl !== url) this.#sameAction.clear();
    this.#lastUrl = url;
    if (this.#urls.isProgress(url)) this.#reachMilestone('novel_url');
  }

  updateScreenContent(
    snapshot: string | undefined,
    screenshotSize: number | undefined,
    isScroll = false,
    canvasPixel?: { pixelHash: string },
  ): void {
    const screen = snapshot || String(screenshotSize ?? 0);
    if (this.#lastScreen !== null && this.#lastScreen !== screen) this.#sameAction.clear();
    this.#lastScreen = screen;

    if (screenshotSize && !isScroll) this.#countScreenRevisit(screenshotSize);

    const showsNewOutline =
      this.#limits.trackNovelScreenContent &&
      !!snapshot &&
      this.#outlines.isProgress(hashScreenContent(snapshot));
    if (showsNewOutline) this.#reachMilestone('novel_screen');

    if (canvasPixel?.pixelHash && this.#canvasPictures.isProgress(canvasPixel.pixelHash)) {
      this.#reachMilestone('novel_screen');
    }
  }

  /** Equal pictures have equal sizes, so a known size stands for a known screen. */
  #countScreenRevisit(screenshotSize: number): void {
    this.#screenRevisits = this.#screenSizes.has(screenshotSize) ? this.#screenRevisits + 1 : 0;
    this.#screenSizes.add(screenshotSize);
  }

  recordDrainResult({ url, drainTimedOut }: DrainObservation): void {
    if (!drainTimedOut) {
      this.#drainTimeouts.clear();
      return;
    }
    this.#drainTimeouts.add(url ?? null);
    // The check that follows counts the action; one that a slow backend held up shall not count.
    this.#actionsSinceProgress = Math.max(0, this.#actionsSinceProgress - 1);
  }

  markProgress(): void {
    this.#reachMilestone('mark_progress');
  }

  #reachMilestone(signal: ProgressMilestone): void {
    this.#actionsSinceProgress = 0;
    this.#onProgressMilestone?.(signal);
  }

  // ---- Whether the agent may go on

  check(
    name: string,
    args: Record<string, unknown>,
    _iteration: number,
    screenEvidenceAlreadyRecorded = false,
  ): LoopCheckResult {
    if (this.#fillerActions.has(name)) return { action: 'proceed' };

    const { count: timeouts, value: url } = this.#drainTimeouts;
    if (timeouts >= this.#limits.drainTimeoutBlockThreshold) {
      return forceBlock('infra', loopStopMessages.infra(timeouts, url));
    }

    if (TAB_ACTIONS.has(name)) {
      this.#sameAction.clear();
      return { action: 'proceed' };
    }

    const ref = typeof args.ref === 'string' ? args.ref : '';
    if (ref && this.#refs.isProgress(ref)) this.#reachMilestone('novel_ref');
    this.#actionsSinceProgress += 1;
    if (this.#actionsSinceProgress >= this.effectiveStructuralThreshold()) {
      this.#onDiagnosticEmit?.(this.#structuralState(name, ref));
      return forceBlock('structural', loopStopMessages.structural(this.#actionsSinceProgress));
    }

    this.#sameAction.add(buildKey(name, args));
    // The screen that this action led to is in the count already and is not held against it.
    const ownScreen = screenEvidenceAlreadyRecorded ? 1 : 0;
    return this.#findStop(name, ownScreen) ?? this.#findWarning(name, ownScreen) ?? { action: 'proceed' };
  }

  #findStop(name: string, ownScreen: number): LoopForceBlock | undefined {
    if (this.#sameAction.count >= this.#limits.forceBlockThreshold) {
      return forceBlock('consecutive_sameaction', loopStopMessages.sameAction(name, this.#sameAction.count));
    }
    if (this.#screenRevisits >= this.effectiveNoProgressThreshold() + ownScreen) {
      return forceBlock('screen_cycling', loopStopMessages.screenCycling(this.#screenRevisits));
    }
    if (this.#warnings >= this.effectiveCumulativeThreshold()) {
      return forceBlock('cumulative_warn', loopStopMessages.cumulativeWarnings(this.#warnings));
    }
    return undefined;
  }

  #findWarning(name: string, ownScreen: number): LoopCheckResult | undefined {
    if (this.#sameAction.count >= this.#limits.warnThreshold) {
      this.#warnings += 1;
      return { action: 'warn', message: loopWarnings.sameAction(name, this.#sameAction.count) };
    }
    if (this.#screenRevisits >= this.#limits.noProgressWarnThreshold + ownScreen) {
      const message = loopWarnings.screenRevisits(this.#screenRevisits);
      this.#warnings += 1;
      // An agent that was warned has fewer attempts left.
      this.#screenRevisits += 1;
      return { action: 'warn', message };
    }
    return undefined;
  }

  // ---- Limits

  effectiveStructuralThreshold(): number {
    return this.#forMode(this.#limits.structuralNoProgressForceBlockThreshold);
  }

  effectiveNoProgressThreshold(): number {
    return this.#forMode(this.#limits.noProgressForceBlockThreshold);
  }

  effectiveCumulativeThreshold(): number {
    return this.#forMode(this.#limits.cumulativeWarnForceBlockThreshold);
  }

  #forMode(threshold: number): number {
    return this.#mode === 'exploration' ? threshold * this.#limits.explorationMultiplier : threshold;
  }

  /** Moves the counter back below its limit, never up. */
  grantExtension(mechanism: LoopBlockMechanism, extraActions: number): void {
    const back = (threshold: number) => Math.max(0, threshold - Math.max(0, extraActions));
    if (mechanism === 'structural') {
      this.#actionsSinceProgress = Math.min(
        this.#actionsSinceProgress,
        back(this.effectiveStructuralThreshold()),
      );
    } else if (mechanism === 'screen_cycling') {
      this.#screenRevisits = Math.min(this.#screenRevisits, back(this.effectiveNoProgressThreshold()));
    } else if (mechanism === 'cumulative_warn') {
      this.#warnings = Math.min(this.#warnings, back(this.effectiveCumulativeThreshold()));
    }
  }

  /** A backend that does not answer, and what was on the screen last, are the same in the next step. */
  resetForNewStep(): void {
    this.#sameAction.clear();
    this.#screenSizes.clear();
    this.#screenRevisits = 0;
    this.#warnings = 0;
    this.#refs.clear();
    this.#outlines.clear();
    this.#canvasPictures.clear();
    if (!this.#limits.rearmUrlNovelty) {
      this.#actionsSinceProgress = 0;
      this.#urls.clear();
    }
  }

  // ---- Views

  progressSnapshot(): LoopProgressSnapshot {
    return { actionsSinceProgress: this.#actionsSinceProgress, noProgressCount: this.#screenRevisits };
  }

  #structuralState(name: string, ref: string): StructuralBlockDiagnostics {
    return {
      kind: 'structural_force_block_state',
      seenRefsSize: this.#refs.seen.size,
      seenRefsSample: [...this.#refs.seen].slice(0, 8).join(','),
      novelRefResetCount: this.#refs.used,
      novelRefBudget: this.#limits.novelRefBudget,
      seenUrlsSize: this.#urls.seen.size,
      seenUrlsSample: [...this.#urls.seen].slice(-3).join(' | '),
      lastTool: name,
      lastArgRef: ref || '(none)',
      actionsSinceProgress: this.#actionsSinceProgress,
    };
  }
}

function forceBlock(mechanism: LoopBlockMechanism, message: string): LoopForceBlock {
  return { action: 'force_block', mechanism, message };
}

/** A short stand-in for a page's outline, so that a run of hundreds of actions does not keep them all. */
export function hashScreenContent(text: string): string {
  let hash = 0x811c9dc5;
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 0x01000193);
  return `${(hash >>> 0).toString(36)}:${text.length}`;
}
