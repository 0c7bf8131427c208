// An account that has to be confirmed by mail is not created before that.
import { getTestingEmailPolicy, hasReadableInbox } from '../accounts/testingEmailPolicy.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import { answer } from '../runtime/toolAnswer.ts';
import { describeEmailWaitSoFar } from './askUser.ts';
import { claimsCompletion, readStatus } from './reportArguments.ts';
import type { ReportGate } from './reportGates.ts';
import type { Explorer } from './types.ts';

/**
 * Gives an error answer when completion is claimed too early, and undefined when this check has
 * nothing against the report.
 */
export function buildMissingEmailVerificationRejection(
  runtime: Explorer,
  { args }: ToolCall,
  { session: { config } }: ToolCallContext,
): ToolCallResult | undefined {
  const status = readStatus(args.status);
  // A single check_email call is enough here, whatever it found; askAboutEmptyInbox deals with a
  // mail that has not come. An unreadable inbox is exempt, since the agent would otherwise be told
  // to do what cannot be done.
  const isUnread =
    status !== undefined &&
    claimsCompletion({ status }) &&
    hasReadableInbox(config) &&
    runtime.emailState._emailVerificationExpected &&
    runtime.emailState._checkEmailCallCount === 0 &&
    !runtime.emailState.isInboxUnreadable;
  if (!isUnread) return undefined;
  return answer({
    status: 'error',
    error:
      'Account creation appears to require email verification but check_email was never called. Read the inbox via check_email and complete verification (click the verification link or enter the verification code) before reporting complete.',
  });
}

/** The mail has not come, so whether to wait for it is the user's decision. */
export const askAboutEmptyInbox: ReportGate = (runtime, report) => {
  const {
    _emailVerificationExpected,
    _checkEmailCallCount: checkEmailCalls,
    _lastCheckEmailCount: lastCheckCount,
    isInboxUnreadable,
  } = runtime.emailState;
  // Here the status stays as claimed, and the summary alone tells the user that the address is
  // unverified.
  if (claimsCompletion(report) && _emailVerificationExpected && isInboxUnreadable && checkEmailCalls === 0)
    report.summary =
      `The inbox could not be read, so the new account's address is not verified. ${report.summary}`.trim();
  // Needs at least one call, so it never meets the case above, which needs none. After three calls
  // the last count decides: 0 turns the report into a question, 1 lets it pass.
  const isWaiting =
    claimsCompletion(report) &&
    getTestingEmailPolicy(report.context.session.config)?.canCheckInbox === true &&
    _emailVerificationExpected &&
    checkEmailCalls > 0 &&
    lastCheckCount === 0;
  if (!isWaiting) return undefined;
  const message = 'email_verification_gate: premature success → needs_user';
  runtime.log('warn', 'ExplorerRuntime', message, { checkEmailCalls, lastCheckCount });
  report.status = 'needs_user';
  // A question that the agent wrote itself is kept; only a missing or empty one is filled in.
  report.question ||= `${describeEmailWaitSoFar(runtime.emailState)} What would you like to do?`;
  // Undefined although the gate took effect: the report is not turned down but changed in place.
  return undefined;
};
