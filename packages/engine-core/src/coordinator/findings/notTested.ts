// Why an approved area has no result, in words for the user.
import type { ChildState } from '../../contracts/coordinator.ts';

export const NOBODY_SENT = 'No agent tested this area.';
export const STOPPED = 'It was stopped, and not taken up again.';

/** Of a child that came back without a test. */
export function whatStoppedChild(child: ChildState): string {
  const { status, error, result, run } = child;
  const reason = whyNotTested(child);
  const isItsOwnAccount = [error, result?.summary, run?.summary].some(text => text?.trim() === reason);
  const wasStopped = status === 'interrupted' || status === 'timed_out';
  return isItsOwnAccount && !wasStopped && !/^blocked:/i.test(reason) ? `Not finished: ${reason}` : reason;
}

/** In words for the user, of a child that has not tested its area. */
export function whyNotTested({
  status,
  error = '',
  result,
  run,
}: Partial<Pick<ChildState, 'status' | 'error' | 'result' | 'run'>>): string {
  const conflict = result?.verificationConflict;
  if (conflict?.source) return 'No page has shown what the agent reported.';
  if (conflict) return `The check "${conflict.check}" did not pass.`;
  if (result?.userPause) return `It waited for an answer: ${result.userPause.question}`;
  const needsHelp = result?.reportedStatus === 'blocked' || result?.reportedStatus === 'needs_user';
  // Its summary reads as if all were well, and so does that of the next one.
  if (run?.status === 'passed') return 'The run ended without a result.';
  if (result?.status === 'completed' && !needsHelp && !result.deeds?.length)
    return 'The agent did nothing in the app.';
  if (result?.status === 'completed' && !needsHelp) return 'The agent did not say what it had checked.';
  const end = status === 'timed_out' ? 'The time was over' : 'It was stopped';
  return error.trim() || (result ?? run)?.summary?.trim() || `${end} before there was a result.`;
}
