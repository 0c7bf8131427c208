/*
 * Translates a supervisor's verdict into what the loop has to do: go on, go on with a text for the
 * agent, or end with a reason. It keeps no state and sends nothing itself, so the caller has to
 * deliver the text.
 */
import type { SupervisorVerdict, SupervisorVerdictEffect } from '../contracts/guards.ts';

/**
 * The spaces at the inner ends of these texts matter, as the supervisor's words are joined on
 * without any separator.
 */
export const WRAP_UP_PREFIX = '[Supervisor] You have done enough testing. ';
export const WRAP_UP_SUFFIX = ' Call assistant_v2_report now with your findings.';
export const ABORT_PREFIX =
  '[Supervisor] Repeated attempts at this goal are not changing the application state, so this interaction appears infeasible. ';
export const ABORT_SUFFIX =
  ' Give this goal up. Only if an enabled control of the app is at fault, report that with report_issue. Then go on with another part of the task, or finish with your report.';

/** What a verdict does to the loop. Only "block" ends it. */
export function applySupervisorVerdict(verdict: SupervisorVerdict): SupervisorVerdictEffect {
  // There is no default, so under strict null checks an action without a case fails to compile.
  switch (verdict.action) {
    case 'redirect':
      return { done: false, injectedFunctionResponseError: `[Supervisor] ${verdict.message}` };
    case 'wrap_up':
      return {
        done: false,
        injectedFunctionResponseError: WRAP_UP_PREFIX + verdict.message + WRAP_UP_SUFFIX,
      };
    case 'abort':
      return { done: false, injectedFunctionResponseError: ABORT_PREFIX + verdict.reason + ABORT_SUFFIX };
    case 'block':
      // An empty reason gets the standard text too, not only a missing one.
      return { done: true, blockedReason: verdict.reason || 'The supervisor stopped this session' };
    case 'continue':
      return { done: false };
  }
}
