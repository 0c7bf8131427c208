import { actionsOf } from '../contracts/actionKinds.ts';
import { actionFingerprint } from '../loop/actionFingerprint.ts';

export { steeringVetoEnabled } from '../ground/featureFlags.ts';

/** How many of the latest calls count as what the agent was cycling through. */
export const RECENT_WINDOW = 6;
export const VETO_TTL_EXECUTED_CALLS = 8;
/** After so many refusals the agent may have a reason that the supervisor does not see. */
export const MAX_TOTAL_VETOES = 3;
/** Whoever looks at the page repeats nothing, and may have been told to. */
export const VETO_EXEMPT_ACTIONS = actionsOf('look', 'open', 'wait', 'check', 'scroll', 'swipe');

interface ArmedVeto {
  fingerprints: ReadonlySet<string>;
  instruction: string;
  vetoes: number;
  executedSinceArmed: number;
}

/** After the supervisor has redirected an agent, refuses for a while what the agent was doing over and over. */
export class SteeringVetoTracker {
  #recentExecuted: string[] = [];
  #armed: ArmedVeto | null = null;

  /** For calls that really ran and acted on the app. */
  recordExecuted(toolName: string, args: Record<string, unknown>): void {
    if (!VETO_EXEMPT_ACTIONS.has(toolName)) {
      this.#recentExecuted.push(actionFingerprint(toolName, args));
      if (this.#recentExecuted.length > RECENT_WINDOW) this.#recentExecuted.shift();
    }
    if (this.#armed) {
      this.#armed.executedSinceArmed += 1;
      if (this.#armed.executedSinceArmed >= VETO_TTL_EXECUTED_CALLS) this.#armed = null;
    }
  }

  recordRedirect(instruction: string): void {
    if (this.#recentExecuted.length === 0) return;
    this.#armed = {
      fingerprints: new Set(this.#recentExecuted),
      instruction,
      vetoes: 0,
      executedSinceArmed: 0,
    };
  }

  /** The supervisor's instruction when the call must not run, else null. */
  maybeVeto(toolName: string, args: Record<string, unknown>): string | null {
    const armed = this.#armed;
    if (!armed || armed.vetoes >= MAX_TOTAL_VETOES || VETO_EXEMPT_ACTIONS.has(toolName)) return null;
    if (!armed.fingerprints.has(actionFingerprint(toolName, args))) return null;
    armed.vetoes += 1;
    return armed.instruction;
  }

  reset(): void {
    this.#recentExecuted = [];
    this.#armed = null;
  }
}

/** What the model reads instead of the result of a refused call. */
export function buildVetoResponse(toolName: string, instruction: string): { status: string; error: string } {
  return {
    status: 'supervisor_veto',
    error: `SUPERVISOR VETO — this exact ${toolName} call was NOT executed. The supervisor just told you: "${instruction.slice(0, 300)}". You are cycling between the same targets; repeating any of them is forbidden. Choose a genuinely DIFFERENT action now: a different target, a different workflow entry point, or report the obstacle.`,
  };
}
