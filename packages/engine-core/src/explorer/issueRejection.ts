// Which reports of the agent are no defects of the app, and what it is told to do instead.
import type { SessionConfig } from '@zorvanta/shared-types';
import { shouldRejectFabricatedLoginIdentityIssue } from '../accounts/testingEmailPolicy.ts';
import type { ClickTarget } from '../contracts/browserService.ts';
import type { VerificationConflict } from '../contracts/explorer.ts';
import type {
  ClickRecord,
  EvidenceAction,
  ToolCall,
  ToolCallContext,
  ToolCallResult,
} from '../contracts/loop.ts';
import { rawNegativeStateClaimText, statedFault } from '../evidence/claims/claimText.ts';
import {
  answeredClickInstruction,
  findAnsweredClick,
  findDeniedMessage,
  findMissedClick,
  findUnsentForm,
  missedClickInstruction,
  unsentFormInstruction,
} from '../evidence/claims/clickAnswers.ts';
import {
  deniesSuccessMessage,
  describesAutomationLimit,
  describesMissingFeedback,
} from '../evidence/claims/feedbackClaims.ts';
import {
  emptyEvidenceRejectionInstruction,
  shouldRejectEmptyEvidenceIssueReport,
} from '../evidence/issueEvidenceGate.ts';
import { targetSignature } from '../evidence/loopBlockAttribution.ts';
import {
  type ClaimArgs,
  describesAcceptedInvalidInputDefect,
  describesDurableNegativeState,
  describesRecoveredTransientState,
  disabledControlPrerequisiteInstruction,
  findDisabledControlPrerequisiteAction,
  hasHardFailureEvidence,
  hasUnresponsiveControlEvidence,
  isPrematureDurableNegativeStateReport,
  maybeRejectUnconfirmedDurableNegativeState,
  negativeStateClaimRecoveredInSnapshot,
  negativeStateClaimText,
  negativeStateStabilizationInstruction,
  recoveredNegativeStateInstruction,
} from '../evidence/negativeStateEvidence.ts';
import { describesTransientFeedbackVerification } from '../trace/transientAnnotations.ts';
import type { ExplorerRuntime } from './explorerRuntime.ts';
import { lookAtPage } from './issueCapture.ts';
import { pageSnapshotContainsTransientFeedback } from './text.ts';
import { answer } from './toolAnswer.ts';

export { describesMissingFeedback } from '../evidence/claims/feedbackClaims.ts';

/**
 * Kept apart from the taps of a phone, because the check for a premature report applies to the
 * browser alone, while the search for passing feedback covers both.
 */
const BROWSER_INTERACTIONS: readonly string[] = ['click_at', 'double_click_at', 'right_click_at'];
const INTERACTIONS: readonly string[] = [...BROWSER_INTERACTIONS, 'mobile_tap', 'mobile_long_press'];
const WAITS: readonly string[] = ['wait', 'wait_for_element'];

/**
 * Each reason has its own case in issueRejectionInstruction. That switch has no default, so a
 * reason added here needs a case there as well.
 */
export type IssueRejectionReason =
  | 'fabricated_login_identity'
  | 'empty_evidence_bundle'
  | 'automation_only'
  | 'disabled_control_prerequisite'
  | 'form_not_sent'
  | 'click_missed'
  | 'control_responded'
  | 'observed_transient_feedback'
  | 'insufficient_evidence'
  | 'negative_state_unconfirmed';

type EvidenceHost = Pick<
  ExplorerRuntime,
  'recentClickTargetsSnapshot' | '_canonicalEmailUsedForSignup' | '_currentTaskDescription'
>;

/** Judges a report by what the agent did and saw before. Nothing when it may be filed. */
export function getIssueReportRejectionReason(
  runtime: EvidenceHost,
  args: ClaimArgs,
  actions: readonly EvidenceAction[],
  config: SessionConfig,
): IssueRejectionReason | undefined {
  // The first rule that matches decides, so the order matters: a report that fits several reasons
  // gets the instruction of the earliest one.
  const text = rawNegativeStateClaimText(args);
  const clicks = runtime.recentClickTargetsSnapshot();
  const isFabricated = shouldRejectFabricatedLoginIdentityIssue({
    text,
    config,
    hasProvisionedLoginIdentity: config.hasProvisionedLoginIdentity === true,
    usedCanonicalEmailForAccountCreation: runtime._canonicalEmailUsedForSignup,
    taskText: runtime._currentTaskDescription,
  });
  if (isFabricated) return 'fabricated_login_identity';

  // Where a form takes what it should refuse, a missing answer is the defect itself.
  const isAcceptedInput = describesAcceptedInvalidInputDefect(text);
  const { category, reproSteps } = args;
  const evidence = { category, reproSteps, evidenceActions: actions, clickTargets: clicks, text };
  // Skipped for accepted invalid input, where the absence of a reaction is what the report is
  // about.
  if (!isAcceptedInput && shouldRejectEmptyEvidenceIssueReport(evidence)) return 'empty_evidence_bundle';
  if (describesAutomationLimit(text)) return 'automation_only';
  // The rules above judge the whole text of the claim. From here on just the fault it states
  // counts, apart from the actions and clicks it is compared with.
  const fault = statedFault(args);
  // This rule and the next two also hold for a report about accepted input, since a disabled
  // control, an unsent form or a message that did appear can refute that one too.
  if (findDisabledControlPrerequisiteAction(actions, fault)) return 'disabled_control_prerequisite';
  if (findUnsentForm(fault, clicks)) return 'form_not_sent';
  if (findDeniedMessage(fault, clicks)) return 'control_responded';
  // The rules in this block turn down claims that nothing happened. For a form that took bad input
  // they would throw out the defect itself.
  if (!isAcceptedInput) {
    if (findMissedClick(fault, actions)) return 'click_missed';
    if (findAnsweredClick(fault, clicks)) return 'control_responded';
    // Here the page did show the feedback, if briefly, so the claim is contradicted. In the next
    // rule nothing contradicts it yet, but nobody waited long enough to tell.
    if (deniesSuccessMessage(fault) && hasObservedTransientFeedbackEvidence(actions)) {
      return 'observed_transient_feedback';
    }
    if (describesMissingFeedback(fault) && isPrematureMissingFeedbackReport(actions, clicks)) {
      return 'insufficient_evidence';
    }
  }
  // Applies to accepted input too. A state that the report itself describes as recovered is not
  // held back here, and neither is one that the actions already confirm.
  const isUnconfirmed =
    describesDurableNegativeState(fault) &&
    !describesRecoveredTransientState(fault) &&
    isPrematureDurableNegativeStateReport(actions);
  return isUnconfirmed ? 'negative_state_unconfirmed' : undefined;
}

export function issueRejectionInstruction(
  reason: IssueRejectionReason,
  args: ClaimArgs,
  actions: readonly EvidenceAction[],
  clicks: readonly ClickRecord[],
): string {
  // The finders run again here, because a reason carries no details with it. Callers must
  // therefore pass the same arguments, actions and clicks that led to the reason, or a finder may
  // come up with nothing to name.
  switch (reason) {
    case 'form_not_sent':
      return unsentFormInstruction(findUnsentForm(statedFault(args), clicks));
    case 'click_missed':
      return missedClickInstruction(findMissedClick(statedFault(args), actions));
    case 'control_responded':
      // Two rules lead to this reason. The denied message is looked up first, as in the judgement,
      // so that the instruction speaks of the same finding.
      return answeredClickInstruction(
        findDeniedMessage(statedFault(args), clicks) ?? findAnsweredClick(statedFault(args), clicks),
      );
    case 'fabricated_login_identity':
      return 'This login failure was produced by an identity you supplied yourself — the canonical testing email — not a credential provisioned for this account. That email is only for creating NEW accounts; it is not registered, so "account not found" is expected, not a product bug. Do not report it. Instead call exploration_blocked and state that no login email/username was provided for this account.';
    case 'empty_evidence_bundle':
      return emptyEvidenceRejectionInstruction();
    case 'automation_only':
      return 'Do not report automation/tooling limits as application bugs. Continue testing, or finish with assistant_v2_report if the user-visible behavior works.';
    case 'disabled_control_prerequisite':
      return disabledControlPrerequisiteInstruction(
        findDisabledControlPrerequisiteAction(actions, statedFault(args)),
      );
    case 'observed_transient_feedback':
      return 'The recent page snapshot includes a transient DOM annotation showing the expected feedback appeared between screenshots. Treat that annotation as valid user-visible feedback; do not report missing feedback. Continue testing, or finish with assistant_v2_report if the behavior works.';
    case 'insufficient_evidence':
      return 'Before reporting missing feedback or no visible response, wait for the expected result or collect hard failure evidence such as a failed request, page error, or console error.';
    case 'negative_state_unconfirmed':
      return negativeStateStabilizationInstruction();
  }
}

// ---- Feedback of the page

/** Whether the page showed for a moment that the agent's last click had worked. */
export function hasObservedTransientFeedbackEvidence(actions: readonly EvidenceAction[]): boolean {
  // Feedback from before the last interaction belongs to an earlier one. With click, wait, click,
  // wait, the last interaction is at index 2 and just the snapshot at index 3 is searched.
  const lastInteraction = actions.findLastIndex(({ toolName }) => INTERACTIONS.includes(toolName));
  // Without this return, an index of -1 would make the slice below start at 0 and search every
  // action, though there was no click to answer.
  if (lastInteraction < 0) return false;
  return actions
    .slice(lastInteraction + 1)
    .some(({ pageSnapshot }) => pageSnapshotContainsTransientFeedback(pageSnapshot));
}

/** Whether a failed check was for a message that the page did show, but only for a moment. */
export function verificationConflictClearedByTransientFeedback(
  runtime: Pick<ExplorerRuntime, 'recentActionsSnapshot'>,
  { check, target = '' }: VerificationConflict,
): boolean {
  // Both must hold: the check has to be about a passing message, and such a message has to have
  // shown up since the last interaction. A missing target counts as empty text.
  return (
    describesTransientFeedbackVerification(`${check} ${target}`) &&
    hasObservedTransientFeedbackEvidence(runtime.recentActionsSnapshot())
  );
}

/** Whether nobody gave the page time to answer the last click. Agents on a phone have no tool to wait with. */
export function isPrematureMissingFeedbackReport(
  actions: readonly EvidenceAction[],
  clicks: readonly ClickRecord[],
): boolean {
  // A hard failure or a control shown to be unresponsive is proof enough, so no wait is asked for.
  if (hasHardFailureEvidence(actions) || hasUnresponsiveControlEvidence(clicks, actions)) return false;
  // Taps on a phone drop out here. An agent with nothing but taps has no last click, and its
  // report is not called premature.
  const interactions = actions.filter(({ toolName }) => BROWSER_INTERACTIONS.includes(toolName));
  const last = interactions.at(-1);
  if (!last) return false;
  // Who waits, clicks the same control once more and still sees nothing has waited enough.
  const others = interactions.findLastIndex(
    ({ clickTarget }) => !isSameTarget(clickTarget, last.clickTarget),
  );
  // Goes back from the list of clicks to the list of all actions, where the waits are. In the
  // example this gives 1, and the wait at 2 counts. A last click without a target matches nothing,
  // not even itself, so there is no entry after it and the click itself is used.
  const first = actions.indexOf(interactions[others + 1] ?? last);
  // Any wait since the start of that run is enough, even one before the repeated click. A wait
  // before the run does not count, as it gave time to something else.
  return !actions.slice(first + 1).some(({ toolName }) => WAITS.includes(toolName));
}

/**
 * A click without a known target equals no other, so two unknown ones are not taken for the same
 * control.
 */
const isSameTarget = (one?: ClickTarget, other?: ClickTarget): boolean =>
  one !== undefined && other !== undefined && targetSignature(one) === targetSignature(other);

// ---- Blocked for want of content

/** Refuses to stop for content that may still come, or is back by now. */
export async function maybeRejectBlockedNegativeState(
  runtime: ExplorerRuntime,
  { args }: ToolCall,
  { session, isMobile }: ToolCallContext,
): Promise<ToolCallResult | null> {
  // Two stages: first the recorded actions are judged, and a fresh look at the page is taken just
  // when they raise no objection. Null means that the block may stand.
  const claimText = negativeStateClaimText(args);
  const evidenceActions = runtime.recentActionsSnapshot();
  const unconfirmed = maybeRejectUnconfirmedDurableNegativeState({
    claimText,
    evidenceActions,
    terminalAction: 'block',
  });
  if (unconfirmed) return unconfirmed;
  // The page is looked at again just in the browser, and just for a claim of a lasting state that
  // the agent does not itself describe as recovered.
  const mayHaveRecovered =
    !isMobile && describesDurableNegativeState(claimText) && !describesRecoveredTransientState(claimText);
  if (!mayHaveRecovered) return null;
  const page = await lookAtPage(runtime, session);
  // Without a page there is no snapshot to compare the claim with. The block is refused just when
  // the current snapshot shows that the missing content has come back.
  if (!negativeStateClaimRecoveredInSnapshot(args, page?.aiSnapshot)) return null;
  // This is a normal answer to the call and not an exception, so the model reads the instruction
  // and can go on testing.
  return answer({
    status: 'block_rejected',
    reason: 'negative_state_recovered',
    instruction: recoveredNegativeStateInstruction(),
  });
}
