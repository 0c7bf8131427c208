// Passes that the pages do not bear out go back to the agent, which looks again and says what really stands there.
import type { SendBackReason } from '../planRun.ts';
import type { Grade, SendBack, StepReport } from './report.ts';

export interface Objection {
  step: StepReport;
  grade: Grade;
  /** A clause for the model and for people, such as `the page still shows "Draft"`. */
  problem: string;
  /** What the model has to do before it looks, as a clause. */
  advice?: string;
  /** The page shows it, and the report only does not say so. */
  isShown?: boolean;
}

export function askToLookAgain(reason: SendBackReason, objections: readonly Objection[]): SendBack {
  const places = objections.map(({ step, grade: { result }, problem, advice }) => {
    const { criterionIndex, check } = result;
    const reason = [problem, advice].filter(Boolean).join(', so ');
    return `step ${step.facts.index}, criterion ${criterionIndex ?? `"${check}"`}: ${reason}`;
  });
  const look =
    'Look at the app again where it still shows that state (call signal_step for the step first), then resubmit run_complete with what really stands there, letter by letter and in quotes.';
  const quote =
    'If you have seen it, resubmit run_complete and say so in the note of that criterion, letter by letter and in quotes. Otherwise look at the app again first (call signal_step for the step).';
  return {
    reason,
    response: {
      offendingStepIndexes: [...new Set(objections.map(({ step }) => step.facts.index))],
      instruction: `Your run_complete passes criteria that the pages do not bear out — ${places.join('; ')}. ${objections.every(({ isShown }) => isShown) ? quote : look} If the app shows something else than the plan expects, that criterion has failed.`,
    },
    returnTo: objections[0]!.step.facts,
  };
}
