import {
  appStore,
  attachProjectFilesToSteps,
  type PlanDraft,
  replaceCachedTestPlanAction,
} from '@zorvanta/platform';
import type { ProjectFileRecord, TestPlanRecord } from '@zorvanta/shared-types';
import { changePlan } from './changePlan.ts';
import { mergeEditedSteps } from './mergeEditedSteps.ts';
import { renderStepsText } from './stepsText.ts';

/**
 * Saves what the user has written, together with what others have changed since. Steps that both have rewritten are replaced
 * only when the user has seen those of the others, which is when they stand in `shown`. Else it fails, and shows them.
 */
export async function saveSteps(
  shown: TestPlanRecord,
  draft: PlanDraft,
  files: readonly ProjectFileRecord[] = [],
): Promise<void> {
  let unseen: TestPlanRecord | undefined;
  const seen = renderStepsText(shown.steps);
  await changePlan(shown.id, stored => {
    const isSeen = renderStepsText(stored.steps) === seen;
    const merged = mergeEditedSteps(draft, stored.steps, isSeen);
    if (merged) return { steps: attachProjectFilesToSteps(merged, files) };
    unseen = stored;
    return undefined;
  });
  if (!unseen) return;
  appStore.set(replaceCachedTestPlanAction, unseen);
  throw new Error('The same steps were changed elsewhere since you began to write. Yours are kept here.');
}
