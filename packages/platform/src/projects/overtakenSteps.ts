import type { PlanStep, TestPlanRecord } from '@zorvanta/shared-types';
import { onOvertakenChange } from '../records/index.ts';
import { appStore } from '../state/appStore.ts';
import { durableRecordsAtom, durableRecordsSaved } from '../state/durableRecords.ts';
import { replaceCachedTestPlanAction } from './testPlans.ts';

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
    if (entityPath !== 'test-plans' || !changed) return;
    const { id, title, steps } = changed as unknown as TestPlanRecord;
    const from = base.steps as PlanStep[];
    appStore.set(overtakenStepsAtom, all => ({ ...all, [id]: { title, steps, from } }));
    // The user still sees their own steps, but the plan runs with these.
    if (merged) appStore.set(replaceCachedTestPlanAction, merged as unknown as TestPlanRecord);
    await durableRecordsSaved();
  });
}
