// The value that a check pins, and whether a grade says that it was seen.
import type { CriterionResult, PlanCriterion } from '@zorvanta/shared-types';
import { compareTyped } from '../grading/values/compareTyped.ts';
import { killSwitchDisabled } from '../ground/featureFlags.ts';
import { resolveTokens, type TokenValues } from '../ground/textTokens.ts';
import { citationSubstantiates } from '../reading/citations.ts';
import { expectedEndsWithCountryName, foldCountryTokens } from '../reading/countryFold.ts';
import { quotesIn, unifyQuotes } from '../reading/words.ts';
import { isOnlyAbout, type ReportedGrade, renderedCheckMatchesCriterion } from './planCriteria.ts';

/** The pinned value with this run's tokens; none when the check pins nothing. */
export const pinOf = (
  criterion: Pick<PlanCriterion, 'expectedValue'> | undefined,
  tokens: TokenValues,
): string | undefined => resolveTokens(criterion?.expectedValue?.trim() ?? '', tokens) || undefined;

/**
 * The pinned value where a page has to show it. A check that denies anything is only about its value: of "Milk is not listed
 * twice", no rule can tell whether milk has to be there.
 */
export function demandedPinOf(criterion: PlanCriterion | undefined, tokens: TokenValues): string | undefined {
  const value = pinOf(criterion, tokens);
  return value && !isOnlyAbout(criterion!, value) ? value : undefined;
}

type Grade = Pick<CriterionResult, 'passed' | 'note' | 'observed'>;

/** Whether a passing grade names the pinned value, in whatever notation. */
export function citesPin(
  criterion: PlanCriterion | undefined,
  { passed, note = '', observed = '' }: Grade,
  tokens: TokenValues,
  stepNote = '',
): boolean {
  const expected = demandedPinOf(criterion, tokens);
  if (!expected || !passed) return false;
  const matchType = killSwitchDisabled('TYPED_MATCH') ? undefined : criterion?.matchType;
  const isNamed = (text: string) =>
    compareTyped(text, expected, matchType) === 'match' ||
    citationSubstantiates(text, expected) ||
    namesSameCountry(text, expected, criterion);
  // A step's note tells of many things.
  const quotes = quotesIn(unifyQuotes(stepNote), 1).map(({ quote }) => quote);
  return [observed, note, quotes.join('\n')].some(isNamed);
}

const MAY_NAME_COUNTRY: ReadonlySet<string | undefined> = new Set([
  undefined,
  ...['literal', 'text-normalized', 'presence'],
]);

/** "Berlin, DE" for "Berlin, Germany" */
export function namesSameCountry(
  text: string,
  expected: string,
  { matchType }: Partial<PlanCriterion> = {},
): boolean {
  if (killSwitchDisabled('COUNTRY_EQUIV_RESCUE')) return false;
  const isCountry =
    matchType === 'country' || (MAY_NAME_COUNTRY.has(matchType) && expectedEndsWithCountryName(expected));
  const wanted = foldCountryTokens(expected);
  return isCountry && wanted.folded && citationSubstantiates(foldCountryTokens(text).text, wanted.text);
}

// ---- Checks that were graded under another step

export interface GradeInReport extends ReportedGrade, Grade {
  /** Under which step it stands, from 1. */
  step: number;
  stepNote?: string;
  /** It belongs to a check of its own step. */
  isBound: boolean;
}

/** The earlier step under which the model graded this step's pinned check and cited its value. */
export function crossStepPinSubstantiated(
  criterion: PlanCriterion,
  step: number,
  report: readonly GradeInReport[],
  tokens: TokenValues,
): number | undefined {
  const others = report.filter(
    grade => grade.step !== step && renderedCheckMatchesCriterion(criterion, grade.check, tokens),
  );
  if (others.some(({ passed }) => !passed)) return undefined;
  return others.find(
    grade => grade.step < step && !grade.isBound && citesPin(criterion, grade, tokens, grade.stepNote),
  )?.step;
}
