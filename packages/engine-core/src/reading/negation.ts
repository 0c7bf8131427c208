// What a text denies. "The error was not shown" denies the error, "the error is no longer hidden" does not, and "the
// dialog did not open and an error was shown" denies the dialog alone.
import { CLAUSE_ABBREVIATIONS } from './clauses.ts';
import * as vocabulary from './negators.ts';
import { quotesIn, unifyQuotes } from './words.ts';

export interface Span {
  start: number;
  end: number;
}

interface Word extends Span {
  text: string;
  clause: number;
  /** In which quotation it stands. What a quotation denies, its text does not. */
  quote?: number;
}

export { ABSENT, matcherOf, NEGATION, NOT } from './negators.ts';

/** No negator says anything about a word so many words away. */
const REACH = 14;

/** Few texts deny anything, and only those are read word by word. */
const DENIES = vocabulary.matcherOf(`${vocabulary.NOT}|${vocabulary.ABSENT}|fail\\p{L}*|unable|plus`);

/** What a text's negators deny. Nothing inside these spans is claimed to be so. */
export function denialsIn(text: string): Span[] {
  if (!DENIES.test(text)) return [];
  const words = wordsOf(unifyQuotes(text));
  const denied = new Set<number>();
  const deny = (indexes: number[]) => {
    for (const index of indexes) denied.add(index);
  };
  words.forEach((_, index) => {
    if (!isNegator(words, index)) return;
    const behind = wordsBehind(words, index);
    const appears = vocabulary.APPEARS.test(words[index - 1]?.text ?? '');
    if (!appears) deny(onlyAbsence(words, index, untilPreposition(words, behind)));
    if (appears || vocabulary.IS_THERE.test(join(words, behind))) deny(subjectOf(words, index));
  });
  words.forEach((word, index) => {
    const isGone = vocabulary.IS_GONE.test(word.text) && !denied.has(index) && !isNegator(words, index);
    if (isGone) deny(goneWith(words, index));
  });
  return spansOf(words, denied);
}

/** Whether the words from `start` to `end` are among what the text denies. */
export function isDeniedAt(text: string, start: number, end: number): boolean {
  if (last.text !== text) last = { text, denials: denialsIn(text) };
  return last.denials.some(denial => denial.start < end && start < denial.end);
}

/** A claim is asked about many words, one after the other. */
let last: { text: string; denials: Span[] } = { text: '', denials: [] };

/** The text's statements, each with a verb of its own. */
export function clausesOf(text: string): string[] {
  const clauses = Map.groupBy(wordsOf(unifyQuotes(text)), ({ clause }) => clause);
  return [...clauses.values()].map(words => text.slice(words[0]!.start, words.at(-1)!.end));
}

function isNegator(words: readonly Word[], index: number): boolean {
  const phrase = join(words, [index, ...wordsBehind(words, index, 3)]);
  if (vocabulary.NO_NEGATOR.test(phrase)) return false;
  if (/^no \d/.test(phrase) && vocabulary.NUMBERED.test(words[index - 1]?.text ?? '')) return false;
  return (
    vocabulary.NEGATOR.test(words[index]!.text) ||
    vocabulary.NEGATING_PHRASE.test(phrase) ||
    isNoLonger(words, index)
  );
}

/** "N'est plus affiché", while "plus" alone adds something. */
const isNoLonger = (words: readonly Word[], index: number): boolean =>
  words[index]!.text === 'plus' &&
  (/^n'/.test(words[index - 1]?.text ?? '') || words[index - 2]?.text === 'ne');

const reaches = (from: Word, to: Word | undefined): boolean =>
  to?.clause === from.clause && (from.quote === undefined || from.quote === to.quote);

function wordsBehind(words: readonly Word[], index: number, most = REACH): number[] {
  const found: number[] = [];
  for (let next = index + 1; next <= index + most && reaches(words[index]!, words[next]); next++)
    found.push(next);
  return found;
}

function subjectOf(words: readonly Word[], index: number): number[] {
  let first = index;
  while (first > index - REACH && reaches(words[index]!, words[first - 1])) first--;
  const before = words.slice(first, index).map((_, offset) => first + offset);
  return untilPreposition(words, before);
}

/** Who is said to be gone, mostly in the words before. */
function goneWith(words: readonly Word[], index: number): number[] {
  const [before, after] = [words[index - 1]?.text ?? '', words[index + 1]];
  // "Verschwindet nicht"
  if (after?.quote === words[index]!.quote && vocabulary.NOT_BEHIND.test(after?.text ?? '')) return [index];
  // "The hidden columns" are there.
  if (vocabulary.ARTICLE.test(before)) return [];
  const subject = subjectOf(words, index);
  const hasNoSubject = subject.length === 0 || (subject.length === 1 && before === 'es');
  return hasNoSubject && vocabulary.LACKS.test(words[index]!.text)
    ? untilPreposition(words, wordsBehind(words, index))
    : subject;
}

/** A preposition that comes first belongs to what is denied: "not in the list". */
function untilPreposition(words: readonly Word[], indexes: number[]): number[] {
  const end = indexes.findIndex(
    (index, place) => place > 0 && vocabulary.PREPOSITION.test(words[index]!.text),
  );
  return end < 0 ? indexes : indexes.slice(0, end);
}

/** "No invoices are missing" says that they are there. */
function onlyAbsence(words: readonly Word[], negator: number, indexes: number[]): number[] {
  if (!vocabulary.NONE.test(words[negator]!.text)) return indexes;
  const last = indexes.slice(-1);
  return last.some(index => vocabulary.IS_GONE.test(words[index]!.text)) ? last : indexes;
}

/** With a blank behind every word, so that patterns can ask for whole words. */
const join = (words: readonly Word[], indexes: number[]): string =>
  indexes.map(index => `${words[index]!.text} `).join('');

function spansOf(words: readonly Word[], denied: ReadonlySet<number>): Span[] {
  const spans: Span[] = [];
  words.forEach(({ start, end }, index) => {
    if (!denied.has(index)) return;
    if (denied.has(index - 1)) spans.at(-1)!.end = end;
    else spans.push({ start, end });
  });
  return spans;
}

// ---- Words and their clauses

function wordsOf(text: string): Word[] {
  const found = [...text.matchAll(/\bno\.(?=\s?\d)|[\p{L}\p{N}]+(?:['-][\p{L}\p{N}]+|[.,:]\p{N}+)*/giu)].map(
    ({ 0: word, index }, order, all) => {
      const last = all[order - 1];
      const marks = text.slice(last ? last.index + last[0].length : 0, index);
      return { text: word.toLowerCase(), start: index, end: index + word.length, marks };
    },
  );
  const quotes = quotesIn(text);
  let quote = 0;
  let clause = 0;
  let hasVerb = false;
  return found.map(({ marks, ...word }, index) => {
    while (quotes[quote] && quotes[quote]!.end <= word.start) quote++;
    const isQuoted = (quotes[quote]?.start ?? text.length) <= word.start;
    const ahead = found.slice(index, index + 6);
    if (startsClause(ahead, marks, found[index - 1]?.text ?? '', hasVerb)) {
      clause++;
      hasVerb = false;
    }
    hasVerb ||= vocabulary.VERB.test(word.text);
    return { ...word, clause, ...(isQuoted && { quote }) };
  });
}

interface FoundWord {
  text: string;
  marks: string;
}

/** A list goes on, unless both parts have a verb: "errors, failures or timeouts were not seen". */
function startsClause(ahead: FoundWord[], marks: string, last: string, hasVerb: boolean): boolean {
  if (/[!?;:\n()—–…]|\s-\s/.test(marks)) return true;
  if (/\.\s/.test(marks) && !CLAUSE_ABBREVIATIONS.has(last)) return true;
  const [{ text }, ...next] = ahead as [FoundWord, ...FoundWord[]];
  if (vocabulary.CONJUNCTION.test(text)) return true;
  const hasBothVerbs = hasVerb && next.some(word => vocabulary.VERB.test(word.text));
  if (vocabulary.AND.test(text)) {
    const after = next[0]?.text ?? '';
    if (hasVerb && vocabulary.NEGATOR.test(after)) return true;
    return hasBothVerbs || vocabulary.SUBJECT.test(after) || vocabulary.VANISHES.test(after);
  }
  if (vocabulary.OR.test(text)) return hasBothVerbs;
  if (!marks.includes(',')) return false;
  const goesOn = next.some(
    word => word.marks.includes(',') || vocabulary.AND.test(word.text) || vocabulary.OR.test(word.text),
  );
  return !goesOn || hasBothVerbs || vocabulary.SUBJECT.test(text);
}
