// Checks that the agent has failed while the page may bear them out: it has overlooked a value, was too early, or has not
// scrolled. Who insists is believed.
import { demandedPinOf } from '../../plans/pinnedValues.ts';
import { waitLiteralHasSignificantTokens } from '../../plans/planLiterals.ts';
import { showsItsQuotes } from '../../reading/shownQuotes.ts';
import { showsPin } from '../evidence/shownTexts.ts';
import type { PlanRun } from '../planRun.ts';
import { hasChangedSince } from './lastLook.ts';
import type { Grade, SendBack, Stage, StepReport } from './report.ts';

interface Slip {
  step: StepReport;
  grade: Grade;
  /** A clause for the model. */
  reason: string;
}

export const questionFailures: Stage = report => {
  if (!report.maySendBack('failure_in_doubt')) return undefined;
  const slips = report.steps.flatMap(step =>
    step.grades.flatMap(grade => {
      // What nobody has graded was not failed.
      const isFailed = grade.criterion && !grade.said.passed && !grade.refusal;
      const reason = isFailed && reasonToDoubt(report.run, step, grade);
      return reason ? { step, grade, reason } : [];
    }),
  );
  return slips.length > 0 ? askAboutFailures(slips) : undefined;
};

function reasonToDoubt(
  run: PlanRun,
  { facts, note }: StepReport,
  { criterion, said }: Grade,
): string | undefined {
  const value = demandedPinOf(criterion, run.tokenValues);
  // A "1" stands on most pages.
  if (value && waitLiteralHasSignificantTokens(value) && showsPin(run, facts, criterion!)) {
    return `the page shows "${value}"`;
  }
  if (hasChangedSince(run, facts)) return 'the page has changed since you looked at it';
  const last = facts.looks.at(-1);
  const told = [note, said.note, said.observed && `"${said.observed}"`].filter(Boolean).join(' ');
  const mayBeThere = last?.goesOn && !showsItsQuotes(last.outline, told);
  return mayBeThere ? 'the screen goes on further down, where you have not looked' : undefined;
}

function askAboutFailures(slips: readonly Slip[]): SendBack {
  const places = slips.map(
    ({ step, grade: { result }, reason }) =>
      `step ${step.facts.index}, criterion ${result.criterionIndex} ("${result.check}"): ${reason}`,
  );
  return {
    reason: 'failure_in_doubt',
    response: {
      offendingStepIndexes: [...new Set(slips.map(({ step }) => step.facts.index))],
      instruction: `Your run_complete fails criteria that the app may meet — ${places.join('; ')}. Look at it again (call signal_step for the step first) and resubmit run_complete. If the criterion fails all the same, say so again, and what stands there in its place.`,
    },
    returnTo: slips[0]!.step.facts,
  };
}
