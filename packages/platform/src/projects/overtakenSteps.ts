import type { PlanStep, TestPlanRecord } from '@zorvanta/shared-types';
import { onOvertakenChange } from '../records/index.ts';
import { appStore } from '../state/appStore.ts';
import { durableRecordsAtom, durableRecordsSaved } from '../state/durableRecords.ts';
import { showToast } from '../state/toasts.ts';
import { loadProjectTestPlansAction, replaceCachedTestPlanAction } from './testPlans.ts';

export interface OvertakenSteps {
  title: string;
  steps: PlanStep[];
  /** What they were when the user changed them. */
  from: PlanStep[];
}

/** Steps that the user saved without the web service, and that somebody else had rewritten by then. By the plan's id. */
export const overtakenStepsAtom = durableRecordsAtom<OvertakenSteps>('overtakenSteps');

export function keepOvertakenSteps(): void {
  onOvertakenChange(async ({ entityPath, base, changed, merged }) => {
    if (entityPath !== 'test-plans') return;
    const [before, after] = [base, changed] as unknown as [TestPlanRecord, TestPlanRecord | null];
    if (!after) {
      const message = `"${before.title}" was changed elsewhere since you deleted it, so it is still there.`;
      showToast(appStore, message, { durationMs: 0 });
      // The list may have been read before it came back.
      appStore.set(loadProjectTestPlansAction, before.projectId).catch(() => {});
      return;
    }
    const { id, title, steps } = after;
    appStore.set(overtakenStepsAtom, all => ({ ...all, [id]: { title, steps, from: before.steps } }));
    // The user still sees their own steps, but the plan runs with these.
    if (merged) appStore.set(replaceCachedTestPlanAction, merged as unknown as TestPlanRecord);
    await durableRecordsSaved();
  });
}
