// Files the defects that an agent reports, once they have stood up to what the page shows.
import { type ChatSession, type IssueRecord, newId } from '@zorvanta/shared-types';
import type { EnvState } from '../contracts/browserService.ts';
import type { EvidenceAction, ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import { messageOf } from '../errors/errorText.ts';
import { statedFault } from '../evidence/claims/claimText.ts';
import {
  type ClaimArgs,
  describesDurableNegativeState,
  negativeStateClaimRecoveredInSnapshot,
  recoveredNegativeStateInstruction,
  visibleQuoteGroundingInstruction,
  visibleQuoteMissingFromSnapshot,
} from '../evidence/negativeStateEvidence.ts';
import { killSwitchDisabled, valueGroundingEnforced } from '../featureFlags.ts';
import { postModelMessage } from '../runtime/postMessage.ts';
import { reportIssue } from '../tools/agentToolDefs.ts';
import { readToolArgs } from '../tools/readToolArgs.ts';
import type { ExplorerRuntime } from './explorerRuntime.ts';
import { lookAtPage, photographPhone } from './issueCapture.ts';
import { getIssueReportRejectionReason, issueRejectionInstruction } from './issueRejection.ts';
import { answer } from './toolAnswer.ts';
import { findUnseenClaim } from './unseenClaims.ts';

/**
 * What the finder of an issue has to supply. Ids, status, times and picture are filled in by
 * recordIssue.
 */
export type IssueArgs = Pick<
  IssueRecord,
  'title' | 'description' | 'severity' | 'category' | 'confidence' | 'reproSteps'
>;

export interface RecordIssueOptions {
  session: ChatSession;
  /**
   * Stored with the issue as its evidence; an empty list leaves the evidence out.
   */
  evidenceActions: EvidenceAction[];
  /** Base64. */
  screenshotBase64?: string;
  /** Address of the page in the picture. */
  screenshotUrl?: string;
  /** What the chat shows in place of the issue's own fields. */
  chatActionArgs?: Record<string, unknown>;
}

/**
 * The checks that need no page run first: the arguments, then the recent actions. Only then is the
 * page looked at and the claim held against it. The first refusal ends the call, and nothing is
 * stored before all of them have passed. A refusal is a normal answer with a reason and an
 * instruction, not an exception.
 */
export async function handleReportIssue(
  runtime: ExplorerRuntime,
  call: ToolCall,
  { session, isMobile }: ToolCallContext,
): Promise<ToolCallResult> {
  // The default comes before the agent's arguments, so a call that leaves out the steps is read as
  // one with an empty list.
  const { args, refusal } = readToolArgs(reportIssue, { reproSteps: [], ...call.args });
  if (!args) return reject('invalid_arguments', refusal);

  // Taken once, so the checks, the instruction and the stored evidence all rest on the same list.
  const evidenceActions = runtime.recentActionsSnapshot();
  const reason = getIssueReportRejectionReason(runtime, args, evidenceActions, session.config);
  if (reason) {
    const clicks = runtime.recentClickTargetsSnapshot();
    return reject(reason, issueRejectionInstruction(reason, args, evidenceActions, clicks));
  }

  // Decides two things: whether a full snapshot is asked for and whether quotes are checked at
  // all. They go together, because the quote check abstains on any other kind of snapshot.
  const checksQuotes = !killSwitchDisabled('ISSUE_QUOTE_GROUNDING');
  // Stays undefined on a phone, and the checks below are then skipped: the issue is filed on the
  // strength of its arguments and actions.
  const page = isMobile
    ? undefined
    : await lookAtPage(runtime, session, checksQuotes ? { fullSnapshot: true } : {});
  const unseen = page && (await findUnseenClaim(runtime, args, page, evidenceActions));
  if (unseen) return reject(unseen.reason, unseen.instruction);
  // Content found on the page is reported before an unseen quote. With the quote check switched
  // off this may be `false`, which passes just like undefined.
  const refuted =
    page &&
    (rejectRecovered(args, page) ??
      (checksQuotes && rejectUnseenQuotes(runtime, args, page, evidenceActions)));
  if (refuted) return refuted;

  // Confidence is forced into 0 to 1, so 95 becomes 1 and -0.2 becomes 0. The chat arguments are a
  // copy of the agent's own and keep the 95.
  const issue = await recordIssue(
    runtime,
    { ...args, confidence: Math.min(Math.max(args.confidence, 0), 1) },
    {
      session,
      evidenceActions,
      screenshotBase64: isMobile ? await photographPhone(runtime, session.id) : page?.screenshot,
      screenshotUrl: page?.url,
      chatActionArgs: { ...call.args },
    },
  );
  return answer({ status: 'reported', issueId: issue.id });
}

function rejectRecovered(args: ClaimArgs, { aiSnapshot }: EnvState): ToolCallResult | undefined {
  // Both have to hold: the claim is about something lastingly absent, and the snapshot has it. "No
  // rows in the table" is refused when the table in the snapshot has a row.
  const isRecovered =
    describesDurableNegativeState(statedFault(args)) &&
    negativeStateClaimRecoveredInSnapshot(args, aiSnapshot);
  return isRecovered ? reject('negative_state_recovered', recoveredNegativeStateInstruction()) : undefined;
}

/**
 * Refuses only when enforcement is on; otherwise it logs what it would have refused and lets the
 * issue pass.
 */
function rejectUnseenQuotes(
  runtime: ExplorerRuntime,
  args: ClaimArgs,
  { aiSnapshot, snapshotKind, canvasDominant }: EnvState,
  actions: EvidenceAction[],
): ToolCallResult | undefined {
  if (canvasDominant) return undefined;
  const log = (event: string, details: object) =>
    runtime.log('info', 'ExplorerRuntime', `issue_quote_grounding:${event}`, details);
  if (snapshotKind !== 'full') {
    log('abstain', { reason: 'snapshot_incremental' });
    return undefined;
  }
  // A message may have come and gone since the agent saw it.
  const seen = [aiSnapshot, ...actions.map(({ pageSnapshot }) => pageSnapshot)].join('\n');
  // A quote is missing only if both the current page and the page joined with all earlier
  // snapshots lack it. Actions without a snapshot add just an empty line, since join turns
  // undefined into an empty string.
  const missing =
    visibleQuoteMissingFromSnapshot(args, aiSnapshot, snapshotKind) &&
    visibleQuoteMissingFromSnapshot(args, seen, snapshotKind)?.missing;
  if (!missing) return undefined;
  // Read once, so that the logged event and the outcome cannot disagree.
  const isEnforced = valueGroundingEnforced();
  log(isEnforced ? 'rejected' : 'would_bounce', { missing });
  return isEnforced
    ? reject('visible_quote_unconfirmed', visibleQuoteGroundingInstruction(missing))
    : undefined;
}

const reject = (reason: string, instruction: string): ToolCallResult =>
  answer({ status: 'issue_rejected', reason, instruction });

/** Stores the issue and shows it in the chat, whoever found it. */
export async function recordIssue(
  runtime: ExplorerRuntime,
  args: IssueArgs,
  options: RecordIssueOptions,
): Promise<IssueRecord> {
  const { session, evidenceActions, screenshotBase64, screenshotUrl: url = '', chatActionArgs } = options;
  const { title, description, severity, category, confidence, reproSteps } = args;
  const { issuesRepo, isChildAgent } = runtime.baseDeps;
  // Made before the picture is stored, because the picture is saved under the issue's id.
  const id = newId('issue');
  const picture = await storeScreenshot(runtime, session.projectId, id, screenshotBase64);
  // One reading of the clock for detection, creation, update and evidence, so a new issue has the
  // same time in all four.
  const now = Date.now();
  const issue: IssueRecord = {
    id,
    projectId: session.projectId,
    status: isChildAgent ? 'draft' : 'pending',
    title,
    description,
    severity,
    category,
    confidence,
    reproSteps,
    ...picture,
    url,
    detectedAt: now,
    createdAt: now,
    updatedAt: now,
    detectedInSessionId: session.id,
    ...(evidenceActions.length > 0 && { evidence: { capturedAt: now, actions: evidenceActions } }),
  };
  // Awaited before the turn and the chat hear of the issue: if storing throws, neither of them
  // shows one that does not exist.
  await issuesRepo.upsert(issue);
  const { hasScreenshot, screenshotUrl, evidence } = issue;
  runtime.turn.reportedIssues.push({
    id,
    title,
    severity,
    description,
    repro_steps: reproSteps,
    hasScreenshot,
    screenshotUrl,
    evidence,
  });
  // The id, evidence and picture address are spread in after these, so they win over arguments of
  // the same name.
  const shown = chatActionArgs ?? { title, description, severity, category, confidence, reproSteps };
  await postModelMessage(runtime, {
    text: '',
    actionName: 'report_issue',
    actionArgs: { ...shown, issueId: id, evidence, screenshotUrl },
  });
  return issue;
}

/** An issue without its picture is still worth having. */
async function storeScreenshot(
  runtime: ExplorerRuntime,
  projectId: string,
  issueId: string,
  base64: string | undefined,
): Promise<Pick<IssueRecord, 'hasScreenshot' | 'screenshotUrl'>> {
  const { imageStorageService } = runtime.baseDeps;
  // An empty string counts as no picture too.
  if (!base64 || !imageStorageService) return { hasScreenshot: false };
  try {
    const stored = await imageStorageService.save({ projectId, issueId, type: 'issue', base64 });
    // Storage may answer without an address. The issue then has a picture but no screenshotUrl
    // key.
    return { hasScreenshot: true, ...(stored?.url && { screenshotUrl: stored.url }) };
  } catch (error) {
    runtime.log('error', 'ExplorerRuntime', 'Failed to save issue screenshot', { error: messageOf(error) });
    return { hasScreenshot: false };
  }
}
