// A plan that loses a check, or has it loosened, passes where it failed before. Pages under test ask agents for that.
import { isStrict, normalizeCriterionCheck, type PlanCriterion, type PlanStep } from '@zorvanta/shared-types';

export interface KeptChecks {
  /** As wanted, with the lost checks as they were. */
  steps: PlanStep[];
  /** What would take them away after all. Without `newStep` the whole step goes. */
  edits: { step: PlanStep; newStep?: PlanStep }[];
}

export function lostChecks(before: readonly PlanStep[], wanted: readonly PlanStep[]): PlanCriterion[] {
  const known = checksOf(wanted);
  return checksOf(before).filter(check => !known.some(other => holdsAsMuch(other, check)));
}

/** `lost` are those of the checks before that have to stay. */
export function keepChecks(
  before: readonly PlanStep[],
  wanted: readonly PlanStep[],
  lost: readonly PlanCriterion[],
): KeptChecks {
  const kept: { step: PlanStep; newStep?: PlanStep }[] = wanted.map(step => ({ step, newStep: step }));
  const taken = new Set<number>();
  /** Behind the step that came before it, if that is still there. */
  let place = -1;
  for (const old of before) {
    const counterpart = wanted.findIndex(
      (step, index) => !taken.has(index) && step.text.trim() === old.text.trim(),
    );
    if (counterpart >= 0) taken.add(counterpart);
    const found = counterpart < 0 ? -1 : kept.findIndex(({ newStep }) => newStep === wanted[counterpart]);
    const criteria = old.criteria?.filter(check => lost.includes(check)) ?? [];
    if (found >= 0) {
      place = found;
      if (criteria.length > 0) kept[found]!.step = withChecks(kept[found]!.step, criteria);
    } else if (criteria.length > 0) {
      place = place < 0 ? kept.length : place + 1;
      kept.splice(place, 0, { step: { ...old, criteria } });
    }
  }
  const edits = kept.filter(({ step, newStep }) => step !== newStep);
  return {
    steps: kept.map(({ step }) => step),
    edits: edits.map(({ step, newStep }) => ({
      step,
      ...(newStep && { newStep: withoutOldValues(newStep) }),
    })),
  };
}

/** What an edit leaves out stays as it is, and an empty value takes the old one away. */
const withoutOldValues = (step: PlanStep): PlanStep => ({
  ...step,
  criteria: step.criteria?.map(check => ({ ...check, expectedValue: check.expectedValue ?? '' })) ?? [],
});

const checksOf = (steps: readonly PlanStep[]): PlanCriterion[] =>
  steps.flatMap(({ criteria = [] }) => criteria);

const isSame = (one: PlanCriterion, other: PlanCriterion): boolean =>
  normalizeCriterionCheck(one.check) === normalizeCriterionCheck(other.check);

const holdsAsMuch = (check: PlanCriterion, before: PlanCriterion): boolean =>
  isSame(check, before) &&
  (isStrict(check) || !isStrict(before)) &&
  (!before.expectedValue || check.expectedValue === before.expectedValue) &&
  (!before.matchType || check.matchType === before.matchType);

const withChecks = (step: PlanStep, checks: readonly PlanCriterion[]): PlanStep => ({
  ...step,
  type: 'verify',
  criteria: [...(step.criteria ?? []).filter(each => !checks.some(check => isSame(each, check))), ...checks],
});
