/*
 * Stands in for a plan that cannot be found, and rescues the steps the user had not saved. The
 * draft is still in the shared drafts under the old plan's id. Saving turns it into a new plan,
 * drops the draft and opens the new plan's page. Without unsaved steps there is just a link back
 * to the list.
 */
import { findNamedFiles } from '@zorvanta/engine-core';
import {
  appStore,
  createTestPlanAction,
  filesToName,
  hasUnsavedSteps,
  hostFailureText,
  noteWrittenSteps,
  type PlanDraft,
  planDraftsAtom,
  showToast,
} from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { ClipboardList } from 'lucide-react';
import { Link, useNavigate } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { EmptyState } from '../../kit/EmptyState.tsx';
import { matchEditedSteps } from '../../parts/plan/editedSteps.ts';
import { routePaths } from '../../routePaths.ts';
import styles from './TestPlanPage.module.css';

/** Somebody else may have deleted it while the user was writing in it. */
export function DeletedPlan({ projectId, planId }: { projectId: string; planId: string }) {
  const draft = useAtomValue(planDraftsAtom)[planId];
  const navigate = useNavigate();
  const saveAnew = async ({ text, from }: PlanDraft) => {
    try {
      const attached = await filesToName({ id: planId, projectId });
      // No earlier steps are given to match against, because the plan that held them is gone. The
      // files are still looked up under the old plan's id.
      const steps = findNamedFiles(matchEditedSteps(text, []), attached);
      await noteWrittenSteps(projectId, matchEditedSteps(from, []), steps);
      const plan = await appStore.set(createTestPlanAction, { projectId, title: 'Unsaved steps', steps });
      // Comes after the new plan exists: if creating it fails, the draft is still there and the
      // user can try again.
      appStore.set(planDraftsAtom, ({ [planId]: _done, ...others }) => others);
      navigate(routePaths.testPlan(projectId, plan.id));
    } catch (error) {
      showToast(appStore, hostFailureText(error), { kind: 'error' });
    }
  };
  const kept = hasUnsavedSteps(draft) ? draft : undefined;
  return (
    <EmptyState
      icon={<ClipboardList size={28} />}
      title="Test plan not found"
      action={
        kept ? (
          <Button onClick={() => saveAnew(kept)}>Save as a new plan</Button>
        ) : (
          <Link to={routePaths.testPlans(projectId)}>Back to Test Plans</Link>
        )
      }
    >
      It may have been deleted.
      {kept && (
        <>
          {' '}
          What you have written in it is still here:
          <pre className={styles.kept}>{kept.text}</pre>
        </>
      )}
    </EmptyState>
  );
}
