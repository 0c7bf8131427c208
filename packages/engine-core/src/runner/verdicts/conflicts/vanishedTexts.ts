// Texts that nobody can call missing get no verdict.
import type { StepFacts, VanishedText } from '../../planRun.ts';
import type { Stage } from '../report.ts';
import { isProvenOtherwise } from './otherProof.ts';

/**
 * Only caps the step at a warning and leaves its grades alone. It takes a recorded vanished text,
 * no open check and no other proof of that text for the ruling to be made.
 */
export const leaveVanishedUngraded: Stage = report => {
  for (const step of report.steps) {
    const { vanished, openCheck } = step.facts;
    // A text that was really missing says more.
    if (!vanished || openCheck || isProvenOtherwise(report, step, vanished.text)) continue;
    const because = `NOT GRADED: ${whyUnknown(step.facts, vanished)}`;
    step.rulings.push({ by: 'leaveVanishedUngraded', atMost: 'warning', because });
  }
};

function whyUnknown({ index }: StepFacts, { text, seen }: VanishedText): string {
  if (!seen) {
    return `the page draws itself, so that nobody could look for "${text}" in its text. This step was neither passed nor failed.`;
  }
  // Index 0 would still count as a step, as only undefined is ruled out. A frame from step 2
  // judged on step 5 reads "on step 2"; one from step 5 itself, or without a step, reads
  // "earlier".
  const place = seen.step !== undefined && seen.step !== index ? `on step ${seen.step}` : 'earlier';
  return `"${text}" was present in a page frame captured ${place}, and the live page no longer showed it when the check ran. A frame from before the step cannot distinguish a state that was briefly shown from one that never rendered, so this step was neither passed nor failed.`;
}
