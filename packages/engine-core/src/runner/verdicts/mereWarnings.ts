// A check that only warns fails neither its step nor the run, whatever the agent makes of it.
import { FILLERS, stemOf } from '../../grading/notes/noteWords.ts';
import { contentTokens } from '../../plans/userChecks.ts';
import { matcherOf, NEGATION } from '../../reading/negators.ts';
import { wordsFor } from '../../reading/vocabulary.ts';
import type { SendBack, Stage, StepReport } from './report.ts';
import { numbersOf } from './rulings.ts';

/** The agent may have another reason, so it is asked once. */
export const overlookMereWarnings: Stage = report => {
  const { run, steps, headlines } = report;
  const warned = steps.filter(hasOnlyWarned);
  const failed = warned.filter(({ reported }) => reported === 'failed');
  const hasOtherReason =
    headlines.length > 0 ||
    run.reportedIssues.some(({ title }) => warned.every(step => saysMore(title, step)));
  const isUnexplained =
    report.status === 'failed' &&
    warned.length > 0 &&
    !hasOtherReason &&
    steps.every(step => step.facts.isSkipped || step.reported === 'passed' || warned.includes(step));
  if (failed.length === 0 && !isUnexplained) return undefined;
  if (report.maySendBack('only_warnings_missed'))
    return askForOtherReason(failed.length > 0 ? failed : warned);

  const overlooked = failed.filter(step => !saysMore(step.note, step));
  for (const step of overlooked) step.reported = 'warning';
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

const MISSING = matcherOf([NEGATION, ...(['gone', 'shown'] as const).map(wordsFor)].join('|'));

/** Whether a text tells of anything else than the checks that were missed. */
function saysMore(text: string, step: StepReport): boolean {
  const known = missedIn(step).flatMap(({ result: { check, note = '', observed = '' } }) =>
    [...contentTokens(`${check} ${note} ${observed}`)].map(stemOf),
  );
  return [...contentTokens(text)].some(
    word => !MISSING.test(word) && !FILLERS.has(stemOf(word)) && !known.includes(stemOf(word)),
  );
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
      instruction: `Your run_complete lets checks fail that the plan marks "(warning only)" — ${places.join('; ')}. Such a check fails neither its step nor the run: the step gets "warning", and the run passes if nothing else has failed. If something else is wrong with step(s) ${numbersOf(steps)}, leave the step "failed" and say in its note what it is, without a word on these checks. Then resubmit run_complete.`,
    },
  };
}
