// A model that forgets to begin a verify step has often looked all the same. To look again later would show another page.
// One that begins it too early has looked at what was there before the action that the step checks.
import { actionsOf } from '../../contracts/actionKinds.ts';
import { wasSeen } from '../evidence/observations.ts';
import type { Look, PlanRun, StepFacts } from '../planRun.ts';
import { type Deed, deedsIn, deedsUnder, speaksOf, textOfStep, wasAnsweredBefore } from './deeds.ts';
import { needsNoDeed, onlyOpensApp } from './passiveSteps.ts';

const PICTURES = actionsOf('look');

/** Gives verify steps, up to this one, the pages that were seen between the steps around them. */
export function findForgottenLooks(run: PlanRun, last = Number.POSITIVE_INFINITY): void {
  const open = run.steps.filter(
    step =>
      step.index <= last &&
      step.isVerify &&
      !step.isSkipped &&
      (!step.isObserved || wasBegunTooEarly(run, step)),
  );
  if (open.length === 0) return;
  const deeds = deedsByStep(run);
  for (const step of open) {
    // Who begins a step now may have looked already, but not before the last action.
    const isOutdated = ({ epoch }: Look) => step.index === last && epoch < run.epoch;
    const seen = looksBetween(run, step, deeds).filter(look => wasSeen(run, look) && !isOutdated(look));
    if (seen.length === 0) continue;
    // Those from before the action that it checks go.
    step.looks.splice(0, step.looks.length, ...seen);
    step.wasShown = true;
    step.isObserved = seen.some(({ actionName }) => PICTURES.has(actionName));
  }
}

/** "Open the menu and check it": the page that the click left is often the only one that shows the menu. */
export function addPagesOfOwnDeeds(run: PlanRun): void {
  for (const step of run.steps.filter(({ isVerify, isSkipped }) => isVerify && !isSkipped)) {
    const left = ownDeeds(run, step)
      .map(({ looks }) => run.looks[looks - 1])
      .filter(look => look?.step === step.index);
    if (left.length === 0) continue;
    const seen = new Set([...step.looks, ...left]);
    step.looks.splice(0, step.looks.length, ...run.looks.filter(look => seen.has(look)));
  }
}

/** Where the next action's marker was forgotten, only those before it. */
function ownDeeds(run: PlanRun, step: StepFacts): Deed[] {
  const deeds = deedsUnder(run, step);
  const next = run.steps.slice(step.index).find(({ isVerify }) => !isVerify);
  if (!next || deedsUnder(run, next).length > 0) return deeds;
  const end = deeds.findIndex(deed => speaksOf(run, next, deed));
  return deeds.slice(0, Math.max(0, end));
}

/** The action before it was only carried out under its own marker, behind pages that speak for it. */
function wasBegunTooEarly(run: PlanRun, step: StepFacts): boolean {
  const late = deedsUnder(run, step);
  const before = run.steps.slice(0, step.index - 1).findLast(({ isVerify }) => !isVerify);
  if (late.length === 0 || !before || deedsUnder(run, before).length > 0) return false;
  const deed = late.find(each => speaksOf(run, before, each));
  return deed !== undefined && step.looks.some(look => run.looks.indexOf(look) < deed.looks - 1);
}

/** In the order of the plan: a "Next" that three steps want clicked is for one after the other. */
function deedsByStep(run: PlanRun): Map<StepFacts, Deed[]> {
  const actions = run.steps.filter(step => {
    const text = textOfStep(run, step);
    const isLeft = step.isVerify || step.isSkipped || wasAnsweredBefore(run, step);
    return !isLeft && !needsNoDeed(text) && !onlyOpensApp(text);
  });
  const rest = [...deedsIn(run)];
  return new Map(
    actions.map((step, position) => {
      const next = actions[position + 1];
      const first = rest.findIndex(deed => isFor(run, step, deed));
      if (first < 0) return [step, []];
      // Who has marked the next step as well has done for this one what went under its own marker.
      const isMarked = next && deedsUnder(run, next).some(deed => isFor(run, next, deed));
      const isOfNext = (deed: Deed) =>
        next !== undefined && isFor(run, next, deed) && !(isMarked && deed.step === step);
      const isOver = (deed: Deed, index: number) =>
        index > first && (!isFor(run, step, deed) || isOfNext(deed));
      const end = rest.findIndex(isOver);
      return [step, rest.splice(0, end < 0 ? rest.length : end).slice(first)];
    }),
  );
}

/** A control without a name may be any, so there the marker counts. */
const isFor = (run: PlanRun, step: StepFacts, deed: Deed): boolean =>
  speaksOf(run, step, deed) || (deed.isNameless && deed.step === step);

function looksBetween(run: PlanRun, { index }: StepFacts, deeds: ReadonlyMap<StepFacts, Deed[]>): Look[] {
  const [before, after] = [
    run.steps.slice(0, index - 1).findLast(step => deeds.has(step)),
    run.steps.slice(index).find(step => deeds.has(step)),
  ];
  const done = before && deeds.get(before)!.at(-1);
  if (before && !done) return [];
  const next = after && deeds.get(after)![0];
  // The page that an action leaves is booked before the action.
  return run.looks.slice(done ? done.looks - 1 : 0, next ? next.looks - 1 : undefined);
}
