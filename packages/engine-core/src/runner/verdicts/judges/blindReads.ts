// A judge who does not know what is expected looks at the pictures. Both stages only act under flags of their own.
import { isStrict } from '@zorvanta/shared-types';
import type { CriterionRegrader } from '../../../contracts/grading.ts';
import { buildBlindReadQuestion } from '../../../grading/judges/blindReader.ts';
import { killSwitchEnabled } from '../../../ground/featureFlags.ts';
import { citesPin, demandedPinOf } from '../../../plans/pinnedValues.ts';
import { citationSubstantiates } from '../../../reading/citations.ts';
import { showsPin } from '../../evidence/shownTexts.ts';
import type { PlanRun } from '../../planRun.ts';
import { type Grade, type Report, refuse, type Stage, type StepReport } from '../report.ts';
import { askOnce } from './askOnce.ts';

interface PinnedGrade {
  step: StepReport;
  grade: Grade;
  pin: string;
}

const pinnedGrades = ({ run, steps }: Report, isMeant: (grade: Grade) => boolean): PinnedGrade[] =>
  steps.flatMap(step =>
    step.grades.filter(isMeant).flatMap(grade => {
      const pin = demandedPinOf(grade.criterion, run.tokenValues);
      return pin && !step.facts.isSkipped ? [{ step, grade, pin }] : [];
    }),
  );

// ---- Checks that the model has left out

export const regradeForgotten: Stage = async report => {
  const { criterionRegrader } = report.run.runtime.baseDeps;
  if (!criterionRegrader || !killSwitchEnabled('NEVER_GRADED_RETRY')) return;
  const forgotten = pinnedGrades(
    report,
    ({ isForgotten, criterion }) => isForgotten === true && isStrict(criterion!),
  );
  await Promise.all(forgotten.map(grade => regrade(report.run, criterionRegrader, grade)));
};

/** The new grade goes the way of all others, and only a pass that names the value takes the place of the missing one. */
async function regrade(run: PlanRun, regrader: CriterionRegrader, { step, grade, pin }: PinnedGrade) {
  const look = step.facts.looks.findLast(({ picture }) => picture);
  if (!look) return;
  const { check } = grade.criterion!;
  const question = { check, expected: pin, images: [look.picture!] };
  const answer = await askOnce(run, `${run.looks.indexOf(look)} ${check} ${pin}`, meter =>
    regrader(question, meter),
  );
  if (answer?.kind !== 'graded') return;
  const { passed, note, observed } = answer;
  const said = { passed, note, observed };
  if (!citesPin(grade.criterion, said, run.tokenValues)) return;
  const result = { ...grade.result, ...said };
  step.grades = step.grades.map(each =>
    each === grade ? { ...grade, said, result, isForgotten: false } : each,
  );
}

// ---- Passes that only the model has seen

export const readBlind: Stage = async report => {
  if (!killSwitchEnabled('BLIND_DOUBLE_READ')) return;
  const passes = pinnedGrades(report, ({ result }) => result.passed);
  await Promise.all(passes.map(grade => readAgain(report.run, grade)));
};

async function readAgain(run: PlanRun, { step: { facts }, grade, pin }: PinnedGrade): Promise<void> {
  const { blindReader } = run.runtime.baseDeps;
  const look = facts.looks.findLast(({ picture }) => picture);
  // What stands on the page needs no second reader, who might look at the wrong place.
  if (!blindReader || !look || showsPin(run, facts, grade.criterion!)) return;
  const first = run.looks.find(({ picture }) => picture)!;
  // Of a page that draws itself, only what the run has added to it counts.
  const canvasDelta = look.canvasDominant && look !== first;
  const question = buildBlindReadQuestion(grade.criterion!.check, pin, { canvasDelta });
  const images = (canvasDelta ? [first, look] : [look]).map(({ picture }) => picture!);
  const answer = await askOnce(run, `${run.looks.indexOf(look)} ${question}`, meter =>
    blindReader({ question, images, canvasDelta }, meter),
  );
  if (answer?.kind !== 'observed' || citationSubstantiates(answer.observed, pin)) return;
  const because = `Independent read of the evidence observed "${answer.observed}" — expected "${pin}"; the pass is unconfirmed.`;
  refuse(grade, 'readBlind', because);
}
