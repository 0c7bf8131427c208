// A model that forgets to begin a verify step has often looked all the same. To look again later would show another page.
import { wasSeen } from '../evidence/observations.ts';
import type { Look, PlanRun, StepFacts } from '../planRun.ts';
import { type Deed, deedsIn, speaksOf, textOfStep } from './deeds.ts';
import { needsNoDeed, onlyOpensApp } from './passiveSteps.ts';

const PICTURE = /^(?:full_page_screenshot|(?:mobile_)?screenshot|snapshot)$/;

/** Gives verify steps, up to this one, the pages that were seen between the steps around them. */
export function findForgottenLooks(run: PlanRun, last = Number.POSITIVE_INFINITY): void {
  const open = run.steps.filter(
    ({ index, isVerify, isObserved, isSkipped }) => index <= last && isVerify && !isObserved && !isSkipped,
  );
  if (open.length === 0) return;
  const deeds = deedsByStep(run);
  for (const step of open) {
    const seen = looksBetween(run, step, deeds).filter(look => wasSeen(run, look));
    if (seen.length === 0) continue;
    // Those from before the action that it checks go.
    step.looks.splice(0, step.looks.length, ...seen);
    step.wasShown = true;
    step.isObserved = seen.some(({ actionName }) => PICTURE.test(actionName));
  }
}

/** In the order of the plan: a "Next" that three steps want clicked is for one after the other. */
function deedsByStep(run: PlanRun): Map<StepFacts, Deed[]> {
  const actions = run.steps.filter(step => {
    const text = textOfStep(run, step);
    return !step.isVerify && !step.isSkipped && !needsNoDeed(text) && !onlyOpensApp(text);
  });
  const rest = [...deedsIn(run)];
  return new Map(
    actions.map((step, position) => {
      const next = actions[position + 1];
      const first = rest.findIndex(deed => speaksOf(run, step, deed));
      if (first < 0) return [step, []];
      const isOver = (deed: Deed, index: number) =>
        index > first && (!speaksOf(run, step, deed) || (next !== undefined && speaksOf(run, next, deed)));
      const end = rest.findIndex(isOver);
      return [step, rest.splice(0, end < 0 ? rest.length : end).slice(first)];
    }),
  );
}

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
