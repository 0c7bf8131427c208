// Many checks name their value without pinning it: "The billing country is Germany". This finds the value, so that a pass
// whose own observed value says France can be undone. What the check only mentions in passing is no such value.
import type { CriterionMatchType } from '@zorvanta/shared-types';
import { checkTextHasNegation } from '../../reading/absence.ts';
import { withoutConditions } from '../../reading/clauses.ts';
import {
  authoredCountryRead,
  citedCountry,
  countriesIn,
  countryDisplayName,
} from '../../reading/countries.ts';
import { canonicalizeCurrencyExpected, citedCurrency, currenciesIn } from '../../reading/currencies.ts';
import { amountOf } from '../../reading/money.ts';
import { extractUrlLiterals } from '../../reading/urls.ts';
import { beginningOf, compareTyped } from './compareTyped.ts';
import {
  checkTextSoleNumberIsEntityIdentifier,
  checkTextSoleNumberIsSubjectSelector,
  distinctNumberRuns,
  kindBehind,
  type TellingNumber,
  tellingNumbersIn,
} from './pointers.ts';
import { isNumberWanted, isOnlyMentioned, isSaid } from './wantedValues.ts';

export interface TypedAtom {
  value: string;
  matchType: Extract<CriterionMatchType, 'country' | 'currency' | 'number'>;
  /** The check, which says what the value is of. */
  about?: string;
}

export type TypedAtomVeto = 'disjunction' | 'country_ambiguity' | 'selector' | 'identifier';

const DISJUNCTION = /\b(?:either|or|alternatively|(?:one|any)\s+of)\b|\s[/|]\s/i;

export const checkTextHasDisjunction = (check: string | undefined): boolean => DISJUNCTION.test(check ?? '');

/** Whatever single value such a check names is not the one that it wants to see. */
const isUnreadable = (check: string): boolean =>
  check === '' || checkTextHasNegation(check) || extractUrlLiterals(check).length > 0;

export function recognizeTypedAtom(checkText: string | undefined): TypedAtom | null {
  const whole = checkText?.trim() ?? '';
  if (isUnreadable(whole) || checkTextHasDisjunction(whole)) return null;
  const check = withoutConditions(whole).normalize('NFC').trim();
  const { country, ambiguitySuppressed } = authoredCountryRead(check);
  const currency = canonicalizeCurrencyExpected(citedCurrency(check) ?? '');
  if (ambiguitySuppressed || (country && currency)) return null;
  if (country) {
    const { start, end } = countriesIn(check).find(({ alpha3 }) => alpha3 === country)!;
    const value = countryDisplayName(country);
    return isOnlyMentioned(check, start, end) ? null : { value, matchType: 'country' };
  }
  if (currency && !amountOf(check)?.currency) {
    const { start, end } = currenciesIn(check)[0]!;
    return isOnlyMentioned(check, start, end) ? null : { value: currency, matchType: 'currency' };
  }
  const [value, ...others] = distinctNumberRuns(check);
  const [number] = tellingNumbersIn(check);
  if (!value || others.length > 0 || number?.readings.length !== 1 || !isNumberWanted(check, value))
    return null;
  return { value: withKind(number), matchType: 'number', about: check };
}

/** The other value that an observed text shows in its place. */
export function findOtherValue(observed: string, atom: TypedAtom): string | undefined {
  const { value, matchType } = atom;
  const shown = citedValueForType(observed, matchType);
  if (!shown || compareTyped(shown, value, matchType) !== 'mismatch') return undefined;
  return matchType !== 'number' || mayCount(observed, atom) ? shown : undefined;
}

/**
 * "4", "Items: 4" and "the cart shows 4" speak against 3 items, "iPhone 15" and "12 MB" do not. "Level 1" says nothing
 * against a score of 0.
 */
function mayCount(observed: string, { value, about = '' }: TypedAtom): boolean {
  const amount = amountOf(value)!;
  const kind = kindBehind(value, amount);
  const [{ text = '' } = {}] = tellingNumbersIn(observed);
  const rest = observed.replace(text, '').toLowerCase();
  if (!/\p{L}/u.test(rest) || isSaid(observed, text) || amount.currency) return true;
  if (kind) return rest.includes(beginningOf(kind));
  const words = rest.match(/\p{L}{4,}/gu) ?? [];
  return words.some(word => about.toLowerCase().includes(beginningOf(word)));
}

/** Why a check that seems to name a value has none. */
export function explainTypedAtomVeto(checkText: string | undefined): TypedAtomVeto | null {
  const check = checkText?.trim() ?? '';
  if (isUnreadable(check)) return null;
  if (checkTextHasDisjunction(check)) return 'disjunction';
  const { country, ambiguitySuppressed } = authoredCountryRead(check);
  if (ambiguitySuppressed) return 'country_ambiguity';
  if (country || citedCurrency(check)) return null;
  if (checkTextSoleNumberIsSubjectSelector(check)) return 'selector';
  return checkTextSoleNumberIsEntityIdentifier(check) ? 'identifier' : null;
}

/** The one value of a type that a text tells; a country or a currency as its code. */
export function citedValueForType(text: string | undefined, matchType: CriterionMatchType): string | null {
  if (!text?.trim()) return null;
  if (matchType === 'country') return citedCountry(text);
  if (matchType === 'currency') return citedCurrency(text);
  if (matchType !== 'number') return null;
  const [value, ...others] = tellingNumbersIn(text);
  return value && others.length === 0 ? withKind(value) : null;
}

/** "2 lamps" is contradicted by "3 lamps", and not by "€80.00". */
const withKind = ({ text, kind }: TellingNumber): string => [text, kind].filter(Boolean).join(' ');

export const displayValueForType = (value: string, matchType: CriterionMatchType): string =>
  matchType === 'country' ? countryDisplayName(value) : value;
