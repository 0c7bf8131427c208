// Whether a text cites an exact value, as "Total: 1.250,00 €" cites "€1,250".
import { tellsRemoval } from './absence.ts';
import { canonicalizeCurrencyExpected, citedCurrency } from './currencies.ts';
import { inIsoNotation, namesMoment } from './dates.ts';
import { JUST_NOT, matcherOf } from './negators.ts';
import type { NumberInText } from './numbers.ts';
import { readOutline } from './outline.ts';
import { remembering } from './remembering.ts';
import { runsIn, type Token, tokensOf } from './tokens.ts';
import { wordsFor } from './vocabulary.ts';

/** Whether the expected words and numbers stand there one after the other, the numbers in any notation. */
export const citationSubstantiates = (text: string, expected: string): boolean =>
  cites(text, expected) || (namesMoment(expected) && cites(inIsoNotation(text), inIsoNotation(expected)));

function cites(rawText: string, expected: string): boolean {
  const text = unify(rawText);
  const wanted = tokensOf(unify(expected));
  return (
    holdsMark(text, expected) ||
    runsIn(text, wanted).some(({ start, end }) => !isRefuted(text, start, end, wanted))
  );
}

/** Reads a page beforehand, so that looking for values does not take long. */
export const preparePage = (snapshot: string): void => void readPage(snapshot);

/** Whether people can read the value on the page, also where it is spread over several elements. */
export function pinPresentInPage(snapshot: string, rawValue: string): boolean {
  const value = unify(rawValue);
  if (holds(readPage(snapshot), value)) return true;
  return namesMoment(value) && holds(readPageInIsoNotation(snapshot), inIsoNotation(value));
}

const holds = (page: Page, value: string): boolean =>
  holdsMark(page.text, value) || holdsRun(page, value) || holdsSplitCode(page, value);

/** Equal letters in one form each. "İ" is longer in lower case, which would shift all positions. */
const unify = (text: string): string =>
  text.normalize('NFC').replaceAll('İ', 'I').replace(BEFORE_UNIT, '$& ');
/** "100ml" is written "100 ml", too. */
const BEFORE_UNIT =
  /(?<![\p{L}\d.,:/_-])\d{1,9}(?:[.,]\d{1,3})?(?=(?:[kmgt]i?b|[mck]?m|[cm]?l|[mk]?g|px|min|h|m?s|k?wh?)(?![\p{L}\d_-]))/giu;

/** Some values have neither words nor numbers, and "EUR" is cited by "€50". */
function holdsMark(text: string, value: string): boolean {
  const sign = value.trim();
  if (!/[\p{L}\p{N}]/u.test(sign)) return sign !== '' && text.includes(sign);
  const currency = canonicalizeCurrencyExpected(sign);
  return currency !== null && citedCurrency(text) === currency;
}

// ---- What a text names only to say that it is not so

const JUST_DENIED = new RegExp(
  `${matcherOf(`${JUST_NOT}|isn't|wasn't|instead of|rather than|statt|anstatt|au lieu de|en lugar de`).source}[\\s"'(-]{0,3}$`,
  'iu',
);
const WANTED = matcherOf(wordsFor('expected'));
/** "Expected €50, but it shows €54" */
const OTHERWISE = new RegExp(
  `^[^!?\\n]{0,100}?${matcherOf(wordsFor('but')).source}[^!?\\n]{0,100}?\\d`,
  'iu',
);
/** 'Expected "Paid" but saw "Open"' */
const JUST_WANTED = new RegExp(`${WANTED.source}[\\s"'(:-]{0,3}$`, 'iu');
const SEEN_INSTEAD = new RegExp(`^[\\s"'),;.-]{0,4}${matcherOf(wordsFor('but')).source}[^\\n]*"`, 'iu');
const REACH = 60;

function isRefuted(text: string, start: number, end: number, wanted: readonly Token[]): boolean {
  const before = text.slice(Math.max(0, start - REACH), start);
  // "Invoice no 5"
  if (JUST_DENIED.test(wanted[0]?.word ? before : before.replace(/\bno\W*$/i, ''))) return true;
  if (JUST_WANTED.test(before) && SEEN_INSTEAD.test(text.slice(end, end + 4 * REACH))) return true;
  const isAmount = wanted.some(({ number }) => number);
  return isAmount && WANTED.test(before) && OTHERWISE.test(text.slice(end, end + 4 * REACH));
}

// ---- Pages
// A run ends with many values looked for in many long pages. So a page is searched for the value's letters and digits,
// and only what stands around a hit is read word by word.

interface Page {
  /** A line for each element. */
  text: string;
  lowerCase: string;
}

/** The retained pages of a long run. Only their texts: all that an outline tells would fill the memory. */
const REMEMBERED_CHARS = 10_000_000;

const readPage = remembering(REMEMBERED_CHARS, (outline): Page => {
  const lines = readOutline(outline).map(node => node.text);
  return pageOf(unify(lines.join('\n')));
});

const readPageInIsoNotation = remembering(
  REMEMBERED_CHARS,
  (outline): Page => pageOf(inIsoNotation(readPage(outline).text)),
);

const pageOf = (text: string): Page => ({ text, lowerCase: text.toLowerCase() });

function holdsRun({ text, lowerCase }: Page, value: string): boolean {
  const wanted = tokensOf(value);
  if (wanted.length === 0 || wanted.some(({ word }) => word && !lowerCase.includes(word))) return false;
  for (const { 0: found, index } of lowerCase.matchAll(searchFor(wanted))) {
    const [from, until] = [index - CONTEXT, index + 2 * value.length + CONTEXT].map(at => Math.max(0, at));
    const around = text.slice(from, until);
    const isShown = runsIn(around, wanted).some(
      ({ start, end }) =>
        from + start < index + found.length &&
        index < from + end &&
        !tellsRemoval(lineAround(around, start, end), value),
    );
    if (isShown) return true;
  }
  return false;
}

/** A sentence, and what tells about a number. */
const CONTEXT = 60;

function lineAround(text: string, start: number, end: number): string {
  const lineEnd = text.indexOf('\n', end);
  return text.slice(text.lastIndexOf('\n', start) + 1, lineEnd < 0 ? undefined : lineEnd);
}

/** Enough of a value to find its places. */
const LONGEST_SEARCH = 8;
const LONGEST_WORD = 100;

/** Finds every place where the tokens may stand, and a few more. */
function searchFor(wanted: readonly Token[]): RegExp {
  const longWord = wanted.findIndex(({ word = '' }) => word.length > LONGEST_WORD);
  const first = wanted.slice(0, longWord < 0 ? LONGEST_SEARCH : Math.min(LONGEST_SEARCH, longWord + 1));
  const parts = first.map(({ word, number }, index) => {
    // A currency may stand between a word and its number.
    const isBesideNumber = number ?? first[index - 1]?.number;
    const between = index === 0 ? '' : isBesideNumber ? '[^]{0,16}?' : '[^\\p{L}\\p{N}]{0,16}';
    return between + (word ? word.slice(0, LONGEST_WORD).replace(/\+/g, '\\+') : digitsOf(number!));
  });
  return new RegExp(parts.join(''), 'gu');
}

const GROUPING = "[.,'’ʼ \\u00a0\\u2009\\u202f]?";

/** In whatever notation. */
function digitsOf({ text, readings }: NumberInText): string {
  if (readings.length === 0) return /\d+/.exec(text)![0];
  const written = readings.map(value => {
    const [whole = '', fraction] = `${Math.abs(value)}`.split('.');
    const digits = whole === '0' && fraction ? '' : [...whole].join(GROUPING);
    const raised = fraction?.replace(/\d/g, digit => '⁰¹²³⁴⁵⁶⁷⁸⁹'[Number(digit)]!);
    return digits + (fraction ? `[.,€]?(?:${fraction}|${raised})` : '(?!\\d)');
  });
  return `(?<!\\d)(?:${written.join('|')})`;
}

/** Such as "AB" and "991234": letters and digits of a code that the page styles apart. */
function holdsSplitCode({ lowerCase }: Page, value: string): boolean {
  const [, letters, digits] = /^(\p{L}+)(\d+)$/u.exec(value.trim().toLowerCase()) ?? [];
  if (!letters || !lowerCase.includes(`${letters}\n${digits}`)) return false;
  return new RegExp(`(?<![\\p{L}\\p{N}])${letters}\\n${digits}(?![\\p{L}\\p{N}])`, 'u').test(lowerCase);
}
