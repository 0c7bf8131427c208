// A plan that loses a check, or has it loosened, passes where it failed before. Pages under test ask agents for that.
import { isStrict, matchInOrder, type PlanCriterion, type PlanStep } from '@zorvanta/shared-types';
import { normalizedEquals, normalizeForProvenance } from './verbatimText.ts';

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
  const places = placesOf(before, wanted);
  const kept: { step: PlanStep; newStep?: PlanStep }[] = wanted.map(step => ({ step, newStep: step }));
  /** By the place of the wanted step that they come before. */
  const returned = Map.groupBy(
    before.flatMap((old, index) => {
      const criteria = old.criteria?.filter(check => lost.includes(check)) ?? [];
      const place = places[index]!;
      if (criteria.length === 0) return [];
      if (place < 0) return { step: { ...old, criteria }, place: placeOf(index, before, wanted, places) };
      kept[place]!.step = withChecks(kept[place]!.step, criteria);
      return [];
    }),
    ({ place }) => place,
  );
  const all = [...kept, undefined].flatMap((each, place) => [
    ...(returned.get(place) ?? []).map(({ step }): (typeof kept)[number] => ({ step })),
    ...(each ? [each] : []),
  ]);
  const edits = all.filter(({ step, newStep }) => step !== newStep);
  return {
    steps: all.map(({ step }) => step),
    edits: edits.map(({ step, newStep }) => ({
      step,
      ...(newStep && { newStep: withoutOldValues(newStep) }),
    })),
  };
}

/** Where the steps stand now. Of those that read the same, only their order tells which is which. Any other may have been moved. */
function placesOf(before: readonly PlanStep[], wanted: readonly PlanStep[]): number[] {
  const textsOf = (steps: readonly PlanStep[]) => steps.map(({ text }) => normalizeForProvenance(text));
  const [old, now] = [textsOf(before), textsOf(wanted)];
  const inOrder = matchInOrder(old, now);
  const isOnlyOne = (text: string) => old.indexOf(text) === old.lastIndexOf(text);
  return old.map((text, index) => inOrder.get(index) ?? (isOnlyOne(text) ? now.indexOf(text) : -1));
}

/**
 * What leads to a check may have new words, and in front of that it could not be met. So it comes to the look that stands for
 * its own, or else behind as many deeds as before, from the last step on that is still there.
 */
function placeOf(
  index: number,
  before: readonly PlanStep[],
  wanted: readonly PlanStep[],
  places: readonly number[],
): number {
  const last = places.findLastIndex((place, other) => other < index && place >= 0);
  const start = (places[last] ?? -1) + 1;
  const next = places.findIndex((place, other) => other > index && place >= start);
  // What stands now between the two neighbours that are still there, what stood there, and what of that led to the check.
  const now = wanted.slice(start, places[next]);
  const then = before.slice(last + 1, next < 0 ? undefined : next);
  const lead = before.slice(last + 1, index);

  const looks = now.filter(isLook);
  const own = looks.length === then.filter(isLook).length && looks[lead.filter(isLook).length];
  if (own) return start + now.indexOf(own);
  const behindDeeds = [0, ...now.flatMap((step, place) => (isLook(step) ? [] : place + 1))];
  return start + (behindDeeds[lead.filter(step => !isLook(step)).length] ?? now.length);
}

const isLook = ({ type }: PlanStep): boolean => type === 'verify';

/** What an edit leaves out stays as it is, and an empty value takes the old one away. */
const withoutOldValues = (step: PlanStep): PlanStep => ({
  ...step,
  criteria: step.criteria?.map(check => ({ ...check, expectedValue: check.expectedValue ?? '' })) ?? [],
});

const checksOf = (steps: readonly PlanStep[]): PlanCriterion[] =>
  steps.flatMap(({ criteria = [] }) => criteria);

/** Models write the quotation marks of a plan in their own way. */
const isSame = (one: PlanCriterion, other: PlanCriterion): boolean =>
  normalizedEquals(one.check, other.check);

const holdsAsMuch = (check: PlanCriterion, before: PlanCriterion): boolean =>
  isSame(check, before) &&
  (isStrict(check) || !isStrict(before)) &&
  (!before.expectedValue || normalizedEquals(check.expectedValue ?? '', before.expectedValue)) &&
  (!before.matchType || check.matchType === before.matchType);

const withChecks = (step: PlanStep, checks: readonly PlanCriterion[]): PlanStep => ({
  ...step,
  type: 'verify',
  criteria: [...(step.criteria ?? []).filter(each => !checks.some(check => isSame(each, check))), ...checks],
});
