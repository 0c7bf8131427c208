import { appStore, deleteTestPlan, showToast, trackEvent } from '@zorvanta/platform';
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { QuestionDialog } from '../../kit/QuestionDialog.tsx';

/** Tells whether the plan is gone; when it is not, the user has been told. */
export async function deletePlan({ id, projectId, steps }: TestPlanRecord): Promise<boolean> {
  try {
    await appStore.set(deleteTestPlan, { projectId, testPlanId: id });
  } catch {
    showToast(appStore, 'Could not delete test plan. Please try again.', { kind: 'error' });
    return false;
  }
  trackEvent('test_plan_deleted', '', { test_plan_id: id, step_count: steps.length });
  return true;
}

interface DeletePlanProps {
  plan: TestPlanRecord;
  onClose: () => void;
  onDeleted?: () => void;
}

/** Asks first. To be drawn while the question is open. */
export function DeletePlan({ plan, onClose, onDeleted }: DeletePlanProps) {
  return (
    <QuestionDialog
      title={`Delete "${plan.title}"`}
      text="Delete this test plan? This cannot be undone."
      accept="Delete"
      isDangerous
      onAnswer={async accepted => {
        onClose();
        if (accepted && (await deletePlan(plan))) onDeleted?.();
      }}
    />
  );
}
