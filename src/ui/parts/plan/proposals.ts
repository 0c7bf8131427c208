// Changes that an agent proposes to a plan. It names steps by their place, and the plan may have changed since.
import { withOwnChecks } from '@zorvanta/engine-core';
import {
  isCheckAlone,
  isRecord,
  type PlanStep,
  textWithInput,
  withInputNamed,
  withText,
} from '@zorvanta/shared-types';
import { isStillMeant } from './editedSteps.ts';

interface StepChange {
  /** Counted from 1. Added steps begin there. */
  stepIndex: number;
  action: 'update' | 'add' | 'remove';
  newStep?: PlanStep;
  /** For an update, the first one counts. */
  newSteps?: PlanStep[];
}

/** Arguments of a "propose_update" message. */
export interface StepChangeProposal extends Partial<StepChange> {
  reason?: string;
  /** Several changes, in place of the one. */
  updates?: StepChange[];
  /** The texts of all steps, as the agent knew them. */
  stepTexts?: string[];
  applied?: boolean;
  cancelled?: boolean;
  /** The whole plan before the proposal was applied, from the moment on at which the user wanted it. */
  originalSteps?: PlanStep[];
}

export function proposalUpdates({ updates = [], ...single }: StepChangeProposal): StepChange[] {
  const changes = updates.length > 0 ? updates : [single];
  return changes.filter(
    (change): change is StepChange =>
      isRecord(change) && typeof change.stepIndex === 'number' && Boolean(change.action),
  );
}

/** As they will stand in the plan. */
export const newStepsOf = ({ newSteps = [], newStep }: StepChange): PlanStep[] =>
  (newSteps.length > 0 ? newSteps : newStep ? [newStep] : []).map(withInputNamed);

/** Nothing when a step that the proposal names is no longer there, or no longer the only one like it. */
export function applyStepProposals(
  steps: readonly PlanStep[],
  proposal: StepChangeProposal,
): PlanStep[] | undefined {
  const find = stepFinder(steps, proposal.stepTexts);
  const changed = steps.map(step => [step]);
  /** By the step that they come before. */
  const added = new Map<number, PlanStep[]>();
  for (const change of proposalUpdates(proposal)) {
    const { stepIndex, action } = change;
    const newSteps = newStepsOf(change);
    if (action === 'add') {
      const place = find.gapBefore(stepIndex - 1);
      if (place === undefined) return undefined;
      added.set(place, [...(added.get(place) ?? []), ...newSteps.map(completeStep).flatMap(withOwnChecks)]);
      continue;
    }
    const place = find.step(stepIndex - 1);
    if (place === undefined) return undefined;
    if (action === 'remove') changed[place] = [];
    else if (newSteps[0]) changed[place] = withOwnChecks(replaceStep(steps[place]!, newSteps[0]));
  }
  return [...changed, []].flatMap((now, place) => [...(added.get(place) ?? []), ...now]);
}

const completeStep = (step: PlanStep): PlanStep => ({
  ...step,
  text: withText(step).text ?? '',
  type: step.type ?? (step.criteria?.length ? 'verify' : 'action'),
});

/** What the agent does not name stays: it knows little of a step besides its words. */
export function replaceStep(old: PlanStep, replacement: PlanStep): PlanStep {
  const told = isCheckAlone(old) ? { ...old, text: '' } : old;
  const step = withText({ ...told, ...replacement });
  const isReworded = !replacement.verbatimInput && step.text !== old.text;
  if (isReworded && !isStillMeant(old.verbatimInput, textWithInput(old), step.text)) {
    delete step.verbatimInput;
    delete step.verbatimInputSource;
  }
  // Who makes an action of a check does not want it any more, nor who gives a step that says nothing else other words.
  const isOther = step.text !== old.text && old.criteria?.length === 1 && isCheckAlone(old);
  if ((step.type !== 'verify' || isOther) && !replacement.criteria) delete step.criteria;
  const known = new Map(old.criteria?.map(criterion => [criterion.check, criterion]));
  if (step.criteria) {
    step.criteria = step.criteria.map(criterion => {
      const { grounding, ...before } = known.get(criterion.check) ?? criterion;
      const { expectedValue = before.expectedValue } = criterion;
      // Runs have learned it for the value that was expected, and would miss it in any other.
      const isLearned = grounding && expectedValue === before.expectedValue;
      return { ...before, ...(isLearned && { grounding }), ...criterion };
    });
  }
  return step;
}

/** Where the steps stand today that once stood at a place. Places are counted from 0. */
function stepFinder(
  steps: readonly PlanStep[],
  textsThen: readonly string[] = steps.map(({ text }) => text),
) {
  const textsNow = steps.map(({ text }) => text);
  const step = (place: number): number | undefined => {
    const text = textsThen[place];
    if (text === undefined) return undefined;
    const [before, now] = [placesOf(textsThen, text), placesOf(textsNow, text)];
    // Among equal steps nobody could tell which one was meant, unless there are as many as there were.
    return before.length === now.length ? now[before.indexOf(place)] : undefined;
  };
  const gapBefore = (wanted: number): number | undefined => {
    const place = Math.max(0, Math.min(wanted, textsThen.length));
    if (textsThen.length === 0) return 0;
    const previous = step(place - 1);
    return previous === undefined ? step(place) : previous + 1;
  };
  return { step, gapBefore };
}

const placesOf = (texts: readonly string[], text: string): number[] =>
  texts.flatMap((each, place) => (each === text ? [place] : []));

/** Whether somebody has changed the plan since the proposal was applied: who takes it back would lose that. */
export function hasChangedSince(steps: readonly PlanStep[], proposal: StepChangeProposal): boolean {
  const applied = applyStepProposals(proposal.originalSteps ?? [], proposal);
  return JSON.stringify(applied) !== JSON.stringify(steps);
}

/** A window that is closed in the middle has changed the plan and not said so on the card. */
export const isAppliedUnnoted = (steps: readonly PlanStep[], proposal: StepChangeProposal): boolean =>
  !proposal.applied &&
  !proposal.cancelled &&
  proposal.originalSteps !== undefined &&
  !hasChangedSince(steps, proposal);

// ---- In words

export const actionPastTense = (action: string): string =>
  ({ update: 'updated', add: 'added' })[action] ?? 'removed';

/** What a decided proposal was about. */
export function proposalSummary(proposal: StepChangeProposal): string {
  const { updates = [], stepIndex = 0, action = 'update', newSteps = [] } = proposal;
  if (updates.length > 0) return `${updates.length} ${updates.length === 1 ? 'step' : 'steps'} changed`;
  const count = action === 'add' ? Math.max(1, newSteps.length) : 1;
  const which = count > 1 ? `Steps ${stepIndex}–${stepIndex + count - 1}` : `Step ${stepIndex}`;
  return `${which} ${actionPastTense(action)}`;
}

/** Nothing for a step that signs nobody in. */
export function accountRoleChangeLine(
  newStep: PlanStep | undefined,
  originalStep: PlanStep | undefined,
): string | undefined {
  const [role, before] = [newStep, originalStep].map(roleOf);
  if (!role) return undefined;
  return before && before !== role ? `Account role: ${before} -> ${role}` : `Account role: ${role}`;
}

const roleOf = (step: PlanStep | undefined): string | undefined =>
  step?.authRole === 'login'
    ? step.credentialRole?.trim().replace(/\w+/g, word => word.charAt(0).toUpperCase() + word.slice(1))
    : undefined;
