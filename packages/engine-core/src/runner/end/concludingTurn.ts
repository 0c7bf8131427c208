// A run that was halted at a control that does nothing gets one more turn, to say how far it came.
import type { RunLoopResult, ToolCall, ToolCallContext } from '../../contracts/loop.ts';
import { messageOf } from '../../errors/errorText.ts';
import { hasUnresponsiveControlEvidence } from '../../evidence/issueEvidenceGate.ts';
import { killSwitchDisabled } from '../../ground/featureFlags.ts';
import { generate } from '../../llm/modelClient.ts';
import { emitAuxiliaryLlmUsage } from '../../llm/usage.ts';
import { surfaceOf } from '../../runtime/startState.ts';
import { RUNNER_TOOL_SET_CONCLUDE_ONLY } from '../../tools/runnerToolDefs.ts';
import { geminiToModelMessages } from '../../trace/messageAdapter.ts';
import type { PlanRun } from '../planRun.ts';
import { readStatus } from '../verdicts/readReport.ts';
import { handleRunComplete } from '../verdicts/runComplete.ts';

/** Whether the clicks themselves show a dead control, whatever the model says of them. */
export const hasControlUnresponsiveEvidence = ({ runtime }: PlanRun): boolean =>
  hasUnresponsiveControlEvidence(runtime.loopEvidence.recentClickTargetsSnapshot());

/** Never fails, and never books a pass. */
export async function attemptConcludingRunComplete(run: PlanRun, loop: RunLoopResult): Promise<void> {
  const { blocked, blockKind } = loop;
  // An agent that has ended its run itself has said what it had to say.
  if (!blocked || blockKind === 'agent' || run.isDecided || run.signal.aborted) return;
  // Comes before the first log call, so a run with the turn switched off leaves no entry about it.
  if (killSwitchDisabled('HALT_CONCLUDING_TURN')) return;
  const startedAt = Date.now();
  // The duration is worked out anew at each call, so every entry tells the time since the turn
  // began.
  const log = (level: 'info' | 'warn', message: string, details?: object) =>
    run.runtime.log(level, 'RunnerRuntime', `concluding_turn:${message}`, {
      runId: run.record.id,
      blockKind,
      durationMs: Date.now() - startedAt,
      ...details,
    });
  // Asked before the model is, so a run without such clicks costs no request.
  if (!hasControlUnresponsiveEvidence(run)) return log('info', 'not_offered_no_evidence');
  // Set before the model is asked, so it already holds when handleRunComplete gets the run.
  // Nothing here takes it back, also when the turn comes to nothing.
  run.isConcluding = true;
  try {
    const call = await askForReport(run, loop.blockedReason);
    if (!call) return log('info', 'declined');
    // Refused before handleRunComplete can see it. The run stays undecided, and endRun then books
    // what the loop's own halt amounts to. readStatus also recognises a status in capitals, such
    // as "PASSED".
    if (readStatus(call.args.status) === 'passed') return log('warn', 'passed_refused');
    await handleRunComplete(run, call, contextOf(run, call));
    const { status, terminationReason } = run.record;
    // A report that was handed in is not yet a booked one, so the run itself is asked whether it
    // is decided.
    if (run.isDecided) log('info', 'verdict_booked', { status, terminationReason });
    else log('warn', 'verdict_not_booked');
  } catch (error) {
    // Swallowed so that the caller can still go on to endRun, which books the run if it is
    // undecided. The text is cut to 300 characters for the log.
    log('warn', 'failed', { error: messageOf(error).slice(0, 300) });
  }
}

async function askForReport(run: PlanRun, reason: string | undefined): Promise<ToolCall | undefined> {
  const { runtime, signal } = run;
  const { model, systemPromptText, conversationTrace } = runtime;
  const startedAt = Date.now();
  // Added only to the copy that is sent. The run's own conversationTrace does not get it.
  const directive = { role: 'user' as const, parts: [{ text: directiveFor(reason) }] };
  // With a system prompt, the first entry of the trace is dropped, because the prompt travels in
  // its own field and would otherwise be sent twice. A trace of 10 entries is then sent as the
  // last 9 and the directive.
  const answer = await generate({
    model,
    system: systemPromptText ?? undefined,
    messages: geminiToModelMessages([...conversationTrace.slice(systemPromptText ? 1 : 0), directive]),
    tools: RUNNER_TOOL_SET_CONCLUDE_ONLY,
    temperature: 0.2,
    topP: 0.95,
    topK: 40,
    maxOutputTokens: 8192,
    abortSignal: signal,
  });
  // Metered before anybody looks for a call, so a turn in which the model declines is counted as
  // well.
  emitAuxiliaryLlmUsage(runtime.sessionAuxMeter(), model, answer, { durationMs: Date.now() - startedAt });
  // Calls whose input could not be read are passed over. If no other is left, the result is
  // undefined, and the caller logs that the model declined.
  const call = answer.toolCalls.find(
    each => each.toolName === 'run_complete' && each.malformedInput === undefined,
  );
  return call && { name: call.toolName, args: call.input, toolCallId: call.toolCallId };
}

const directiveFor = (reason = ''): string =>
  [
    `The run has been stopped: ${reason || 'it was no longer making progress'}`,
    'This is your FINAL turn. You cannot act on the page any more — no clicking, typing, navigating or waiting. The only tool available is run_complete.',
    'If what you have already observed is enough to grade the plan, call run_complete now with a stepResults entry for EVERY step. Grade each step ONLY on evidence you actually observed — what the page showed — not on what a tool call reported and not on what the step expected to happen. If you cannot substantiate a verdict for a step from that evidence, do not assert one: give that step the status "skipped" and state in its note what you did and did not observe.',
    'Do NOT report the plan as passed. The run was stopped before it could finish, so a pass cannot be substantiated from here and will be rejected. If you genuinely cannot grade the plan from what you observed, reply with a short sentence saying so and call nothing.',
  ].join('\n\n');

/**
 * No loop is running at this point, so iteration and callIndex are plain zeros and the call is the
 * only one in its list. The timestamp is in whole seconds: 1700000000123 ms become 1700000000.
 * Without a current step, the index is 0.
 */
const contextOf = ({ session, currentStep }: PlanRun, call: ToolCall): ToolCallContext => ({
  ...surfaceOf(session),
  iteration: 0,
  session,
  sessionId: session.id,
  callIndex: 0,
  calls: [call],
  skipScreenshotSet: new Set(),
  stepIndex: currentStep?.index ?? 0,
  turnTimestamp: Math.floor(Date.now() / 1000),
});
