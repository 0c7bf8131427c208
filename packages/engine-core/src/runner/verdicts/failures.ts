// Checks that the agent has failed while the page may bear them out: it has overlooked a value, was too early, or has not
// scrolled. Who insists is believed.
import { demandedPinOf } from '../../plans/pinnedValues.ts';
import { waitLiteralHasSignificantTokens } from '../../plans/planLiterals.ts';
import { TAKES_A_HAND } from '../../prompts/runner/run.ts';
import { showsItsQuotes } from '../../reading/shownQuotes.ts';
import { mentions } from '../../reading/words.ts';
import { showsPin } from '../evidence/shownTexts.ts';
import type { PlanRun } from '../planRun.ts';
import { latePageOf } from './lastLook.ts';
import { type Grade, isFailed, type SendBack, type Stage, type StepReport } from './report.ts';

export interface Slip {
  step: StepReport;
  grade: Grade;
  /** A clause for the model. */
  reason: string;
}

/** A phone may have been lost for a moment, or refuse to delete anything. What could not be done there says nothing of the app. */
export const demandAnotherTry: Stage = report => {
  const { run, status, context } = report;
  if (!context.isMobile || status === 'passed' || !report.maySendBack('step_not_done')) return;
  const actions = run.runtime.loopEvidence.actionsOfRun;
  const undone = actions.findLast(
    ({ toolName, error }, index) =>
      error && !actions.slice(index + 1).some(later => later.toolName === toolName && !later.error),
  );
  if (!undone) return;
  return {
    reason: 'step_not_done',
    response: {
      instruction: `\`${undone.toolName}\` has failed, and you have not done it since: ${undone.error} Look at the screen, do what is still missing, and resubmit run_complete. ${TAKES_A_HAND}`,
    },
    returnTo: run.currentStep,
  };
};

export const questionFailures: Stage = report => {
  if (!report.maySendBack('failure_in_doubt')) return undefined;
  const slips = report.steps.flatMap(step =>
    step.grades.flatMap(grade => {
      const reason = isFailed(grade) && reasonToDoubt(report.run, step, grade);
      return reason ? { step, grade, reason } : [];
    }),
  );
  return slips.length > 0 ? askAboutFailures(report.run, slips) : undefined;
};

function reasonToDoubt(
  run: PlanRun,
  { facts, note }: StepReport,
  { criterion, said }: Grade,
): string | undefined {
  const value = demandedPinOf(criterion, run.tokenValues);
  // An issue of this step that names the value has stood up to the page: there it belongs to something else.
  const isWeighed = run.reportedIssues.some(
    ({ stepIndex, description }) => value && stepIndex === facts.index && mentions(description, value),
  );
  // A "1" stands on most pages.
  const isTelling = value && !isWeighed && waitLiteralHasSignificantTokens(value);
  if (isTelling && showsPin(run, facts, criterion!)) {
    return `the page shows "${value}"`;
  }
  if (latePageOf(run, facts)) return 'the page has changed since you looked at it';
  const last = facts.looks.at(-1);
  const told = [note, said.note, said.observed && `"${said.observed}"`].filter(Boolean).join(' ');
  const mayBeThere = last?.goesOn && !showsItsQuotes(last.outline, told);
  return mayBeThere ? 'the screen goes on further down, where you have not looked' : undefined;
}

export function askAboutFailures(run: PlanRun, slips: readonly Slip[]): SendBack {
  const places = slips.map(
    ({ step, grade: { result }, reason }) =>
      `step ${step.facts.index}, criterion ${result.criterionIndex} ("${result.check}"): ${reason}`,
  );
  const late = slips.map(({ step }) => latePageOf(run, step.facts)).find(Boolean);
  return {
    reason: 'failure_in_doubt',
    response: {
      offendingStepIndexes: [...new Set(slips.map(({ step }) => step.facts.index))],
      // Not everybody who was too early looks again.
      ...(late && { pageSnapshot: late.outline }),
      instruction: `Your run_complete fails criteria that the app may meet — ${places.join('; ')}. Look at it again (call signal_step for the step first) and resubmit run_complete. If the criterion fails all the same, or was met only after a reload or a further action that no step asks for, say so again, and what stood there in its place.`,
    },
    returnTo: slips[0]!.step.facts,
  };
}
