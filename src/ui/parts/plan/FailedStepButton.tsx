import { displayedStepStatus, type PlanStep, type TestPlanV2StepResult } from '@zorvanta/shared-types';
import { ArrowDown } from 'lucide-react';
import { Button } from '../../kit/Button.tsx';
import { FAILED_STEP } from './PlanStepRow.tsx';
import { mapStepResultsToSteps } from './stepResults.ts';

interface FailedStepButtonProps {
  /** As they stand below it. */
  steps: readonly PlanStep[];
  stepResults?: readonly TestPlanV2StepResult[];
}

/** From a verdict to its reason and the picture of it, which many steps may part. */
export function FailedStepButton({ steps, stepResults }: FailedStepButtonProps) {
  const shown = [...mapStepResultsToSteps(steps, stepResults).values()];
  if (!shown.some(result => displayedStepStatus(result) === 'failed')) return null;
  return (
    <Button
      size="sm"
      icon={<ArrowDown size={14} />}
      onClick={({ currentTarget }) => {
        const step = currentTarget.closest('main')?.querySelector<HTMLElement>(FAILED_STEP);
        step?.scrollIntoView({ block: 'center' });
        // The keyboard goes on from there.
        step?.focus({ preventScroll: true });
      }}
    >
      Show failed step
    </Button>
  );
}
