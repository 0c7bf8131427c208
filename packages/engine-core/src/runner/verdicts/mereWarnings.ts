// A check that only warns fails neither its step nor the run.
import { reportedIssueCapsPassedRun } from '../../grading/notes/reportedIssues.ts';
import type { SendBack, Stage, StepReport } from './report.ts';
import { numbersOf } from './rulings.ts';

/**
 * The agent may have another reason, so it is asked once. Its mere word is none: it mostly says again what was missed. A
 * defect that it reports is compared with the page.
 */
export const overlookMereWarnings: Stage = report => {
  const { run, steps, headlines } = report;
  const warned = steps.filter(hasOnlyWarned);
  const failed = warned.filter(({ reported }) => reported === 'failed');
  const hasDefect = run.reportedIssues.some(({ severity, category = '' }) =>
    reportedIssueCapsPassedRun(severity, category),
  );
  const hasOtherReason = headlines.length > 0 || hasDefect;
  const isUnexplained =
    report.status === 'failed' &&
    warned.length > 0 &&
    !hasOtherReason &&
    steps.every(step => step.facts.isSkipped || step.reported === 'passed' || warned.includes(step));
  if (failed.length === 0 && !isUnexplained) return undefined;
  if (report.maySendBack('only_warnings_missed')) {
    return askForOtherReason(failed.length > 0 ? failed : warned);
  }
  for (const step of failed) step.reported = 'warning';
  const hasFailed = hasOtherReason || steps.some(({ reported }) => reported === 'failed');
  // A run that was halted never passes.
  if (!hasFailed && !run.isConcluding) report.status = 'passed';
  return undefined;
};

const missedIn = ({ grades }: StepReport) =>
  grades.filter(({ result }) => !result.passed && !result.unauthored);

function hasOnlyWarned(step: StepReport): boolean {
  const missed = missedIn(step);
  const isJudged = !step.facts.isSkipped && step.reported !== undefined && step.reported !== 'skipped';
  return isJudged && missed.length > 0 && missed.every(({ result }) => !result.strict);
}

function askForOtherReason(steps: readonly StepReport[]): SendBack {
  const places = steps.map(step => {
    const checks = missedIn(step).map(({ result }) => `"${result.check}"`);
    return `step ${step.facts.index}, where only ${checks.join(' and ')} ${checks.length > 1 ? 'were' : 'was'} missed`;
  });
  return {
    reason: 'only_warnings_missed',
    response: {
      offendingStepIndexes: steps.map(({ facts }) => facts.index),
      instruction: `Your run_complete lets checks fail that the plan marks "(warning only)" — ${places.join('; ')}. Such a check fails neither its step nor the run: the step gets "warning", and the run passes if nothing else has failed. Give step(s) ${numbersOf(steps)} "warning". If something else does not work, report that defect with report_issue: then the run fails. Then resubmit run_complete.`,
    },
  };
}
