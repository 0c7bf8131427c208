// What the run has recorded: that nobody has looked, and how the page tells its controls.
import { isReadable, pagesFor } from '../../evidence/outlines.ts';
import type { PlanRun, StepFacts } from '../../planRun.ts';
import { asSentence, refuse, type Stage } from '../report.ts';
import { statusOf } from '../rulings.ts';
import { contradictingState } from '../shownStates.ts';
import { doubtsIn, type FindDoubt } from './findDoubts.ts';

/** Nobody may have come as far as a step, or wanted to look. */
export const capUnseen: Stage = ({ run, status, steps }) => {
  for (const step of steps) {
    if (step.facts.isSkipped || !['passed', 'warning'].includes(statusOf(step))) continue;
    const because = whyUnseen(step.facts) ?? (run.isConcluding ? whyStopped(run, step.facts) : undefined);
    if (!because) continue;
    const headline = `Failed: nobody looked at the app for step ${step.facts.index}.`;
    const more = status === 'passed' ? ({ headline, failsRun: true } as const) : {};
    step.rulings.push({ by: 'capUnseen', atMost: 'warning', because, ...more });
  }
};

const whyUnseen = ({ isVerify, isObserved, wasShown }: StepFacts): string | undefined =>
  isVerify && !isObserved && !wasShown
    ? 'Nobody looked at the app for this step, so it is not confirmed.'
    : undefined;

const whyStopped = ({ currentStep }: PlanRun, step: StepFacts): string | undefined =>
  currentStep === step ? 'The run was stopped at this step, before it could finish.' : undefined;

/** What all pages of the step say: who is sent back to it may find it as a later step has left it. */
export const factAgainst: FindDoubt = (_report, step, grade) => {
  const check = grade.criterion?.check ?? grade.result.check;
  const states = pagesFor(step.facts)
    .filter(isReadable)
    .map(({ outline }) => contradictingState(outline, check));
  const problem = states.every(Boolean) ? states[0] : undefined;
  return problem ? { step, grade, problem } : undefined;
};

export const holdToFacts: Stage = async report => {
  for (const { grade, problem } of await doubtsIn(report, factAgainst)) {
    refuse(grade, 'holdToFacts', asSentence(problem));
  }
};
