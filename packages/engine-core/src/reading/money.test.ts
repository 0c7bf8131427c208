/*
 * Amounts are written in many notations, read back by numbersIn and compared by compareAmounts.
 * The first test lets Intl write the same values for twenty locales, so the expected number is
 * known without a table. The two tables below hold what Intl does not write: ranges, dates,
 * versions, and pairs whose answer must stay open.
 */
import { expect, test } from 'vitest';
import { type AmountAnswer, amountOf, compareAmounts } from './money.ts';
import { numbersIn } from './numbers.ts';

const LOCALES = [
  'en-US USD, en-GB GBP, en-IN INR, en-CA CAD, de-DE EUR, de-CH CHF, de-AT EUR, fr-FR EUR, fr-CH CHF, es-ES EUR',
  'it-IT EUR, pt-BR BRL, nl-NL EUR, pl-PL PLN, sv-SE SEK, da-DK DKK, nb-NO NOK, ru-RU RUB, tr-TR TRY, cs-CZ CZK',
].flatMap(line => line.split(', ').map(each => each.split(' ') as [string, string]));
const VALUES = [0.5, 5, 12.5, 999, 1234.5, 1500, 20_000, 1_234_567.89, -12.34, -1234.5];

test.each(LOCALES)('%s: an amount is read as its own number and as no other', (locale, currency) => {
  for (const currencyDisplay of ['symbol', 'narrowSymbol', 'code'] as const) {
    // This matters for whole values: 1500 is "€1,500.00" with the first and "€1,500" with the
    // second.
    for (const trailingZeroDisplay of ['auto', 'stripIfInteger'] as const) {
      const style = { style: 'currency', currency, currencyDisplay, trailingZeroDisplay } as const;
      for (const value of VALUES) {
        const written = new Intl.NumberFormat(locale, style).format(value);
        // One number with exactly one reading is wanted, so an ambiguous result fails, too. The
        // full stop behind the amount must not be taken for a part of it.
        expect(
          numbersIn(`Total: ${written}.`).map(({ readings }) => readings),
          written,
        ).toEqual([[value]]);
        // The code in place of a symbol makes the comparison cross notations: "-12,34 €" has to be
        // the same as "EUR -12.34".
        const english = amountOf(`${currency} ${value.toLocaleString('en-US')}`)!;
        expect(compareAmounts(amountOf(written)!, english), written).toBe('same');
      }
    }
  }
});

// A plain number stands for one reading, an inner list for several: "1.234" may be 1234 or 1.234.
// An empty inner list is a number found but left open, as in "$1.5M", while an empty outer list
// means that no number is found at all.
test.each<[string, (number | number[])[]]>([
  ['12,– € or CHF 12.- or €12⁹⁹ or 12€50', [12, 12, 12.99, 12.5]],
  ['1 500 € for 3 tickets, 50kr each', [1500, 3, 50]],
  ['Pages 98 99 100, $.99, 0.500 and 1,500', [98, 99, 100, 0.99, 0.5, 1500]],
  ['1.234 km', [[1234, 1.234]]],
  ['2x lamp, 3 x shirt, 1024x768 and 全50件 on 2025年5月5日', [2, 3, 50]],
  ['Due 12/05/2025, 2025-05-12, 12.05.2025, May 5, 2025 or 5. Mai 2025 at 9:30 or 10 pm', []],
  ['5–7 days, 10 - 20 items, 3/4, v2.5, A-50, 2.5.1, 3rd, +49 170 123-4567', []],
  ['$1.5M and €10–20 and 3 million €', [[], [], []]],
])('%s', (text, readings) => {
  expect(numbersIn(text).map(number => number.readings)).toEqual(readings.map(each => [each].flat()));
});

// The order of the two texts matters. A wanted "€10" is met by "−€10.00", but a wanted "-10" is
// not met by "€10.00".
test.each<[string, string, AmountAnswer]>([
  ['Total $50.00', '€50.00', 'other'],
  ['50 %', '€50', 'other'],
  ['US$50', '$50', 'same'],
  ['50 CAD', 'USD 50', 'other'],
  ['−€10.00', '€10', 'same'],
  ['€10.00', '-10', 'other'],
  ['50.00', '50 EUR', 'same'],
  ['€100.50', '€100', 'other'],
  ['1.234', '1234', 'unclear'],
  ['from $1.5M', '$1.50', 'unclear'],
])('%s, where %s is wanted: %s', (text, wanted, answer) => {
  expect(compareAmounts(amountOf(text)!, amountOf(wanted)!)).toBe(answer);
});
