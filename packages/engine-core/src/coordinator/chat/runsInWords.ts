// How saved plans fared, for the user.
import {
  isDecisive,
  LAYOUT_SIZES,
  type LayoutPreset,
  type RunVerdict,
  runVerdict,
} from '@zorvanta/shared-types';
import type { ChildState, EndedRun } from '../../contracts/coordinator.ts';

export const verdictOf = (run: EndedRun): RunVerdict => run.verdict ?? runVerdict(run);

/** Of a run in the plan's own place and size. */
export const labelOfRun = (planTitle: string): string => `Run: ${planTitle}`.slice(0, 60);

export const nameOfPlan = ({ label }: ChildState): string => label.replace(/^Run: /, '');

/** Of earlier runs, perhaps weeks ago: whoever reads it beside a new test has to know that this was not part of it. */
export const tellStillFailing = (runs: readonly ChildState[]): string =>
  runs.length > 0
    ? `Saved plans failed earlier, and have not passed since: ${runs.map(nameOfPlan).join(', ')}.`
    : '';

const isDecided = ({ run }: ChildState): boolean => run !== undefined && isDecisive(verdictOf(run));

/** An app that moves to another port of its machine is still that one, and staging is not production. */
const hostOf = ({ run }: ChildState): string => URL.parse(run?.startUrl ?? '')?.hostname ?? '';

/**
 * The same plan in the same place, and in the same size, which the label names. Whatever came to no verdict takes the place of
 * none.
 */
export const isRepeatedBy = (earlier: ChildState, later: ChildState): boolean =>
  earlier.type === 'runner' &&
  earlier.planId === later.planId &&
  earlier.label === later.label &&
  (!hostOf(earlier) || !hostOf(later) || hostOf(earlier) === hostOf(later)) &&
  (isDecided(later) || !isDecided(earlier));

const NO_VERDICT = 'came to no verdict';
const OUTCOMES: Partial<Record<RunVerdict, string>> = {
  pass: 'passed',
  warned: 'passed with warnings',
  fail: 'failed',
};

export function describeRuns(runners: readonly ChildState[], layout?: LayoutPreset): string {
  const outcomes = Map.groupBy(runners, ({ run }) => (run && OUTCOMES[verdictOf(run)]) || NO_VERDICT);
  const count = (outcome: string, isNamed = true) => {
    const those = outcomes.get(outcome) ?? [];
    const names = new Set(those.map(nameOfPlan));
    return those.length > 0
      ? `${those.length} ${outcome}${isNamed ? ` (${[...names].join(', ')})` : ''}`
      : [];
  };
  const parts = [
    count('passed', false),
    count('passed with warnings'),
    count('failed'),
    count(NO_VERDICT),
  ].flat();
  // Not every plan names its address, and people release what stands at one.
  const places = new Set(runners.flatMap(({ run }) => URL.parse(run?.startUrl ?? '')?.host || []));
  const app = places.size > 0 ? ` App under test: ${[...places].join(', ')}.` : '';
  const { width, height } = layout ? LAYOUT_SIZES[layout] : {};
  return `Saved plans: ${parts.join(', ')}.${app}${width ? ` Tested at ${width}×${height}.` : ''}`;
}
