/*
 * Compares the plan as it stands with the text from which the user's draft began, and shows one of
 * three outcomes: nothing, a plain note when both changes can be merged, or a warning with the
 * present plan when they cannot.
 */
import type { PlanDraft } from '@zorvanta/platform';
import type { PlanStep } from '@zorvanta/shared-types';
import { Notice } from '../../kit/Notice.tsx';
import { mergeEditedSteps } from './mergeEditedSteps.ts';
import styles from './StepsEditor.module.css';
import { renderStepsText } from './stepsText.ts';

/** What saving will do when others have changed the plan since the user began to write. */
export function ChangedMeanwhile({ draft, steps }: { draft: PlanDraft; steps: readonly PlanStep[] }) {
  // Both sides are compared as rendered text, so a change that the text does not show counts as
  // none.
  const now = renderStepsText(steps);
  if (now === draft.from) return null;
  // Only whether a merge comes out matters here; its result is not used.
  if (mergeEditedSteps(draft, steps)) {
    return <Notice>The plan has changed since you began to write. Saving keeps both changes.</Notice>;
  }
  return (
    <Notice tone="warning">
      Steps that you have rewritten were changed elsewhere too. Saving replaces that part of the plan with
      yours, and keeps what has changed in other parts.
      <details>
        <summary>The plan as it is now</summary>
        <pre className={styles.others}>{now}</pre>
      </details>
    </Notice>
  );
}
