// The words of a check and of an agent's note beside it: which of them mean the same, and which ones the note denies.
import { textCarriesNegationOrAbsenceMarker } from '../../reading/absence.ts';
import { clausesOf, denialsIn, matcherOf } from '../../reading/negation.ts';
import { PREPOSITION, VERB } from '../../reading/negators.ts';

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

export const isRemoval = (text: string): boolean => textCarriesNegationOrAbsenceMarker(text, '');

export function readNote(text: string): Note {
  const denials = denialsIn(text).map(span => ({
    ...span,
    deniesRemoval: isRemoval(text.slice(span.start, span.end)),
  }));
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

// ---- What a note says of the moment that the check is about

/** "It was not deleted before confirming" */
const UNTIL = matcherOf('before|until|bevor|bis|avant|antes');
const REACH = 12;
/** "It was not there at first", "it does not accept more than 10 characters" */
const NOT_ALL = matcherOf(
  [
    'at first|(?:initially|originally)(?! \\p{L}+ed)|immediately|instantly|right away|at once|(?:more|longer|later|mehr|länger|später|plus|más) (?:than|als|que|de)|beyond',
    "zunächst|anfangs|vorher (?:noch )?(?:nicht|kein\\p{L}*)|sofort|d'abord|au début|immédiatement|al principio|inmediatamente",
  ].join('|'),
);
const BUT = /^(?:but|sondern|mais|sino) /i;

/** Without denials of how it was earlier, of another place or of a limit. The check itself may ask for these. */
export function withoutPartialDenials(note: string, check: string): string {
  const clauses = clausesOf(note);
  const kept = clauses.filter((clause, index) => {
    const denials = denialsIn(clause);
    if (denials.length === 0) return true;
    const isPartial =
      denials.some(({ end }) => UNTIL.test(clause.slice(end, end + REACH))) ||
      (NOT_ALL.test(clause) && !NOT_ALL.test(check)) ||
      namesOtherPlace(clauses[index + 1] ?? '');
    return !isPartial;
  });
  return kept.length < clauses.length ? kept.join('; ') : note;
}

/** "It does not open in the same tab but in a new one" */
const namesOtherPlace = (clause: string): boolean =>
  BUT.test(clause) && PREPOSITION.test(wordsOf(clause)[1] ?? '') && !wordsOf(clause).some(isVerb);

/** "A" is one in French alone. */
const isVerb = (word: string): boolean => word !== 'a' && VERB.test(word);

const LEADS_ON = /^(?:and|but|now|instead|und|jetzt|et|y)$/;
const PRONOUN = /^(?:it|they|he|she|es|sie|er|ils?|elles?)$/;

/**
 * Whether the note goes on about the same thing, and says that it is as wanted: "the task is no longer among the open ones
 * and is marked as done".
 */
export function affirmsState(note: string, state: string): boolean {
  return clausesOf(note).some(clause => {
    const words = wordsOf(clause);
    const start = words.findIndex(word => !LEADS_ON.test(word));
    const goesOn = start >= 0 && (PRONOUN.test(words[start]!) || (start > 0 && isVerb(words[start]!)));
    if (!goesOn || denialsIn(clause).length > 0) return false;
    const place = words.findIndex(word => PREPOSITION.test(word));
    const said = words.slice(0, place < 0 ? undefined : place);
    return said.some(word => stemOf(word) === stemOf(state));
  });
}
