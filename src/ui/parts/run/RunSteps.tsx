import type { ChatMessage } from '@zorvanta/shared-types';
import { PlanSteps, type PlanStepsProps } from '../plan/PlanSteps.tsx';
import { useStepScreenshots } from './useStepScreenshots.ts';

interface RunStepsProps extends Omit<PlanStepsProps, 'screenshots' | 'onShowScreenshot'> {
  /** Of the run. */
  messages: readonly ChatMessage[];
}

/** The steps of a plan with what a run has found: why a step failed, and what the page showed. */
export function RunSteps({ messages, ...plan }: RunStepsProps) {
  return <PlanSteps {...plan} {...useStepScreenshots({ ...plan, messages })} />;
}
