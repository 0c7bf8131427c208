import {
  appStore,
  attachProjectFilesToSteps,
  hostFailureText,
  loadProjectFilesAction,
  planDraftsAtom,
  showToast,
} from '@zorvanta/platform';
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { changePlan } from './changePlan.ts';
import { matchEditedSteps } from './editedSteps.ts';
import { renderStepsText } from './stepsText.ts';

/** Saves what the user has written of these plans, so that it is what runs. When that fails, the user is told, and nothing may run. */
export async function saveDrafts(plans: readonly TestPlanRecord[]): Promise<boolean> {
  for (const plan of plans) {
    try {
      await saveDraft(plan);
    } catch (error) {
      const text = `Nothing was run: the new steps of "${plan.title}" could not be saved. ${hostFailureText(error)}`;
      showToast(appStore, text, { kind: 'error', durationMs: 14_000 });
      return false;
    }
  }
  return true;
}

async function saveDraft({ id, projectId, steps }: TestPlanRecord): Promise<void> {
  const draft = appStore.get(planDraftsAtom)[id];
  if (!draft) return;
  const { text, from } = draft;
  if (text !== from) {
    // In the editor, the user sees whose steps would be lost.
    if (renderStepsText(steps) !== from)
      throw new Error('The plan has changed since. Open it to save yours.');
    const files = await appStore.set(loadProjectFilesAction, projectId);
    const edited = attachProjectFilesToSteps(matchEditedSteps(text, steps), files);
    if (edited.length === 0) throw new Error('A plan needs at least one step.');
    await changePlan(id, { steps: edited });
  }
  appStore.set(planDraftsAtom, ({ [id]: _saved, ...others }) => others);
}
