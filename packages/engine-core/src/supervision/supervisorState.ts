import type { SupervisorVerdict, SupervisorVerdictEffect } from '../contracts/guards.ts';

export const WRAP_UP_PREFIX = '[Supervisor] You have done enough testing. ';
export const WRAP_UP_SUFFIX = ' Call assistant_v2_report now with your findings.';
export const ABORT_PREFIX =
  '[Supervisor] Repeated attempts at this goal are not changing the application state, so this interaction appears infeasible. ';
export const ABORT_SUFFIX =
  ' Call report_issue now (category="logical", severity="high") describing that the action produces no visible effect no matter how it is attempted, then call exploration_blocked. Do NOT try another variation of the same action.';

/** What a verdict does to the loop. Only "block" ends it. */
export function applySupervisorVerdict(verdict: SupervisorVerdict): SupervisorVerdictEffect {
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
      return { done: true, blockedReason: verdict.reason || 'The supervisor stopped this session' };
    case 'continue':
      return { done: false };
  }
}
