// The report with which an Explorer ends its turn. It passes one gate after the other; the first that answers decides.

import { type ChatMessage, newId } from '@zorvanta/shared-types';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import { messageOf } from '../errors/errorText.ts';
import { addMessage } from '../ground/postMessage.ts';
import { inSentences } from '../reading/words.ts';
import { answer, endTurnWith } from '../runtime/toolAnswer.ts';
import { askAboutDeniedWords } from './deniedWords.ts';
import { extractDiscoveredAreasFromTrace } from './discoveredAreas.ts';
import { askAboutEmptyInbox } from './emailGates.ts';
import {
  askForUserChecks,
  attachFiles,
  joinFieldFills,
  lintPlan,
  logCriteria,
  nameItsPlace,
  pinUserTexts,
  typeFactKinds,
} from './planCompletion.ts';
import { type ExplorerReport, readReport, readStatus } from './reportArguments.ts';
import {
  askAboutRefusedIssues,
  askUser,
  findingsOf,
  type ReportGate,
  requireKnownAddresses,
  requireNotedFacts,
  requirePassedChecks,
  requireSoundPlan,
} from './reportGates.ts';
import { requireCredentialRoles } from './roleGate.ts';
import type { Explorer } from './types.ts';
import { askAboutUnfiledFaults, crashesIn, wordsOfReport } from './unfiledFaults.ts';
import { requireDeeds } from './untestedPlan.ts';
import { tellUnusedControls } from './unusedControls.ts';
import { findUngroundedValue } from './valueEvidence.ts';
import { takeBackIssues } from './withdrawnIssues.ts';

export { buildMissingEmailVerificationRejection } from './emailGates.ts';

/** Nobody reads the rest of a question, and whoever goes on after the answer does not know it. */
const askAboutFaultsInQuestion: ReportGate = async (runtime, report) => {
  if (report.status !== 'needs_user') return undefined;
  // That a mail is only late is no fault, and then the question is not the agent's own.
  const asked = report.reportedStatus === 'needs_user' && report.question;
  return askAboutUnfiledFaults(runtime, { ...report, summary: inSentences([report.summary, asked]) });
};

/** So that a report comes back once for several reasons. */
const inOneAnswer =
  (...gates: ReportGate[]): ReportGate =>
  async (runtime, report) => {
    const results = await Promise.all(gates.map(gate => gate(runtime, report)));
    const answers = results.filter(result => result !== undefined);
    if (answers.length < 2) return answers[0];
    const responses = answers.map(({ response }) => response);
    const instruction = responses.map(response => response.instruction).join('\n\n');
    return answer({ ...Object.assign({}, ...responses.toReversed()), instruction });
  };

/**
 * The order counts. Nothing is asked of a plan before the turn may end at all, the agent's steps are judged as it
 * wrote them, and only then are they joined.
 */
const GATES: readonly ReportGate[] = [
  takeBackIssues,
  askAboutEmptyInbox,
  requireCredentialRoles,
  pinUserTexts,
  askAboutFaultsInQuestion,
  askUser,
  requirePassedChecks,
  requireDeeds,
  attachFiles,
  lintPlan,
  inOneAnswer(
    askAboutRefusedIssues,
    tellUnusedControls,
    requireKnownAddresses,
    requireSoundPlan,
    requireNotedFacts,
  ),
  // Models read the report here. Whoever has to go on working writes another one, which nobody would read any more.
  inOneAnswer(askAboutUnfiledFaults, askAboutDeniedWords, askForUserChecks),
  nameItsPlace,
  typeFactKinds,
  logCriteria,
  joinFieldFills,
];

export async function handleReport(
  runtime: Explorer,
  call: ToolCall,
  context: ToolCallContext,
): Promise<ToolCallResult> {
  const status = readStatus(call.args.status);
  if (!status) {
    return answer({
      status: 'error',
      error: 'The report was not accepted: "status" must be "ok", "done", "blocked" or "needs_user".',
      instruction:
        'Call assistant_v2_report again with "ok" or "done" only if the work was completed, and with "blocked" otherwise.',
    });
  }
  const { turn } = runtime;
  const written = Object.entries(call.args).filter(([, value]) => value !== null && value !== undefined);
  const args = { ...turn.keptReport, ...Object.fromEntries(written) };
  if (!args.summary && !args.question)
    return answer({
      status: 'error',
      error: 'The report has no "summary", from which the user learns what came of it.',
    });
  const report = readReport({ ...call, args }, context, status);
  for (const gate of GATES) {
    const result = await gate(runtime, report);
    if (result) return result.done ? result : keepReport(runtime, args, result);
  }
  return accept(runtime, report);
}

/** What a report is sent back for often lies elsewhere, so nothing has to be written twice but a plan with faults. */
function keepReport(
  { turn }: Explorer,
  { draftTestCase, withdrawnIssues: _, ...others }: ToolCall['args'],
  result: ToolCallResult,
): ToolCallResult {
  const { response } = result;
  // The status names but the first of several reasons.
  const isPlanKept = response.invalidSteps === undefined && Boolean(draftTestCase);
  turn.keptReport = isPlanKept ? { ...others, draftTestCase } : others;
  const kept = isPlanKept
    ? 'Your report is kept: next time, send its status and only what you change.'
    : 'Your report is kept but for the plan: next time, send its status, the plan, and what else you change.';
  return { ...result, response: { ...response, instruction: `${response.instruction} ${kept}` } };
}

async function accept(runtime: Explorer, report: ExplorerReport): Promise<ToolCallResult> {
  const { turn, baseDeps } = runtime;
  await postReport(runtime, report);
  const findings = findingsOf(report);
  if (baseDeps.isDiscoveryRun && !findings.discoveredAreas) {
    findings.discoveredAreas = areasOfTrace(runtime);
  }
  const verificationConflict = await findUngroundedValue(runtime, report);
  // A role that could not be had leaves the work undone, whatever else the agent did.
  const status = turn.selectedUnavailableCredentialRoles().length > 0 ? 'blocked' : 'completed';
  const isSummaryClear = wordsOfReport(report) === turn.clearSummary;
  // Whoever weighs the report must not depend on what its author leaves out.
  const crashes = isSummaryClear ? [] : crashesIn(runtime);
  turn.lastResult = {
    status,
    reportedStatus: report.reportedStatus,
    summary: crashes.length > 0 ? inSentences([report.summary, ...crashes]) : report.summary,
    issues: turn.reportedIssues,
    ...findings,
    ...(isSummaryClear && { isSummaryClear }),
    ...(turn.hasReadUserChecks && { hasUserChecks: true }),
    ...(verificationConflict && { verificationConflict }),
  };
  return endTurnWith({ status: status === 'blocked' ? 'blocked' : 'ok' });
}

/** The pages that the agent opened, for a report that names none. */
function areasOfTrace(runtime: Explorer) {
  const areas = extractDiscoveredAreasFromTrace(runtime);
  if (areas.length === 0) return undefined;
  const details = { count: areas.length, urls: areas.map(({ url }) => url) };
  runtime.log('info', 'ExplorerRuntime', 'Fallback: extracted discoveredAreas from trace', details);
  return areas;
}

// ---- The message to the user ----

async function postReport(runtime: Explorer, report: ExplorerReport): Promise<void> {
  const { sessionId } = runtime;
  const { summary, question, status, draft, reflection } = report;
  const id = newId('msg');
  const screenshotBase64 = await saveScreenshot(runtime, report, id);
  const message: ChatMessage = {
    id,
    sessionId,
    role: 'model',
    text: [summary, question && `Question: ${question}`].filter(Boolean).join('\n') || 'Done.',
    timestamp: Date.now(),
    actionName: 'assistant_v2_report',
    actionArgs: { status, reflection, ...(draft && { draftTestCase: draft }) },
    ...(screenshotBase64 && { hasScreenshot: true }),
  };
  await addMessage(runtime, message, { screenshotBase64 });
}

/** The phone's last screen. A browser's steps have pictures of their own. */
async function saveScreenshot(
  runtime: Explorer,
  { context: { isMobile, session } }: ExplorerReport,
  messageId: string,
): Promise<string | undefined> {
  const { mobileMcpService, imageStorageService } = runtime.baseDeps;
  const { id: sessionId, projectId } = session;
  if (!isMobile || !mobileMcpService || !imageStorageService || !projectId) return undefined;
  try {
    const { base64 } = await mobileMcpService.takeScreenshot(sessionId);
    if (!base64) return undefined;
    await imageStorageService.save({ projectId, sessionId, messageId, type: 'message', base64 });
    return base64;
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'ExplorerRuntime', 'Failed to capture report screenshot', details);
    return undefined;
  }
}
