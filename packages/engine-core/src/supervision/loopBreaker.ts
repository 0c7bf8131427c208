/*
 * Decides whether a run that the loop detector wants to end may go on, and words the message if it
 * may not. `consultLoopBreaker` first makes the checks that need no judge; then `askForExtension`
 * gathers hints, asks through `consultJudge`, weighs the answer and reports it to the sink. The
 * state between calls lives in `host.loopGuards`: the number of extensions, what the last one
 * showed, and the finding of a refusal. An extension updates the first two and clears the third,
 * and a refusal sets only the third.
 */
import type {
  ILoopDetector,
  JudgeContext,
  LoopBlockMechanism,
  LoopBreakerConsult,
  LoopBreakerOutcome,
  LoopForceBlock,
} from '../contracts/guards.ts';
import type { SupervisorActionEntry } from '../contracts/loop.ts';
import type { SupervisorVerdictSinkEvent } from '../contracts/sink.ts';
import { errorText } from '../errors/errorText.ts';
import { canvasPixelProgressEnabled, loopVisionDifferentialEnabled } from '../ground/featureFlags.ts';
import { ensureSentenceEnd } from '../reading/words.ts';
import { consultJudge, type JudgeHost } from './judgeConsult.ts';
import { hasTaskUnitDelta } from './verdictFreshness.ts';

/** What the loop detector gets back for each "continue" of the judge. */
export const LOOP_VISION_EXTENSION_ACTIONS = 10;
/**
 * Has two roles. Without the comparison it is the ceiling; with it, the number of extensions after
 * which the judge must name new progress.
 */
export const LOOP_VISION_MAX_GRANTS_PER_STEP = 4;
/** More, because a judge who has to name new progress cannot be talked into going on for ever. */
export const LOOP_VISION_MAX_GRANTS_PER_STEP_DIFFERENTIAL = 12;

/**
 * Each phrase continues "Stopped after 14 actions " and has no full stop, which
 * `buildLoopBlockBubbleText` adds. The `Record` type makes a new mechanism fail to compile until
 * it has a phrase.
 */
export const MECHANISM_PHRASE: Readonly<Record<LoopBlockMechanism, string>> = {
  structural: '— nothing that the agent did brought anything new any more',
  consecutive_sameaction: '— the same action was repeated on the same target without progress',
  infra: '— an environment or tooling problem prevented further progress',
};

export const MECHANISM_LABEL: Readonly<Record<LoopBlockMechanism, string>> = {
  structural: 'no progress',
  consecutive_sameaction: 'repeated action',
  infra: 'environment problem',
};

export interface LoopBreakerHost extends JudgeHost {
  readonly actionPaths: { readonly lastCanvasDominant: boolean };
  loopVisionEscalationActive(): boolean;
}

/** Whether a judge who sees the screen calls the detector's stop a false alarm. Without a clear yes it stands. */
export async function consultLoopBreaker(
  host: LoopBreakerHost,
  detector: ILoopDetector,
  stop: LoopForceBlock,
  context: JudgeContext,
): Promise<{ extend: boolean }> {
  if (!mayConsult(host, stop.mechanism)) return { extend: false };
  try {
    // The `await` keeps a rejection inside this `try`. An error while the answer is processed also
    // ends in the `catch`, so the stop stands.
    return { extend: await askForExtension(host, detector, stop, context) };
  } catch (error) {
    host.log('warn', LOG_SOURCE, 'loop_vision: consult failed (fail-closed)', { error: errorText(error) });
    return { extend: false };
  }
}

const LOG_SOURCE = 'BaseRuntime';

/**
 * Checks in order: the mechanism, the switch, the judge, the ceiling. All but the first log why
 * they refuse, so a stop without a consult can be explained from the log.
 */
function mayConsult(host: LoopBreakerHost, mechanism: LoopBlockMechanism): boolean {
  // What has no effect five times has none the sixth time either, and a dead backend no judge brings back.
  if (mechanism !== 'structural') return false;
  if (!host.loopVisionEscalationActive()) {
    const skipReason = 'kill_switch_off';
    host.log('info', LOG_SOURCE, 'loop_vision: breaker skipped (lane disabled)', { mechanism, skipReason });
    return false;
  }
  if (!host.baseDeps.supervisorService) {
    host.log('warn', LOG_SOURCE, 'loop_vision: breaker skipped (no supervisor judge wired)', {
      mechanism,
      skipReason: 'no_supervisor_service',
    });
    return false;
  }
  const { loopVisionGrants: grantsUsed } = host.loopGuards;
  const maxGrants = loopVisionDifferentialEnabled()
    ? LOOP_VISION_MAX_GRANTS_PER_STEP_DIFFERENTIAL
    : LOOP_VISION_MAX_GRANTS_PER_STEP;
  // With a ceiling of 12, a stop after 11 extensions may still win the twelfth; after 12 the judge
  // is no longer asked.
  if (grantsUsed < maxGrants) return true;
  host.log('warn', LOG_SOURCE, 'loop_vision: extension ceiling reached, hard-blocking', {
    mechanism,
    grantsUsed,
    maxGrants,
  });
  return false;
}

/**
 * Returns true when the run may go on. Apart from a run that was stopped meanwhile, each answer is
 * reported to the sink and leaves its trace in the guards.
 */
async function askForExtension(
  host: LoopBreakerHost,
  detector: ILoopDetector,
  { mechanism, message }: LoopForceBlock,
  context: JudgeContext,
): Promise<boolean> {
  const { loopGuards } = host;
  const { loopVisionGrants: grantsUsed } = loopGuards;
  // Before the first extension there is no earlier state to compare with.
  const compared = loopVisionDifferentialEnabled() && grantsUsed > 0;
  // Taken before the consult, because `grantExtension` overwrites both fields with the new state.
  const prior = {
    priorScreenshot: loopGuards.loopVisionPrevScreenshot,
    priorProgress: loopGuards.loopVisionPrevProgress,
  };
  const hints = buildLoopBreakerHints(
    mechanism,
    message,
    loopGuards.supervisorActionLog,
    context.supervisorHints,
  );
  const outcome = await consultJudge(host, context, hints, compared ? prior : undefined);
  // Somebody stopped the run. True keeps the detector's stop from adding its own reason, and
  // nothing is counted as an extension.
  if (!outcome) return true;

  const { progress } = outcome;
  const onCanvas = canvasPixelProgressEnabled() && host.actionPaths.lastCanvasDominant;
  const deltaPresent = compared && hasTaskUnitDelta(prior.priorProgress, progress, onCanvas);
  // The first extensions are cheap; a judge who keeps granting them has to say what they brought.
  const deltaMissing = compared && grantsUsed >= LOOP_VISION_MAX_GRANTS_PER_STEP && !deltaPresent;
  // With four extensions used, 12 items before and 12 now, a "continue" is turned down. With three
  // used, the same answer is granted.
  const granted = outcome.decision === 'continue' && !deltaMissing;

  const priorDone = prior.priorProgress?.done ?? null;
  const done = progress?.done ?? null;
  // For the report only: 12 before and 15 now give 3. Null means that a count is missing, which
  // differs from 0, a count that did not move.
  const delta = priorDone === null || done === null ? null : done - priorDone;
  const event: SupervisorVerdictSinkEvent = {
    kind: 'supervisor_verdict',
    ts: Date.now(),
    sessionId: host.sessionId,
    iteration: context.iteration,
    actionLogSize: loopGuards.supervisorActionLog.length,
    verdict: granted ? 'continue' : 'block',
    message: describeOutcome(mechanism, outcome, granted),
    progress,
    ...(compared && { differential: { grantIndex: grantsUsed + 1, priorDone, done, delta, deltaPresent } }),
  };
  // Comes before the guards change, so if this throws, no extension has been counted and the stop
  // stands.
  host.baseDeps.sink.emit(event);

  if (granted) grantExtension(host, detector, mechanism, outcome, context);
  else keepStop(host, mechanism, outcome);
  return granted;
}

function describeOutcome(
  mechanism: LoopBlockMechanism,
  outcome: LoopBreakerOutcome,
  granted: boolean,
): string {
  if (granted) return `loop_vision CONTINUE (${mechanism}) — false-block rescued`;
  // Only a "keep_block" outcome has a reason, so a "continue" that was turned down must be dealt
  // with before the last line reads it.
  if (outcome.decision === 'continue') return 'loop_vision keep_block (no_delta)';
  return `loop_vision keep_block (${mechanism}: ${outcome.reason})`;
}

/**
 * Counts the extension, gives the detector more room and keeps the present state as the baseline
 * for the next consult. `keepStop` leaves that baseline alone, so progress is measured from the
 * last extension, not from the last question.
 */
function grantExtension(
  host: LoopBreakerHost,
  detector: ILoopDetector,
  mechanism: LoopBlockMechanism,
  { progress }: LoopBreakerOutcome,
  { iteration, lastScreenshot }: JudgeContext,
): void {
  const { loopGuards } = host;
  loopGuards.loopVisionGrants += 1;
  detector.grantExtension(mechanism, LOOP_VISION_EXTENSION_ACTIONS);
  if (loopVisionDifferentialEnabled()) {
    loopGuards.loopVisionPrevScreenshot = lastScreenshot;
    loopGuards.loopVisionPrevProgress = progress;
  }
  // A later stop would quote this judge as having confirmed it.
  loopGuards._lastLoopBreakerConsult = undefined;
  host.log('info', LOG_SOURCE, 'loop_vision: judge CONTINUE granted extension', { mechanism, iteration });
}

/**
 * Keeps the finding in the form that `buildLoopBlockBubbleText` takes. The reason is undefined
 * when the judge said "continue" but named no new progress; the two cases are logged apart.
 */
function keepStop(host: LoopBreakerHost, mechanism: LoopBlockMechanism, outcome: LoopBreakerOutcome): void {
  const keepBlockReason = outcome.decision === 'keep_block' ? outcome.reason : undefined;
  host.loopGuards._lastLoopBreakerConsult = {
    consulted: true,
    keepBlockReason,
    deltaEvidence: outcome.progress?.delta_evidence,
  };
  if (keepBlockReason) {
    host.log('warn', LOG_SOURCE, 'loop_vision: judge kept block (fail-closed)', {
      mechanism,
      reason: keepBlockReason,
    });
  } else {
    host.log('info', LOG_SOURCE, 'loop_vision: keep_block no_delta (differential)', { mechanism });
  }
}

const PATTERN_LENGTH = 8;

export function buildLoopBreakerHints(
  mechanism: LoopBlockMechanism,
  reason: string,
  actionLog: readonly SupervisorActionEntry[],
  extra?: string,
): string {
  const recent = actionLog.slice(-PATTERN_LENGTH);
  // Reads like "click_at → click_at(skipped)", oldest first. A shorter log gives fewer than eight
  // entries, and the hint states the real number.
  const pattern = recent.map(({ action, skipped }) => (skipped ? `${action}(skipped)` : action)).join(' → ');
  // An empty log gives an empty pattern and `extra` may be missing; the filter drops both, so no
  // blank lines remain.
  return [
    `LOOP SIGNAL — the deterministic loop detector tripped a "${mechanism}" force-block and the agent is about to be HARD-STOPPED.`,
    `Detector reason: ${reason}`,
    pattern && `Recent action pattern (last ${recent.length}): ${pattern}`,
    JUDGE_INSTRUCTION,
    extra,
  ]
    .filter(Boolean)
    .join('\n');
}

const JUDGE_INSTRUCTION =
  'You are the safety judge for this hard-stop. Look at the screenshot. Answer CONTINUE ONLY if the agent is legitimately making progress and stopping now would be a FALSE block (for example: an in-place boundary, keyboard-navigation or validation check on a single page that does not change the URL, or a long page read section by section). Answer BLOCK if the agent is genuinely stuck (for example: a rate-limit, one-time-code or "too many attempts" wall, a dead button with no feedback, a never-resolving spinner, or a form that keeps erroring without ever converging).';

/** What the user reads when the loop detector ends a run. */
export function buildLoopBlockBubbleText(stop: {
  mechanism: LoopBlockMechanism;
  actionCount?: number;
  judge?: LoopBreakerConsult;
}): string {
  const { mechanism, actionCount = 0, judge } = stop;
  // Ends with a blank because the phrase follows directly. Without a count, or with 0, the
  // sentence reads "Stopped — …".
  const extent = actionCount > 0 ? `after ${actionCount} ${actionCount === 1 ? 'action' : 'actions'} ` : '';
  const sentence = ensureSentenceEnd(`Stopped ${extent}${MECHANISM_PHRASE[mechanism]}`);
  return judge ? `${sentence} ${describeFinding(judge)}` : sentence;
}

function describeFinding({ deltaEvidence, keepBlockReason }: LoopBreakerConsult): string {
  // Evidence wins over the reason, which is then not shown. Evidence of nothing but blanks counts
  // as none.
  if (deltaEvidence?.trim()) return `Last check: ${ensureSentenceEnd(deltaEvidence)}`;
  return keepBlockReason
    ? `A visual progress check confirmed no progress (${keepBlockReason}).`
    : 'A visual progress check confirmed no visible progress.';
}
