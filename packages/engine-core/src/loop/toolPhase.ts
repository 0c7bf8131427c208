// What follows an answer with tool calls: the calls run one after the other, the guards look at each, and the
// conversation gets one result for every call, whatever happens in between.
import type {
  ToolCall,
  ToolCallAnswer,
  ToolCallContext,
  ToolCallResult,
  ToolResponse,
} from '../contracts/loop.ts';
import type { DiagnosticSink } from '../contracts/sink.ts';
import type { ModelToolCall } from '../llm/modelClient.ts';
import { addMessage } from '../runtime/postMessage.ts';
import { maybeStartSupervisorEvaluation } from '../supervision/periodicSupervisor.ts';
import { buildVetoResponse, steeringVetoEnabled } from '../supervision/steeringVeto.ts';
import { isMobileAction } from '../tools/mobileTools.ts';
import { interveneInLoop } from './loopIntervention.ts';
import type { LoopRun, RequestedCall } from './loopRun.ts';

/** One answer's tool calls on their way. The results stand at the positions of their calls. */
interface ToolPhase {
  readonly run: LoopRun;
  readonly calls: readonly RequestedCall[];
  readonly skipScreenshotSet: ReadonlySet<number>;
  readonly answers: ToolCallAnswer[];
  /** The loop ends after this phase. */
  done: boolean;
  /** The agent's last word, where the loop speaks for it. */
  closingText?: string;
}

/** True when the loop is over. */
export async function runToolCalls(run: LoopRun, requested: ModelToolCall[]): Promise<boolean> {
  const calls = requested.map(({ toolName, input, ...call }) => ({ name: toolName, args: input, ...call }));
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
    if (!phase.done && run.host.isRunning) await consultSupervisor(phase);
  } finally {
    addToConversation(phase);
    run.previousResults = phase.answers.map(({ name, response }) => ({
      toolName: name,
      status: response.status ?? 'unknown',
    }));
  }
  void flushInBackground(run.host.baseDeps.sink);
  return phase.done;
}

/** Where one mobile action follows another, nobody looks at the screen in between. */
function screenshotsToSkip(calls: readonly ToolCall[]): Set<number> {
  const acts = (call: ToolCall | undefined) =>
    call !== undefined && isMobileAction(call.name) && call.name !== 'mobile_screenshot';
  return new Set(calls.flatMap((call, index) => (acts(call) && acts(calls[index + 1]) ? [index] : [])));
}

async function dispatchCalls(phase: ToolPhase): Promise<void> {
  const { run, answers } = phase;
  for (const [index, call] of phase.calls.entries()) {
    if (phase.done || !run.host.isRunning) return;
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
  run.stepIndex += 1;
  const veto = vetoOf(run, call);
  if (veto) {
    answers.push({ name: call.name, response: veto });
    return;
  }

  const started = performance.now();
  // The guards hear of a broken call too: a model that never gets one right must not go on for ever.
  const result =
    call.malformedInput === undefined
      ? await run.host.handleToolCall(call, contextOf(phase, index))
      : refuseBrokenCall(run, call.name, call.malformedInput);
  const durationMs = Math.round(performance.now() - started);
  // A Coordinator's children work inside such calls.
  if (result.isMetaTool) run.discountWait(durationMs);

  tellGuards(phase, call, index, result);
  const intervention = await interveneInLoop(run, call, result);
  if (intervention) {
    answers.push(intervention.answer);
    phase.done = intervention.endsLoop;
    phase.closingText = intervention.closingText;
    return;
  }
  answers.push({
    name: call.name,
    response: result.response,
    ...(result.parts?.length && { parts: result.parts }),
  });
  await recordResult(run, call, result, durationMs);
  if (result.done) {
    phase.done = true;
    endWithResult(run, result);
  }
}

function refuseBrokenCall({ host }: LoopRun, name: string, malformedInput: string): ToolCallResult {
  host.log('warn', 'BaseRuntime', 'Tool call with broken arguments not run', {
    tool: name,
    length: malformedInput.length,
  });
  return {
    response: {
      status: 'error',
      error: `The arguments of this ${name} call were not valid JSON, so it was NOT executed. Send the call again with complete arguments.`,
    },
  };
}

/** What the model reads when the supervisor has forbidden its call. */
function vetoOf(run: LoopRun, { name, args }: ToolCall): ToolResponse | undefined {
  const instruction = steeringVetoEnabled() ? run.host.loopGuards.steeringVeto.maybeVeto(name, args) : null;
  if (instruction === null) return undefined;
  run.reportLifecycle('steering_veto', `${name} refused: ${instruction.slice(0, 160)}`);
  return buildVetoResponse(name, instruction);
}

function contextOf({ run, calls, skipScreenshotSet }: ToolPhase, callIndex: number): ToolCallContext {
  const { session, isMobile, snapshotOnly, devicePlatform } = run.options;
  return {
    iteration: run.iteration,
    sessionId: run.host.sessionId,
    session,
    isMobile,
    snapshotOnly,
    devicePlatform,
    callIndex,
    totalCalls: calls.length,
    skipScreenshotSet,
    lastScreenshotBase64: run.lastScreenshot,
    stepIndex: run.stepIndex,
    turnTimestamp: run.turnTimestamp,
  };
}

function tellGuards(
  { run, skipScreenshotSet }: ToolPhase,
  { name, args }: ToolCall,
  index: number,
  result: ToolCallResult,
): void {
  const { host, detector } = run;
  if (!result.isMetaTool) host.loopGuards.steeringVeto.recordExecuted(name, args);
  if (result.resetLoopDetector) {
    detector.resetForNewStep();
    host.loopGuards.resetForStep();
  }
  host.updateLoopDetector(detector, result, skipScreenshotSet.has(index), name);
}

/** Shows the step to the user, to the judges and to whoever needs evidence later. */
async function recordResult(
  run: LoopRun,
  call: ToolCall,
  result: ToolCallResult,
  durationMs: number,
): Promise<void> {
  const { host } = run;
  const { message, supervisorEntry, screenshotBase64 } = result;
  if (message) await addMessage(host, message, { screenshotBase64, durationMs, tokenCount: host.tokenCount });
  const { progressBus } = host.loopGuards;
  if (supervisorEntry) progressBus.recordSupervisorEntry(supervisorEntry);
  progressBus.flush(run.iteration, { action: 'proceed' });
  if (!result.isMetaTool) host.loopEvidence.record(call, result, host.lastCanvasDominant);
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
  const { host, iteration } = run;
  const verdict = host.loopGuards.resolvedSupervisorVerdict;
  host.loopGuards.resolvedSupervisorVerdict = null;
  if (verdict) {
    const effect = await host.applySupervisorVerdict(verdict, run.options.session, iteration, answers);
    if (effect.done) {
      phase.done = true;
      run.endBlocked('supervisor', effect.blockedReason || 'Supervisor stopped the run');
      return;
    }
  }
  maybeStartSupervisorEvaluation(host, run.judgeContext);
}

/** Models refuse a conversation with a call that has no result, so the calls that did not run get one too. */
function addToConversation({ run, calls, answers, closingText }: ToolPhase): void {
  for (const { name } of calls.slice(answers.length)) {
    answers.push({ name, response: { status: 'skipped', reason: 'execution stopped' } });
  }
  const { conversationTrace } = run.host;
  const results = answers.map(({ name, response }, index) => ({
    functionResponse: { name, response, id: calls[index]?.toolCallId },
  }));
  conversationTrace.push({ role: 'user', parts: results });
  const shown = answers.flatMap(answer => answer.parts ?? []);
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
