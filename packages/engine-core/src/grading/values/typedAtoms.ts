// Many checks name their value without pinning it: "The billing country is Germany". What the check only mentions in passing
// is no such value.
import type { CriterionMatchType } from '@zorvanta/shared-types';
import { checkTextHasNegation } from '../../reading/absence.ts';
import { withoutConditions } from '../../reading/clauses.ts';
import { authoredCountryRead, countriesIn, countryDisplayName } from '../../reading/countries.ts';
import { canonicalizeCurrencyExpected, citedCurrency, currenciesIn } from '../../reading/currencies.ts';
import { amountOf } from '../../reading/money.ts';
import { extractUrlLiterals } from '../../reading/urls.ts';
import { distinctNumberRuns, type TellingNumber, tellingNumbersIn } from './pointers.ts';
import { isNumberWanted, isOnlyMentioned } from './wantedValues.ts';

export interface TypedAtom {
  /**
   * A country's display name, a canonical currency, or a number as written with the word it
   * counts, such as "3 days".
   */
  value: string;
  matchType: Extract<CriterionMatchType, 'country' | 'currency' | 'number'>;
}

/**
 * A slash or bar separates choices only between white space, so "12/05/2025" is no disjunction.
 */
const DISJUNCTION = /\b(?:either|or|alternatively|(?:one|any)\s+of)\b|\s[/|]\s/i;

const checkTextHasDisjunction = (check: string | undefined): boolean => DISJUNCTION.test(check ?? '');

/** Whatever single value such a check names is not the one that it wants to see. */
const isUnreadable = (check: string): boolean =>
  check === '' || checkTextHasNegation(check) || extractUrlLiterals(check).length > 0;

/**
 * Negations, links and choices are looked for in the whole text, before conditions are cut off.
 * Then a country goes before a currency, and a currency before a number.
 */
export function recognizeTypedAtom(checkText: string | undefined): TypedAtom | null {
  const whole = checkText?.trim() ?? '';
  if (isUnreadable(whole) || checkTextHasDisjunction(whole)) return null;
  const check = withoutConditions(whole).normalize('NFC').trim();
  const { country, ambiguitySuppressed } = authoredCountryRead(check);
  const currency = canonicalizeCurrencyExpected(citedCurrency(check) ?? '');
  if (ambiguitySuppressed || (country && currency)) return null;
  if (country) {
    // Relies on `countriesIn` listing the country just read. Its offsets must come from the same
    // normalized `check` that `isOnlyMentioned` slices.
    const { start, end } = countriesIn(check).find(({ alpha3 }) => alpha3 === country)!;
    const value = countryDisplayName(country);
    return isOnlyMentioned(check, start, end) ? null : { value, matchType: 'country' };
  }
  // With an amount, as in "€42", the currency is part of the number and is left to the steps
  // below.
  if (currency && !amountOf(check)?.currency) {
    const { start, end } = currenciesIn(check)[0]!;
    return isOnlyMentioned(check, start, end) ? null : { value: currency, matchType: 'currency' };
  }
  // All numbers are counted here, pointers included: "Step 2 shows 5 items" has two and gives
  // null, although only 5 tells something. "Row 3" has one, but no telling number remains, so
  // `number` is undefined and fails the test for a single reading.
  const [value, ...others] = distinctNumberRuns(check);
  const [number] = tellingNumbersIn(check);
  if (!value || others.length > 0 || number?.readings.length !== 1 || !isNumberWanted(check, value))
    return null;
  return { value: withKind(number), matchType: 'number' };
}

/** "2 lamps" is contradicted by "3 lamps", and not by "€80.00". */
const withKind = ({ text, kind }: TellingNumber): string => [text, kind].filter(Boolean).join(' ');
