import { type PlanItem, textOf } from '@zorvanta/engine-core';
import { isRecord } from '@zorvanta/shared-types';
import { listOfAreas } from '../scope/scopeApproval.ts';

export interface PlannedStep {
  action: string;
  expected: string;
}

/** One plan of a plan card. What agents know of it besides stays on it. */
export interface PlanCheckpointData extends Partial<Omit<PlanItem, 'area'>> {
  area: string;
  /** Of a plan without a focus. */
  steps: PlannedStep[];
  crawler_observations?: { url?: string; elements?: string[]; notes?: string };
}

/** Older cards hold a single plan, without a list. */
export function readPlans(data: unknown): PlanCheckpointData[] {
  if (!isRecord(data)) return [];
  const plans = Array.isArray(data.plans) ? data.plans : [{ ...data, steps: data.steps ?? data.edge_cases }];
  return plans.filter(isRecord).map(({ focus, steps, ...plan }) => ({
    ...plan,
    area: textOf(plan.area),
    ...(focus !== undefined && { focus: [focus].flat().map(String) }),
    steps: Array.isArray(steps)
      ? steps.map(readStep).filter(({ action, expected }) => action || expected)
      : [],
  }));
}

/** As agents read it: goals are all that they get of a plan. */
export function toPlanItem({ steps, crawler_observations: _seen, ...plan }: PlanCheckpointData): PlanItem {
  const {
    url = '',
    focus = steps.map(({ action, expected }) => [action, expected].filter(Boolean).join(' → ')),
  } = plan;
  return { ...plan, url, focus };
}

export const hasFocus = ({ focus = [] }: PlanCheckpointData): boolean => focus.length > 0;

function readStep(step: unknown): PlannedStep {
  if (isRecord(step)) return { action: textOf(step.action), expected: textOf(step.expected) };
  const [action = '', ...expected] = textOf(step).split(/→|->/);
  return { action: action.trim(), expected: expected.join('').trim() };
}

export function approvalOfPlans(plans: readonly PlanCheckpointData[]): string {
  const areas = listOfAreas(plans.map(({ area }) => area));
  return areas ? `Approved. Only test these areas: ${areas}` : 'Approved.';
}
