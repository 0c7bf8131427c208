// Whether a passing grade really saw the value that its check pins. Models copy the value from the plan and call it seen, so
// a pass has to cite it.
import type { CriterionResult, PlanCriterion } from '@zorvanta/shared-types';
import { compareNote, compareTyped } from '../grading/values/compareTyped.ts';
import { killSwitchDisabled } from '../ground/featureFlags.ts';
import { resolveTokens } from '../ground/textTokens.ts';
import { checkTextAssertsAbsence, wantsValueGone } from '../reading/absence.ts';
import { citationSubstantiates } from '../reading/citations.ts';
import { expectedEndsWithCountryName, foldCountryTokens } from '../reading/countryFold.ts';
import { amountOf, compareAmounts } from '../reading/money.ts';
import { denialsIn, isDeniedAt, matcherOf } from '../reading/negation.ts';
import { runsIn, tokensOf } from '../reading/tokens.ts';
import { quotesIn, unifyQuotes } from '../reading/words.ts';
import { type ReportedGrade, renderedCheckMatchesCriterion } from './planCriteria.ts';

/** The pinned value with this run's tokens; none when the check pins nothing. */
export const pinOf = (
  criterion: Pick<PlanCriterion, 'expectedValue'> | undefined,
  timestamp: number,
): string | undefined => resolveTokens(criterion?.expectedValue?.trim() ?? '', timestamp) || undefined;

/** The pinned value where the check wants it to be absent: nobody can have seen it then. */
export function absentPinOf(criterion: PlanCriterion | undefined, timestamp: number): string | undefined {
  const value = pinOf(criterion, timestamp);
  return value && wantsValueGone(criterion!.check, value) ? value : undefined;
}

export interface PinFinding {
  /** "uncited": nobody can tell what was seen. "contradicted": another value was. */
  answer: 'cited' | 'uncited' | 'contradicted';
  expected: string;
  /** How the value was found, for diagnostics. */
  route?:
    | 'typed_match'
    | 'observed_field'
    | 'note_citation'
    | 'step_note_quoted_citation'
    | 'country_equivalence_fold';
  /** A sentence for people, when it is contradicted. */
  because?: string;
}

type Grade = Pick<CriterionResult, 'passed' | 'note' | 'observed'>;

/** Nothing for a grade that did not pass, or whose check pins nothing that has to be there. */
export function substantiatePinnedCriterion(
  criterion: PlanCriterion | undefined,
  { passed, note = '', observed = '' }: Grade,
  timestamp: number,
  stepNote = '',
): PinFinding | undefined {
  const expected = pinOf(criterion, timestamp);
  if (!expected || !passed || killSwitchDisabled('PIN_SUBSTANTIATION')) return undefined;
  if (absentPinOf(criterion, timestamp)) return undefined;
  const matchType = killSwitchDisabled('TYPED_MATCH') ? undefined : criterion?.matchType;
  const ofNote = compareNote(note, expected, matchType);
  const ofObserved = compareTyped(observed, expected, matchType);
  // One of the two names the value, the other one tells what was really there.
  const isOther = ofObserved === 'mismatch' || isOtherAmount(observed, expected);
  if (ofNote === 'mismatch' || isOther) {
    const because = `The page does not show "${expected}"${isOther ? `, but "${observed}"` : ''}.`;
    return { answer: 'contradicted', expected, because };
  }
  const routes: [PinFinding['route'], () => boolean][] = [
    ['typed_match', () => ofNote === 'match'],
    ['observed_field', () => ofObserved === 'match' || citationSubstantiates(observed, expected)],
    ['note_citation', () => citationSubstantiates(note, expected)],
    ['step_note_quoted_citation', () => quotesValue(stepNote, expected)],
    [
      'country_equivalence_fold',
      () => [note, observed].some(text => namesSameCountry(text, expected, criterion)),
    ],
  ];
  const isDenied = deniesValue(note, expected) && !checkTextAssertsAbsence(criterion!.check, expected);
  const route = isDenied ? undefined : routes.find(([, isCited]) => isCited())?.[0];
  if (route) return { answer: 'cited', expected, route };
  return { answer: 'uncited', expected };
}

/** "No items other than the lamp are shown" */
const EXCEPT = matcherOf('other than|except|besides|apart from|außer|sauf|excepto|salvo');

/** 'The message "Saved" was not shown' */
function deniesValue(note: string, expected: string): boolean {
  if (denialsIn(note).length === 0 || denialsIn(expected).length > 0 || EXCEPT.test(note)) return false;
  const places = runsIn(note, tokensOf(expected));
  return places.length > 0 && places.every(({ start, end }) => isDeniedAt(note, start, end));
}

/** Both are nothing but an amount, so nobody can have meant something else. */
function isOtherAmount(observed: string, expected: string): boolean {
  const [shown, wanted] = [observed, expected].map(text => {
    const amount = amountOf(text);
    return amount?.text === text.trim() ? amount : undefined;
  });
  return !!shown && !!wanted && compareAmounts(shown, wanted) === 'other';
}

/** A step's note tells of many things. What it only expects or denies is judged by the whole sentence. */
const quotesValue = (stepNote: string, expected: string): boolean =>
  citationSubstantiates(stepNote, expected) &&
  quotesIn(unifyQuotes(stepNote), 1).some(({ quote }) => citationSubstantiates(quote, expected));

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
  timestamp: number,
): number | undefined {
  const others = report.filter(
    grade => grade.step !== step && renderedCheckMatchesCriterion(criterion, grade.check, timestamp),
  );
  if (others.some(({ passed }) => !passed)) return undefined;
  return others.find(
    grade =>
      grade.step < step &&
      !grade.isBound &&
      substantiatePinnedCriterion(criterion, grade, timestamp, grade.stepNote)?.answer === 'cited',
  )?.step;
}
