// Texts as they are compared: people, models and pages write the same words with other marks, cases and blanks.

const SINGLE_QUOTES = /[\u2018\u2019\u201a\u2032\u00b4`]/g;
const DOUBLE_QUOTES = /[\u201c\u201d\u201e\u2033\u00ab\u00bb\u300c-\u300f\uff02]/g;

/** Models write typographic marks as often as straight ones. Keeps every character's position. */
export function unifyQuotes(text: string): string {
  return text.replace(SINGLE_QUOTES, "'").replace(DOUBLE_QUOTES, '"');
}

export function normalizeNegativeStateText(text: string | null | undefined): string {
  return unifyQuotes(text ?? '')
    .replace(/\s+/g, ' ')
    .trim()
    .toLowerCase();
}

/** What a text says, without any marks: names and quotes are compared in this form. */
export function wordsOnly(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
}

/** The same with the vowel signs that some scripts set apart. Stored ids are made from the words without them. */
export const plainWords = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim();

/** For comparing texts in which clocks and counters go on by themselves. */
export const withoutNumbers = (text: string): string => text.replace(/\d+/g, '0');

/** For texts that people read, who should see that something is missing. */
export function clipped(text: string, length: number): string {
  const whole = text.trim();
  return whole.length > length ? `${whole.slice(0, length)}…` : whole;
}

/** Around a pasted text stands what its author wants of it. */
export const ends = (text: string, most: number): string =>
  text.length <= 2 * most ? text : `${text.slice(0, most)}\n[…]\n${text.slice(-most)}`;

/** What a text says of a name stands near it, and that may be in the middle of a log. */
export function around(text: string, place: number, length: number): string {
  const start = Math.max(place - length / 2, 0);
  return text.slice(start, start + length);
}

/** Without the number by which we tell it from others of that name: "Cart (2)" is a second test of the cart. */
export const withoutCount = (name: string): string => name.replace(/ \(\d+\)$/, '');

/** Nothing for an empty text. */
export function ensureSentenceEnd(text: string): string {
  const trimmed = text.trim();
  return !trimmed || /[.!?…:。！？][)"'”’»」]*$/.test(trimmed) ? trimmed : `${trimmed}.`;
}

/** Texts by several authors, one behind the other: some leave out their last full stop. */
export const inSentences = (texts: readonly (string | false | undefined)[]): string =>
  texts
    .map(text => ensureSentenceEnd(text || ''))
    .filter(Boolean)
    .join(' ');

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

const QUOTES =
  /"([^"]{1,80})"|`([^`]{1,80})`|(?<=^|[\s([{:>])'([^']{1,80}(?:'[a-z][^']{0,80})?)'(?=[\s.,;:!?)\]}>]|$)/g;

/**
 * What stands in quotation marks, with the span that the marks take up. A single character is on every page, so only who
 * asks for it gets it.
 */
export function quotesIn(text: string, shortest = 2): { quote: string; start: number; end: number }[] {
  const quotes: { quote: string; start: number; end: number }[] = [];
  for (const match of text.matchAll(QUOTES)) {
    const quote = match[1] ?? match[2] ?? match[3] ?? '';
    if (quote.length < shortest) continue;
    quotes.push({ quote: quote.trim(), start: match.index, end: match.index + match[0].length });
  }
  return quotes;
}

/** Whether the text says this, and not only holds its letters: "$499" does not mention "$49", nor "token" "ok". */
export function mentions(text: string, part: string): boolean {
  for (let start = text.indexOf(part); start >= 0; start = text.indexOf(part, start + 1)) {
    if (isInNumber(text, start) || isInNumber(text, start + part.length)) continue;
    const startsInWord = /^[a-z]{2}$/i.test(text.slice(Math.max(0, start - 1), start + 1));
    if (!startsInWord) return true;
  }
  return false;
}

/** Also between a digit and the mark that joins it to the next one. */
function isInNumber(text: string, position: number): boolean {
  const [before, after] = [text[position - 1] ?? '', text[position] ?? ''];
  const left = '.,'.includes(before) ? text[position - 2] : before;
  const right = '.,'.includes(after) ? text[position + 1] : after;
  return isDigit(left) && isDigit(right);
}

const isDigit = (character = ''): boolean => character >= '0' && character <= '9';

// No pattern: one that looks for the end of a text tries every run of these marks on its way there.
export function withoutTrailing(marks: string, text: string): string {
  let end = text.length;
  while (end > 0 && marks.includes(text[end - 1]!)) end -= 1;
  return text.slice(0, end);
}
