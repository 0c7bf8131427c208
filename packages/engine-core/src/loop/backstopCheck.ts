// Whether a run that takes too long may go on.
import type {
  RunBackstopJudgeVerdict,
  RunBackstopTerminateReason,
  RunBackstopTermination,
} from '../contracts/guards.ts';
import { messageOf } from '../errors/errorText.ts';
import {
  consultRunBackstopJudge,
  DEFAULT_RUN_BACKSTOP_THRESHOLDS,
  decideBackstopAction,
  describeRunBackstopCeiling,
  evaluateRunBackstop,
  extendedThresholds,
  handleRunBackstop,
  RUN_BACKSTOP_MAX_EXTENSIONS,
  runProgressBackstopEnabled,
  WRAP_UP_ITERATIONS,
  WRAP_UP_REQUEST,
} from '../supervision/runBackstop.ts';
import type { LoopRun } from './loopRun.ts';

/** True when the run has hit a safety limit and was ended for it. */
export async function endedByBackstop(run: LoopRun): Promise<boolean> {
  const { runtime, iteration, elapsedMs, cumulativeTokens, backstopExtensions } = run;
  if (run.options.session.kind !== 'assistant_v2' || !runProgressBackstopEnabled()) return false;
  const decision = evaluateRunBackstop(
    { elapsedMs, iteration, cumulativeTokens },
    extendedThresholds(DEFAULT_RUN_BACKSTOP_THRESHOLDS, backstopExtensions),
  );
  if (decision.kind === 'proceed') return false;
  const { loopGuards } = runtime;
  if (loopGuards.wrapUpUntil !== null && iteration <= loopGuards.wrapUpUntil) return false;

  runtime.log('warn', 'BaseRuntime', 'backstop:ceiling_reached', decision);
  // Who was told to report, and has not, gets no more time.
  const verdict = loopGuards.wrapUpUntil === null ? await judge(run, decision) : 'unavailable';
  // Whoever stopped the run during the consult is answered by the loop's next check.
  if (!runtime.isRunning) return false;
  const next = decideBackstopAction(verdict, backstopExtensions);
  if (next.action === 'extend') {
    run.backstopExtensions += 1;
    runtime.log('info', 'BaseRuntime', 'backstop:extended', {
      iteration,
      extensions: run.backstopExtensions,
    });
    return false;
  }
  // Who got on all the time has findings that only the report holds.
  const isCutOff = next.action === 'terminate' && next.reason === 'ceiling_cap';
  if (next.action === 'wrap_up' || (isCutOff && loopGuards.wrapUpUntil === null)) {
    loopGuards.wrapUpUntil = iteration + WRAP_UP_ITERATIONS;
    runtime.conversationTrace.push({ role: 'user', parts: [{ text: WRAP_UP_REQUEST }] });
    runtime.log('info', 'BaseRuntime', 'backstop:wrap_up', { iteration });
    return false;
  }
  if (!(await tellUser(run, decision, next.reason))) return false;
  runtime.log('warn', 'BaseRuntime', 'backstop:terminated', { iteration, reason: next.reason });
  const why = next.reason === 'wander' ? 'not getting closer to the objective' : 'hit the safety limit';
  run.endBlocked('backstop', `Stopped: ${why} (${describeRunBackstopCeiling(decision)}).`);
  return true;
}

async function judge(run: LoopRun, decision: RunBackstopTermination): Promise<RunBackstopJudgeVerdict> {
  const { runtime, judgeContext, backstopExtensions } = run;
  if (backstopExtensions >= RUN_BACKSTOP_MAX_EXTENSIONS) return 'unavailable';
  const verdict = await consultRunBackstopJudge(runtime, decision, judgeContext);
  runtime.log('info', 'BaseRuntime', 'backstop:judge_verdict', { verdict });
  // A judge who cannot be asked must not cost an agent its work while that gets on.
  return verdict === 'unavailable' && hasJustProgressed(run) ? 'progressing' : verdict;
}

const RECENT_ACTIONS = 10;

function hasJustProgressed({ detector, stepIndex }: LoopRun): boolean {
  const { actionsSinceProgress } = detector.progressSnapshot();
  return actionsSinceProgress < Math.min(stepIndex, RECENT_ACTIONS);
}

/** A run whose end nobody could be told of goes on. */
async function tellUser(
  { runtime, options }: LoopRun,
  decision: RunBackstopTermination,
  reason: RunBackstopTerminateReason,
): Promise<boolean> {
  try {
    return await handleRunBackstop(runtime, decision, options.taskDescription, reason);
  } catch (error) {
    runtime.log('warn', 'BaseRuntime', 'run_backstop emit failed — failing open', {
      error: messageOf(error),
    });
    return false;
  }
}
