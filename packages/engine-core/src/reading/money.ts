// Whether two amounts are the same, in whatever notation.
//
// One is "another amount" only when both can be read for certain and differ. Where either leaves open what is meant
// ("1.234", "from $1.5M"), the answer is "unclear". Who refuses claims has to let them pass then, and who confirms checks
// must not take it for a yes.
import { currenciesAgree } from './currencies.ts';
import { type NumberInText, numbersIn } from './numbers.ts';

export type AmountAnswer = 'same' | 'other' | 'unclear';

/** A wanted amount without any sign is also met by a negative one: a discount of 10 is shown as −10. */
export function compareAmounts(shown: NumberInText, wanted: NumberInText): AmountAnswer {
  if (!currenciesAgree(shown.currency, wanted.currency)) return 'other';
  if (shown.readings.length === 0 || wanted.readings.length === 0) return 'unclear';
  const isUnsigned = /^[^+\d]*\d/.test(wanted.text) && wanted.readings[0]! > 0;
  const isMet = shown.readings.some(value =>
    wanted.readings.some(each => each === value || (isUnsigned && each === -value)),
  );
  if (!isMet) return 'other';
  const isCertain = shown.readings.length === 1 && wanted.readings.length === 1;
  return isCertain || shown.text === wanted.text ? 'same' : 'unclear';
}

/** The only number of a text such as "€1,234.50" or "a total of 50 EUR". */
export function amountOf(text: string): NumberInText | undefined {
  const numbers = numbersIn(text);
  return numbers.length === 1 ? numbers[0] : undefined;
}
