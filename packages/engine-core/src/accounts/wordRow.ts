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
  // It goes with the key.
  scheme: String.raw`(?<!\p{L})bearer(?=\s+[^\s\p{L}]*\p{L}*\d)`,
  ...ACCOUNT_WORDS,
  // "l'utilisateur", but "mot de passe : l'été-7"
  elision: String.raw`(?<!\p{L}|[:=]\s{0,3})(?:[cdjlmnst]|qu)['’](?=\p{L})`,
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
  /** Is one wherever it stands: "Tr0ub4dor&3". */
  strong: '(?!)',
  /** What an app says of a password: '"required"'. */
  said: '(?!)',
  word: `[${UNSPACED}]|${WITH_APOSTROPHE}|[^${APART}]{1,${LONGEST_WORD}}?${WORD_END}|[^${APART}]{1,${LONGEST_WORD}}`,
};
const NAMES = Object.keys(KINDS);
const SIGNS = new Map(NAMES.map((name, index) => [name, String.fromCharCode(0x100 + index)]));

const ANY_WORD = new RegExp(NAMES.map(name => `(?<${name}>${KINDS[name]})`).join('|'), 'giu');

const ODD = /\p{L}.*\d|\d.*\p{L}|\d{4}|[\p{L}\d][!@#$%^&*+_~-][\p{L}\d]|[\p{L}\d][!#$%&*]$/u;
const STRONG = /^(?=.*\p{Ll})(?=.*\p{Lu})(?=.*\d)(?=.*[!#$%&*^@]).{8,64}$/u;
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
    const name = NAMES.find(each => groups[each] !== undefined)!;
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
  if (DESCRIBED.test(text)) return 'state';
  if (STRONG.test(text)) return 'strong';
  return ODD.test(text) && !COUNTED.test(text) ? 'odd' : 'word';
}

/** `"city": "York"` */
const MEMBER = /^\s{0,9}:\s{0,9}(?:["{[\d-]|true|false|null)/;

const whole = (kind: string) => new RegExp(`^(?:${ACCOUNT_WORDS[kind]})$`, 'iu');
const QUOTED = [
  ...['password', 'key', 'user', 'account'].map(name => [name, whole(name)] as const),
  ['said', whole('state')] as const,
  ['mail', /^[^\s@]{1,64}@(?:[\p{L}\d-]{1,63}\.){1,9}\p{L}{2,20}$/u] as const,
  // `"Authorization": "Bearer …"`
  ['strong', /^(?:bearer|basic) \S*\d\S*$/i] as const,
];
const ODD_SIGN = SIGNS.get('odd')!;
const TIES = ['slash', 'tie'].map(name => SIGNS.get(name));

/** What is one of the first is one of the others, too. */
const WIDER: Readonly<Record<string, string>> = { quote: 'said', odd: 'strong' };

/** Written with the names of kinds: "password is (?<secret>quote)". Blanks are for the reader. */
export const rowPattern = (pattern: string): RegExp =>
  new RegExp(
    pattern
      .replace(/(?<!\?<)\b[a-zA-Z]{2,}\b/g, name =>
        WIDER[name] ? `[${SIGNS.get(name)}${SIGNS.get(WIDER[name])}]` : (SIGNS.get(name) ?? name),
      )
      .replaceAll(' ', ''),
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
  // A quotation mark in a password is no word, and one behind it no part of it.
  const isQuoted = QUOTES.test(text[start - 1] ?? '');
  const isNear = (next: Word | undefined) =>
    next && (isQuoted ? next.start === end : /^["“”]?$/.test(text.slice(end, next.start)));
  // In "dana@shop.test,kettle,York" the next column is no part of it, nor is the next account in "dana:kettle,erik:teapot".
  const before = text[start - 1] ?? '';
  const isNext = (place: number) =>
    /[,;|]/.test(before) ? text[place] === before : NEXT_PAIR[before]?.test(text.slice(place, place + 100));
  for (let next = behind; isNear(words[next]) && !BREAKS.includes(signs[next]!); next++) {
    if (isNext(words[next]!.start)) break;
    if (UNSPACED_WORD.test(text.slice(end, words[next]!.end))) break;
    end = words[next]!.end;
  }
  const isWhole = isQuoted && QUOTES.test(text[end] ?? '');
  const marks = endsLabelledLine(text, start, end)
    ? /(?<=.)[.,]$/
    : isInBrackets(text, start)
      ? SENTENCE_MARKS
      : /(?<=.)[.,;:?。、，；」>]+$/;
  if (!isWhole) end = start + text.slice(start, end).replace(marks, '').length;
  return { start: start - leadOf(text, start, end).length, end };
}

/** What belongs to a password before its first word: "(" in "(Kettle-7", but not in "(Kettle-7)" or "dana(Kettle-7". */
function leadOf(text: string, start: number, end: number): string {
  const [lead = ''] = /\S{1,20}$/.exec(text.slice(Math.max(0, start - 20), start)) ?? [];
  if (lead === '' || UNSPACED_WORD.test(lead) || !/\d|[\p{L}\d][^\s\p{L}\d]/u.test(text.slice(start, end)))
    return '';
  if (!SEPARATED.test(lead)) return lead;
  const closing = { '<': '>', '(': ')', '{': '}', '[': ']' }[lead];
  const [rest = ''] = text.slice(end, end + LONGEST_QUOTE).split('\n', 1);
  return closing && !rest.includes(closing) ? lead : '';
}
const SEPARATED = /(?:^|[\p{L}\d])[:：=/|,;、，([{<>→"'“”„«‘’「`*_~•–—\\-]+$/u;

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
