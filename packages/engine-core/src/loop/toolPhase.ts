// What follows an answer with tool calls: the calls run one after the other, the guards look at each, and the
// conversation gets one result for every call, whatever happens in between.
import { browserActionsOf } from '../contracts/actionKinds.ts';
import type { ToolCall, ToolCallAnswer, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import type { DiagnosticSink } from '../contracts/sink.ts';
import { LOST_MEANWHILE } from '../errors/lostPage.ts';
import { addMessage } from '../ground/postMessage.ts';
import type { ModelToolCall } from '../llm/modelClient.ts';
import { maybeStartSupervisorEvaluation } from '../supervision/periodicSupervisor.ts';
import { buildVetoResponse, steeringVetoEnabled } from '../supervision/steeringVeto.ts';
import { applySupervisorVerdict } from '../supervision/verdictApplication.ts';
import { VERIFICATION_WAIT_TOOLS } from '../tools/browserTools.ts';
import { isMobileAction } from '../tools/mobileTools.ts';
import { LOOKS } from './actionKey.ts';
import { partsShown, withoutRepeatedPages } from './answersForModel.ts';
import { interveneInLoop } from './loopIntervention.ts';
import type { LoopRun, RequestedCall } from './loopRun.ts';
import { actsOnApp, hasTakenPlace } from './outcome.ts';

interface Halt {
  /** The call that failed. */
  name: string;
  why: string;
  /** The agent is to think first, so nothing at all goes on. */
  isWarning?: true;
  hasHeldBack?: boolean;
}

/** One answer's tool calls on their way. The results stand at the positions of their calls. */
interface ToolPhase {
  readonly run: LoopRun;
  readonly calls: readonly RequestedCall[];
  readonly skipScreenshotSet: ReadonlySet<number>;
  readonly answers: ToolCallAnswer[];
  /** After this call nothing else of the answer acts on the app: the agent did not know how it would go. */
  halt?: Halt;
  /** The loop ends after this phase. */
  done: boolean;
  /** The agent's last word, where the loop speaks for it. */
  closingText?: string;
}

/** True when the loop is over. */
export async function runToolCalls(run: LoopRun, requested: ModelToolCall[]): Promise<boolean> {
  const calls = requested.map(({ toolName, input, ...call }) => ({
    name: toolName,
    // Models also send calls without any arguments.
    args: input ?? {},
    ...call,
  }));
  const phase: ToolPhase = {
    run,
    calls,
    skipScreenshotSet: run.options.isMobile ? screenshotsToSkip(calls) : new Set(),
    answers: [],
    done: false,
  };
  try {
    await dispatchCalls(phase);
    // Nobody who stopped a run wants to hear that it is stuck.
    if (!phase.done && !run.isStopped) await consultSupervisor(phase);
  } finally {
    addToConversation(phase);
    run.previousResults = phase.answers.map(({ name, response }) => ({
      toolName: name,
      status: response.status ?? 'unknown',
    }));
  }
  void flushInBackground(run.runtime.baseDeps.sink);
  return phase.done;
}

/** Where one mobile action follows another, nobody looks at the screen in between. */
function screenshotsToSkip(calls: readonly ToolCall[]): Set<number> {
  const acts = (call: ToolCall | undefined) =>
    call !== undefined && isMobileAction(call.name) && !LOOKS.has(call.name);
  return new Set(calls.flatMap((call, index) => (acts(call) && acts(calls[index + 1]) ? [index] : [])));
}

async function dispatchCalls(phase: ToolPhase): Promise<void> {
  const { run, answers } = phase;
  for (const [index, call] of phase.calls.entries()) {
    if (phase.done || run.isStopped) return;
    try {
      await dispatch(phase, call, index);
    } catch (error) {
      // The call may have acted on the app all the same, so it must not look as if it had never begun.
      if (answers.length === index) answers.push({ name: call.name, response: { status: 'interrupted' } });
      throw error;
    }
  }
}

async function dispatch(phase: ToolPhase, call: RequestedCall, index: number): Promise<void> {
  const { run, answers } = phase;
  const { name } = call;
  run.stepIndex += 1;
  if (phase.halt && isHeldBack(call, phase.halt)) {
    phase.halt.hasHeldBack = true;
    const reason = `not carried out, because ${phase.halt.why}`;
    answers.push({ name, response: { status: 'skipped', reason } });
    return;
  }
  const result = await carryOut(phase, call, index);
  if (actsOnApp(name) && !hasTakenPlace(call, result)) {
    const failure = result.response.error === LOST_MEANWHILE ? 'has cost the page' : 'did not take place';
    const what = VERIFICATION_WAIT_TOOLS.has(name) ? 'found nothing' : failure;
    phase.halt = { name, why: `${name} before it in this answer ${what}` };
  }
  const { warning, end } = await interveneInLoop(run, call, result);
  if (warning) {
    const why = `there is a loopWarning in the result of ${name} to think about first`;
    phase.halt = { name, why, isWarning: true };
  }
  const response = warning ? { loopWarning: warning, ...result.response } : result.response;
  const { parts } = result;
  answers.push(end?.answer ?? { name, response, ...(parts?.length && { parts }) });
  phase.closingText = end?.closingText;
  phase.done = end !== undefined || result.done === true;
  if (result.done) endWithResult(run, result);
}

/** They say what came of the actions, and were written before anybody knew. */
const REPORTS: ReadonlySet<string> = new Set(['signal_step', 'run_complete', 'assistant_v2_report']);

/** Whoever only looks does no harm. One check that fails says nothing about the next. */
function isHeldBack(call: ToolCall, halt: Halt): boolean {
  const { name } = call;
  const isAfterCheck = VERIFICATION_WAIT_TOOLS.has(halt.name);
  // The step before it is not done, and the next one would be judged by a page that it left unfinished.
  if (REPORTS.has(name)) return halt.hasHeldBack === true || !isAfterCheck;
  if (!actsOnApp(name) || LOOKS.has(name)) return false;
  return !(isAfterCheck && VERIFICATION_WAIT_TOOLS.has(name)) && !isNextField(call, halt);
}

const WRITES = browserActionsOf('write');

/** Of one form, whose fields need not wait for each other. Only sending it has to wait for all. */
const isNextField = ({ name, args }: ToolCall, halt: Halt): boolean =>
  WRITES.has(name) &&
  WRITES.has(halt.name) &&
  !halt.isWarning &&
  !halt.hasHeldBack &&
  args.pressEnter !== true &&
  Boolean(args.label || args.ref);

/** The result is recorded whatever the guards make of it: the app has changed, and the user sees how. */
async function carryOut(phase: ToolPhase, call: RequestedCall, index: number): Promise<ToolCallResult> {
  const { run } = phase;
  const { runtime, detector } = run;
  const started = performance.now();
  const result =
    refuseVetoed(run, call) ??
    refuseBrokenCall(run, call) ??
    (await runtime.handleToolCall(call, contextOf(phase, index)));
  const durationMs = Math.round(performance.now() - started);
  if (result.resetLoopDetector) {
    detector.resetForNewStep();
    runtime.loopGuards.resetForStep();
  }
  // A Coordinator's children work inside such calls.
  if (result.isMetaTool) run.discountWait(durationMs);
  else runtime.loopGuards.steeringVeto.recordExecuted(call.name, call.args);
  await recordResult(run, call, result, durationMs);
  return result;
}

/** The guards hear of such calls too: a model that never gets one right must not go on for ever. */
function refuseBrokenCall(
  { runtime }: LoopRun,
  { name, malformedInput }: RequestedCall,
): ToolCallResult | undefined {
  if (malformedInput === undefined) return undefined;
  runtime.log('warn', 'BaseRuntime', 'Tool call with broken arguments not run', {
    tool: name,
    length: malformedInput.length,
  });
  return {
    response: {
      status: 'error',
      error: `The arguments of this ${name} call were cut off or not valid JSON, so it was NOT executed. Send the call again with complete arguments, in fewer words if they were long.`,
    },
  };
}

/** While the supervisor forbids it. */
function refuseVetoed(run: LoopRun, { name, args }: ToolCall): ToolCallResult | undefined {
  const instruction = steeringVetoEnabled()
    ? run.runtime.loopGuards.steeringVeto.maybeVeto(name, args)
    : null;
  if (instruction === null) return undefined;
  run.reportLifecycle('steering_veto', `${name} refused: ${instruction.slice(0, 160)}`);
  return { response: buildVetoResponse(name, instruction), isMetaTool: true };
}

function contextOf({ run, calls, skipScreenshotSet }: ToolPhase, callIndex: number): ToolCallContext {
  const { session, isMobile, devicePlatform } = run.options;
  return {
    iteration: run.iteration,
    sessionId: run.runtime.sessionId,
    session,
    isMobile,
    snapshotOnly: run.snapshotOnly,
    devicePlatform,
    callIndex,
    calls,
    skipScreenshotSet,
    lastScreenshotBase64: run.lastScreenshot,
    stepIndex: run.stepIndex,
    turnTimestamp: run.turnTimestamp,
  };
}

/** Shows the step to the user, to the judges and to whoever needs evidence later. */
async function recordResult(
  run: LoopRun,
  call: ToolCall,
  result: ToolCallResult,
  durationMs: number,
): Promise<void> {
  const { runtime } = run;
  const { observation, message, supervisorEntry } = result;
  const { screenshot: screenshotBase64, metadata } = observation ?? {};
  if (message)
    await addMessage(runtime, message, { screenshotBase64, durationMs, tokenCount: runtime.tokenCount });
  if (supervisorEntry) {
    const hasFailed = !hasTakenPlace(call, result);
    const outcome = hasFailed ? 'failed' : metadata?.effectObserved === false ? 'no effect' : undefined;
    runtime.loopGuards.supervisorActionLog.push({ ...supervisorEntry, outcome });
  }
  if (!result.isMetaTool) runtime.loopEvidence.record(call, result);
  if (result.finding) runtime.loopGuards.findings.push(result.finding);
  if (screenshotBase64) run.lastScreenshot = screenshotBase64;
}

function endWithResult(run: LoopRun, { message, response }: ToolCallResult): void {
  run.reported = true;
  const isBlocked =
    message?.actionName === 'exploration_blocked' || response.status === 'awaiting_user_guidance';
  if (!isBlocked) return;
  const obstacle = message?.actionArgs?.obstacle || response.obstacle;
  run.endBlocked('agent', typeof obstacle === 'string' ? obstacle : 'Agent reported it was blocked');
}

/** Carries out the verdict of an earlier evaluation, and has the next one started when it is time. */
async function consultSupervisor(phase: ToolPhase): Promise<void> {
  const { run, answers } = phase;
  const { runtime, iteration } = run;
  const verdict = runtime.loopGuards.resolvedSupervisorVerdict;
  runtime.loopGuards.resolvedSupervisorVerdict = null;
  // What a saved plan has to do, its steps say.
  const isForPlan = verdict?.action === 'wrap_up' && runtime.activeRunIdForMessages() !== undefined;
  if (verdict && !isForPlan) {
    const effect = await applySupervisorVerdict(runtime, verdict, iteration, answers);
    if (effect.done) {
      phase.done = true;
      run.endBlocked('supervisor', effect.blockedReason || 'Supervisor stopped the run');
      return;
    }
  }
  maybeStartSupervisorEvaluation(runtime, run.judgeContext);
}

/** Models refuse a conversation with a call that has no result, so the calls that did not run get one too. */
function addToConversation({ run, calls, answers, closingText }: ToolPhase): void {
  for (const { name } of calls.slice(answers.length)) {
    answers.push({ name, response: { status: 'skipped', reason: 'execution stopped' } });
  }
  const { conversationTrace } = run.runtime;
  const results = withoutRepeatedPages(answers).map(({ name, response }, index) => ({
    functionResponse: { name, response, id: calls[index]?.toolCallId },
  }));
  conversationTrace.push({ role: 'user', parts: results });
  const shown = partsShown(answers, calls);
  if (shown.length > 0) conversationTrace.push({ role: 'user', parts: shown });
  if (closingText) conversationTrace.push({ role: 'model', parts: [{ text: closingText }] });
}

/** The agent does not wait for whoever collects its diagnostics, nor fail with them. */
async function flushInBackground(sink: DiagnosticSink): Promise<void> {
  try {
    await sink.flush();
  } catch (error) {
    console.warn('[BaseRuntime] The diagnostic sink could not be flushed:', error);
  }
}
