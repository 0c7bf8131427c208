import type { PlanDraft } from '@zorvanta/platform';
import { mergeLists, type PlanStep } from '@zorvanta/shared-types';
import { matchEditedSteps } from './editedSteps.ts';
import { renderStepsText } from './stepsText.ts';

/**
 * The steps of a plan with what the user has written, and with what others have changed since the user began. Where both
 * have rewritten the same steps, undefined, or those of the user if they are meant to replace the others.
 */
export function mergeEditedSteps(
  { text, from }: PlanDraft,
  stored: readonly PlanStep[],
  isReplacing = false,
): PlanStep[] | undefined {
  const mine = matchEditedSteps(text, stored);
  if (renderStepsText(stored) === from) return mine;
  const versions = { base: matchEditedSteps(from, stored), mine, theirs: stored };
  return mergeLists(
    versions,
    step => renderStepsText([step]),
    (_base, _own, theirs) => theirs,
    isReplacing,
  );
}
