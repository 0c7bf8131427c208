// Which reports of the agent are no defects of the app, and what it is told to do instead.
import { shouldRejectFabricatedLoginIdentityIssue } from '../accounts/testingEmailPolicy.ts';
import { actionsOf } from '../contracts/actionKinds.ts';
import type { EnvState } from '../contracts/browserService.ts';
import type { VerificationConflict } from '../contracts/explorer.ts';
import type { EvidenceAction, ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import { type ClaimArgs, rawNegativeStateClaimText } from '../evidence/claims/claimText.ts';
import {
  claimOf,
  deniesSomething,
  findMadeUpQuotes,
  findPresentContent,
  refuteClaim,
} from '../evidence/claims/refuteClaim.ts';
import type { Refutation } from '../evidence/claims/rule.ts';
import { weighClaim } from '../evidence/claims/weighClaim.ts';
import {
  emptyEvidenceRejectionInstruction,
  shouldRejectEmptyEvidenceIssueReport,
} from '../evidence/issueEvidenceGate.ts';
import { killSwitchDisabled, valueGroundingEnforced } from '../ground/featureFlags.ts';
import { sentencesOf } from '../reading/clauses.ts';
import { readOutline } from '../reading/outline.ts';
import { answer } from '../runtime/toolAnswer.ts';
import {
  describesTransientFeedbackVerification,
  transientAnnotationLinesContainPositiveFeedback,
} from '../trace/transientAnnotations.ts';
import { lookAtPage } from './issueCapture.ts';
import type { IssueHost } from './issueHost.ts';
import { hasHadItsSay, isRepetition, reconsider } from './refusedIssues.ts';
import { readShownPages } from './shownPages.ts';

const CLICKS = actionsOf('click', 'menu');

/** Judges a report by what the agent did and what the page shows now. Nothing when it may be filed. */
export async function refuseReport(
  runtime: IssueHost,
  args: ClaimArgs,
  { session, snapshotOnly }: ToolCallContext,
  page: EnvState | undefined,
): Promise<Refutation | undefined> {
  const text = rawNegativeStateClaimText(args);
  const { config } = session;
  const { actionsOfRun: actions } = runtime.loopEvidence;
  const isFabricated = shouldRejectFabricatedLoginIdentityIssue({
    text,
    config,
    hasProvisionedLoginIdentity: config.hasProvisionedLoginIdentity === true,
    usedCanonicalEmailForAccountCreation: runtime.emailState._canonicalEmailUsedForSignup,
    taskText: runtime._currentTaskDescription,
  });
  if (isFabricated) return { reason: 'fabricated_login_identity', instruction: FABRICATED_IDENTITY };

  const isUnread = page?.unread === 'late' && deniesSomething(args);
  // Once: a page that never answers is a defect, too.
  if (isUnread && !runtime.turn.refusedIssues.some(({ refutation }) => refutation.reason === 'page_not_read'))
    return { reason: 'page_not_read', instruction: PAGE_NOT_READ };

  const isReadable = page?.snapshotKind === 'full' && !page.canvasDominant;
  const seenPages = isReadable ? await readShownPages(runtime, session.id) : undefined;
  const facts = { actions, page: isReadable ? page.aiSnapshot : undefined, seenPages };
  const limit = describesAutomationLimit(text) ? AUTOMATION_LIMIT : undefined;
  const objection = limit ?? refuteClaim(args, facts) ?? findMadeUpQuotes(args, facts);
  const found = reconsider(runtime, args, objection);
  const refutation = found && mayEnforce(runtime, found) ? found : undefined;
  if (refutation && isRepetition(runtime, args)) return refutation;

  const { category, reproSteps } = args;
  const clickTargets = runtime.loopEvidence.recentClickTargetsSnapshot();
  const evidence = { category, reproSteps, evidenceActions: actions, clickTargets };
  if (!refutation && shouldRejectEmptyEvidenceIssueReport(evidence)) {
    return { reason: 'empty_evidence_bundle', instruction: emptyEvidenceRejectionInstruction() };
  }
  if (hasHadItsSay(runtime, args)) return undefined;
  const picture = snapshotOnly ? undefined : page?.screenshot;
  const verdict = await weighClaim(runtime, args, {
    ...facts,
    picture,
    objection: refutation,
    isContinuation: isContinuation(runtime),
  });
  if (verdict) return verdict.refutation;
  // Most rules only know words, and those alone refuse nothing: a true defect that is refused is never mended.
  return refutation?.isRecorded ? refutation : undefined;
}

/** Whether the app is as earlier turns, or another agent, have left it. The known actions are those of this turn. */
const isContinuation = ({ baseDeps, conversationTrace }: IssueHost): boolean =>
  baseDeps.takesOverPage === true ||
  // The first request stands right behind the prompt.
  conversationTrace.findLastIndex(({ _userTurnAt }) => _userTurnAt !== undefined) > 1;

/** Made-up quotes are only logged until somebody switches their refusal on. */
function mayEnforce(runtime: IssueHost, { reason, instruction }: Refutation): boolean {
  if (reason !== 'visible_quote_unconfirmed') return true;
  if (killSwitchDisabled('ISSUE_QUOTE_GROUNDING')) return false;
  const isEnforced = valueGroundingEnforced();
  const event = isEnforced ? 'rejected' : 'would_bounce';
  runtime.log('info', runtime.runtimeName, `issue_quote_grounding:${event}`, { instruction });
  return isEnforced;
}

const PAGE_NOT_READ =
  'The page gave no answer just now, so nobody can tell what it lacks. Look at it again, and report this if it still holds.';
const FABRICATED_IDENTITY =
  'This login failure was produced by an identity you supplied yourself — the canonical testing email — not a credential provisioned for this account. That email is only for creating NEW accounts; it is not registered, so "account not found" is expected, not a product bug. Do not report it. Instead call exploration_blocked and state that no login email/username was provided for this account.';
const AUTOMATION_LIMIT: Refutation = {
  reason: 'automation_only',
  instruction:
    'Do not report automation/tooling limits as application bugs. Continue testing, or finish with assistant_v2_report if the user-visible behavior works.',
};

/** The app under test may itself be about automations, so only tools for testing count. */
const TESTING_TOOL =
  /\b(?:automated (?:tools?|testing|verification|browser)|testing tools?|tooling|screenshots?|snapshots?)\b/i;
const HARD_TO_CAPTURE =
  /\b(?:difficult|hard|unable|cannot|can't|failed|could not|too transient)\b[^.]{0,80}?\b(?:capture|verify|observe|verification)\b/i;

const describesAutomationLimit = (text: string): boolean =>
  sentencesOf(text).some(sentence => TESTING_TOOL.test(sentence) && HARD_TO_CAPTURE.test(sentence));

// ---- Feedback of the page

/** Whether the page showed for a moment that the agent's last click had worked. */
function hasObservedTransientFeedbackEvidence(actions: readonly EvidenceAction[]): boolean {
  const lastClick = actions.findLastIndex(({ toolName }) => CLICKS.has(toolName));
  if (lastClick < 0) return false;
  return actions
    .slice(lastClick + 1)
    .some(({ pageSnapshot }) => transientAnnotationLinesContainPositiveFeedback(pageSnapshot));
}

/** Whether a failed check was for a message that the page did show, but only for a moment. */
export function verificationConflictClearedByTransientFeedback(
  runtime: Pick<IssueHost, 'loopEvidence'>,
  { check, target = '' }: VerificationConflict,
): boolean {
  return (
    describesTransientFeedbackVerification(`${check} ${target}`) &&
    hasObservedTransientFeedbackEvidence(runtime.loopEvidence.recentActionsSnapshot())
  );
}

// ---- Blocked for want of content

/** Refuses once to stop for content that is there by now. After that the agent knows better than any rule. */
export async function maybeRejectBlockedNegativeState(
  runtime: IssueHost,
  { args }: ToolCall,
  { session, isMobile }: ToolCallContext,
): Promise<ToolCallResult | null> {
  if (isMobile || runtime.turn.hasRefusedBlock) return null;
  const page = await lookAtPage(runtime, session, { fullSnapshot: true, afterLoading: true });
  const refutation = findPresentContent(claimOf(args), readOutline(page?.aiSnapshot ?? ''));
  if (!refutation) return null;
  runtime.turn.hasRefusedBlock = true;
  return answer({ status: 'block_rejected', ...refutation });
}
