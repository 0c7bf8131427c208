// The gates that may send a report back or end the turn otherwise than the agent says.
import type { VerificationConflict } from '../contracts/explorer.ts';
import type { ToolCallResult, ToolResponse } from '../contracts/loop.ts';
import { stripWaitToolCoaching } from '../errors/waitToolCoaching.ts';
import { findUnresolvedVerificationConflict } from '../evidence/verificationGate.ts';
import { verifyGatedDoneEnabled } from '../ground/featureFlags.ts';
import { postModelMessage } from '../ground/postMessage.ts';
import { verificationConflictClearedByTransientFeedback } from '../issues/issueRejection.ts';
import { inSentences } from '../reading/words.ts';
import { answer, endTurnWith } from '../runtime/toolAnswer.ts';
import {
  buildCompoundStepInstruction,
  buildInvalidDraftPlanInstruction,
  buildMissingDraftPlanInstruction,
  type DraftPlanStepIssue,
  findCompoundStepIssues,
  validateDraftPlanSteps,
} from '../tools/planStepValidation.ts';
import { isFunctionResponsePart } from '../trace/parts.ts';
import { endTurnWithQuestion, finalizeAskUser } from './askUser.ts';
import { extractDiscoveredAreasFromTrace } from './discoveredAreas.ts';
import { withSavableSteps } from './draftSanitizing.ts';
import { findLostValues, findMissingPlanObservations } from './observationCoverage.ts';
import { claimsCompletion, type ExplorerReport } from './reportArguments.ts';
import { partialFindings } from './result.ts';
import type { Explorer } from './types.ts';

/** Answers the model, or lets the report pass to the next gate. */
export type ReportGate = (
  runtime: Explorer,
  report: ExplorerReport,
) => ToolCallResult | undefined | Promise<ToolCallResult | undefined>;

/** After so many refusals the report passes: a turn has to end, and its findings count more than its plan. */
export const MAX_INVALID_DRAFT_PLAN_REJECTIONS = 2;
/** The agent knows best what its plan needs: once it is reminded, its word counts. */
export const MAX_OBSERVATION_COVERAGE_REJECTIONS = 1;

// ---- A question to the user

export const askUser: ReportGate = (runtime, report) => {
  // A report with any other status goes on to the next gate. With `needs_user` the turn ends here,
  // so the model gets no chance to send the report again.
  if (report.status !== 'needs_user') return undefined;
  const { reportedStatus, options, context } = report;
  // `||` and not `??`, so that an empty question falls back to the summary, and an empty summary
  // to the fixed sentence. The user is never shown a blank question.
  const asked = report.question || report.summary || 'I need your input to continue.';
  const question = finalizeAskUser(runtime, asked, options, context.session, undefined);
  return endTurnWithQuestion(runtime, question, { reportedStatus, ...findingsOf(report) });
};

/** What the report brings besides its verdict, which no kind of end may lose. */
export const findingsOf = ({
  draft,
  discoveredAreas,
  coverage,
  observedControlMalfunctions,
}: ExplorerReport) => {
  // The steps go through withSavableSteps here, so a caller must not add `report.draft` itself.
  // Empty lists leave their key out altogether: blockTurn spreads this over partialFindings, and
  // an empty `discoveredAreas` would otherwise wipe out the areas gathered there.
  const draftTestCase = draft && withSavableSteps(draft);
  return {
    ...(discoveredAreas.length > 0 && { discoveredAreas }),
    ...(coverage.length > 0 && { coverage }),
    ...(observedControlMalfunctions.length > 0 && { observedControlMalfunctions }),
    ...(draftTestCase && { draftTestCase }),
  };
};

// ---- Failed checks

/** Work is not done while a check of it has failed. The agent may look again once; then the turn ends blocked. */
export const requirePassedChecks: ReportGate = async (runtime, report) => {
  // A report that does not claim completion passes unchecked, because an honest failure needs no
  // passed check behind it.
  if (!verifyGatedDoneEnabled() || !claimsCompletion(report)) return undefined;
  // The time of an earlier refusal goes along as the third argument. It is undefined until this
  // gate has refused a report in the turn.
  const found = findUnresolvedVerificationConflict(
    runtime.loopEvidence.recentActionsSnapshot(),
    undefined,
    runtime.turn.verificationRefusedAt,
  );
  if (!found) return undefined;
  // Secrets are hidden before the conflict is logged, sent to the model or stored in the result.
  // Everything below has to use `conflict`, not `found`.
  const conflict = runtime.secrets.hideIn(found);
  const { check, target, toolName, error } = conflict;
  const warn = (message: string) =>
    runtime.log('warn', 'ExplorerRuntime', message, { check, target, toolName, error });
  // This stands before the look at `verificationRefusedAt`, so that a cleared conflict neither
  // uses up the one refusal nor blocks the turn.
  if (verificationConflictClearedByTransientFeedback(runtime, conflict)) {
    const details = { check, target, toolName };
    runtime.log('info', 'ExplorerRuntime', 'verify_gated_done: transient feedback cleared', details);
    return undefined;
  }
  // The first conflict sets the time below and sends the report back. If a later report of the
  // turn still meets a conflict, the time is there and the turn ends as blocked, so the agent
  // cannot go round in circles.
  if (runtime.turn.verificationRefusedAt !== undefined) {
    warn('verify_gated_done: forced blocked');
    return blockTurn(runtime, report, conflict);
  }
  runtime.turn.verificationRefusedAt = Date.now();
  warn('verify_gated_done: report bounced');
  // With the check "text" and the target "Saved" this reads: text (waiting for "Saved"). Without a
  // target the check stands alone.
  const label = target ? `${check} (waiting for "${target}")` : check;
  return answer({
    status: 'verification_unsatisfied',
    failedCheck: check,
    instruction: `Your verification "${label}" did not pass (${error}). Do not mark this complete on an unverified result. Re-verify the actual task outcome with a POSITIVE check — wait for the words with which the page itself shows that the task succeeded; they may differ from what you expected — then call assistant_v2_report again if it passes; if it still fails, report the failure honestly.`,
  });
};

/**
 * Ends the turn in three steps: it posts the summary, stores the outcome in `turn.lastResult`, and
 * answers that the turn is over. getResult takes `lastResult` before anything else, so what is
 * left out here does not reach the caller from the report.
 */
async function blockTurn(
  runtime: Explorer,
  report: ExplorerReport,
  conflict: VerificationConflict,
): Promise<ToolCallResult> {
  // Only the wording of the summary is stripped. The conflict stored in the result keeps its full
  // error.
  const error = stripWaitToolCoaching(conflict.error);
  const summary = inSentences([
    `Not finished: the check "${conflict.check}" did not pass`,
    error,
    report.summary,
  ]);
  await postModelMessage(runtime, {
    text: summary,
    actionName: 'assistant_v2_report',
    actionArgs: { status: 'blocked', reflection: report.reflection },
  });
  // The order of the spreads matters. Areas named in the report replace those that partialFindings
  // built from the trace, and without any in the report the built ones stay. `status` is what the
  // gate decided, `reportedStatus` what the agent said.
  runtime.turn.lastResult = {
    status: 'blocked',
    reportedStatus: report.reportedStatus,
    summary,
    ...partialFindings(runtime),
    verificationConflict: conflict,
    ...findingsOf(report),
  };
  return endTurnWith({ status: 'blocked' });
}

// ---- The plan

/** How the reports of agents begin that were sent to do one thing, such as signing in, and not to write a plan. */
export const STRUCTURED_SUMMARY_MARKER_RE =
  /^(?:login_ok|login_failed|signup_failed_already_registered|signup_failed_other|ask_user):/;

/**
 * One of three reasons is enough. An absent `planRequest` is none of them, since undefined is not
 * 0: only a request with an empty list of texts frees the agent from a plan. The marker has to
 * open the summary, so "login_ok: done" counts and "Result login_ok: done" does not.
 */
export const mayLackPlan = (
  { isDiscoveryRun, planRequest }: Pick<Explorer['baseDeps'], 'isDiscoveryRun' | 'planRequest'>,
  { summary }: ExplorerReport,
): boolean =>
  isDiscoveryRun === true || planRequest?.texts.length === 0 || STRUCTURED_SUMMARY_MARKER_RE.test(summary);

/**
 * Sends a faulty plan back while refusals are left, and afterwards lets the report pass with a
 * plan cut down to savable steps. The count is shared by all kinds of fault, so one missing plan
 * and one compound step together use it up.
 */
export const requireSoundPlan: ReportGate = (runtime, report) => {
  const { turn, baseDeps } = runtime;
  // Has to come before the search for faults, so that an empty plan where none is needed is judged
  // as no plan. The report itself is changed, and whoever reads it later finds no draft either.
  if (report.draft?.steps.length === 0 && mayLackPlan(baseDeps, report)) report.draft = undefined;
  const faults = findPlanFaults(runtime, report);
  const response = describePlanFaults(faults);
  if (!response) return undefined;
  // With a limit of 2, the counter goes from 0 to 1 and from 1 to 2 with a refusal each. The third
  // faulty report gets past this.
  if (turn._invalidDraftPlanRejections < MAX_INVALID_DRAFT_PLAN_REJECTIONS) {
    turn._invalidDraftPlanRejections += 1;
    return answer(response);
  }
  runtime.log('warn', 'ExplorerRuntime', 'plan_authoring_fail_open', {
    rejections: turn._invalidDraftPlanRejections,
    invalidSteps: faults.invalidSteps.length,
    missingPlan: faults.missingPlan,
    compoundSteps: faults.compoundSteps.length,
  });
  // `&&=` leaves an absent draft absent, which is the case when the fault was a missing plan.
  report.draft &&= withSavableSteps(report.draft);
  return undefined;
};

/**
 * Invalid steps exclude the other two faults, because those are looked for only when every step is
 * valid.
 */
interface PlanFaults {
  invalidSteps: DraftPlanStepIssue[];
  missingPlan: boolean;
  compoundSteps: DraftPlanStepIssue[];
}

/** Work that was not completed may leave a rough plan or none, but no broken one. */
function findPlanFaults({ baseDeps }: Explorer, report: ExplorerReport): PlanFaults {
  const steps = report.draft?.steps;
  const invalidSteps = validateDraftPlanSteps(steps);
  // A blocked report with a compound step therefore passes, while one with an invalid step is sent
  // back whatever its status.
  const isJudgedWhole = invalidSteps.length === 0 && claimsCompletion(report);
  return {
    invalidSteps,
    missingPlan: isJudgedWhole && !steps && !mayLackPlan(baseDeps, report),
    compoundSteps: isJudgedWhole ? findCompoundStepIssues(steps) : [],
  };
}

/**
 * Names one kind of fault at a time, so that the model gets a single instruction to follow.
 * Undefined means that the plan is sound, and requireSoundPlan then lets the report pass.
 */
function describePlanFaults({
  invalidSteps,
  missingPlan,
  compoundSteps,
}: PlanFaults): ToolResponse | undefined {
  if (missingPlan) return { status: 'missing_test_plan', instruction: buildMissingDraftPlanInstruction() };
  if (invalidSteps.length > 0) {
    const instruction = buildInvalidDraftPlanInstruction(invalidSteps);
    return { status: 'invalid_test_plan', invalidSteps, instruction };
  }
  // Compound steps travel under the same status and key as invalid ones. Only the instruction
  // tells the model which of the two it has to mend.
  if (compoundSteps.length > 0) {
    const instruction = buildCompoundStepInstruction(compoundSteps);
    return { status: 'invalid_test_plan', invalidSteps: compoundSteps, instruction };
  }
  return undefined;
}

/**
 * Compares the plan with what the user gave and what the agent noted, and sends the report back
 * once if something is lacking. Without steps there is nothing to compare.
 */
export const requireNotedFacts: ReportGate = (runtime, { draft, context, userTexts }) => {
  if (!draft?.steps.length) return undefined;
  const missing = [
    ...(userTexts ? findLostValues(runtime, draft, userTexts) : []),
    ...findMissingPlanObservations(runtime, context, draft),
  ];
  if (missing.length === 0) return undefined;
  const { turn } = runtime;
  // With a limit of 1, the first report that lacks facts raises the counter from 0 to 1 and is
  // returned. The next one passes, and only the log tells how many facts are still missing.
  if (turn._observationCoverageRejections >= MAX_OBSERVATION_COVERAGE_REJECTIONS) {
    const counts = { rejections: turn._observationCoverageRejections, stillMissing: missing.length };
    runtime.log('warn', 'ExplorerRuntime', 'observation_coverage_fail_open', counts);
    return undefined;
  }
  turn._observationCoverageRejections += 1;
  return answer({
    status: 'observation_coverage_missing',
    missing,
    instruction:
      'Your plan has nothing of these facts, which the user gave or you noted for it. Where a later run needs one, enter or check it there, with one of the values under "oneOf". Leave out what held for this run alone, and what is wrong in the app. Then call assistant_v2_report again.',
  });
};

// ---- The map of the app

/** Others are sent to these addresses, and take a page that does not exist for a defect. */
export const requireKnownAddresses: ReportGate = (runtime, { discoveredAreas }) => {
  const { turn, baseDeps, conversationTrace } = runtime;
  // The flag makes this a single reminder in a turn: the second report passes even if its
  // addresses are still unknown.
  if (!baseDeps.isDiscoveryRun || turn.hasReturnedAddresses) return undefined;
  // Only the answers of tools count as seen. The model's own calls are left out, because an
  // address would otherwise be proved by the model having named it.
  const answers = conversationTrace.flatMap(({ parts }) => parts.filter(isFunctionResponsePart));
  // The start page is added separately, as the agent may stand on it without any tool having
  // answered with it. One long string makes the search below a plain text search.
  const seen = JSON.stringify([turn.startPage, answers]);
  const isUnknown = (url: string) => {
    const { pathname = '/' } = URL.parse(url) ?? {};
    return pathname !== '/' && !seen.includes(pathname);
  };
  const unknown = discoveredAreas.map(({ url }) => url).filter(isUnknown);
  if (unknown.length === 0) return undefined;
  turn.hasReturnedAddresses = true;
  const visited = extractDiscoveredAreasFromTrace(runtime).map(({ url }) => url);
  return answer({
    status: 'unknown_addresses',
    instruction: `No page that you have seen has or links to ${unknown.join(', ')}. You were at ${visited.join(', ')}. Send the report again with the addresses as the browser showed them.`,
  });
};

// ---- Refused issues

/** Sends the final report back once, so that a refused defect is either reported properly or given up knowingly. */
export const askAboutRefusedIssues: ReportGate = ({ turn }) => {
  if (turn.refusedIssues.length === 0 || turn.hasReturnedRefusedIssues) return undefined;
  // Set before the answer, so the next report passes whether or not the agent filed anything. The
  // list of refused issues itself is left as it is.
  turn.hasReturnedRefusedIssues = true;
  const titles = turn.refusedIssues.map(({ title }) => `"${title}"`).join(', ');
  return answer({
    status: 'refused_issues_open',
    instruction: `These issues were refused and are not filed: ${titles}. If one is a defect all the same, file it now with report_issue: quote what the page shows, and say why the fact in the refusal does not speak against it. Then send this report. If they are no defects, send it as it is, without them in the summary.`,
  });
};
