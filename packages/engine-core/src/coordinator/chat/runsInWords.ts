// How saved plans fared, for the user.
import {
  isDecisive,
  LAYOUT_PRESETS,
  LAYOUT_SIZES,
  type LayoutPreset,
  type RunVerdict,
  runVerdict,
} from '@zorvanta/shared-types';
import type { ChildState, EndedRun } from '../../contracts/coordinator.ts';
import { inSentences } from '../../reading/words.ts';

export const verdictOf = (run: EndedRun): RunVerdict => run.verdict ?? runVerdict(run);

/** Of a run in the plan's own place and size. */
export const labelOfRun = (planTitle: string): string => `Run: ${planTitle}`.slice(0, 60);

export function tellSize(layout: string | undefined): string {
  const known = LAYOUT_PRESETS.find(preset => preset === layout);
  return known ? `${LAYOUT_SIZES[known].width}×${LAYOUT_SIZES[known].height}` : '';
}

export const nameOfPlan = ({ label }: Pick<ChildState, 'label'>): string => label.replace(/^Run: /, '');

const FAILED = 'Saved plans failed';

export const tellFailed = (names: string): string => `${FAILED}: ${names}.`;

/**
 * Of earlier runs, perhaps weeks ago: whoever reads it beside a new test has to know that this was not part of it. The card
 * keeps these words, so they have to be true as well when the plans have passed since.
 */
export const tellStillFailing = (runs: readonly ChildState[]): string =>
  runs.length > 0
    ? `${FAILED} in their last run before this result: ${runs.map(nameOfPlan).join(', ')}.`
    : '';

/** Where a failure shows nothing but what the user has dismissed, the plan is to be changed, and only the user can tell. */
export function tellOutdated(runs: readonly ChildState[]): string {
  const told = runs.flatMap(child => {
    const causes = (child.run?.dismissedCauses ?? []).filter(({ expected }) => expected);
    const list = (texts: readonly string[]) =>
      [...new Set(texts)].map(text => (text.includes('"') ? text : `"${text}"`)).join(', ');
    const [titles, checks] = [causes.map(({ title }) => title), causes.map(({ expected }) => expected)];
    return causes.length > 0
      ? `"${nameOfPlan(child)}" has failed by nothing but what you have dismissed, ${list(titles)}: it still expects ${list(checks)}.`
      : [];
  });
  return told.length > 0 ? `${told.join(' ')} Write "change the plan" to have that mended.` : '';
}

/** For whoever reads an old card. `runs` are the latest ones. */
export const tellAllPass = (told: string, runs: readonly ChildState[]): string =>
  told.includes(FAILED) && !runs.some(({ run }) => run && verdictOf(run) === 'fail')
    ? 'No saved plan speaks against a release any more.'
    : '';

export const isDecided = ({ run }: ChildState): boolean => run !== undefined && isDecisive(verdictOf(run));

/** An app that moves to another port of its machine is still that one, and staging is not production. */
export const hostOf = (address = ''): string => URL.parse(address)?.hostname.replace(/^www\./, '') ?? '';

/** Also where one of the two is unknown. */
export const areInOnePlace = (address: string | undefined, other: string | undefined): boolean =>
  !hostOf(address) || !hostOf(other) || hostOf(address) === hostOf(other);

/**
 * The same plan in the same place, and in the same size, which the label names. Whatever came to no verdict takes the place of
 * none.
 */
export const isRepeatedBy = (earlier: ChildState, later: ChildState): boolean =>
  earlier.type === 'runner' &&
  earlier.planId === later.planId &&
  earlier.label === later.label &&
  areInOnePlace(earlier.run?.startUrl, later.run?.startUrl) &&
  (isDecided(later) || !isDecided(earlier));

const NO_VERDICT = 'came to no verdict';
const OUTCOMES: Partial<Record<RunVerdict, string>> = {
  pass: 'passed',
  warned: 'passed with warnings',
  fail: 'failed',
};

export function describeRuns(runners: readonly ChildState[], layout?: LayoutPreset): string {
  const size = layout ? `Tested at ${tellSize(layout)}.` : '';
  const places = Map.groupBy(runners, ({ run }) => URL.parse(run?.startUrl ?? '')?.host ?? '');
  const [only = ''] = [...places.keys()].filter(Boolean);
  // Not every plan names its address, and people release what stands at one.
  const isOnePlace = places.size - Number(places.has('')) <= 1;
  const told = isOnePlace
    ? [`Saved plans: ${countOutcomes(runners)}.`, only && `App under test: ${only}.`]
    : // What has failed on staging may have passed on production.
      Array.from(places, ([host, there]) => `Saved plans${host && ` at ${host}`}: ${countOutcomes(there)}.`);
  return inSentences([...told, size, tellOutdated(runners)]);
}

function countOutcomes(runners: readonly ChildState[]): string {
  const outcomes = Map.groupBy(runners, ({ run }) => (run && OUTCOMES[verdictOf(run)]) || NO_VERDICT);
  const count = (outcome: string, isNamed = true) => {
    const those = outcomes.get(outcome) ?? [];
    const names = new Set(those.map(nameOfPlan));
    return those.length > 0
      ? `${those.length} ${outcome}${isNamed ? ` (${[...names].join(', ')})` : ''}`
      : [];
  };
  return [count('passed', false), count('passed with warnings'), count('failed'), count(NO_VERDICT)]
    .flat()
    .join(', ');
}
