// Steps that were carried out in another way than the plan says, or not at all.
import { killSwitchDisabled } from '../../ground/featureFlags.ts';
import { quotedControlsForStep } from '../../plans/stepControls.ts';
import type { PlanRun, StepFacts } from '../planRun.ts';
import { type Bypass, deviationsOf, findBypass, wasDone } from '../steps/clicks.ts';
import { cannotHaveBeenDone, deedsFor, deedsIn } from '../steps/deeds.ts';
import { demandsDeed, mayTellState } from '../steps/passiveSteps.ts';
import { hasEnteredCredential } from '../steps/signInCapture.ts';
import type { Report, SendBack, Stage, StepReport } from './report.ts';
import { numbersOf, runStatusOf, statusOf } from './rulings.ts';

export const checkObedience: Stage = report => {
  if (killSwitchDisabled('PLAN_OBEDIENCE')) return undefined;
  const { run, status } = report;
  const strays = report.steps
    .filter(step => claimsToBeDone(report, step))
    .map(step => ({
      step,
      isUndone: isUndone(run, step.facts),
      deviations: deviationsOf(run, step.facts).join('; '),
      bypass: findBypass(run, step.facts),
    }))
    .filter(({ isUndone, deviations, bypass }) => isUndone || deviations || bypass);
  if (strays.length > 0 && status === 'passed' && report.maySendBack('step_not_done')) {
    return askToDo(strays);
  }
  const done = strays.filter(({ isUndone, deviations }) => !isUndone && deviations);
  const details = done.map(({ deviations }) => deviations).join(' | ');
  const headline = `Plan deviation: step(s) ${numbersOf(done.map(({ step }) => step))} executed off-plan (${details}).`;
  for (const { step, isUndone, deviations, bypass } of strays) {
    if (isUndone) ruleUndone(report, step);
    else if (bypass && !deviations) ruleBypassed(step, bypass);
    else {
      const because = `Executed off-plan: ${deviations}.`;
      step.rulings.push({ by: 'checkObedience', atMost: 'failed', because, headline });
    }
  }
  if (runStatusOf(report) === 'passed') for (const step of report.steps) tellIfLeftOut(run, step);
  return undefined;
};

/** Who passes a run passes also the steps that the report leaves out. */
const claimsToBeDone = ({ status }: Report, step: StepReport): boolean => {
  const isLeftOut = step.reported === undefined && !step.facts.isSkipped && step.rulings.length === 0;
  return isLeftOut ? status === 'passed' : statusOf(step) === 'passed';
};

const isUndone = (run: PlanRun, step: StepFacts): boolean =>
  (isDemanded(run, step) || mayHaveBeenGiven(step)) && !wasDone(run, step);

const isDemanded = (run: PlanRun, step: StepFacts): boolean =>
  step.step.type === 'action' || (isSignIn(step) && !hasEnteredCredential(run));

/** The app may begin as a set-up step wants it, but then nobody passes a click. */
const mayHaveBeenGiven = (step: StepFacts): boolean =>
  step.step.type === 'setup' && !isSignIn(step) && clicksIn(step).length > 0;

const clicksIn = ({ step }: StepFacts) => quotedControlsForStep(step.text).expected;

/** Where it is not left out, the browser has begun signed out. */
const isSignIn = ({ step }: StepFacts): boolean => step.authRole === 'login';

function askToDo(strays: readonly { step: StepReport; bypass: Bypass | undefined }[]): SendBack {
  const steps = strays.map(({ step }) => step);
  const texts = strays.map(({ step: { facts }, bypass }) => {
    const reason = bypass ? `, where "${bypass.name}" did nothing and you went on in another way` : '';
    return `step ${facts.index} ("${facts.step.text}"${reason})`;
  });
  return {
    reason: 'step_not_done',
    response: {
      offendingStepIndexes: steps.map(({ facts }) => facts.index),
      instruction: `Your run_complete passes step(s) that were not carried out as they say: ${texts.join(', ')}. Carry them out now, check the steps that depend on them again, and resubmit run_complete. If a step cannot be carried out, report it as failed; if it was not needed, as skipped.`,
    },
    returnTo: steps[0]!.facts,
  };
}

/** It may not have been needed, but whoever reads "passed" thinks that the app can do it. */
function tellIfLeftOut(run: PlanRun, step: StepReport): void {
  const { facts, reported, rulings } = step;
  const { text } = facts.step;
  const isWanted = isDemanded(run, facts) && (demandsDeed(text) || clicksIn(facts).length > 0);
  if (reported !== 'skipped' || facts.isSkipped || !isWanted) return;
  const deeds = deedsFor(run, facts);
  const isInVain = deeds.length > 0 && deeds.every(deed => deed.isInVain);
  if (!isInVain && wasDone(run, facts)) return;
  const because = isInVain
    ? 'What was done for this step had no effect, and the run went on without it.'
    : 'The run has left this step out.';
  const headline = `Step ${facts.index} ("${text}") was not carried out.`;
  rulings.push({ by: 'checkObedience', atMost: 'warning', because, headline });
}

/** A step that quotes nothing may have been done in a way that nobody can tell. In a failed run, it was never reached. */
function ruleUndone(report: Report, step: StepReport): void {
  const { text } = step.facts.step;
  const { expected, mentioned } = quotedControlsForStep(text);
  const isExact =
    expected.length > 0 ||
    (mentioned.length > 0 && demandsDeed(text)) ||
    // What was not needed, the agent could have called skipped.
    (!mayTellState(text) && cannotHaveBeenDone(report.run, step.facts)) ||
    (isSignIn(step.facts) && deedsIn(report.run).every(({ written }) => !written));
  const fails = isExact && report.status === 'passed' && !mayHaveBeenGiven(step.facts);
  const atMost = fails ? 'failed' : 'warning';
  const because = 'No action of this run carried out this step.';
  step.rulings.push({ by: 'checkObedience', atMost, because });
}

/** Some controls work without a sign, so what did nothing twice is only a defect for sure when the step needed another way. */
function ruleBypassed(step: StepReport, { name, wasTriedAgain }: Bypass): void {
  step.rulings.push({
    by: 'checkObedience',
    atMost: wasTriedAgain ? 'warning' : 'failed',
    because: `"${name}" did nothing when it was clicked, and the run went on in another way.`,
  });
}
