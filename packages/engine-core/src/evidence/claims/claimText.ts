// What an agent says is wrong, out of the arguments of its report.
import { textOf } from '../../reading/words.ts';

/** What an agent wrote in `report_issue` or `exploration_blocked`, unchecked. */
export type ClaimArgs = Record<string, unknown>;

export function rawNegativeStateClaimText(args: ClaimArgs): string {
  const { title, description, obstacle, attempted, question } = args;
  return [...[title, description, obstacle, attempted, question].map(textOf), ...reproStepsOf(args)].join(
    ' ',
  );
}

export function reproStepsOf({ reproSteps }: ClaimArgs): string[] {
  return Array.isArray(reproSteps) ? reproSteps.filter(step => typeof step === 'string') : [];
}
