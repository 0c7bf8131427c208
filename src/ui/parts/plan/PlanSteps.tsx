import {
  displayedStepStatus,
  type PlanStep,
  type ProjectFileRecord,
  type TestPlanV2StepResult,
} from '@zorvanta/shared-types';
import { useState } from 'react';
import { ScreenshotGallery } from '../media/ScreenshotGallery.tsx';
import { PlanStepRow } from './PlanStepRow.tsx';
import styles from './PlanSteps.module.css';
import { SetupSteps } from './SetupSteps.tsx';
import type { ShownMark, StepState } from './StepMark.tsx';
import type { StepScreenshot } from './stepPictures.ts';
import { mapStepResultsToSteps } from './stepResults.ts';
import { useAccountOptions } from './useAccountOptions.ts';

export interface PlanStepsProps {
  steps: readonly PlanStep[];
  projectId: string;
  projectFiles?: readonly ProjectFileRecord[];
  /** What a run of the plan has found. */
  stepResults?: readonly TestPlanV2StepResult[];
  /** Of that run. Absent where the plan is shown by itself, as in a draft. */
  screenshots?: readonly StepScreenshot[];
  /** Tells which of them is looked at, to load it. */
  onShowScreenshot?: (index: number) => void;
  /** The step that a run is at, counted from 1 in the whole plan. */
  activeStepIndex?: number;
}

const NO_SCREENSHOTS: NonNullable<PlanStepsProps['screenshots']> = [];

/**
 * The steps of a plan, to be read. They keep their numbers where some are folded away: agents, reports and the editor
 * speak of the same ones.
 */
export function PlanSteps(props: PlanStepsProps) {
  const {
    steps,
    projectId,
    projectFiles,
    stepResults,
    activeStepIndex,
    screenshots = NO_SCREENSHOTS,
  } = props;
  const accounts = useAccountOptions(projectId, steps);
  const [shownScreenshot, setShownScreenshot] = useState<number>();
  const results = mapStepResultsToSteps(steps, stepResults);
  const hasGoneWrong = (place: number) => {
    const result = results.get(place);
    return result && ['failed', 'warning'].includes(displayedStepStatus(result));
  };
  const signIn = countSignInSetup(steps);
  // Whoever looks for the reason of a failed run must not have to unfold it.
  const setupCount = steps.slice(0, signIn).some((_, place) => hasGoneWrong(place)) ? 0 : signIn;

  const stateAt = (place: number): StepState | undefined => {
    if (activeStepIndex === place + 1) return 'running';
    const result = results.get(place);
    const status = result && displayedStepStatus(result);
    // A run without a verdict has done what it came past.
    if (status) return status === 'skipped' && result.reached ? 'done' : status;
    return activeStepIndex !== undefined && place + 1 < activeStepIndex ? 'done' : undefined;
  };
  // Where runs are shown, the marks have their place before the first one, or all words would jump aside with it.
  const hasMarks = props.screenshots !== undefined || results.size > 0;
  const markAt = (place: number): ShownMark => (hasMarks ? (stateAt(place) ?? 'none') : undefined);

  return (
    <div className={styles.plan}>
      {setupCount > 0 && (
        <SetupSteps
          steps={steps.slice(0, setupCount)}
          projectId={projectId}
          projectFiles={projectFiles}
          accounts={accounts}
          markAt={markAt}
        />
      )}
      <ol className={styles.steps}>
        {steps.slice(setupCount).map((step, index) => {
          const place = setupCount + index;
          return (
            <PlanStepRow
              key={place}
              step={step}
              place={place}
              projectId={projectId}
              projectFiles={projectFiles}
              accounts={accounts}
              state={markAt(place)}
              result={results.get(place)}
              screenshots={screenshots}
              onShowScreenshot={setShownScreenshot}
            />
          );
        })}
      </ol>
      {shownScreenshot !== undefined && (
        <ScreenshotGallery
          screenshots={screenshots}
          initialIndex={shownScreenshot}
          onShow={props.onShowScreenshot}
          onClose={() => setShownScreenshot(undefined)}
        />
      )}
    </div>
  );
}

/** How many steps at the beginning only see to it that somebody is signed in. */
function countSignInSetup(steps: readonly PlanStep[]): number {
  const end = steps.findIndex(({ type }) => type !== 'setup');
  const setup = end < 0 ? steps : steps.slice(0, end);
  return setup.some(({ authRole }) => authRole) ? setup.length : 0;
}
