// Judges reports that something is missing or does nothing, before they are filed. Agents report too early, and a
// refusal tells them what to look at first; it must never stand in the way of a real defect.

import type { EvidenceAction, ToolCallResult } from '../contracts/loop.ts';
import { describesAcceptedInvalidInputDefect } from './claims/acceptedInvalidInput.ts';
import { followedBy, normalizeNegativeStateText } from './claims/claimText.ts';
import { hasHardFailureEvidence } from './claims/controlClaims.ts';

export { describesAcceptedInvalidInputDefect } from './claims/acceptedInvalidInput.ts';
export {
  type ClaimArgs,
  negativeStateClaimText,
  normalizeNegativeStateText,
  rawNegativeStateClaimText,
} from './claims/claimText.ts';
export {
  describesUnresponsiveControl,
  disabledControlPrerequisiteInstruction,
  findDisabledControlPrerequisiteAction,
  hasHardFailureEvidence,
  hasUnresponsiveControlEvidence,
  UNRESPONSIVE_CONTROL_CLICK_TOOLS,
} from './claims/controlClaims.ts';
export {
  extractExpectedRecoveryTerms,
  negativeStateClaimRecoveredInSnapshot,
} from './claims/recoveredContent.ts';
export {
  VISIBLE_QUOTE_MIN_SNAPSHOT_CHARS,
  visibleQuoteGroundingInstruction,
  visibleQuoteMissingFromSnapshot,
} from './claims/visibleQuotes.ts';

/** How long content may take to come back after an action. */
export const NEGATIVE_STATE_STABILIZATION_MS = 10_000;

export const STABILIZING_NEGATIVE_STATE_ACTIONS: readonly string[] = [
  'wait',
  'wait_for_element',
  'screenshot',
  'full_page_screenshot',
  'snapshot',
  'run_js',
];
const LOADING_ACTIONS: readonly string[] = [
  'type_text_at',
  'set_focused_input_value',
  'upload_file',
  'navigate',
  'key_combination',
];
const CHANGING_INTENT =
  /\b(?:save|submit|create|filter|apply|upload|next|continue|approve|book|confirm|send|delete|remove|update)\b/;

const MISSING = [
  /\b(?:no|missing|empty|blank|gone|unavailable|disappear(?:s|ed|ing)?)\b/,
  followedBy('not', 40, 'visible|found|shown|displayed|available'),
  followedBy("cannot|can't|could not|unable to", 40, 'find|see|verify|proceed|complete'),
];
const CONTENT =
  /\b(?:documents?|attachments?|rows?|records?|items?|results?|files?|content|table|panel|driver license|passport|form|data|checklist|fields?)\b/;

/** "No file was provided for the upload": the agent has none, and no page will show it. */
const TESTER_LACKS = followedBy(
  'no|not|without|missing|lacks?|lacking',
  40,
  '(?:passwords?|credentials?|logins?|accounts?|keys?|codes?|files?)\\b[^.]{0,40}?\\b(?:provided|supplied|given|configured|to upload|to (?:log|sign) in)',
);

const BRIEF = /\b(?:transient|brief|temporary|momentary|short-lived)\b/;
const CAME_BACK =
  /\b(?:(?:return|reappear|recover)(?:s|ed)?|(?:rehydrate|resolve)[sd]?|after wait(?:ing)?)\b/;

/** Whether the text says that content is missing, and not just for a moment. */
export function describesDurableNegativeState(text: string): boolean {
  const normalized = normalizeNegativeStateText(text);
  return (
    CONTENT.test(normalized) &&
    MISSING.some(pattern => pattern.test(normalized)) &&
    !TESTER_LACKS.test(normalized) &&
    !describesAcceptedInvalidInputDefect(text)
  );
}

/** Whether the text itself says that the content came back. */
export function describesRecoveredTransientState(text: string): boolean {
  const normalized = normalizeNegativeStateText(text);
  return BRIEF.test(normalized) && CAME_BACK.test(normalized);
}

/** Whether the page was changed or loaded, and nobody looked again after the time that content may take. */
export function isPrematureDurableNegativeStateReport(actions: readonly EvidenceAction[]): boolean {
  if (hasHardFailureEvidence(actions)) return false;
  const lastChange = actions.findLastIndex(isMutatingOrLoadingAction);
  if (lastChange < 0) return false;
  const settledAt = actions[lastChange]!.timestamp + NEGATIVE_STATE_STABILIZATION_MS;
  return !actions.slice(lastChange + 1).some(action => isLook(action) && action.timestamp >= settledAt);
}

/** Looking at the page changes nothing, whatever it is for: "Check that the update was saved". */
function isMutatingOrLoadingAction(action: EvidenceAction): boolean {
  if (isLook(action)) return false;
  return (
    LOADING_ACTIONS.includes(action.toolName) ||
    CHANGING_INTENT.test(normalizeNegativeStateText(action.intent))
  );
}

const isLook = ({ toolName }: EvidenceAction): boolean =>
  STABILIZING_NEGATIVE_STATE_ACTIONS.includes(toolName);

/** Refuses a report of missing content that may just not be there yet. */
export function maybeRejectUnconfirmedDurableNegativeState(report: {
  claimText: string;
  evidenceActions: readonly EvidenceAction[];
  terminalAction: 'issue' | 'block';
}): ToolCallResult | null {
  const { claimText, evidenceActions, terminalAction } = report;
  const isUnconfirmed =
    describesDurableNegativeState(claimText) &&
    !describesRecoveredTransientState(claimText) &&
    isPrematureDurableNegativeStateReport(evidenceActions);
  if (!isUnconfirmed) return null;
  return {
    response: {
      status: terminalAction === 'issue' ? 'issue_rejected' : 'block_rejected',
      reason: 'negative_state_unconfirmed',
      instruction: negativeStateStabilizationInstruction(),
    },
    isMetaTool: true,
  };
}

export function negativeStateStabilizationInstruction(): string {
  return 'The requested report/block is based on missing or empty content immediately after a state-changing action. Before treating that negative state as durable, wait up to 10 seconds for the expected content to reappear (prefer wait_for_element targeting the expected content, otherwise wait(10) and re-observe). If the expected state returns, continue testing and mention the transient state as non-blocking. If it is still missing after that stabilization window, report the issue and block if needed.';
}

export function recoveredNegativeStateInstruction(): string {
  return 'The current page snapshot shows the content described as missing. Continue testing. If the page briefly showed the wrong state before recovering, mention it as a non-blocking transient issue in the final report.';
}
