// A text as a row of signs, one for the kind of each word. A pattern over the row finds a password by the build of the
// sentence, whatever the password itself is: no rule could know that.
import { ACCOUNT_WORDS } from './accountWords.ts';

/** Of scripts that leave no blanks between words. */
const UNSPACED = String.raw`\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}`;
export const UNSPACED_WORD = new RegExp(`[${UNSPACED}]`, 'u');

/** With some signs that nobody sees: web pages break lines there, and people copy them. */
const APART = String.raw`\s\u200b\u2060→,;:/|()\[\]{}<>"'、。，：＝；／${UNSPACED}`;
/** The end of a sentence is no part of its last word. */
const WORD_END = `(?=[.!?]{0,3}(?:[${APART}]|$))`;
const LONGEST_WORD = 1000;
const LONGEST_QUOTE = 200;

const PAIRED = ['""', '“”', '„“', '„”', '«»', '‘’', '「」', '``'].map(
  ([open, close]) => `${open}[^${open}${close}\\n]{1,${LONGEST_QUOTE}}${close}`,
);
/** "Don't" and "dana's" begin no quote. */
const APOSTROPHES = `(?<![\\p{L}\\p{N}])'[^'\\n]{1,${LONGEST_QUOTE}}'(?![\\p{L}\\p{N}])`;

/** "O'Brien1", but "dana7's" */
const WITH_APOSTROPHE = `[^${APART}]{1,40}(?:['’](?!s(?:[${APART}.!?]|$))[^${APART}’]{1,40}){1,4}(?<=\\d\\S{0,80})${WORD_END}`;

/** In the place of a password that is stored, also in JSON. */
export const STAND_IN = /\[(?:project credential \\?"[^"\n]{1,200}"|stored password)\]/;

export const QUOTE = [...PAIRED, APOSTROPHES].join('|');

/** In this order: a word of a sentence about accounts is no value. */
const KINDS: Readonly<Record<string, string>> = {
  known: STAND_IN.source,
  quote: QUOTE,
  mail: `[^${APART}@]{1,64}@(?:[\\p{L}\\d-]{1,63}\\.){1,9}\\p{L}{2,20}${WORD_END}`,
  ...ACCOUNT_WORDS,
  // "dana:kettle"
  tie: String.raw`(?<=[^\s:]):(?=[^\s:/])`,
  colon: '[:：＝→]|(?<=\\s)=(?=\\s)|-+>',
  dash: String.raw`[-–—](?=\s)`,
  slash: '[/／|]{1,2}',
  comma: '[,;、，；]',
  open: String.raw`[(\[{]`,
  close: String.raw`[)\]}>]`,
  owner: String.raw`['’]s(?!\p{L})`,
  line: String.raw`\n\s*`,
  // A password may begin with one.
  stop: '[.!?]{1,5}(?=\\s|$)|(?<=\\S)\\.|[<。]',
  /** Looks like a password: "hunter2". */
  odd: '(?!)',
  word: `[${UNSPACED}]|${WITH_APOSTROPHE}|[^${APART}]{1,${LONGEST_WORD}}?${WORD_END}|[^${APART}]{1,${LONGEST_WORD}}`,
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
  const signs: string[] = [];
  for (const { 0: whole, index, groups = {} } of text.matchAll(ANY_WORD)) {
    const found = NAMES.find(each => groups[each] !== undefined)!;
    // "TEST_PASSWORD=…", but "Top-Secret" may be a password itself.
    const isLabel =
      !/[_-]/.test(whole) ||
      /^["'`*)\]]{0,3}\s{0,3}[:=]/.test(text.slice(index + whole.length, index + whole.length + 9));
    const name = isLabel || (found !== 'key' && found !== 'password') ? found : 'word';
    const marks = name === 'quote' ? 1 : 0;
    const inner = whole.slice(marks, whole.length - marks);
    const start = index + marks + inner.search(/\S|$/);
    words.push({ start, end: start + inner.trim().length });
    const isMember =
      name === 'quote' && MEMBER.test(text.slice(index + whole.length, index + whole.length + 20));
    signs.push(SIGNS.get(kindOf(isMember ? 'member' : name, inner.trim()))!);
    if (endsWithPair(text, words, signs)) signs.splice(-3, 3, ODD_SIGN, signs.at(-2)!, ODD_SIGN);
  }
  return { signs: signs.join(''), words };
}

/** "test/test" is a login and its password, whatever else the word means. */
function endsWithPair(text: string, words: readonly Word[], signs: readonly string[]): boolean {
  if (!TIES.includes(signs.at(-2))) return false;
  const [first, last] = [words.at(-3), words.at(-1)].map(word => text.slice(word?.start, word?.end));
  return first === last && /\p{L}{2}/u.test(last!);
}

function kindOf(name: string, text: string): string {
  // `"password": "…"`, 'the "Password" field'
  const quoted = () => QUOTED.find(([, pattern]) => pattern.test(text))?.[0];
  if (name === 'member') return quoted() ?? 'name';
  if (name === 'quote') return quoted() ?? name;
  if (name !== 'word') return name;
  // "valid user + valid password", "password: ••••"
  if (!/[\p{L}\p{N}]/u.test(text)) return 'and';
  if (DESCRIBED.test(text)) return 'described';
  return ODD.test(text) && !COUNTED.test(text) ? 'odd' : 'word';
}

/** `"city": "York"` */
const MEMBER = /^\s{0,9}:\s{0,9}(?:["{[\d-]|true|false|null)/;

const whole = (kind: string) => new RegExp(`^(?:${ACCOUNT_WORDS[kind]})$`, 'iu');
const QUOTED = [
  ...['password', 'key', 'user', 'account'].map(name => [name, whole(name)] as const),
  // What an app says of a password: '"required"'
  ['state', whole('state')] as const,
  ['mail', /^[^\s@]{1,64}@(?:[\p{L}\d-]{1,63}\.){1,9}\p{L}{2,20}$/u] as const,
];
const ODD_SIGN = SIGNS.get('odd')!;
const TIES = ['slash', 'tie'].map(name => SIGNS.get(name));

/** What is one of the first is one of the others, too. */
const WIDER: Readonly<Record<string, string>> = { state: 'described' };

/** Written with the names of kinds: "password is (?<secret>quote)". Blanks are for the reader. */
export const rowPattern = (pattern: string): RegExp =>
  new RegExp(
    pattern
      .replace(/(?<!\?<)\b[a-zA-Z]{2,}\b/g, name =>
        WIDER[name] ? `[${SIGNS.get(name)}${SIGNS.get(WIDER[name])}]` : (SIGNS.get(name) ?? name),
      )
      .replaceAll(' ', ''),
    'g',
  );

/** The text of some words in a row, with all that follows them without a blank: "a,b/c" is one password. */
export function textOfWords(
  text: string,
  { words, signs }: WordRow,
  [first, behind]: [number, number],
): Word {
  const { start } = words[first]!;
  let { end } = words[behind - 1]!;
  const before = text[start - 1] ?? '';
  const isQuoted = QUOTES.test(before);
  // In "dana@shop.test,kettle,York" the next column is no part of it, nor is the next account in "dana:kettle,erik:teapot".
  const isNext = (place: number) =>
    endsCell(text, place) ||
    (/[,;|]/.test(before) ? text[place] === before : NEXT_PAIR[before]?.test(text.slice(place, place + 100)));
  for (let next = behind; words[next]?.start === end && !BREAKS.includes(signs[next]!); next++) {
    if (isNext(end) || UNSPACED_WORD.test(text.slice(end, words[next]!.end))) break;
    end = words[next]!.end;
  }
  const isWhole = isQuoted && QUOTES.test(text[end] ?? '');
  const marks = endsLabelledLine(text, start, end)
    ? /(?<=.)[.,]$/
    : isInBrackets(text, start)
      ? SENTENCE_MARKS
      : /(?<=.)[.,;:?。、，；」>]+$/;
  if (!isWhole) end = start + text.slice(start, end).replace(marks, '').length;
  return { start, end };
}

/** In a table, the line before or the next one has as many of the sign that stands there. */
export function endsCell(text: string, place: number): boolean {
  const sign = text[place]!;
  if (!/[,;|]/.test(sign)) return false;
  const before = text.slice(Math.max(0, place - LONGEST_ROW), place).split('\n');
  const behind = text.slice(place, place + LONGEST_ROW).split('\n');
  const count = (line = '') => line.split(sign).length;
  const own = count(before.at(-1)! + behind[0]!);
  return [before.at(-2), behind[1]].some(line => count(line) === own);
}
const LONGEST_ROW = 1000;

export const lineBefore = (text: string, start: number): string =>
  text
    .slice(Math.max(0, start - LONGEST_QUOTE), start)
    .split('\n')
    .at(-1)!;

export function isInBrackets(text: string, start: number): boolean {
  const line = lineBefore(text, start);
  return line.split(/[([{]/).length > line.split(/[)\]}]/).length;
}

export const endsLabelledLine = (text: string, start: number, end: number): boolean =>
  /^[^\S\n]*(?:\n|$)/.test(text.slice(end, end + LONGEST_LABEL)) &&
  LABEL_ALONE.test(
    `${start > LONGEST_LABEL ? '' : '\n'}${text.slice(Math.max(0, start - LONGEST_LABEL), start)}`,
  );
/** On a line of its own, "Password: Kettle-7?" is no question. */
const LABEL_ALONE = /\n[^\S\n]*[^\n:=.,(]{1,30}[:=→][^\S\n]*$/;
const LONGEST_LABEL = 40;

const NEXT_PAIR: Readonly<Record<string, RegExp>> = {
  ':': /^[,;|][^\s,;|:/]+:/,
  '/': /^[,;|][^\s,;|:/]+\//,
};
const QUOTES = /["'“”„«»‘’「`]/;
const BREAKS = ['line', 'password', 'key', 'user', 'account', 'mail'].map(name => SIGNS.get(name));
const SENTENCE_MARKS = /(?<=.)(?:[.,;:?。、，；」>]|(?<!\(.*)\)|(?<!\{.*)\}|(?<!\[.*)\])+$/;
