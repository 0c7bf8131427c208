import type { Objection } from '../askToLook.ts';
import { breathe } from '../breathe.ts';
import type { Grade, Report, StepReport } from '../report.ts';

/** Speaks against a check that was reported passed, or says nothing. */
export type FindDoubt<Doubt extends Objection = Objection> = (
  report: Report,
  step: StepReport,
  grade: Grade,
) => Doubt | undefined;

/** Steps that nobody has looked at are limited already. */
export async function doubtsIn<Doubt extends Objection>(
  report: Report,
  find: FindDoubt<Doubt>,
): Promise<Doubt[]> {
  const doubts: Doubt[] = [];
  for (const step of report.steps) {
    if (step.facts.isSkipped || step.rulings.some(({ by }) => by === 'capUnseen')) continue;
    for (const grade of step.grades.filter(({ result }) => result.passed && !result.unauthored)) {
      await breathe();
      const doubt = find(report, step, grade);
      if (doubt) doubts.push(doubt);
    }
  }
  return doubts;
}
