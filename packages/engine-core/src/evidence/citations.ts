// Whether a text cites an exact value, as "$1,250.00" cites "1250".
import { flattenAriaSnapshot } from './claims/visibleQuotes.ts';

/** Without currency signs and thousands separators. */
export const canonicalizeCitation = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[$€£¥]/g, '')
    .replace(/(?<=\d),(?=\d{3}(?!\d))/g, '');

/** A full stop stays in its word: "42.5" is one number. */
export const tokenizeCitation = (text: string): string[] =>
  canonicalizeCitation(text)
    .split(/[^\p{L}\p{N}.]+/u)
    .filter(token => token !== '');

export function citationSubstantiates(text: string, expected: string): boolean {
  const wanted = tokenizeCitation(expected);
  if (wanted.length === 0) return false;
  if (isContiguousTokenRun(tokenizeCitation(text), wanted)) return true;
  const values = numericCandidates(expected);
  if (values.length === 0) return false;
  const numbers = text.match(/(?<![a-z0-9])\d(?:[\d.,]*\d)?(?![a-z0-9])/gi) ?? [];
  return numbers.some(number => numericCandidates(number).some(value => values.includes(value)));
}

export function isContiguousTokenRun(tokens: readonly string[], wanted: readonly string[]): boolean {
  return (
    wanted.length > 0 &&
    tokens.some((_, start) => wanted.every((token, index) => tokens[start + index] === token))
  );
}

const US_NUMBER = /^(?:\d{1,3}(?:,\d{3})+|\d+)(?:\.\d+)?$/;
const EUROPEAN_NUMBER = /^(?:\d{1,3}(?:\.\d{3})+|\d+)(?:,\d+)?$/;

/** What a written number can mean: "1,234" is 1234 in America and 1.234 in Europe. */
export function numericCandidates(text: string): number[] {
  const written = text.replace(/[$€£¥]/g, '').trim();
  const us = US_NUMBER.test(written) ? Number(written.replaceAll(',', '')) : undefined;
  const european = EUROPEAN_NUMBER.test(written)
    ? Number(written.replaceAll('.', '').replace(',', '.'))
    : undefined;
  if (us !== undefined && european !== undefined) {
    // Nobody writes "1,000" for one.
    if (written.includes(',') && Number.isInteger(european)) return [us];
    if (written.includes('.') && Number.isInteger(us)) return [european];
  }
  return [us, european].filter(value => value !== undefined);
}

/** Whether the page shows the value, even if spread over several elements. */
export function pinPresentInPage(snapshot: string, value: string): boolean {
  const wanted = withoutFullStops(value);
  const lines = flattenAriaSnapshot(snapshot);
  return [snapshot, lines.join(' '), lines.join('')].some(text =>
    citationSubstantiates(withoutFullStops(text), wanted),
  );
}

/** Those at the end of a sentence. */
const withoutFullStops = (text: string): string => text.replace(/\.(?=["'’)\]\s]|$)/g, ' ');
