// What an agent's own words, or those of a page, seem to say against a pass. Wording misleads, so this fails nothing: the
// judge of passes hears the objection.

import { admitsGuess } from '../../../grading/notes/guesses.ts';
import { detectCriterionSelfContradiction } from '../../../grading/notes/selfContradiction.ts';
import { noteRefutesCriterionEnabled } from '../../../ground/featureFlags.ts';
import { absentPinOf } from '../../../plans/pinnedValues.ts';
import { isReadable, pagesFor } from '../../evidence/outlines.ts';
import type { PlanRun, StepFacts } from '../../planRun.ts';
import { isLeftOn, type WantedGone, wantedGone } from '../goneTexts.ts';
import type { Grade, Stage } from '../report.ts';
import { doubtsIn, type FindDoubt } from './findDoubts.ts';

export const wordsAgainst: FindDoubt = ({ run }, step, grade) => {
  const check = grade.criterion?.check ?? grade.result.check;
  const problem =
    noteAgainst(step.facts, check, grade.said.note) ??
    textLeft(step.facts, wantedGone(check) ?? pinWantedGone(run, grade));
  return problem ? { step, grade, problem } : undefined;
};

function noteAgainst({ vanished }: StepFacts, check: string, note: string | undefined): string | undefined {
  const { verdict } = detectCriterionSelfContradiction(check, note);
  if (verdict === 'contradicted' && noteRefutesCriterionEnabled()) return 'its own note says the opposite';
  // What has vanished is told to the model as not verified, and has a rule of its own.
  return !vanished && admitsGuess(check, note) ? 'its own note says that nobody has seen it' : undefined;
}

function pinWantedGone({ tokenTimestamp }: PlanRun, { criterion }: Grade): WantedGone | undefined {
  const text = absentPinOf(criterion, tokenTimestamp);
  return text ? { text } : undefined;
}

function textLeft(step: StepFacts, gone: WantedGone | undefined): string | undefined {
  const pages = gone ? pagesFor(step).filter(isReadable) : [];
  const isLeft = gone && pages.length > 0 && pages.every(({ outline }) => isLeftOn(outline, gone));
  return isLeft ? `the page still shows "${gone.text}"` : undefined;
}

export const objectByWords: Stage = async report => {
  for (const { grade, problem } of await doubtsIn(report, wordsAgainst)) grade.objection = problem;
};
