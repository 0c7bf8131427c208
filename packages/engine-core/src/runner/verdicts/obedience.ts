// Steps that were carried out in another way than the plan says, or not at all.
import { killSwitchDisabled } from '../../featureFlags.ts';
import { quotedControlsForStep } from '../../plans/stepControls.ts';
import type { PlanRun, StepFacts } from '../planRun.ts';
import { deviationsOf, wasDone } from '../steps/clicks.ts';
import { demandsDeed } from '../steps/passiveSteps.ts';
import type { Report, SendBack, Stage, StepReport } from './report.ts';
import { numbersOf, statusOf } from './rulings.ts';

export const checkObedience: Stage = report => {
  if (killSwitchDisabled('PLAN_OBEDIENCE')) return undefined;
  const { run, status } = report;
  const strays = report.steps
    .filter(step => statusOf(step) === 'passed')
    .map(step => ({
      step,
      isUndone: isUndone(run, step.facts),
      deviations: deviationsOf(run, step.facts).join('; '),
    }))
    .filter(({ isUndone, deviations }) => isUndone || deviations);
  if (strays.length > 0 && status === 'passed' && report.maySendBack('step_not_done')) {
    return askToDo(strays.map(({ step }) => step));
  }
  const done = strays.filter(({ isUndone }) => !isUndone);
  const details = done.map(({ deviations }) => deviations).join(' | ');
  const headline = `Plan deviation: step(s) ${numbersOf(done.map(({ step }) => step))} executed off-plan (${details}).`;
  for (const { step, isUndone, deviations } of strays) {
    if (isUndone) ruleUndone(report, step);
    else {
      const because = `Executed off-plan: ${deviations}.`;
      step.rulings.push({ by: 'checkObedience', atMost: 'failed', because, headline });
    }
  }
  return undefined;
};

const isUndone = (run: PlanRun, step: StepFacts): boolean =>
  step.step.type === 'action' && !wasDone(run, step);

function askToDo(steps: readonly StepReport[]): SendBack {
  const texts = steps.map(({ facts }) => `step ${facts.index} ("${facts.step.text}")`);
  return {
    reason: 'step_not_done',
    response: {
      offendingStepIndexes: steps.map(({ facts }) => facts.index),
      instruction: `Your run_complete passes step(s) that were not carried out as they say: ${texts.join(', ')}. Carry them out now, check the steps that depend on them again, and resubmit run_complete. If a step cannot be carried out, report it as failed; if it was not needed, as skipped.`,
    },
    returnTo: steps[0]!.facts,
  };
}

/** A step that quotes nothing may have been done in a way that nobody can tell. In a failed run, it was never reached. */
function ruleUndone(report: Report, step: StepReport): void {
  const { text } = step.facts.step;
  const { expected, mentioned } = quotedControlsForStep(text);
  const isExact = expected.length > 0 || (mentioned.length > 0 && demandsDeed(text));
  const atMost = isExact && report.status === 'passed' ? 'failed' : 'warning';
  const because = 'Reported passed, but no action of this run carried out this step.';
  step.rulings.push({ by: 'checkObedience', atMost, because });
}
