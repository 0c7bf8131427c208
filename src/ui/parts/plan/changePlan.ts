import {
  appStore,
  changeTestPlanAction,
  getWebClient,
  hostFailureText,
  noteWrittenSteps,
  postPlanEdited,
  showToast,
} from '@zorvanta/platform';
import type { TestPlanRecord } from '@zorvanta/shared-types';

type Changes = Partial<Pick<TestPlanRecord, 'title' | 'labels' | 'steps' | 'teamAccess'>>;

/**
 * Writes them over the plan as it is stored by now; a function may look at it first, and leave it as it is. Fails when the
 * plan has been deleted, in another window perhaps.
 */
export async function changePlan(
  testPlanId: string,
  changes: Changes | ((stored: TestPlanRecord) => Changes | undefined),
): Promise<void> {
  let isChanged = false;
  let before: TestPlanRecord['steps'] = [];
  const edit = (stored: TestPlanRecord): TestPlanRecord => {
    const wanted = typeof changes === 'function' ? changes(stored) : changes;
    isChanged = wanted !== undefined;
    before = stored.steps;
    return wanted ? { ...stored, ...wanted } : stored;
  };
  const changed = await appStore.set(changeTestPlanAction, { testPlanId, edit });
  if (!changed) {
    const others = getWebClient() ? ', or is not shared with you any more' : '';
    throw new Error(`This test plan has been deleted${others}.`);
  }
  if (!isChanged) return;
  await noteWrittenSteps(changed.projectId, before, changed.steps);
  postPlanEdited(changed);
}

/** Never fails: the user is told when they are not stored. */
export async function changePlanLabels(
  testPlanId: string,
  edit: (labelIds: readonly string[]) => string[],
): Promise<void> {
  try {
    await changePlan(testPlanId, ({ labels = [] }) => ({ labels: edit(labels) }));
  } catch (error) {
    showToast(appStore, `Couldn't change the labels: ${hostFailureText(error)}`, { kind: 'error' });
  }
}
