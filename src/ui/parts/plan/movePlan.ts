import {
  appStore,
  hostFailureText,
  reorderTestPlanAction,
  showToast,
  testPlanSortScopeAtom,
} from '@zorvanta/platform';
import type { TestPlanRecord } from '@zorvanta/shared-types';

/** `listed` is every plan of the list in its order, however many of them are shown. */
export async function movePlan(
  projectId: string,
  listed: readonly TestPlanRecord[],
  from: number,
  to: number,
): Promise<void> {
  const scopeKey = appStore.get(testPlanSortScopeAtom(projectId));
  const id = listed[from]?.id;
  if (!scopeKey || !id) return;
  const newIds = listed
    .map(plan => plan.id)
    .toSpliced(from, 1)
    .toSpliced(to, 0, id);
  try {
    await appStore.set(reorderTestPlanAction, { projectId, id, scopeKey, newIds });
  } catch (error) {
    showToast(appStore, `The plan was not moved: ${hostFailureText(error)}`, { kind: 'error' });
  }
}
