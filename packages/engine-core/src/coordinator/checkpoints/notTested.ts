// Why an approved area has no result, in words for the user.

import { whyNotTested } from '../results/testedAreas.ts';
import type { ChildState } from '../turn.ts';

export const NEEDS_CREDENTIALS = 'Requires credentials — add project credentials to test this area.';
/** Less risky than what was tested. */
export const DEFERRED = 'Deferred by prioritization — not run in this pass.';
export const ACCOUNT_EXISTS =
  'Agents sign in with the stored test account, so nobody registered a new one. Ask for this area to have it tested.';
export const NOBODY_SENT = 'No agent tested this area.';

/** Not by an obstacle: such a gap alone does not stand in the way of a release. */
export const isLeftOutByChoice = (reason: string): boolean =>
  reason === DEFERRED || reason === ACCOUNT_EXISTS;

/** Of a child that came back without a test. */
export function whatStoppedChild(child: ChildState): string {
  const { status, error, result, run } = child;
  const reason = whyNotTested(child);
  const isItsOwnAccount = [error, result?.summary, run?.summary].some(text => text?.trim() === reason);
  const wasStopped = status === 'interrupted' || status === 'timed_out';
  return isItsOwnAccount && !wasStopped && !/^blocked:/i.test(reason)
    ? `Blocked before completing this area: ${reason}`
    : reason;
}
