// The value that a grade tells of, apart from the words around it.
import type { CriterionResult, PlanCriterion } from '@zorvanta/shared-types';
import type { TokenValues } from '../ground/textTokens.ts';
import { citationSubstantiates } from '../reading/citations.ts';
import { VERB } from '../reading/negators.ts';
import { tellsPassingTime } from '../reading/passingTimes.ts';
import { quotesIn, unifyQuotes } from '../reading/words.ts';
import { demandedPinOf, pinOf } from './pinnedValues.ts';

type Grade = Pick<CriterionResult, 'note' | 'observed'>;

/**
 * What later runs may expect to see again: the pinned value, the observed one or the only quoted one. Never a sentence: the
 * next run says the same in other words. And never a date: several runs of one day would agree on it.
 */
export function groundingValueForCriterion(
  criterion: PlanCriterion | undefined,
  { note = '', observed = '' }: Grade,
  tokens: TokenValues,
): string | undefined {
  if (pinOf(criterion, tokens)) return demandedPinOf(criterion, tokens);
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

const LONGEST_TEXT = 200;

/** A text as records and diagnostics hold it: on one line, and cut. */
export const boundGateText = (text: string): string =>
  text.replace(/\s+/g, ' ').trim().slice(0, LONGEST_TEXT);
