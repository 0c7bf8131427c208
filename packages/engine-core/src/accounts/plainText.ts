// What stands in a text beside the words of its sentences: addresses, marks and tags, and passwords that programs have made up.
// Whoever reads it word by word would take these apart.
import { matcherOf } from '../reading/negators.ts';
import { ACCOUNT_WORDS } from './accountWords.ts';
import { endsCell, endsLabelledLine, isInBrackets, lineBefore, QUOTE, UNSPACED_WORD } from './wordRow.ts';

/** Also without a scheme, as people write them: "The login for shop.test/admin is …". */
const ADDRESS = new RegExp(
  [
    String.raw`(?:(?:${ACCOUNT_WORDS.of}|${ACCOUNT_WORDS.to}|(?<!\p{L})(?:on|at|sur))\s+)?(?:\b(?:[a-z][a-z+.-]{0,20}:\/\/|www\.)[^\s,;|"]+`,
    String.raw`(?<![@\w.-])(?:[\w-]+\.)+(?:com|org|net|io|dev|app|ai|edu|gov|info|test|local|[a-z]{2})(?::\d+)?\/[^\s"]*`,
    String.raw`(?<![@\w.-])(?:(?:\d{1,3}\.){3}\d{1,3}|(?:[\w-]+\.)+(?:com|org|net|io|dev|app|test|local|lan|corp|intra|internal))(?::\d{2,5})(?:\/[^\s"]*|(?![^\s"]*\w))`,
    String.raw`\blocalhost(?::\d+)?[^\s"]*)(?<![,:;])`,
  ].join('|'),
  'giu',
);
/** The application's own words for an issue: '[retest:i1] Re-test issue "The PIN 1234 is refused"' */
const RETESTED_ISSUE = /^\[retest:\S+\] (?:Re-test issue "[^"\n]*"|.*)/gm;

const blank = (text: string): string => ' '.repeat(text.length);

/** "*Password*: kettle" */
const EMPHASIS = /(?<![^\s(>])([*_]{1,3})(\p{L}[\p{L} -]{1,30}:?)\1(?![^\s:=,.)])/gu;

/** "<b>Password:</b> kettle<br>" */
const TAG =
  /<\/?(?:a|b|br|code|dd|div|dl|dt|em|h\d|i|li|p|pre|span|strong|t[dhr]|ul)(?:\s[^<>\n]{0,200})?\/?>/gi;

/** "*Kettle-7", after "Ketle-7" */
const CORRECTION_MARK = /^\s*\*(?=[^\s*]+\s*$)/;

/** `curl -d 'user=dana&password=kettle'`: what a request sends is no single word. */
const QUOTED_DATA = /(?<![^\s=(])(["'])((?:[\w.-]{1,40}=[^\s"'&]{0,200}&|[{[]).{0,2000}?)\1(?![^\s,;.)])/g;

/** "<password>kettle</password>" */
const MEMBER = /<([\w.-]{1,40})(?:\s[^<>\n]{0,200})?>(?=([^<\n]{0,200})<\/\1>)/g;

/** No tag is a part of a password, and some tell what stands in them. */
export const withWholePasswords = (text: string): string =>
  withPlainPasswords(
    text
      .replace(TAG, blank)
      .replace(MEMBER, (tag, name: string) => ` ${name}:`.padEnd(tag.length))
      .replace(/<\/[\w.-]{1,40}>/g, blank),
  );

/** Without addresses and the name of an issue. All other words stay where they are. "user=dana&password=kettle" has two parts. */
export const wordsOfUser = (text: string): string =>
  text
    .replace(RETESTED_ISSUE, blank)
    .replace(ADDRESS, blank)
    .replace(EMPHASIS, (_, mark: string, words: string) => blank(mark) + words + blank(mark))
    .replace(CORRECTION_MARK, blank)
    .replace(QUOTED_DATA, ' $2 ')
    .replace(ANY_QUOTE, quote => (isMessage(quote) ? ` ${quote.slice(1, -1)} ` : quote))
    .replace(/(?<=[\p{L}_]=[^\s&=]{0,200})&(?=[\p{L}_]{1,30}=)/gu, ' ')
    .replace(NAMED, '$1→');

/** "MAPS=9f8e", but "3Ct68DBy=6" is one word. */
const NAMED =
  /(?<![^\s&?,;|{(["'`-]|[:=/]\s{0,2})((?=[^\d.])(?:[\p{Lu}\d_]{2,40}|[\p{Ll}\d_.-]{1,40}|(?:\p{Lu}?\p{Ll}{2,20}){1,5}\d{0,3})["'`*\])]{0,3}\s?)=/gu;

const ANY_QUOTE = new RegExp(QUOTE, 'gu');
/** Who quotes a mail about an account quotes no single word. */
const isMessage = (quote: string): boolean => quote.split(/\s+/, 4).length === 4 && SUBJECT.test(quote);

/** Without one of these nobody speaks of an account, and most texts need no reading. */
const SUBJECT = new RegExp(
  [
    '@',
    String.raw`(?<![\p{L}\d])(\p{L}[\p{L}\d]+) ?[/:|] ?\1(?![\p{L}\d])`,
    // But "10%", "$49" and "#12"
    String.raw`\p{L}\d{1,9}[!#$%&*^]|[!#$%&*^]\d{1,9}\p{L}|\p{L}[!#$%&*^]\d`,
    ...['key', 'password', 'account', 'signIn', 'user'].map(kind => ACCOUNT_WORDS[kind]),
  ].join('|'),
  'iu',
);

export const speaksOfAccount = (text: string): boolean => SUBJECT.test(text);

export const NAMES_CODE = matcherOf(
  '(?:pass|zugangs|bestätigungs)?codes?|pins?|otp|tans?|keys?|secrets?|tokens?|код\\p{L}*|códigos?|codice|kod',
);

// ---- Made-up passwords

/** "dana", "Dana.k7", "password", "ann@shop.test". There is one way to read "Total........", or it would take hours. */
const NAME = String.raw`(?:\p{L}\p{Ll}{2,}(?:\p{Lu}\p{Ll}{2,})*|\p{Lu}{3,})(?:[\d._@+-]+(?:\p{Lu}+|\p{Lu}?\p{Ll}+))*[\d._@+-]*`;
/** "E2E_PASSWORD=" */
const VARIABLE = String.raw`\p{Lu}[\p{Lu}\d]*(?:_[\p{Lu}\d]+)+(?==)`;
/** "dana:", "user=dana&password=", "pw:", '{"p":' */
const LEAD = new RegExp(
  String.raw`^(?:["'\x60*({[<]{0,3}(?:${VARIABLE}|${NAME}|[Pp][Ww]|(?<=["'])\w{1,2}(?=["']))["'\x60*)\]}]{0,3}[:=/|,;&]{1,2})+`,
  'u',
);
/** "dana:…,erik:teapot", "dana:…@shop.test" */
const NEXT = new RegExp(String.raw`[,;|&]${NAME}[:=/]|@(?:[\w-]+\.)+[a-z]{2,}(?=[:/]|\P{L}*$)`, 'u');
/** With what may follow it in data. */
const QUOTED = /^(?:"(.+?)"|'(.+?)'|`(.+?)`|“(.+?)”|„(.+?)[“”]|«(.+?)»|\((.+)\))(?=[.,;:?!)\]}]*$|[,}\]])/;
const WORDS = /\p{L}\p{Ll}{2,}/gu;
const KINDS = [/\p{Ll}/u, /\p{Lu}/u, /\d/, /[^\p{L}\d]/u];
const SHORTEST = 8;
/** Of a made-up one. */
const MOST_OF_WORDS = 0.4;

/** The same text, with a single word of the same length in the place of each. */
const withPlainPasswords = (text: string): string =>
  text.replace(/\S{8,300}/g, (run, at: number) => {
    if (run.includes('://') || UNSPACED_WORD.test(run)) return run;
    const [lead = ''] = LEAD.exec(run) ?? [];
    const rest = run.slice(lead.length);
    const quoted = QUOTED.exec(rest)?.slice(1).find(Boolean);
    const start = lead.length + (quoted ? 1 : 0);
    const [own] = lead ? rest.split(/[,;|]$/.exec(lead)?.[0] ?? NEXT, 1) : [rest];
    const cell = own!.search(/[,;|]/);
    const isCell = cell > 0 && endsCell(text, at + lead.length + cell);
    const password = quoted ?? withoutEnd(text, at + start, isCell ? own!.slice(0, cell) : own!);
    const plain = (SPECIAL.test(password) ? 'X0x#' : 'X0').padEnd(password.length, 'x');
    return isMadeUp(password) ? run.slice(0, start) + plain + run.slice(start + password.length) : run;
  });
/** Few others have such a sign: "iPhone15,2/iOS17.4" */
const SPECIAL = /[!#$%&*^@]/;

/** With which a sentence ends, or a part of it. At the end of a line nobody writes all of them. */
function marksBehind(text: string, start: number, end: number): RegExp {
  if (endsLabelledLine(text, start, end)) return /,$/;
  const [, next] = /^[^\S\n]*(\n|$)/.exec(text.slice(end, end + LONGEST_GAP)) ?? [];
  if (next === undefined) return /[.,;:?]$/;
  return next ? /[.,?]$/ : /[.?]$/;
}
const LONGEST_GAP = 40;

/** All other signs belong to the password. */
function withoutEnd(text: string, start: number, run: string): string {
  const mark = marksBehind(text, start, start + run.length);
  const word = run.replace(mark, '');
  const [quote] = /["'`]$/.exec(word) ?? [];
  const isClosing = quote
    ? lineBefore(text, start).split(quote).length % 2 === 0
    : /[)\]}]$/.test(word) && isInBrackets(text, start);
  return isClosing ? word.slice(0, -1) : word;
}

/** "[a-z]+", "!@#$%^&*()", and data */
const OTHER = /a-z|0-9|!@#\$|"[:,].*"[:,]/i;

const isMadeUp = (word: string): boolean =>
  word.length >= SHORTEST &&
  !OTHER.test(word) &&
  KINDS.every(kind => kind.test(word)) &&
  (word.match(WORDS) ?? []).join('').length < word.length * MOST_OF_WORDS;
