import type { LoopDetectorConfig } from '@zorvanta/shared-types';
import { actionsOf } from '../contracts/actionKinds.ts';
import type {
  ILoopDetector,
  LoopBlockMechanism,
  LoopCheckResult,
  LoopForceBlock,
  LoopProgressSnapshot,
  ProgressMilestone,
} from '../contracts/guards.ts';
import type { ToolCall, ToolCallResult } from '../contracts/loop.ts';
import { quickHash } from '../reading/quickHash.ts';
import { textOf } from '../reading/words.ts';
import { VERIFICATION_WAIT_TOOLS } from '../tools/browserTools.ts';
import { buildKey, LEAVES_NO_TRACE, LOOKS, WAITS } from './actionKey.ts';
import { loopStopMessages, loopWarnings } from './loopMessages.ts';
import { actsOnApp, hasTakenPlace, outcomeOf } from './outcome.ts';
import { ProgressMemory } from './progress.ts';

export const DEFAULT_LOOP_LIMITS: Readonly<Required<LoopDetectorConfig>> = {
  warnThreshold: 3,
  forceBlockThreshold: 5,
  drainTimeoutBlockThreshold: 3,
  structuralNoProgressForceBlockThreshold: 18,
};
/** So much earlier, an agent without progress is warned. */
const WARNED_BEFORE = 6;
const FETCHES = actionsOf('ask', 'script', 'navigate');
/** Between two milestones, so many actions are free that only make known controls show something new. */
const FREE_NEWS = 4;

/**
 * Notices when an agent goes in circles: it tries the same again and again although nothing happens, or nothing that it
 * does has brought it on for a while. One detector serves one loop run, and hears of all its calls.
 */
export class LoopDetector implements ILoopDetector {
  readonly #limits: Required<LoopDetectorConfig>;
  readonly #onMilestone: (signal: ProgressMilestone) => void;
  readonly #progress = new ProgressMemory();
  /** How often each call was tried in vain, since one had an effect. */
  readonly #attempts = new Map<string, number>();
  readonly #answersHeard = new Set<string>();
  readonly #drainTimeouts = { url: '', count: 0 };
  #actionsSinceProgress = 0;
  #newsSinceProgress = 0;
  #isWarned = false;
  #isIdle = false;
  #screenChanges = 0;

  constructor(onMilestone: (signal: ProgressMilestone) => void = () => {}, config: LoopDetectorConfig = {}) {
    this.#onMilestone = onMilestone;
    this.#limits = { ...DEFAULT_LOOP_LIMITS, ...config };
  }

  observe(call: ToolCall, result: ToolCallResult): LoopCheckResult {
    const { milestone, hasNews, hasEffect } = this.#progress.learn(
      outcomeOf(call, result),
      FETCHES.has(call.name),
    );
    if (hasEffect) this.#screenChanges += 1;
    const hasWorked = hasEffect || result.observation?.metadata?.effectObserved;
    if (hasWorked) this.#attempts.clear();
    // Who has reported a dead control may need it for the next test.
    if (milestone === 'novel_finding' && call.name === 'report_issue') this.#attempts.clear();
    if (milestone) this.#reach(milestone);
    else if (this.#countsAgainstAgent(call, result, hasNews)) this.#actionsSinceProgress += 1;
    this.#isIdle = WAITS.has(call.name) || LOOKS.has(call.name);
    this.#followDrains(result);
    const repetition = hasWorked || isUnseen(result) ? undefined : this.#judgeAttempts(call, result);
    return this.#judgeBackend(call) ?? repetition ?? this.#judgeProgress() ?? { action: 'proceed' };
  }

  // ---- Whether anything new comes of what the agent does

  #reach(milestone: ProgressMilestone): void {
    this.#actionsSinceProgress = 0;
    this.#newsSinceProgress = 0;
    this.#isWarned = false;
    this.#onMilestone(milestone);
  }

  #countsAgainstAgent(call: ToolCall, result: ToolCallResult, hasNews: boolean): boolean {
    if (result.drainResult?.timedOut) return false;
    // One wait belongs to the action before it.
    if (WAITS.has(call.name)) return this.#isIdle;
    if (!hasTakenPlace(call, result) || LOOKS.has(call.name)) return true;
    // Whoever checks, reads or plans one thing after the other is not in a circle.
    if (!actsOnApp(call.name))
      return this.#hasHeard(buildKey(call) + quickHash(JSON.stringify(result.response)));
    if (VERIFICATION_WAIT_TOOLS.has(call.name)) return this.#hasHeard(buildKey(call));
    if (hasNews) this.#newsSinceProgress += 1;
    return !hasNews || this.#newsSinceProgress > FREE_NEWS;
  }

  #hasHeard(answer: string): boolean {
    const hasHeard = this.#answersHeard.has(answer);
    this.#answersHeard.add(answer);
    return hasHeard;
  }

  #judgeProgress(): LoopCheckResult | undefined {
    const { structuralNoProgressForceBlockThreshold: limit } = this.#limits;
    const actions = this.#actionsSinceProgress;
    if (actions >= limit) return stop('structural', loopStopMessages.structural(actions));
    if (this.#isWarned || actions < limit - WARNED_BEFORE) return undefined;
    this.#isWarned = true;
    return { action: 'warn', mechanism: 'structural', message: loopWarnings.noProgress(actions) };
  }

  // ---- Whether it tries the same in vain

  #judgeAttempts(call: ToolCall, result: ToolCallResult): LoopCheckResult | undefined {
    const isAttempt = actsOnApp(call.name) ? !LEAVES_NO_TRACE.has(call.name) : !hasTakenPlace(call, result);
    if (!isAttempt) return undefined;
    // Who tries one wrong value after the other on a field does not repeat itself.
    const key = `${buildKey(call)} ${textOf(call.args.text)}`;
    const times = (this.#attempts.get(key) ?? 0) + 1;
    this.#attempts.set(key, times);
    const { warnThreshold, forceBlockThreshold } = this.#limits;
    if (times >= forceBlockThreshold) {
      return stop('consecutive_sameaction', loopStopMessages.sameAction(call.name, times));
    }
    if (times < warnThreshold) return undefined;
    const message = loopWarnings.sameAction(call.name, times);
    return { action: 'warn', mechanism: 'consecutive_sameaction', message };
  }

  // ---- Whether the app still answers

  #followDrains({ observation, drainResult }: ToolCallResult): void {
    if (!observation) return;
    const { url } = observation;
    const hasTimedOut = drainResult?.timedOut === true;
    const isSame = hasTimedOut && url === this.#drainTimeouts.url;
    this.#drainTimeouts.count = isSame ? this.#drainTimeouts.count + 1 : Number(hasTimedOut);
    this.#drainTimeouts.url = url;
  }

  #judgeBackend({ name }: ToolCall): LoopForceBlock | undefined {
    const { url, count } = this.#drainTimeouts;
    if (WAITS.has(name) || count < this.#limits.drainTimeoutBlockThreshold) return undefined;
    return stop('infra', loopStopMessages.infra(count, url));
  }

  // ---- For others

  /** Room for so many actions more. Only the lack of progress is a matter of judgement. */
  grantExtension(mechanism: LoopBlockMechanism, extraActions: number): void {
    if (mechanism !== 'structural') return;
    const { structuralNoProgressForceBlockThreshold: limit } = this.#limits;
    this.#actionsSinceProgress = Math.max(0, Math.min(this.#actionsSinceProgress, limit - extraActions));
    this.#isWarned = false;
  }

  /** A backend that does not answer is the same in the next step. */
  resetForNewStep(): void {
    this.#progress.clear();
    this.#attempts.clear();
    this.#answersHeard.clear();
    this.#actionsSinceProgress = 0;
    this.#newsSinceProgress = 0;
    this.#isWarned = false;
  }

  progressSnapshot(): LoopProgressSnapshot {
    return { actionsSinceProgress: this.#actionsSinceProgress, screenChanges: this.#screenChanges };
  }
}

/** Whoever taps "+" five times at one go looks at the phone only afterwards, and nobody knows before what came of it. */
const isUnseen = ({ observation, response }: ToolCallResult): boolean =>
  observation !== undefined &&
  !observation.screenshot &&
  !observation.aiSnapshot &&
  !observation.changes &&
  !response.error;

function stop(mechanism: LoopBlockMechanism, message: string): LoopForceBlock {
  return { action: 'force_block', mechanism, message };
}
