// The way of every tool call. What is no tool of the Runner's own is an action on the app, and passes three lists.
import type { ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import { messageOf } from '../errors/errorText.ts';
import { handleReadSourceDocument } from '../runtime/fileTools.ts';
import { refsFromTestPlan } from '../runtime/sourceDocumentReader.ts';
import { answer, answerFailures, endTurnWith } from '../runtime/toolAnswer.ts';
import { handleRunWithCredentialRole } from './chat/oneRunRole.ts';
import { handleProposeUpdate } from './chat/proposals.ts';
import { awaitAnnouncedWork } from './evidence/announcedWork.ts';
import { demandEvidence, isolateVerifyMarker, tellStepText } from './evidence/gates.ts';
import { recordLook } from './evidence/observations.ts';
import { lookAgainForPins } from './evidence/pins.ts';
import { lookBeforeReload } from './evidence/reloads.ts';
import { noteDocument } from './evidence/toldTexts.ts';
import { allowLongerWait, followWaitToItsStep, recordWait } from './evidence/waits.ts';
import { askForWholeOutline, takeCanonicalPicture } from './evidence/wholePages.ts';
import type { PlanRun, Runner } from './planRun.ts';
import { showLife } from './runRecord.ts';
import { withNamedAccounts } from './start/toldAccounts.ts';
import { recordClick, refuseForbiddenClick } from './steps/clicks.ts';
import { useStepAccount } from './steps/credentials.ts';
import { handleSignalStep, noteQuietError } from './steps/currentStep.ts';
import { demandKeys } from './steps/phoneKeys.ts';
import { handleBlocked, handleReportIssue, handleSaveToMemory, readRefusalFirst } from './steps/reports.ts';
import { recordSignIn } from './steps/signInCapture.ts';
import { readUserFirst } from './steps/unreadMessages.ts';
import { offerFiles } from './steps/uploads.ts';
import { confirmVerbatimInput, typeVerbatim } from './steps/verbatimInput.ts';
import { demandTypedSecret, noteHeldSecret } from './verdicts/heldSecrets.ts';
import { failedReportIn } from './verdicts/readReport.ts';
import { handleRunComplete } from './verdicts/runComplete.ts';
import { recordServerErrors } from './verdicts/serverErrors.ts';

/** May answer in the action's place. */
export type Gate = (
  run: PlanRun,
  call: ToolCall,
  context: ToolCallContext,
) => ToolCallResult | undefined | Promise<ToolCallResult | undefined>;

/** Changes the action's arguments. */
export type Stamp = (run: PlanRun, call: ToolCall, context: ToolCallContext) => ToolCall;

/** Learns from what came of the action; may add to what the model reads of it. */
export type Recorder = (
  run: PlanRun,
  call: ToolCall,
  context: ToolCallContext,
  result: ToolCallResult,
) => void | Promise<void>;

/** In this order. */
export const GATES: readonly Gate[] = [
  isolateVerifyMarker,
  followWaitToItsStep,
  demandEvidence,
  refuseForbiddenClick,
  lookBeforeReload,
];
/**
 * Folded from first to last by carryOut, so a stamp reads what the ones before it have already
 * changed. The gates have been asked by then and judge the call as the model wrote it, whereas the
 * recorders get the stamped one.
 */
const STAMPS: readonly Stamp[] = [
  allowLongerWait,
  tellStepText,
  typeVerbatim,
  useStepAccount,
  askForWholeOutline,
];
/**
 * Run one at a time in this order on one shared result, so what an earlier recorder adds to it is
 * there for the later ones. They are left out when the result is a meta one.
 */
const RECORDERS: readonly Recorder[] = [
  noteQuietError,
  recordWait,
  recordLook,
  lookAgainForPins,
  awaitAnnouncedWork,
  takeCanonicalPicture,
  recordClick,
  recordServerErrors,
  recordSignIn,
  noteHeldSecret,
  offerFiles,
  confirmVerbatimInput,
];

/**
 * Owner is the Runner for tools that also work without a run, and the PlanRun for those that need
 * one. dispatch makes sure that a run exists before it calls a handler of the second kind.
 */
type Handler<Owner> = (
  owner: Owner,
  call: ToolCall,
  context: ToolCallContext,
) => ToolCallResult | Promise<ToolCallResult>;

/** The Runner's own tools, also in a conversation about a plan. */
const TOOLS: ReadonlyMap<string, Handler<Runner>> = new Map<string, Handler<Runner>>([
  ['propose_update', handleProposeUpdate],
  ['run_with_credential_role', handleRunWithCredentialRole],
  ['report_issue', handleReportIssue],
  [
    'exploration_blocked',
    (runtime, call, context) => {
      // A blocked call that in truth reports a failure is booked as a verdict, by the same way as
      // run_complete. The handler then gets the report that was read out of the call, not the call
      // itself. Without a run the report is falsy, which is why the assertion on the next line
      // holds.
      const report = runtime.run && failedReportIn(call);
      return report ? completeRun(runtime.run!, report, context) : handleBlocked(runtime, call, context);
    },
  ],
  ['check_email', readMail],
  ['read_source_document', readDocument],
]);

async function readDocument(runtime: Runner, call: ToolCall): Promise<ToolCallResult> {
  const { baseDeps, turn, run } = runtime;
  // The spread with the accounts has to come last, since its attachmentStorageService replaces the
  // one from baseDeps.
  const stores = { ...baseDeps, ...withNamedAccounts(turn) };
  const result = await handleReadSourceDocument(runtime, call, refsFromTestPlan(turn.plan), stores);
  if (run) noteDocument(run, result);
  return result;
}

/** To read a mail may be all that a step asks for. */
async function readMail(runtime: Runner, call: ToolCall, context: ToolCallContext) {
  // This tool does not pass through act, so neither gates nor recorders see it. recordClick is
  // therefore called by hand, and only where a run exists to note it.
  const result = await runtime.emailState.handleCheckEmail(call, context);
  if (runtime.run) recordClick(runtime.run, call, context, result);
  return result;
}

/**
 * Looked up before TOOLS. Without a run, these names get the reply of answerOutsideRun and their
 * handlers are not called.
 */
const RUN_TOOLS: ReadonlyMap<string, Handler<PlanRun>> = new Map<string, Handler<PlanRun>>([
  ['signal_step', handleSignalStep],
  ['save_to_memory', handleSaveToMemory],
  ['run_complete', completeRun],
]);

/**
 * The demand for a typed secret comes before anything can be booked. An answer from
 * readRefusalFirst then takes the verdict's place, and handleRunComplete is not called at all.
 * That answer must not be a promise: a promise is never nullish, so no verdict would ever be
 * reached.
 */
function completeRun(run: PlanRun, call: ToolCall, context: ToolCallContext) {
  demandTypedSecret(run, call, context);
  return readRefusalFirst(run, context) ?? handleRunComplete(run, call, context);
}

/**
 * Tries four ways in turn: a message of the user that is still unread, the tools of a run, the
 * Runner's own tools, and at last an action on the app. All four run inside answerFailures, so
 * what they throw ends up there and not with the caller.
 */
export function dispatch(runtime: Runner, call: ToolCall, given: ToolCallContext): Promise<ToolCallResult> {
  const { run } = runtime;
  // What the agent types has to be what the plan's checks expect.
  const context = run ? { ...given, turnTimestamp: run.timestamp } : given;
  if (run) showLife(run);
  return answerFailures(runtime, call, async () => {
    // An answer here replaces the call, whichever tool it names, so this has to stay ahead of both
    // lookups.
    const unread = run && (await readUserFirst(run, call.name));
    if (unread) return unread;
    const runTool = RUN_TOOLS.get(call.name);
    if (runTool) return run ? runTool(run, call, context) : answerOutsideRun(call);
    const tool = TOOLS.get(call.name);
    if (tool) return tool(runtime, call, context);
    // Outside a run an action goes straight to the app, with no gates, stamps or recorders,
    // because all of these need a PlanRun.
    return run ? act(run, call, context) : runtime.actionPaths.executeAction(call, context);
  });
}

/**
 * A stray run_complete still ends the turn. After the other run tools the model merely reads the
 * note and can go on.
 */
function answerOutsideRun({ name }: ToolCall): ToolCallResult {
  const response = { status: 'ok', note: 'No run is in progress, so there is nothing to note.' };
  return name === 'run_complete' ? endTurnWith(response) : answer(response);
}

/**
 * Keeps heldBack as a count of calls in a row: two that come back as meta results make it 2, and
 * the next one that reaches the app sets it to 0. A meta result counts whether it came from a gate
 * or from executeAction.
 */
async function act(run: PlanRun, call: ToolCall, context: ToolCallContext): Promise<ToolCallResult> {
  const result = (await askGates(run, call, context)) ?? (await carryOut(run, call, context));
  if (result.isMetaTool) noteHeldBack(run, call, result);
  else if (run.currentStep) {
    run.currentStep.heldBack = 0;
    // Of browsers, the runtime hears from the browser itself.
    if (context.isMobile) run.currentStep.actions += 1;
  }
  return result;
}

async function askGates(
  run: PlanRun,
  call: ToolCall,
  context: ToolCallContext,
): Promise<ToolCallResult | undefined> {
  // The first gate that answers decides, and those after it are not asked. Their order in GATES
  // thus settles which reply the model reads when several would object.
  for (const gate of GATES) {
    const reply = await gate(run, call, context);
    if (!reply) continue;
    // Something else has reached the app in the call's place, such as a look.
    if (!reply.isMetaTool) recordServerErrors(run, call, context, reply);
    return reply;
  }
  return undefined;
}

async function carryOut(run: PlanRun, given: ToolCall, context: ToolCallContext): Promise<ToolCallResult> {
  const { runtime } = run;
  const call = STAMPS.reduce((stamped, stamp) => stamp(run, stamped, context), given);
  const result = await runtime.actionPaths.executeAction(call, context);
  // Nothing has reached the app, so there is nothing for the recorders to learn.
  if (result.isMetaTool) return result;
  if (context.isMobile) demandKeys(run, call, result);
  for (const record of RECORDERS) {
    try {
      await record(run, call, context, result);
    } catch (error) {
      // The action has taken place. A model that hears of a failure would do it twice.
      if (!runtime.isRunning) throw error;
      // The recorder's function name is what tells the log entries apart, so an anonymous function
      // in RECORDERS would be hard to trace.
      const details = { toolName: call.name, recorder: record.name, error: messageOf(error) };
      runtime.log('error', 'RunnerRuntime', 'action_recorder_failed', details);
    }
  }
  return result;
}

/** The supervisor sees calls that never reached the app, and gates let go after too many of them. */
function noteHeldBack({ runtime, currentStep }: PlanRun, { name }: ToolCall, result: ToolCallResult): void {
  if (currentStep) currentStep.heldBack += 1;
  const { reason, status } = result.response;
  // A textual reason wins, then the status, then a fixed word. A response with the status "ok" and
  // no reason is thus logged as "ok".
  const skippedReason = typeof reason === 'string' ? reason : (status ?? 'meta_tool');
  // An entry that the reply already brings along is kept, and its own reason is then the one
  // logged below.
  result.supervisorEntry ??= {
    action: name,
    intent: 'not dispatched to the browser',
    skipped: 'meta',
    skippedReason,
  };
  runtime.log('info', 'RunnerRuntime', 'browser_action:short_circuited', {
    stepIndex: currentStep?.index,
    action: name,
    consecutive: currentStep?.heldBack,
    reason: result.supervisorEntry.skippedReason ?? skippedReason,
  });
}
