// How the grades of its checks decide what becomes of a step.
import type { TestPlanV2Criterion } from './records/plans.ts';
import type { CriterionResult, StepStatus } from './records/runs.ts';

/** Only a check that says so itself does no more than warn. */
export const isStrict = ({ strict }: Pick<TestPlanV2Criterion, 'strict'>): boolean => strict !== false;

/** Of several statuses for one step the one with the highest number counts. */
export const STEP_STRICTNESS: Readonly<Record<StepStatus, number>> = {
  passed: 0,
  skipped: 1,
  warning: 2,
  failed: 3,
};

type Grade = Pick<CriterionResult, 'passed' | 'unauthored'> & Pick<TestPlanV2Criterion, 'strict'>;

/** A failed step stays failed, whatever its checks say, and a passed one is only as good as they are. */
export function deriveStepStatusFromCriteria(
  reported: StepStatus,
  grades: readonly Grade[] | undefined,
): StepStatus {
  if (reported === 'failed' || reported === 'skipped') return reported;
  const missed = (grades ?? []).filter(({ passed, unauthored }) => !passed && !unauthored);
  if (missed.some(isStrict)) return 'failed';
  return missed.length > 0 ? 'warning' : reported;
}
