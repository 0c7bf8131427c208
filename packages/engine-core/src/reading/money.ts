// Whether a text shows an amount, in whatever notation.
//
// A number is "another amount" only when both sides can be read for certain and differ. Where the wanted amount or the
// text leaves open what is meant ("1.234", "from $1.5M", a bare "50" where €50 is wanted), the answer is "unclear". Who
// refuses claims has to let them pass then, and who confirms checks must not take it for a yes.
import { currenciesAgree, currencyOf } from './currencies.ts';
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

/** Whether the text of one element shows the amount. */
export function findAmount(text: string, wanted: NumberInText): AmountAnswer {
  const answers = numbersIn(text).map(shown => {
    const answer = compareAmounts(shown, wanted);
    const isInDoubt = answer === 'same' && wanted.currency && !isMoney(text, shown);
    return isInDoubt ? countOrMoney(text, shown) : answer;
  });
  return answers.find(answer => answer === 'same') ?? answers.find(answer => answer === 'unclear') ?? 'other';
}

const isMoney = (text: string, { currency, text: written }: NumberInText): boolean =>
  currency !== undefined || /[.,]\d\d$/.test(written) || text.trim() === written;

/** "Within 50 days" tells of no money, "Total 50" may. */
function countOrMoney(text: string, { end }: NumberInText): AmountAnswer {
  const word = /^\s?(\p{L}+)/u.exec(text.slice(end, end + 10))?.[1];
  return word && !currencyOf(word) ? 'other' : 'unclear';
}
