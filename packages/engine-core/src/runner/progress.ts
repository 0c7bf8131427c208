import { resolveTokens } from '../ground/textTokens.ts';
import type { PlanRun } from './planRun.ts';

/** For whoever judges whether the run gets on: the whole plan, and where in it the agent is. */
export function describeProgress({ plan, steps, currentStep, tokenValues }: PlanRun): string {
  const progress = currentStep
    ? `Progress: agent signaled step ${currentStep.index} of ${steps.length}`
    : `Progress: ${steps.length} total steps (no step signaled yet)`;
  const lines = steps.map(facts => {
    const { index, step } = facts;
    const isCurrent = facts === currentStep;
    const text = resolveTokens(step.text, tokenValues);
    return `${isCurrent ? '→' : ' '} ${index}. [${step.type.toUpperCase()}] ${text}${isCurrent ? ' <-- CURRENT STEP' : ''}`;
  });
  return [`Executing test plan "${plan.title}"`, progress, ['STEPS:', ...lines].join('\n')].join('\n\n');
}
