/*
 * Asks whether a test plan should be deleted, deletes it and reports the outcome. The dialog
 * collects what will be lost, and hands an accepted answer to deletePlan, which can also be called
 * without the dialog. A failure ends in a toast and a false result, so callers need not catch it.
 */
import {
  appStore,
  deleteTestPlan,
  lastVerdictOf,
  showToast,
  startingTestPlanIdsAtom,
  trackEvent,
} from '@zorvanta/platform';
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { QuestionDialog } from '../../kit/QuestionDialog.tsx';

/** Tells whether the plan is gone; when it is not, the user has been told. */
export async function deletePlan({ id, projectId, steps }: TestPlanRecord): Promise<boolean> {
  try {
    await appStore.set(deleteTestPlan, { projectId, testPlanId: id });
  } catch {
    showToast(appStore, 'Could not delete test plan. Please try again.', { kind: 'error' });
    return false;
  }
  // Reached only after the deletion has succeeded, so failed attempts are not counted.
  trackEvent('test_plan_deleted', '', { test_plan_id: id, step_count: steps.length });
  return true;
}

interface DeletePlanProps {
  plan: TestPlanRecord;
  onClose: () => void;
  /**
   * Called only once the plan is gone, not after a refusal or a failure.
   */
  onDeleted?: () => void;
}

/** Asks first. To be drawn while the question is open. */
export function DeletePlan({ plan, onClose, onDeleted }: DeletePlanProps) {
  const isRunning = useAtomValue(startingTestPlanIdsAtom).has(plan.id);
  const hasRun = useAtomValue(lastVerdictOf(plan.id)).newest !== undefined;
  // Conditions that don't hold leave false in the list; it is filtered out before the rest is
  // joined into paragraphs.
  const consequences = [
    'Delete this test plan? This cannot be undone.',
    isRunning && 'It is running at this moment, and the run will be stopped.',
    hasRun && 'Its run history goes with it. Only the dashboard still shows its latest runs.',
  ];
  return (
    <QuestionDialog
      title={`Delete "${plan.title}"`}
      text={consequences.filter(Boolean).join('\n\n')}
      accept="Delete"
      isDangerous
      onAnswer={async accepted => {
        // The question closes on either answer, before the deletion begins. onDeleted may
        // therefore come when this component is no longer drawn.
        onClose();
        if (accepted && (await deletePlan(plan))) onDeleted?.();
      }}
    />
  );
}
