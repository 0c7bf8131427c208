// The words of a check and of an agent's note beside it: which of them mean the same, and which ones the note denies.
import { textCarriesNegationOrAbsenceMarker } from '../../reading/absence.ts';
import { denialsIn, matcherOf } from '../../reading/negation.ts';

export interface NoteWord {
  text: string;
  stem: string;
  isDenied: boolean;
}

export interface Note {
  text: string;
  words: NoteWord[];
}

const WORD = /[\p{L}\p{N}]+(?:['’-][\p{L}\p{N}]+)*/gu;

/** "Mentions" and "mentioned" are one word here, and so are "succeeds" and "succeed". */
export const stemOf = (word: string): string =>
  word.toLowerCase().replace(/(?<=\p{L}{4})(?:ing|ed|(?<!s)s|e)+$/u, '');

/** "It was not deleted before confirming" */
const UNTIL = matcherOf('before|until|bevor|bis|avant|antes');
const REACH = 12;

export const isRemoval = (text: string): boolean => textCarriesNegationOrAbsenceMarker(text, '');

export function readNote(text: string): Note {
  const denials = denialsIn(text)
    .filter(({ end }) => !UNTIL.test(text.slice(end, end + REACH)))
    .map(span => ({ ...span, deniesRemoval: isRemoval(text.slice(span.start, span.end)) }));
  const words = [...text.matchAll(WORD)].map(({ 0: word, index }) => ({
    text: word,
    stem: stemOf(word),
    // "No items were removed" says that they are there.
    isDenied: denials.some(
      ({ start, end, deniesRemoval }) => start <= index && index < end && (!deniesRemoval || isRemoval(word)),
    ),
  }));
  return { text, words };
}

/** They say nothing about what a check is about. */
export const FILLERS: ReadonlySet<string> = new Set(
  `that this with from into than then they them their there here have been being were the and for not but also must may
  should would could will start begin shall when where which what only just some any all each both same other more most such very over
  under after before while about above below text actual shown show appear run page still a an its his her your find see
  display locate return visible able been été sido worden be to of in on at is are was has had do does did can it provide contain include`
    .split(/\s+/)
    .map(stemOf),
);
const MIN_TERM = 4;

export const wordsOf = (text: string): string[] => text.toLowerCase().match(WORD) ?? [];

export const termsOf = (check: string): string[] =>
  wordsOf(check).filter(word => word.length >= MIN_TERM && !FILLERS.has(stemOf(word)));
