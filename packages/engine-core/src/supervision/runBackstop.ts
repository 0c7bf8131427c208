/*
 * Decides what happens to a run that reaches a limit on time, iterations or tokens, and tells the
 * user if it ends. Measurements are compared with thresholds that grow with each extension; once
 * one is reached, a judge is asked whether the run still gets closer to its objective. The judge's
 * verdict and the number of extensions granted then lead to an extension, a wrap-up or a
 * termination. No count is kept here: the caller supplies the measurements and the extensions and
 * passes each result on to the next function.
 */
import type {
  JudgeContext,
  RunBackstopAction,
  RunBackstopCeiling,
  RunBackstopDecision,
  RunBackstopInput,
  RunBackstopJudgeVerdict,
  RunBackstopTerminateReason,
  RunBackstopTermination,
  RunBackstopThresholds,
} from '../contracts/guards.ts';
import type { SupervisorActionEntry } from '../contracts/loop.ts';
import { errorText } from '../errors/errorText.ts';
import { type MessageHost, postModelMessage } from '../ground/postMessage.ts';
import { consultJudge, type JudgeHost } from './judgeConsult.ts';
import { postStopMessage } from './stopMessage.ts';

export { runProgressBackstopEnabled } from '../ground/featureFlags.ts';

export const RUN_BACKSTOP_WALL_CLOCK_MS = 12 * 60_000;
export const RUN_BACKSTOP_MAX_ITERATIONS = 200;
export const RUN_BACKSTOP_MAX_CUMULATIVE_TOKENS = 6_000_000;
/**
 * Counts extensions, not rounds: two of them raise the default limits to 36 minutes, 600
 * iterations and 18 million tokens.
 */
export const RUN_BACKSTOP_MAX_EXTENSIONS = 2;

export const DEFAULT_RUN_BACKSTOP_THRESHOLDS: Readonly<RunBackstopThresholds> = {
  wallClockMs: RUN_BACKSTOP_WALL_CLOCK_MS,
  maxIterations: RUN_BACKSTOP_MAX_ITERATIONS,
  maxCumulativeTokens: RUN_BACKSTOP_MAX_CUMULATIVE_TOKENS,
};

// ---- The rule

export function evaluateRunBackstop(
  input: RunBackstopInput,
  thresholds: RunBackstopThresholds = DEFAULT_RUN_BACKSTOP_THRESHOLDS,
): RunBackstopDecision {
  const ceiling = ceilingReached(input, thresholds);
  if (!ceiling) return { kind: 'proceed' };
  const { elapsedMs, iteration, cumulativeTokens } = input;
  // The measurements travel with the decision, so that later texts quote the values at which the
  // limit was reached.
  return { kind: 'terminate', ceiling, elapsedMs, iteration, cumulativeTokens };
}

function ceilingReached(
  input: RunBackstopInput,
  thresholds: RunBackstopThresholds,
): RunBackstopCeiling | undefined {
  // The order settles which ceiling is named when several are reached at once. Time and tokens
  // stop the run at equality: by default 720,000 ms is already too long.
  if (input.elapsedMs >= thresholds.wallClockMs) return 'wall_clock';
  // The last iteration allowed is still to be done.
  if (input.iteration > thresholds.maxIterations) return 'iterations';
  if (input.cumulativeTokens >= thresholds.maxCumulativeTokens) return 'cumulative_tokens';
  return undefined;
}

/**
 * Scales the base linearly: 200 iterations become 400, then 600. Pass the original thresholds each
 * time, since an already extended set would be multiplied again.
 */
export function extendedThresholds(
  base: RunBackstopThresholds,
  extensionsGranted: number,
): RunBackstopThresholds {
  // A negative count is taken as zero, so the limits never shrink below the base.
  const factor = 1 + Math.max(0, extensionsGranted);
  return {
    wallClockMs: base.wallClockMs * factor,
    maxIterations: base.maxIterations * factor,
    maxCumulativeTokens: base.maxCumulativeTokens * factor,
  };
}

/** Only a judge who sees progress extends a run, and not for ever. Who has done enough may still report it. */
export function decideBackstopAction(
  verdict: RunBackstopJudgeVerdict,
  extensionsGranted: number,
  maxExtensions: number = RUN_BACKSTOP_MAX_EXTENSIONS,
): RunBackstopAction {
  // Comes before the verdict, so that a judge who keeps seeing progress cannot extend the run
  // beyond the cap.
  if (extensionsGranted >= maxExtensions) return { action: 'terminate', reason: 'ceiling_cap' };
  if (verdict === 'progressing') return { action: 'extend' };
  if (verdict === 'finished') return { action: 'wrap_up' };
  // What remains besides wandering is a judge that is missing, failed or gave no opinion. That
  // ends the run too, under a reason of its own, so that the user is not told it was wandering.
  return { action: 'terminate', reason: verdict === 'wandering' ? 'wander' : 'no_judge' };
}

// ---- Its words

const toMinutes = (milliseconds: number): number => Math.round(milliseconds / 60_000);

/**
 * Names the limit that was reached with its measured value: 6,240,000 tokens read as "~6.2M tokens
 * spent". There is no default case, so a new kind of ceiling needs its own text.
 */
export function describeRunBackstopCeiling(decision: RunBackstopTermination): string {
  switch (decision.ceiling) {
    case 'wall_clock':
      return `~${toMinutes(decision.elapsedMs)} min elapsed`;
    case 'iterations':
      return `${decision.iteration} steps taken`;
    case 'cumulative_tokens':
      return `~${(decision.cumulativeTokens / 1_000_000).toFixed(1)}M tokens spent`;
  }
}

/**
 * Less than half a minute would round to 0, so at least one is told: 20,000 ms at iteration 201
 * gives "~1 min / 201 steps".
 */
export const describeRunExtent = (elapsedMs: number, iteration: number): string =>
  `~${Math.max(1, toMinutes(elapsedMs))} min / ${iteration} steps`;

/**
 * The label is inserted as it is; the caller has already put quotes around an objective.
 */
export const buildBackstopWanderMessage = (
  objectiveLabel: string,
  elapsedMs: number,
  iteration: number,
): string =>
  `Stopped: I don't seem to be getting closer to ${objectiveLabel} after ${describeRunExtent(elapsedMs, iteration)}.`;

export const buildBackstopCeilingMessage = (elapsedMs: number, iteration: number): string =>
  `Stopped: this task hit the safety limit (${describeRunExtent(elapsedMs, iteration)}).`;

// ---- What the runtime does about it

const LOG_SOURCE = 'BaseRuntime';

/** Whether a judge sees the run getting closer to its objective. */
export async function consultRunBackstopJudge(
  host: JudgeHost,
  decision: RunBackstopTermination,
  context: JudgeContext,
): Promise<RunBackstopJudgeVerdict> {
  if (!host.baseDeps.supervisorService) {
    host.log('warn', LOG_SOURCE, 'backstop:judge_unavailable (no supervisor judge wired)');
    return 'unavailable';
  }
  try {
    const outcome = await consultJudge(host, context, buildBackstopHints(decision, host.loopGuards.findings));
    // Without an outcome the run was stopped, and goes on only as far as the loop's next check.
    if (!outcome || outcome.decision === 'continue') return 'progressing';
    if (outcome.reason === 'wrap_up') return 'finished';
    // Only these two reasons are findings about the run itself. Others, such as a timeout, say
    // nothing about its progress and must not be reported as wandering.
    return ['block', 'redirect'].includes(outcome.reason) ? 'wandering' : 'unavailable';
  } catch (error) {
    // An error counts as no answer, which terminates the run instead of extending it.
    host.log('warn', LOG_SOURCE, 'backstop:judge_error — failing closed', { error: errorText(error) });
    return 'unavailable';
  }
}

/**
 * The three answers offered at the end correspond to the verdicts progressing, finished and
 * wandering. Without findings the list reads "none".
 */
const buildBackstopHints = (
  { elapsedMs, iteration, ceiling }: RunBackstopTermination,
  findings: readonly string[],
): string =>
  `RUN BACKSTOP PROGRESS CHECK — this run has hit a safety ceiling (${describeRunExtent(elapsedMs, iteration)}, ${ceiling}).
Is the agent genuinely progressing toward the objective, measurably closer than several steps ago? Or is it wandering: recycling the same screens or URLs, repeating failed attempts, or off on an unrelated tangent?
Found and noted so far: ${findings.map(title => `"${title}"`).join(', ') || 'none'}. Long runs often find most of theirs late.
Answer CONTINUE if it still gets closer to the objective or looks at parts of the application that it has not tested yet, WRAP_UP if it has done what it was sent for, and BLOCK only if it has been going in circles.`;
/** Some reports are sent back, and a last finding may have to be filed. */
export const WRAP_UP_ITERATIONS = 10;
export const WRAP_UP_REQUEST =
  'You have worked on this for long enough. Begin nothing new: file what you have found and not filed yet, then finish with your report.';

const OBJECTIVE_LENGTH = 160;

/** Tells the user why the run ends and what it has tried. */
export async function handleRunBackstop(
  host: MessageHost & Pick<JudgeHost, 'baseDeps' | 'loopGuards' | 'log'>,
  decision: RunBackstopTermination,
  taskDescription = '',
  reason: RunBackstopTerminateReason = 'ceiling_cap',
): Promise<boolean> {
  const { sessionId } = host;
  const { supervisorActionLog: actionLog } = host.loopGuards;
  const { sink } = host.baseDeps;
  const { ceiling, elapsedMs, iteration, cumulativeTokens } = decision;
  const ceilingLabel = describeRunBackstopCeiling(decision);
  // Trimmed before it is cut and tested, so a description of blanks becomes "this task" instead of
  // a pair of empty quotes.
  const objective = taskDescription.trim().slice(0, OBJECTIVE_LENGTH);
  const objectiveLabel = objective ? `"${objective}"` : 'this task';
  const wandered = reason === 'wander';

  // Both events go out before the message is awaited, so a failure to post does not hold them
  // back.
  sink.emit({
    kind: 'agent_lifecycle',
    ts: Date.now(),
    sessionId,
    event: 'run_backstop',
    iteration,
    details: `terminate on ${ceiling} (${ceilingLabel}); reason=${reason}; cumulativeTokens=${cumulativeTokens}`,
  });
  // The end is also reported as a block verdict, whatever the reason, even if no judge answered.
  sink.emit({
    kind: 'supervisor_verdict',
    ts: Date.now(),
    sessionId,
    iteration,
    verdict: 'block',
    message: `run_backstop terminate (${ceiling}: ${ceilingLabel}; reason=${reason})`,
    actionLogSize: actionLog.length,
  });

  // Only a judge's finding supports the claim that the agent is not getting closer. For the other
  // reasons the message mentions just the limit.
  const headline = wandered
    ? buildBackstopWanderMessage(objectiveLabel, elapsedMs, iteration)
    : buildBackstopCeilingMessage(elapsedMs, iteration);
  const advice = "Send a new message with a more specific target or expected result and I'll try again.";
  // The text lists a few different actions, whereas `attempted` counts the whole log, with
  // repeated and skipped entries.
  await postStopMessage(host, `${headline} What I tried: ${describeAttempts(actionLog)}. ${advice}`, {
    attempted: `${actionLog.length} actions; ${ceilingLabel}`,
    obstacle: wandered
      ? `Run backstop: not getting closer to ${objectiveLabel} (${ceiling}).`
      : `Run backstop: hit the safety limit (${ceiling}; ${reason}).`,
    question: 'The run stopped at a safety limit. Adjust the target or steps and reply to try again.',
  });
  host.log('warn', LOG_SOURCE, 'run_backstop fired (terminate)', { ceiling, reason, iteration });
  // The only value ever returned; if the message cannot be posted, the promise rejects instead.
  return true;
}

const ATTEMPTS_TOLD = 4;
const INTENT_LENGTH = 40;

/** The latest different actions, oldest first. */
function describeAttempts(actionLog: readonly SupervisorActionEntry[]): string {
  // Filled from the newest action backwards and keyed by its name. Several clicks therefore take
  // one place, with the intent of the latest one.
  const latest = new Map<string, string>();
  for (const { action, intent, skipped } of actionLog.toReversed()) {
    // Checked before an entry is added, so the map never holds more than four.
    if (latest.size === ATTEMPTS_TOLD) break;
    if (!action || skipped || latest.has(action)) continue;
    latest.set(action, intent ? `${action} (${intent.slice(0, INTENT_LENGTH)})` : action);
  }
  // The map keeps the order of insertion, newest first, and is turned round for the reader. It is
  // empty if nothing was logged or every entry was skipped or unnamed.
  return [...latest.values()].reverse().join(', ') || 'a series of navigation and interaction steps';
}

/** The loop has used up its iterations. */
export function onLoopExhausted(host: MessageHost, maxIterations: number): Promise<void> {
  // Quotes the limit passed in, not the thresholds above, and emits no event here. The user is
  // invited to let the same run proceed.
  return postModelMessage(host, {
    text: `I paused before finishing this run (step limit of ${maxIterations} reached). Reply "continue" to let me proceed, or clarify the exact target page/expected behavior.`,
  });
}
