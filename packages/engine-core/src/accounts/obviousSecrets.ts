// Words that everybody takes for a secret before reading the sentence: by their shape, or because they stand right behind a
// label. They may as well be the number of an order, so nothing is decided by them. Who must not see a secret finds gaps there.
import { UNSPACED } from '../scope/navigationScope.ts';
import { ACCOUNT_WORDS } from './accountWords.ts';
import { escapeForPattern } from './testingEmailPolicy.ts';

export interface TypedSecret {
  secret: string;
  /** Where it stands in the text. */
  start: number;
}

export interface ObviousSecret extends TypedSecret {
  /** It stands right behind a label: "password: kettle" */
  isLabelled?: true;
}

export const overlap = (one: TypedSecret, other: TypedSecret): boolean =>
  one.start < other.start + other.secret.length && other.start < one.start + one.secret.length;

export const placesIn = (text: string, secret: string): TypedSecret[] =>
  text.includes(secret)
    ? Array.from(
        text.matchAll(new RegExp(`(?<![\\p{L}\\d])${escapeForPattern(secret)}(?![\\p{L}\\d])`, 'gu')),
        ({ index: start }) => ({ start, secret }),
      )
    : [];

/** In the order of the text. */
export function obviousSecretsIn(text: string): ObviousSecret[] {
  const found: ObviousSecret[] = Array.from(text.matchAll(IN_CONNECTION), ({ 0: secret, index: start }) => ({
    start,
    secret,
  }));
  const plain = text.replace(NO_WORD, found => ' '.repeat(found.length));
  for (const { 0: run, index } of plain.matchAll(RUN))
    for (const part of partsOf(text, { start: index, secret: run })) {
      const secret = behindLabel(text, part) ?? (isOdd(part.secret) ? part : undefined);
      if (secret && !found.some(other => overlap(other, secret))) found.push(withOwnSigns(text, secret));
    }
  return found.sort((one, other) => one.start - other.start);
}

/** "postgres://shop:kettle@db.test", "https://admin:P@kettle@shop.test" */
const IN_CONNECTION = /(?<=\b[a-z][a-z+.-]{1,20}:\/\/[^\s/:@]{0,100}:)[^\s/]{1,200}(?=@)/gi;
const NO_WORD = new RegExp(
  [
    // "https://shop.test/a7", "shop.test:8080/cart", "localhost:3000"
    String.raw`(?<![\w@.-])(?:[a-z][a-z+.-]{1,20}:\/\/|www\.|localhost(?![\w-])|(?:[\w-]{1,63}\.){1,9}[a-z]{2,12}(?=:\d|\/))[^\s"<>,;|]*`,
    String.raw`<\/?[a-z][\w.-]{0,40}(?:\s[^<>\n]{0,200})?>`,
    // "Ann <ann@shop.test>", as programs for e-mail write it
    String.raw`<(?:mailto:)?[^\s<>@]{1,64}@[\w.-]{1,200}\.[a-z]{2,20}>`,
    // Around a word, and not in it: "gT'5%k"
    '(?<=^|[\\s=:,;({[|])["\'`]|["\'`](?=[\\s=:,;)}\\]|.!?]|$)',
  ].join('|'),
  'gim',
);
/** With some signs that nobody sees: web pages break lines there, and people copy them. */
const RUN = new RegExp(`[^\\s\\u200b\\u2060“”„«»、。，：；＝／「」${UNSPACED}]{1,1000}`, 'gu');

// ---- Behind a label

function behindLabel(text: string, { start, secret: part }: TypedSecret): ObviousSecret | undefined {
  let end = start;
  while (end > start - LONGEST_JOINT && /[\s"'`*_“„«‘]/.test(text[end - 1] ?? '')) end--;
  if (!/[:=→>：＝]/.test(text[end - 1] ?? '')) return undefined;
  if (!LABEL.test(text.slice(Math.max(0, end - LONGEST_LABEL), end - 1))) return undefined;
  const rest = text.slice(start, start + LONGEST_VALUE);
  const quoted = QUOTED[text[start - 1] ?? '']?.exec(rest)?.[0];
  const secret =
    quoted ??
    withoutEnd(cut(text, start, /^\S+?(?=[\s\u200b\u2060、。，；]|<\/?[a-z]|$)/i.exec(rest)?.[0] ?? part));
  const isWord = secret.length >= SHORTEST && /[\p{L}\d]/u.test(secret);
  return isWord && !TOLD_ELSEWHERE.test(secret) ? { start, secret, isLabelled: true } : undefined;
}
const SHORTEST = 3;
const LONGEST_JOINT = 8;
const LONGEST_LABEL = 60;
const LONGEST_VALUE = 200;
/** "newPassword" is one, too. What a field takes for a code may have come by mail, and says nothing. */
const NAMES_SECRET = `${ACCOUNT_WORDS.password}|${ACCOUNT_WORDS.key}|pass ?(?:word|code|phrase|wort)|kennwort`;
/** But of "user/password: dana/kettle" the half alone is one. */
const LABEL = new RegExp(`(?<!/ ?)(?:${NAMES_SECRET})["'\`*_)\\]]{0,4}\\s{0,3}$`, 'iu');
const QUOTED: Readonly<Record<string, RegExp>> = {
  '"': /^[^"\n]+(?=")/,
  "'": /^[^'\n]+(?=')/,
  '`': /^[^`\n]+(?=`)/,
  '“': /^[^“”\n]+(?=”)/,
  '„': /^[^„“”\n]+(?=[“”])/,
  '«': /^[^«»\n]+(?=»)/,
  '‘': /^[^‘’\n]+(?=’)/,
};

/** "password: required", "password: see above", "password: ****". Who has to understand the sentence may read these. */
const TOLD_ELSEWHERE =
  /^(?:see|same|unchanged|stored|saved|known|none|required|optional|empty|invalid|valid|wrong|string|text|siehe|wie|gleich|unverändert|gespeichert|bekannt|falsch|leer|pflichtfeld|voir|inchangé|obligatoire|véase|igual|obligatori[oa]|[*•.…_-]{2,}|x{3,})$/i;

// ---- By shape

/** "dana:Kettle-7" are two, and so are "user=dana&pw=Kettle-7" and the cells of a table. */
function partsOf(text: string, { start, secret: run }: TypedSecret): TypedSecret[] {
  if (!/[\p{L}\d]/u.test(run)) return [];
  const [lead = ''] = /^[([{*_'‘~&?,;|:=/-]+/.exec(run) ?? [];
  const rest = run.slice(lead.length);
  const [name = ''] = NAME_BEFORE.exec(rest) ?? [];
  const own = name || withoutEnd(cut(text, start + lead.length, rest));
  const next = lead.length + own.length;
  const part = { start: start + lead.length, secret: name.replace(/\W+$/, '') || own };
  return [part, ...(next > 0 ? partsOf(text, { start: start + next, secret: run.slice(next) }) : [])];
}
/** "dana:", "ann@shop.test/", but "gT'5%k:" is a part of a password. */
const NAME_BEFORE = /^[\p{L}\d][\p{L}\d._@+-]{0,80}["'`*)\]]{0,3}[:=/|,;]{1,2}(?=.)/u;
/** "ann:Kett!e,bob:", "name=Kett!e&page=" */
const NEXT = /[,;|&](?=\p{L}[\p{L}\d._@-]{0,40}[:=/])/u;

/** Up to the next cell, or the next account. */
function cut(text: string, start: number, run: string): string {
  const cell = run.search(/[,;|]/);
  const end = cell > 0 && endsCell(text, start + cell) ? cell : run.search(NEXT);
  return end > 0 ? run.slice(0, end) : run;
}

/** In a table, the line before or the next one has as many of the sign that stands there. */
function endsCell(text: string, place: number): boolean {
  const sign = text[place]!;
  const before = text.slice(Math.max(0, place - LONGEST_ROW), place).split('\n');
  const behind = text.slice(place, place + LONGEST_ROW).split('\n');
  const count = (line = '') => line.split(sign).length;
  const own = count(before.at(-1)! + behind[0]!);
  return [before.at(-2), behind[1]].some(line => count(line) === own);
}
const LONGEST_ROW = 1000;

/** The end of a sentence is no part of its last word, nor is the bracket around it. */
function withoutEnd(run: string): string {
  const word = run.replace(/[.,;:?*'’_]+$/, '');
  const [open, closed] = [/[([{]/g, /[)\]}]/g].map(signs => word.match(signs)?.length ?? 0);
  return closed! > open! && /[)\]}]$/.test(word) ? withoutEnd(word.slice(0, -1)) : word || run;
}

/**
 * "Password: &Kettle7?" asks nothing: there such signs belong to the secret, and the app refuses whoever leaves them out. What
 * stands on both sides is around it: "*Kettle7*".
 */
function withOwnSigns(text: string, found: ObviousSecret): ObviousSecret {
  const { start, secret } = found;
  const end = start + secret.length;
  const behind = ENDS_LINE.exec(text.slice(end, end + LONGEST_JOINT));
  const before = text.slice(Math.max(0, start - LONGEST_LABEL), start);
  const form = behind && IN_FORM.exec(before.slice(before.lastIndexOf('\n') + 1));
  if (!form) return found;
  const [[names, lead = ''], [, tail = '']] = [form, behind];
  // "Can you log in with", and on the next line "ann / Kettle7?"
  const mayAsk = tail === '?' && !SAYS_PASSWORD.test(names) && !text.slice(end + 1).trim();
  if (tail && (mayAsk || names.includes(tail))) return found;
  return { ...found, start: start - lead.length, secret: lead + secret + tail };
}
/** Nothing, or labels and a login: "Admin: ann@shop.test / ". Other signs before a word are bullets and joints: "-Kettle7" */
const IN_FORM = new RegExp(
  `^\\s*(?:(?:(?:\\S+ )?(?:${NAMES_SECRET})|[^\\s:=/|,;]+)\\s?[:=/|,;]\\s*|\\S+@\\S+\\s+){0,3}((?<=[:=/|,;]\\s+)[^\\p{L}\\p{N}\\s]+)?$`,
  'iu',
);
const SAYS_PASSWORD = new RegExp(NAMES_SECRET, 'iu');
const ENDS_LINE = /^([?*_]?)[^\S\n]*(?:\n|$)/;

/** Letters mixed with digits, or with signs that no ordinary word has. */
export const isOdd = (word: string): boolean =>
  word.length >= SHORTEST_ODD &&
  /\p{L}/u.test(word) &&
  (/\d/.test(word) ||
    /[\p{L}\d][!#$%&*+^~§@?=]+[\p{L}\d]|[\p{L}\d][#$%&*^~§]+$|^[!$%&*^]+\p{L}/u.test(word)) &&
  !OTHERS.some(pattern => pattern.test(word));
const SHORTEST_ODD = 5;
const OTHERS = [
  /^[^\s@]{1,64}@(?:[\p{L}\d-]{1,63}\.){1,9}\p{L}{2,20}$/u,
  // "invoice2.pdf", "shop24.test"
  /^(?:[\p{L}\d_-]{1,63}\.){1,9}\p{Ll}[\p{Ll}\d]{1,4}$/u,
  // "8-character", "500ms", "v2.3.1", "2026-05-01T10:00"
  /^\d{1,6}-?\p{L}+$/u,
  /^v?\d+(?:\.\d+)+$/i,
  /^\d{4}-\d\d-\d\dT/,
];
