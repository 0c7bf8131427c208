/*
 * Shows a plan's steps either as a list with the results of a run or as text in an editor. Which
 * of the two is drawn is state of the panel: it begins with whether a draft of the plan exists,
 * and then follows the edit button and the closing of the editor. The editor's handle goes up
 * through the ref that the parent passes, which lets the parent save before it goes on.
 */
import { appStore, planDraftsAtom, projectFilesAtom, trackEvent } from '@zorvanta/platform';
import type { ChatMessage, TestPlanRecord } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { Pencil } from 'lucide-react';
import { type Ref, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { type OpenEditor, StepsEditor } from '../../parts/plan/StepsEditor.tsx';
import { saveSteps } from '../../parts/plan/saveSteps.ts';
import { RunSteps } from '../../parts/run/RunSteps.tsx';
import styles from './TestPlanPage.module.css';
import type { ShownRun } from './usePlanRun.ts';

interface StepsPanelProps {
  plan: TestPlanRecord;
  shown: ShownRun;
  messages: readonly ChatMessage[];
  /** Null while nobody edits. */
  editor: Ref<OpenEditor>;
}

/** The steps with what the last run has found, or their text to be edited. */
export function StepsPanel({ plan, shown, messages, editor }: StepsPanelProps) {
  const { id, projectId, steps } = plan;
  const { stepResults, isRunning } = shown;
  // The first step is at work before it says so.
  const currentStep = shown.currentStep ?? (isRunning ? 0 : undefined);
  // Undefined if the atom has no entry for the project. The editor, the saving and the list of
  // steps get the same value.
  const projectFiles = useAtomValue(projectFilesAtom)[projectId];
  // Whoever left in the middle of writing comes back to it.
  const [isEditing, setIsEditing] = useState<boolean | undefined>(
    () => id in appStore.get(planDraftsAtom) || undefined,
  );
  // Both forms draw this heading, and their sections take their name from its id, so the id has to
  // be there in either. The count is that of the plan's steps, not of the text being written.
  const heading = (
    <h2 id="plan-steps" className={styles.heading}>
      Steps <span className={styles.count}>{steps.length}</span>
    </h2>
  );
  // There are three states: undefined if the page opened without a draft, true while writing,
  // false once the editor was closed. False alone gives the edit button the focus, so merely
  // opening the page does not pull it there.
  if (isEditing) {
    return (
      <section aria-labelledby="plan-steps">
        <StepsEditor
          ref={editor}
          heading={heading}
          plan={plan}
          projectFiles={projectFiles}
          onSave={draft => saveSteps(plan, draft, projectFiles)}
          onClose={() => setIsEditing(false)}
        />
      </section>
    );
  }
  return (
    <section aria-labelledby="plan-steps">
      <div className={styles.head}>
        {heading}
        <Button
          size="sm"
          icon={<Pencil size={14} />}
          // With the editor goes the keyboard's place.
          autoFocus={isEditing === false}
          data-testid="steps-edit-toggle"
          onClick={() => {
            setIsEditing(true);
            trackEvent('test_plan_edit_started', '', { test_plan_id: id, step_count: steps.length });
          }}
        >
          Edit steps
        </Button>
      </div>
      <RunSteps
        steps={steps}
        projectId={projectId}
        projectFiles={projectFiles}
        messages={messages}
        stepResults={stepResults}
        activeStepIndex={currentStep}
      />
    </section>
  );
}
