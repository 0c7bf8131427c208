// A model that changes a plan writes all its steps again, and leaves out much that it did not mean to take away.
import {
  type FileAsset,
  normalizeCriterionCheck,
  type PlanStep,
  type TestPlanV2Criterion,
} from '@zorvanta/shared-types';
import { keepFiles } from './planFileAssets.ts';

/**
 * The steps as written, with everything that steps of the same text had before and that was left out. `attached` are files of
 * the user that may take the place of earlier ones.
 */
export function keepStoredFields(
  written: readonly PlanStep[],
  earlier: readonly PlanStep[],
  attached: readonly FileAsset[] = [],
): PlanStep[] {
  const claim = claimOnce(earlier);
  const kept = written.map(step => {
    const before = claim(({ text }) => isSameText(text, step.text));
    const criteria = step.criteria?.length
      ? step.criteria.map(criterion => keepLearned(criterion, before?.criteria))
      : before?.criteria;
    return { ...before, ...step, ...(criteria && { criteria }) };
  });
  return keepFiles(kept, earlier, attached);
}

/** What runs have learned for a check holds as long as the same value is expected. An empty one takes it away. */
function keepLearned(
  criterion: TestPlanV2Criterion,
  earlier: readonly TestPlanV2Criterion[] = [],
): TestPlanV2Criterion {
  const check = normalizeCriterionCheck(criterion.check);
  const before = earlier.find(each => normalizeCriterionCheck(each.check) === check);
  const { expectedValue = before?.expectedValue, ...rest } = criterion;
  if (before && expectedValue === before.expectedValue) return { ...before, ...rest };
  return expectedValue ? { ...rest, expectedValue } : rest;
}

/** Each earlier step is given back once at most, so that equal steps get the fields of equal steps in order. */
function claimOnce(steps: readonly PlanStep[]) {
  const left = [...steps];
  return (fits: (step: PlanStep) => boolean): PlanStep | undefined => {
    const index = left.findIndex(fits);
    return index < 0 ? undefined : left.splice(index, 1)[0];
  };
}

const isSameText = (one = '', other = ''): boolean => one.trim() !== '' && one.trim() === other.trim();

/**
 * Steps that are gone, with nothing that could stand for them: a model that was asked to change one step may write no more
 * than that one. Checks are looked after by themselves.
 */
export function droppedSteps(written: readonly PlanStep[], earlier: readonly PlanStep[]): PlanStep[] {
  const claim = claimOnce(written);
  const gone = earlier.filter(before => !claim(({ text }) => isSameText(text, before.text)));
  const dropped = gone.filter(step => !hasCriteria(step));
  return gone.length > written.length - (earlier.length - gone.length) ? dropped : [];
}

// ---- A draft that lost all its checks

/** One lost check may be meant; all of them at once never are. */
export function isTotalCriteriaStrip(current: readonly PlanStep[], earlier: readonly PlanStep[]): boolean {
  return earlier.some(hasCriteria) && !current.some(hasCriteria);
}

/** Steps without checks get those of the earlier steps with the same text. */
export function carryOverUnchangedCriteria(
  current: readonly PlanStep[],
  earlier: readonly PlanStep[],
): PlanStep[] {
  const claim = claimOnce(earlier.filter(hasCriteria));
  return current.map(step => {
    if (hasCriteria(step)) return step;
    const criteria = claim(({ text }) => isSameText(text, step.text))?.criteria;
    return criteria ? { ...step, criteria: structuredClone(criteria) } : step;
  });
}

const hasCriteria = ({ criteria }: PlanStep): boolean => Boolean(criteria?.length);
