// An agent must not call work done over a check of its own that failed and was never made good.
import type { VerificationConflict } from '../contracts/explorer.ts';
import type { EvidenceAction } from '../contracts/loop.ts';
import { isDeniedAt } from '../reading/negation.ts';
import { wordsOnly } from '../reading/words.ts';
import { VERIFICATION_WAIT_TOOLS } from '../tools/browserTools.ts';
import {
  isVerificationFailureResult,
  normalizeText,
  pageSnapshotSatisfiesTarget,
} from './verificationEvidence.ts';

/** So many of the latest actions are searched for a failed check. */
export const VERIFICATION_CONFLICT_WINDOW = 5;

/**
 * The newest failed wait for a text that nothing seen since has satisfied. `refusedAt` is when the agent was told to
 * check the outcome again: then it may do so in the page's own words.
 */
export function findUnresolvedVerificationConflict(
  actions: readonly EvidenceAction[],
  window = VERIFICATION_CONFLICT_WINDOW,
  refusedAt = Number.POSITIVE_INFINITY,
): VerificationConflict | null {
  const makesGood = (later: EvidenceAction, failed: EvidenceAction) =>
    showsAwaited(later, failed) || (later.timestamp >= refusedAt && confirmsOutcome(later, actions));
  const oldest = Math.max(0, actions.length - Math.max(1, window));
  const conflict = actions.findLast(
    (action, index) =>
      index >= oldest &&
      isFailedWait(action) &&
      !actions.slice(index + 1).some(later => makesGood(later, action)),
  );
  if (!conflict) return null;
  const { intent, verificationTarget: target, toolName, error, timestamp } = conflict;
  return {
    check: intent || target || toolName,
    ...(target && { target }),
    toolName,
    error: error?.trim() || 'the expected content did not appear',
    at: timestamp,
  };
}

function isFailedWait(action: EvidenceAction): boolean {
  const { toolName, verificationTarget, pageSnapshot } = action;
  return (
    VERIFICATION_WAIT_TOOLS.has(toolName) &&
    isVerificationFailureResult(action) &&
    // The text came in the very moment in which the wait gave up.
    !pageSnapshotSatisfiesTarget(verificationTarget, pageSnapshot) &&
    !wasToBeGone(action)
  );
}

function showsAwaited(later: EvidenceAction, failed: EvidenceAction): boolean {
  if (isVerificationFailureResult(later)) return false;
  const isSameCheck =
    VERIFICATION_WAIT_TOOLS.has(later.toolName) &&
    verificationTargetKey(later) === verificationTargetKey(failed);
  return isSameCheck || pageSnapshotSatisfiesTarget(failed.verificationTarget, later.pageSnapshot);
}

/** The browser reports no more changes of one step. */
const MOST_CHANGES = 30;

/** "Thank you for your order" proves what "Order confirmed" did not, but a text that stood there before proves nothing. */
function confirmsOutcome(check: EvidenceAction, actions: readonly EvidenceAction[]): boolean {
  if (!VERIFICATION_WAIT_TOOLS.has(check.toolName) || isVerificationFailureResult(check)) return false;
  const deeds = actions.flatMap(({ changes }) => (changes ? [changes] : []));
  if (deeds.length === 0 || deeds.some(changes => changes.length >= MOST_CHANGES)) return true;
  const answer = wordsOnly(
    deeds
      .flat()
      .map(change => `${change.name} ${change.after ?? ''}`)
      .join(' '),
  );
  return wordsOnly(check.verificationTarget ?? '')
    .split(' ')
    .some(word => !/^[a-z\d]{0,2}$/.test(word) && answer.includes(word));
}

/** Equal for checks of the same thing. */
export function verificationTargetKey({ verificationTarget, url, toolName }: EvidenceAction): string {
  const target = normalizeText(verificationTarget);
  if (target) return `target:${target}`;
  const address = (url ?? '').trim().toLowerCase();
  return address ? `url:${address}` : `tool:${toolName}`;
}

/** For "Check that the lamp is no longer in the cart" it is right that nobody finds the lamp. */
function wasToBeGone({ intent, verificationTarget }: EvidenceAction): boolean {
  const target = normalizeText(verificationTarget);
  const purpose = normalizeText(intent);
  const start = target ? purpose.indexOf(target) : -1;
  return start >= 0 && isDeniedAt(purpose, start, start + target.length);
}
