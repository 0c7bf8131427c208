// Whether an observed text shows the value that a check wants, as a value of its type. What cannot be read for certain,
// or says several things, gives no verdict.
import type { CriterionMatchType } from '@zorvanta/shared-types';
import type { TypedComparator, TypedComparison } from '../../contracts/grading.ts';
import { canonicalizeCountryExpected, citedCountry } from '../../reading/countries.ts';
import { canonicalizeCurrencyExpected, citedCurrency, currenciesAgree } from '../../reading/currencies.ts';
import { amountOf, compareAmounts } from '../../reading/money.ts';
import { numbersIn } from '../../reading/numbers.ts';
import { kindBehind, type TellingNumber, tellingNumbersIn } from './pointers.ts';

const COMPARATORS: Partial<
  Record<CriterionMatchType, (observed: string, expected: string) => TypedComparison>
> = {
  country: compareCountry,
  currency: compareCurrency,
  number: compareNumber,
};

/** The other types compare texts, which is left to the caller. */
export const compareTyped: TypedComparator = (observed, expected, matchType) =>
  (matchType && COMPARATORS[matchType]?.(observed, expected)) ?? 'abstain';

function compareCountry(observed: string, expected: string): TypedComparison {
  const wanted = canonicalizeCountryExpected(expected);
  const shown = citedCountry(observed);
  if (!wanted || !shown) return 'abstain';
  return shown === wanted ? 'match' : 'mismatch';
}

function compareCurrency(observed: string, expected: string): TypedComparison {
  const wanted = canonicalizeCurrencyExpected(expected);
  const shown = citedCurrency(observed);
  if (!wanted || !shown) return 'abstain';
  if (shown === wanted) return 'match';
  // "$" may be any dollar, and is no euro.
  return currenciesAgree(shown, wanted) ? 'abstain' : 'mismatch';
}

/** Only a text's single number contradicts: "the total in row 3 is as expected" says nothing against 42. */
function compareNumber(observed: string, expected: string): TypedComparison {
  const wanted = amountOf(expected);
  const [shown, ...others] = tellingNumbersIn(observed);
  if (!wanted || !shown || others.length > 0) return 'abstain';
  if (!areComparable(shown, { ...wanted, kind: kindBehind(expected, wanted) })) return 'abstain';
  const answer = compareAmounts(shown, wanted);
  if (answer === 'same') return 'match';
  const isNamed = numbersIn(observed).some(number => compareAmounts(number, wanted) !== 'other');
  return answer === 'other' && !isNamed ? 'mismatch' : 'abstain';
}

/** "19 %" and "€9.50" may both be the tax, and "€80.00" says nothing against "2 lamps". */
function areComparable(one: TellingNumber, other: TellingNumber): boolean {
  if (one.currency && other.currency) return (one.currency === '%') === (other.currency === '%');
  if (one.kind && other.kind) return beginningOf(one.kind) === beginningOf(other.kind);
  return !(one.kind && other.currency) && !(other.kind && one.currency);
}

/** The same for "entry" and "entries". */
const beginningOf = (kind: string): string => kind.slice(0, 4).toLowerCase();
