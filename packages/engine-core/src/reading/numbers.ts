// Numbers as people write them, each read whole: "1.234,50" is one amount, and "12/05/2025" is none.
import { CURRENCY_MARK, currenciesAgree, currencyOf } from './currencies.ts';

export interface NumberInText {
  /** As it is written, with its sign and its currency. */
  text: string;
  start: number;
  end: number;
  /**
   * Its value. Several when only the writer knows which one is meant ("1.234"), and none when it says less than a
   * number ("$1.5M", "€10–20").
   */
  readings: number[];
  /** An ISO code, a mark of several currencies such as "$", or "%". */
  currency?: string;
}

const BLANK = '[ \\t\\u00a0\\u2009\\u202f]';
const DASH = '[-\\u2010-\\u2015\\u2212]';
const RAISED = '⁰¹²³⁴⁵⁶⁷⁸⁹';

const GROUPED_BY_BLANKS = `(?<!\\d${BLANK})\\d{1,3}(?:${BLANK}\\d{3})+(?:[.,]\\d+)?(?!${BLANK}?\\d|[.,:/]\\d)`;
/** All that hangs together by punctuation. Only the whole shows whether it is a number, a date or a version. */
const SOLID = `(?:(?<![\\p{L}\\d.])\\.)?\\d(?:[\\d.,:/'’ʼ\\u2010-\\u2015\\u2212-]*\\d)?`;
const CENTS = `(?:[.,]?[${RAISED}]{2}|[.,]${DASH}{1,2}|€\\d\\d(?![\\d.,]))`;
const CANDIDATE = new RegExp(`(${GROUPED_BY_BLANKS}|${SOLID})(${CENTS})?`, 'gu');
const LONGEST_NUMBER = 40;

/** Each number of a text. Dates, times, versions and plain ranges are none, and neither are their parts. */
export function numbersIn(text: string): NumberInText[] {
  return [...text.matchAll(CANDIDATE)].flatMap(({ 0: digits, 1: whole = '', 2: cents, index }) => {
    if (digits.length > LONGEST_NUMBER) return [];
    const { currency, isNegative, isWhole, isScaled, start, end } = lookAround(text, index, digits, cents);
    const values = isWhole ? valuesOf(whole + centsOf(cents), currency) : [];
    if (values.length === 0 && !currency && !isScaled) return [];
    const readings = isNegative ? values.map(value => -value) : values;
    return [{ text: text.slice(start, end), start, end, readings, ...(currency && { currency }) }];
  });
}

/** "12⁹⁹", "12,–" and "12€99" */
function centsOf(cents = ''): string {
  const digits = cents.replace(/[^\d⁰¹²³⁴⁵⁶⁷⁸⁹]/g, '').replace(/\D/g, digit => `${RAISED.indexOf(digit)}`);
  return digits && `.${digits}`;
}

// ---- What stands beside a number

/** No mark, unit or month that says something about a number is longer. */
const CONTEXT = 24;
const LONGEST_MARK = 10;
const MARK_BEFORE = new RegExp(`(${CURRENCY_MARK})(${BLANK}?)(${DASH}?)$`, 'u');
const MARK_BEHIND = new RegExp(`^(${BLANK}?)(${CURRENCY_MARK})`, 'u');
const NUMBER_BEFORE = new RegExp(`\\d${BLANK}?$`);
const NUMBER_BEHIND = new RegExp(`^${BLANK}?\\d`);
const MINUS_BEFORE = new RegExp(`(?:^|[\\s(])${DASH}$`);
const PLUS_BEFORE = /(?:^|[\s(])\+$/;

/** Scripts without blanks between words, where a number touches its noun: "全50件". */
export const UNSPACED =
  '[\\p{scx=Han}\\p{scx=Hira}\\p{scx=Kana}\\p{sc=Thai}\\p{sc=Lao}\\p{sc=Khmer}\\p{sc=Myanmar}]';
const LETTER = `(?!${UNSPACED})[\\p{L}_]`;
/** "x2" and "2x" are quantities. */
const GLUED_BEFORE = new RegExp(`(?:(?!(?<![\\p{L}\\p{N}])x$)${LETTER}|/|${LETTER}${DASH})$`, 'u');
const GLUED_BEHIND = new RegExp(`^(?:(?!x(?![\\p{L}\\p{N}]))${LETTER}|[年月日時分秒])`, 'u');
const RANGE_BEFORE = new RegExp(`\\d(?:${BLANK}?${CURRENCY_MARK})?(${BLANK}?)${DASH}\\1$`, 'u');
const RANGE_BEHIND = new RegExp(`^(${BLANK}?)${DASH}\\1(?:${CURRENCY_MARK}${BLANK}?)?\\d`, 'u');
/** "$1.5 million" is no amount that another one could equal. */
const SCALE =
  /^\s?(?:thousand|[mb]illion|bn|tausend|Tsd|Mio|Mrd|Milli(?:on|ard)en?|milli(?:ers?|ons?|ards?)|mil|millón|millones)(?!\p{L})/u;

export const MONTH =
  '(?:Jan|Feb|Mar|Mär|Apr|May|Mai|Jun|Jul|Aug|Sep|Oct|Okt|Nov|Dec|Dez|janv|févr|mars|avril|mai|juin|juil|août|sept|oct|nov|déc|enero|febrero|marzo|abril|mayo|junio|julio|agosto|diciembre)\\p{L}*';
/** Only the last word is compared with all months. */
const LAST_WORD = /(\p{L}+)\.? (?:\d{1,2}(?:st|nd|rd|th)?,? |de )?$/u;
const IS_MONTH = new RegExp(`^${MONTH}$`, 'u');
const DATE_OR_TIME_BEHIND = new RegExp(
  `^(?:(?:st|nd|rd|th|\\.)? (?:of |de )?${MONTH}(?!\\p{L})| ?(?:[ap]m|[ap]\\.m\\.|AM|PM|Uhr|o'clock)(?!\\p{L}))`,
  'u',
);

function lookAround(text: string, index: number, digits: string, cents = '') {
  const digitsEnd = index + digits.length;
  let before = text.slice(Math.max(0, index - CONTEXT), index);
  let behind = text.slice(digitsEnd, digitsEnd + CONTEXT);
  const first = markBefore(before.slice(-LONGEST_MARK));
  const last = cents.startsWith('€') ? { currency: 'EUR', length: 0 } : markBehind(behind);
  if (first) before = before.slice(0, -first.length);
  if (last) behind = behind.slice(last.length);

  // "$50 CAD": the second mark tells which dollars.
  const isMoreExact = last && currenciesAgree(first?.currency, last.currency);
  const currency = isMoreExact ? last.currency : first?.currency;
  const isScaled = SCALE.test(behind);
  const isPart =
    [GLUED_BEFORE, RANGE_BEFORE].some(pattern => pattern.test(before)) ||
    [GLUED_BEHIND, RANGE_BEHIND].some(pattern => pattern.test(behind));
  const isDate =
    !currency && (IS_MONTH.test(LAST_WORD.exec(before)?.[1] ?? '') || DATE_OR_TIME_BEHIND.test(behind));
  const hasMinusBefore = MINUS_BEFORE.test(before);
  return {
    currency,
    isNegative: first?.hasMinus || hasMinusBefore,
    isWhole: !isPart && !isScaled && !isDate,
    isScaled,
    start: index - (first?.length ?? 0) - Number(hasMinusBefore || PLUS_BEFORE.test(before)),
    end: digitsEnd + (last?.length ?? 0),
  };
}

/** In "12 EUR 50" the mark may belong to either number, and then it counts for none. */
function markBefore(before: string) {
  const [found = '', mark, gap, minus] = MARK_BEFORE.exec(before) ?? [];
  const currency = currencyOf(mark);
  if (!currency || (gap && NUMBER_BEFORE.test(before.slice(0, -found.length)))) return undefined;
  return { currency, length: found.length, hasMinus: minus !== '' };
}

function markBehind(behind: string) {
  const [found = '', gap, mark] = MARK_BEHIND.exec(behind) ?? [];
  const currency = currencyOf(mark);
  if (!currency || (gap && NUMBER_BEHIND.test(behind.slice(found.length)))) return undefined;
  return { currency, length: found.length };
}

// ---- What a number means

const GROUPED = /^([1-9]\d{0,2}(?:([., '])\d{3})(?:\2\d{3})*)(?:(?!\2)[.,](\d+))?$/;
const GROUPED_IN_INDIA = /^([1-9]\d?(?:,\d\d)+,\d{3})(?:\.(\d+))?$/;
const PLAIN = /^(0|[1-9]\d*|)(?:[.,](\d+))?$/;
/** With them "1.234" may mean either. */
const HAS_THREE_DECIMALS: ReadonlySet<string | undefined> = new Set(
  '% BHD IQD JOD KWD LYD OMR TND'.split(' '),
);

/** "4.5/5" tells how good something is, and no part of it is a date. */
const SCORE = /^(\d[.,]\d)\/(?:5|10)$/;

function valuesOf(written: string, currency: string | undefined): number[] {
  const text = written.replace(/['’ʼ]/g, "'").replace(/\s/g, ' ').replace(SCORE, '$1');
  const [, whole, , fraction] = GROUPED.exec(text) ?? [];
  const [, indian, rest] = GROUPED_IN_INDIA.exec(text) ?? [];
  const [, plain, decimals] = PLAIN.exec(text) ?? [];
  const grouped = whole ?? indian;
  if (grouped === undefined) return plain === undefined ? [] : [toNumber(plain, decimals)];
  const isCertain = !/^\d+\.\d+$/.test(text) || (currency && !HAS_THREE_DECIMALS.has(currency));
  const value = toNumber(grouped.replace(/\D/g, ''), fraction ?? rest);
  return isCertain ? [value] : [value, toNumber(plain!, decimals)];
}

const toNumber = (whole: string, fraction = ''): number => Number(`${whole || 0}.${fraction || 0}`);
