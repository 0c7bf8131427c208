/*
 * Asks the agent to name its own mistakes and detours in the `reflection` field of its final
 * report.
 */
import { section } from '../section.ts';

export const SELF_REFLECTION_PROMPT = section(
  'SELF-REFLECTION',
  'Be honest in the `reflection` of `assistant_v2_report`: wrong clicks or navigation mistakes (e.g. "Back" instead of "Submit"), wasted steps or backtracking, confusing UI elements that tripped you, and what you would do differently.',
);
