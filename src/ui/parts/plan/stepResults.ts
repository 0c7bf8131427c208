// Which result of a run belongs to which step of its plan. The plan may have changed since.
import { movedTo, resolveSavedPlanInitialUrl } from '@zorvanta/engine-core';
import {
  deedOf,
  displayedStepStatus,
  matchInOrder,
  type PlanStep,
  STEP_STRICTNESS,
  type TestPlanV2StepResult,
} from '@zorvanta/shared-types';

export type StepResultMap = ReadonlyMap<number, TestPlanV2StepResult>;

/**
 * By the step's place in the plan, from 0. Steps may have been added, moved and edited since: a result goes with its step.
 * A pass says nothing of a step that expects something else now, and a failure is shown whatever has become of its words.
 */
export function mapStepResultsToSteps(
  steps: readonly PlanStep[],
  results: readonly TestPlanV2StepResult[] = [],
): StepResultMap {
  const placed = new Map<number, TestPlanV2StepResult>();
  const put = (result: TestPlanV2StepResult, place = -1) => {
    const isFree = place in steps && !placed.has(place);
    if (isFree) placed.set(place, result);
    return isFree;
  };
  const ordered = inOrder(results);
  const textOf = ({ step }: TestPlanV2StepResult) => step?.text;
  const [told, wordless] = [ordered.filter(textOf), ordered.filter(result => !textOf(result))];
  const texts = steps.map(({ text }) => text);
  const atOldPlace = new Map(
    told.flatMap((result, from): [number, number][] => {
      const place = placeOf(result) ?? -1;
      return texts[place] === textOf(result) ? [[from, place]] : [];
    }),
  );
  const inSameOrder = matchInOrder(
    told.map(result => textOf(result)!),
    texts,
  );
  // A run may leave single actions out, and only the number tells which of two steps with the same words it did.
  const stayed = atOldPlace.size >= inSameOrder.size ? atOldPlace : inSameOrder;
  for (const [from, to] of stayed) put(told[from]!, to);
  for (const result of wordless) put(result, placeOf(result) ?? results.indexOf(result));
  for (const result of told.filter((_, place) => !stayed.has(place))) {
    const isFound = put(
      result,
      texts.findIndex((text, place) => text === textOf(result) && !placed.has(place)),
    );
    if (!isFound && !hasPassed(result)) put(result, placeOf(result));
  }
  return new Map(
    [...placed].filter(
      ([place, result]) =>
        !isOutdatedPass(steps[place]!, result) && !(hasPassed(result) && isMoved(placed, place)),
    ),
  );
}

/** Whether the step has come before or behind an action since the run: the app was in another state when it ran. */
function isMoved(placed: StepResultMap, place: number): boolean {
  const result = placed.get(place)!;
  const ranAt = placeOf(result);
  return Array.from(placed).some(([otherPlace, other]) => {
    const otherRanAt = placeOf(other);
    if (ranAt === undefined || otherRanAt === undefined || !other.step) return false;
    const isAction = other.step.type !== 'verify' && other.step.text !== result.step?.text;
    return isAction && otherRanAt < ranAt !== otherPlace < place;
  });
}

const hasPassed = (result: TestPlanV2StepResult): boolean => displayedStepStatus(result) === 'passed';

const isOutdatedPass = (step: PlanStep, result: TestPlanV2StepResult): boolean =>
  hasPassed(result) && result.step !== undefined && expectationsOf(result.step) !== expectationsOf(step);

/** Whether a step says something else than when it ran. How it signs in may change without that. */
export const isRewritten = (ran: PlanStep, step: PlanStep): boolean =>
  ran.type !== 'setup' && (deedOf(ran) !== deedOf(step) || expectationsOf(ran) !== expectationsOf(step));

const expectationsOf = ({ criteria = [] }: PlanStep): string =>
  JSON.stringify(criteria.map(({ check, expectedValue }) => [check, expectedValue]));

/**
 * Whether the results are those of other steps. A run may leave single actions out, and may sign in with another account.
 * One that has failed need not have come to the end.
 */
export function hasPlanChangedSince(
  allSteps: readonly PlanStep[],
  stepResults: readonly TestPlanV2StepResult[] = [],
  mayEndEarly = false,
): boolean {
  const results = inOrder(stepResults);
  if (results.length === 0 || results.some(({ step }) => !step)) return false;
  const placed = mapStepResultsToSteps(allSteps, results);
  const steps = mayEndEarly ? allSteps.slice(0, Math.max(...placed.keys()) + 1) : allSteps;
  const kept = new Set(placed.values());
  if (results.some(result => result.step!.type !== 'setup' && !kept.has(result))) return true;
  if (
    Array.from(placed).some(
      ([place, { step }]) => isMoved(placed, place) || isRewritten(step!, steps[place]!),
    )
  )
    return true;
  const isCheck = ({ type, criteria = [] }: PlanStep) => type === 'verify' || criteria.length > 0;
  if (steps.some((step, place) => isCheck(step) && !placed.has(place))) return true;
  // By its first pass a plan learns to look whether anybody is signed in. That makes no other plan of it.
  const added = steps.flatMap(({ authRole }, place) =>
    placed.has(place) || authRole === 'probe' ? [] : place,
  );
  // A run that tells of all its steps knew no others.
  if (stepsAsExecuted(results).length > 0) return added.length > 0;
  const leftOut = Math.max(...results.map(({ stepIndex }) => stepIndex)) - results.length;
  const last = Math.max(...placed.keys());
  return added.filter(place => place < last).length > leftOut;
}

/** As a run elsewhere has carried them out: on staging, the app has another address in each of them. */
export function stepsAt(place: string | undefined, steps: readonly PlanStep[]): readonly PlanStep[] {
  const own = URL.parse(resolveSavedPlanInitialUrl(undefined, { steps: [...steps] }) ?? '');
  const there = URL.parse(place ?? '');
  return own && there ? movedTo(steps, own, there) : steps;
}

/** Older results may lack their number. */
const placeOf = ({ stepIndex }: Partial<TestPlanV2StepResult>): number | undefined =>
  typeof stepIndex === 'number' ? stepIndex - 1 : undefined;

const strictness = (result: TestPlanV2StepResult): number => STEP_STRICTNESS[displayedStepStatus(result)];

/** Each step once. A model may report one twice, and for the run the worse news counts. */
function inOrder(results: readonly TestPlanV2StepResult[]): TestPlanV2StepResult[] {
  const worst = new Map<unknown, TestPlanV2StepResult>();
  for (const result of results) {
    const key = placeOf(result) ?? result;
    const known = worst.get(key);
    if (!known || strictness(result) > strictness(known)) worst.set(key, result);
  }
  return [...worst.values()].sort((a, b) => (placeOf(a) ?? Infinity) - (placeOf(b) ?? Infinity) || 0);
}

/** Empty when the results do not tell of a whole run. */
export function stepsAsExecuted(results: readonly TestPlanV2StepResult[]): PlanStep[] {
  const ordered = inOrder(results);
  const isWhole = ordered.every((result, place) => placeOf(result) === place && result.step);
  return isWhole ? ordered.map(({ step }) => step!) : [];
}

export interface DisplayedSteps {
  steps: PlanStep[];
  /** They are the steps of the run, and not those of the plan as it is now. */
  asExecuted: boolean;
  /** The run ended before anything was graded. */
  synthesized: boolean;
}

export function resolveDisplayedSteps(
  planSteps: readonly PlanStep[] = [],
  results: readonly TestPlanV2StepResult[] = [],
): DisplayedSteps {
  const synthesized = results.length > 0 && results.every(result => result.synthesized);
  const executed = stepsAsExecuted(results);
  // The verdict counts the steps as they were.
  const isOther = executed.length >= planSteps.length || hasPlanChangedSince(planSteps, results, true);
  if (executed.length > 0 && isOther) {
    return { steps: executed, asExecuted: true, synthesized };
  }
  const steps = planSteps.length > 0 ? [...planSteps] : inOrder(results).flatMap(({ step }) => step ?? []);
  return { steps, asExecuted: false, synthesized };
}
