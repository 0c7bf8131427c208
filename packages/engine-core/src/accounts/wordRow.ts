// A text as a row of signs, one for the kind of each word. A pattern over the row finds a password by the build of the
// sentence, whatever the password itself is: no rule could know that.
import { ACCOUNT_WORDS } from './accountWords.ts';

/** Of scripts that leave no blanks between words. */
const UNSPACED = String.raw`\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}`;
const UNSPACED_WORD = new RegExp(`[${UNSPACED}]`, 'u');

const APART = String.raw`\s,;:=/|()\[\]{}<>"'、。，：＝；／${UNSPACED}`;
/** The end of a sentence is no part of its last word. */
const WORD_END = `(?=[.!?]{0,3}(?:[${APART}]|$))`;
const LONGEST_WORD = 1000;
const LONGEST_QUOTE = 200;

const PAIRED = ['""', '“”', '„“', '„”', '«»', '‘’', '「」', '``'].map(
  ([open, close]) => `${open}[^${open}${close}\\n]{1,${LONGEST_QUOTE}}${close}`,
);
/** "Don't" and "dana's" begin no quote. */
const APOSTROPHES = `(?<![\\p{L}\\p{N}])'[^'\\n]{1,${LONGEST_QUOTE}}'(?![\\p{L}\\p{N}])`;

/** In the place of a password that is stored, also in JSON. */
export const STAND_IN = /\[(?:project credential \\?"[^"\n]{1,200}"|stored password)\]/;

/** In this order: a word of a sentence about accounts is no value. */
const KINDS: Readonly<Record<string, string>> = {
  known: STAND_IN.source,
  quote: [...PAIRED, APOSTROPHES].join('|'),
  mail: `[^${APART}@]{1,64}@[^${APART}@]{1,190}?\\.\\p{L}{2,20}${WORD_END}`,
  // It goes with the key.
  scheme: String.raw`(?<!\p{L})bearer(?=\s+[^\s\p{L}]*\p{L}*\d)`,
  ...ACCOUNT_WORDS,
  // "l'utilisateur"
  elision: String.raw`(?<!\p{L})(?:[cdjlmnst]|qu)['’](?=\p{L})`,
  // "dana:kettle"
  tie: String.raw`(?<=[^\s:]):(?=[^\s:/])`,
  colon: '[:=：＝→]|-+>',
  dash: String.raw`[-–—](?=\s)`,
  slash: '[/／|]',
  comma: '[,;、，；]',
  open: String.raw`[(\[{]`,
  close: String.raw`[)\]}>]`,
  owner: String.raw`['’]s(?!\p{L})`,
  line: String.raw`\n\s*`,
  stop: '[.!?]{1,5}(?=\\s|$)|[.<。]',
  /** Looks like a password: "hunter2". */
  odd: '(?!)',
  word: `[${UNSPACED}]|[^${APART}]{1,${LONGEST_WORD}}?${WORD_END}|[^${APART}]{1,${LONGEST_WORD}}`,
};
const NAMES = Object.keys(KINDS);
const SIGNS = new Map(NAMES.map((name, index) => [name, String.fromCharCode(0x100 + index)]));

const ANY_WORD = new RegExp(NAMES.map(name => `(?<${name}>${KINDS[name]})`).join('|'), 'giu');

const ODD = /\p{L}.*\d|\d.*\p{L}|\d{4}|[\p{L}\d][!@#$%^&*+_~-][\p{L}\d]|[\p{L}\d][!#$%&*]$/u;
/** "8-character" */
const COUNTED = /^\d{1,3}-?\p{L}+$/u;
/** "case-sensitive", "auto-generated", "one-time" */
const DESCRIBED =
  /-(?:\p{L}*(?:ed|ive|ing|less|able)|known|only|time|free|empty|long|short|safe|wide|side|in|up|off|case)$/iu;

interface Word {
  start: number;
  end: number;
}

export interface WordRow {
  signs: string;
  words: Word[];
}

export function readWords(text: string): WordRow {
  const words: Word[] = [];
  let signs = '';
  for (const { 0: whole, index, groups = {} } of text.matchAll(ANY_WORD)) {
    const name = NAMES.find(each => groups[each] !== undefined)!;
    const marks = name === 'quote' ? 1 : 0;
    const inner = whole.slice(marks, whole.length - marks);
    const start = index + marks + inner.search(/\S|$/);
    words.push({ start, end: start + inner.trim().length });
    signs += SIGNS.get(kindOf(name, inner.trim()));
  }
  return { signs, words };
}

function kindOf(name: string, text: string): string {
  // `"password": "…"`, 'the "Password" field'
  if (name === 'quote') return NOUNS.find(([, noun]) => noun.test(text))?.[0] ?? name;
  if (name !== 'word') return name;
  if (DESCRIBED.test(text)) return 'state';
  return ODD.test(text) && !COUNTED.test(text) ? 'odd' : 'word';
}

const NOUNS = ['password', 'key', 'user'].map(
  name => [name, new RegExp(`^(?:${ACCOUNT_WORDS[name]})$`, 'iu')] as const,
);

/** Written with the names of kinds: "password is (?<secret>quote)". Blanks are for the reader. */
export const rowPattern = (pattern: string): RegExp =>
  new RegExp(
    pattern.replace(/(?<!\?<)\b[a-zA-Z]{2,}\b/g, name => SIGNS.get(name) ?? name).replaceAll(' ', ''),
    'dg',
  );

/** The text of some words in a row, with all that follows them without a blank: "a,b/c" is one password. */
export function textOfWords(
  text: string,
  { words, signs }: WordRow,
  [first, behind]: [number, number],
): Word {
  const { start } = words[first]!;
  let { end } = words[behind - 1]!;
  for (let next = behind; words[next]?.start === end && !BREAKS.includes(signs[next]!); next++) {
    if (UNSPACED_WORD.test(text.slice(end, words[next]!.end))) break;
    end = words[next]!.end;
  }
  return { start, end: start + text.slice(start, end).replace(SENTENCE_MARKS, '').length };
}

const BREAKS = ['line', 'password', 'key', 'user', 'account'].map(name => SIGNS.get(name));
const SENTENCE_MARKS = /(?<=.)(?:[.,;:?。、，；」>]|(?<!\(.*)\))+$/;
