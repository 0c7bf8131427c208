// Whether the report speaks of all that has to be judged.

import { SKIPPED_SIGN_IN_NOTE } from '../../accounts/authPrepass.ts';
import { runCompletenessAllStatusesEnabled } from '../../ground/featureFlags.ts';
import { expectationOf } from '../../plans/planCriteria.ts';
import {
  type Coverage,
  formatStepIndexRanges,
  getMissingRequiredPassedStepIndexes,
  getUnexecutedStepIndexes,
} from '../../plans/stepCoverage.ts';
import { UNEXECUTED_STEP_NOTE } from '../../plans/unfinishedRuns.ts';
import { lacksMail } from '../evidence/gates.ts';
import type { StepFacts } from '../planRun.ts';
import type { Report, SendBack, Stage, StepReport } from './report.ts';
import { runStatusOf, statusOf, stepResultsOf } from './rulings.ts';

/**
 * Overwrites whatever note and grades the report brought for a skipped step. With the grades
 * emptied, stages that go through them afterwards find nothing to judge there.
 */
export const leaveOutSkippedSignIn: Stage = ({ run, steps }) => {
  for (const step of steps.filter(({ facts }) => facts.isSkipped)) {
    step.note = run.beganSignedIn
      ? SKIPPED_SIGN_IN_NOTE
      : 'Nobody seemed to be signed in, so the plan signs in.';
    step.grades = [];
  }
};

/**
 * Works in two rounds. The first report with gaps goes back to the agent with a list of them; once
 * run.sentBack holds that reason, the gaps are closed by rulings instead, so the same request is
 * not made twice.
 */
export const demandEveryStep: Stage = report => {
  const { run, status } = report;
  // A failed run may keep its gaps unless the flag asks for completeness whatever the status.
  if (status === 'failed' && !runCompletenessAllStatusesEnabled()) return undefined;
  // Skipped steps are handed over as satisfied, since the run has set them aside itself and no
  // verdict can be expected for them.
  const coverage: Coverage = {
    steps: run.steps.map(({ step }) => step),
    results: stepResultsOf(report),
    satisfied: run.steps.filter(({ isSkipped }) => isSkipped).map(({ index }) => index),
  };
  const missing = getMissingRequiredPassedStepIndexes(coverage, status);
  if (missing.length === 0) return undefined;
  // In the concluding turn as well: a run that nobody has judged ends without a verdict.
  if (!run.sentBack.has('incomplete_step_results')) return askForSteps(report, missing);
  failClosed(report, missing, coverage);
  return undefined;
};

function askForSteps({ run, steps }: Report, missing: number[]): SendBack {
  // Step indexes count from 1 and the array from 0, so missing step 3 is looked up at steps[2].
  // The extra sentence is added as soon as one missing step was in fact reported: its entry exists
  // but gives no verdict, and asking merely for an entry would not tell the agent what is wrong.
  const skipped = missing.some(index => steps[index - 1]!.reported)
    ? ' A verify step that you call skipped, or give a warning without a grade, has no verdict, and neither has the run: check it now.'
    : '';
  return {
    reason: 'incomplete_step_results',
    response: {
      missingStepIndexes: missing,
      instruction: `Your run_complete is missing a verdict for step(s) ${missing.join(', ')} of the ${run.steps.length}-step plan. Resubmit run_complete with a stepResults entry for EVERY plan step (1-based stepIndex), including the steps you already reported.${skipped}`,
    },
  };
}

/**
 * Closes the gaps without the agent. Missing steps become warnings that are marked open and share
 * one headline; steps that were never begun, and are not among the missing, become skipped.
 */
function failClosed(report: Report, missing: readonly number[], known: Coverage): void {
  const { run } = report;
  const untouched = getUnexecutedStepIndexes(known).filter(index => isUntouched(run.step(index)!));
  // Begins with a space because it is appended to the headline's first sentence. With steps 4 and
  // 5 of 5 untouched it says that 2 of 5 were never executed; with none it stays empty.
  const coverage =
    untouched.length > 0
      ? ` ${untouched.length} of ${run.steps.length} plan steps were never executed and carry no verdict (step ${formatStepIndexRanges(untouched)}) — that part of the plan was NOT tested.`
      : '';
  const headline = `No verdict was returned for step(s) ${missing.join(', ')} even after a retry.${coverage}`;
  for (const index of missing) {
    const because = report.step(index)!.reported
      ? 'This step was left without a grade, so nobody knows whether it holds.'
      : 'No run-complete verdict was returned for this step.';
    report.rule(index, { by: 'demandEveryStep', atMost: 'warning', because, headline, isOpen: true });
  }
  // A step in both lists has its ruling from the loop above. With 2 and 3 missing and 3 and 4
  // untouched, steps 2 and 3 get the warning and only 4 is called skipped.
  for (const index of untouched.filter(each => !missing.includes(each))) {
    report.rule(index, { by: 'demandEveryStep', atMost: 'skipped', because: UNEXECUTED_STEP_NOTE });
  }
}

/** The report may only have left it out. */
const isUntouched = ({ startedAt, actions }: StepFacts): boolean => startedAt === undefined && actions === 0;

/** A red run with nothing but green steps tells nobody what is broken. */
export const askWhatFailed: Stage = report => {
  const { run, status, steps, headlines } = report;
  // Of a run that was halted, everybody knows why it has not passed.
  const isExplained = run.isConcluding || headlines.length > 0 || run.reportedIssues.length > 0;
  // Goes by what the agent reported, unless rulings have since brought the step down to failed. A
  // step reported passed and now standing at warning is still green here, because the agent itself
  // has named nothing broken.
  const isGreen = (step: StepReport) =>
    step.facts.isSkipped || (step.reported === 'passed' && statusOf(step) !== 'failed');
  if (status === 'passed' || isExplained || !steps.every(isGreen)) return undefined;
  // When it cannot be asked again, the contradiction is only put into words as a headline. The
  // run's status is left as it is.
  if (!report.maySendBack('failed_without_step')) {
    headlines.push('The agent calls the run failed, although it has passed every step.');
    return undefined;
  }
  return {
    reason: 'failed_without_step',
    response: {
      instruction:
        'Your run_complete fails the run and passes all of its steps. If something is broken, fail the step that shows it and say in its note what you saw, or report the defect if no step checks it. If nothing is, pass the run. Then resubmit run_complete.',
    },
  };
};

/**
 * Speaks only for a run that has passed, and adds a headline without a ruling, so no step is
 * lowered by it.
 */
export const tellUnreadMail: Stage = ({ run, status, headlines }) => {
  if (status !== 'passed' || !lacksMail(run)) return;
  headlines.push("The inbox could not be read, so the new account's address is not verified.");
};

/** A run whose steps were all carried out tells nothing of what came of them. */
export const capUnchecked: Stage = report => {
  // One step that is not skipped and either verifies or states an expectation is enough to leave
  // the whole run alone.
  const isCheck = ({ step, isVerify, isSkipped }: StepFacts) =>
    !isSkipped && (isVerify || expectationOf(step) !== undefined);
  if (runStatusOf(report) === 'failed' || report.run.steps.some(isCheck)) return;
  // The ruling needs a step to hang on, so it takes the last one that still stands as passed: with
  // passed, passed, warning that is step 2. If none is left, nothing is added.
  const last = report.steps.findLast(step => statusOf(step) === 'passed');
  const because = 'Nothing was checked: no step of this plan says what should come of it.';
  last?.rulings.push({ by: 'capUnchecked', atMost: 'warning', because, headline: because });
};
