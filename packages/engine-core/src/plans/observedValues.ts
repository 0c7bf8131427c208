// The value that a grade tells of, apart from the words around it.
import type { CriterionResult, PlanCriterion } from '@zorvanta/shared-types';
import { citationSubstantiates } from '../reading/citations.ts';
import { VERB } from '../reading/negators.ts';
import { tellsPassingTime } from '../reading/passingTimes.ts';
import { runsIn, type Token, tokensOf } from '../reading/tokens.ts';
import { quotesIn, unifyQuotes } from '../reading/words.ts';
import { absentPinOf, pinOf } from './pinnedValues.ts';

type Grade = Pick<CriterionResult, 'note' | 'observed'>;

/**
 * What later runs may expect to see again: the pinned value, the observed one or the only quoted one. Never a sentence: the
 * next run says the same in other words. And never a date: several runs of one day would agree on it.
 */
export function groundingValueForCriterion(
  criterion: PlanCriterion | undefined,
  { note = '', observed = '' }: Grade,
  timestamp: number,
): string | undefined {
  const pin = pinOf(criterion, timestamp);
  if (pin) return absentPinOf(criterion, timestamp) ? undefined : pin;
  const quotes = quotesOf(note).filter(quote => !citationSubstantiates(criterion?.check ?? '', quote));
  const value = [withoutQuotes(observed), ...(quotes.length === 1 ? quotes : [])].find(isValue);
  return value && !tellsPassingTime(value) ? value : undefined;
}

const LONGEST_NOTE = 5000;
const LONGEST_VALUE = 80;
const MOST_WORDS = 8;

/** They say that a value is there, and not which one. */
const CONFIRMS =
  /^(?:yes|true|visible|present|shown|displayed|matches|as expected|ja|sichtbar|vorhanden|angezeigt|oui|sí)[.!]?$/i;

function isValue(text: string): boolean {
  const words = text.toLowerCase().match(/\p{L}[\p{L}'’]*/gu) ?? [];
  const isSentence = words.length > MOST_WORDS || (words.length > 2 && words.some(word => VERB.test(word)));
  return text !== '' && text.length <= LONGEST_VALUE && !isSentence && !CONFIRMS.test(text);
}

const withoutQuotes = (text: string): string =>
  unifyQuotes(text)
    .trim()
    .replace(/^(["'])(.*)\1$/s, '$2');

const quotesOf = (text: string): string[] => [
  ...new Set(quotesIn(unifyQuotes(text.slice(0, LONGEST_NOTE)), 1).map(({ quote }) => quote)),
];

// ---- What was seen in place of an expected value

/** Whether the note tells anything that could be the expected value in other words. */
export function noteCitesValueLike(note: string | undefined, expected: string): boolean {
  const text = note ?? '';
  return /\p{N}/u.test(text) || quotesOf(text).length > 0 || sharesWord(tokensOf(text), tokensOf(expected));
}

/** Without a single such value it is all of the note, which is not `specific`. */
export function extractCitedObservedValueDetail(
  { note = '', observed = '' }: Grade,
  expected: string,
): { value: string; specific: boolean } {
  const seen = withoutQuotes(observed);
  if (isValue(seen) && !isSame(seen, expected)) return { value: seen, specific: true };
  const candidates = [quotesOf(note), codesIn(note)].map(found =>
    found.filter(value => !isSame(value, expected) && isRelated(value, expected)),
  );
  const [value] = candidates.find(({ length }) => length === 1) ?? [];
  return value ? { value, specific: true } : { value: boundGateText(note || observed), specific: false };
}

/** "INV-1042" */
const codesIn = (text: string): string[] => {
  const words = (text.slice(0, LONGEST_NOTE).match(/\S{1,80}/g) ?? []).map(word =>
    word.replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N}]+$/gu, ''),
  );
  return [...new Set(words.filter(word => /\p{L}/u.test(word) && /\p{N}/u.test(word)))];
};

const isSame = (value: string, expected: string): boolean =>
  tokensOf(value).length === tokensOf(expected).length && runsIn(value, tokensOf(expected)).length > 0;

function isRelated(value: string, expected: string): boolean {
  const [shown, wanted] = [value, expected].map(tokensOf) as [Token[], Token[]];
  const isNumber = wanted.length === 1 && wanted[0]!.number;
  return isNumber ? shown.some(({ number }) => number) : sharesWord(shown, wanted);
}

const sharesWord = (shown: readonly Token[], wanted: readonly Token[]): boolean =>
  wanted.some(({ word }) => word && /\p{L}/u.test(word) && shown.some(token => token.word === word));

const LONGEST_TEXT = 200;

/** A text as records and diagnostics hold it: on one line, and cut. */
export const boundGateText = (text: string): string =>
  text.replace(/\s+/g, ' ').trim().slice(0, LONGEST_TEXT);
