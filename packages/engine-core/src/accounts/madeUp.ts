// Programs make up passwords of all signs there are. Whoever reads a text word by word would cut them into pieces.
import { endsLabelledLine, isInBrackets, lineBefore, UNSPACED_WORD } from './wordRow.ts';

/** "dana", "Dana.k7", "password", "ann@shop.test". There is one way to read "Total........", or it would take hours. */
const NAME = String.raw`(?:\p{L}\p{Ll}{2,}(?:\p{Lu}\p{Ll}{2,})*|\p{Lu}{3,})(?:[\d._@+-]+(?:\p{Lu}+|\p{Lu}?\p{Ll}+))*[\d._@+-]*`;
/** "dana:", "user=dana&password=", "pw:", '{"p":' */
const LEAD = new RegExp(
  String.raw`^(?:["'\x60*({[<]{0,3}(?:${NAME}|[Pp][Ww]|(?<=["'])\w{1,2}(?=["']))["'\x60*)\]}]{0,3}[:=/|,;&]{1,2})+`,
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
export const withPlainPasswords = (text: string): string =>
  text.replace(/\S{8,300}/g, (run, at: number) => {
    if (run.includes('://') || UNSPACED_WORD.test(run)) return run;
    const [lead = ''] = LEAD.exec(run) ?? [];
    const rest = run.slice(lead.length);
    const quoted = QUOTED.exec(rest)?.slice(1).find(Boolean);
    const start = lead.length + (quoted ? 1 : 0);
    const [own] = lead ? rest.split(/[,;|]$/.exec(lead)?.[0] ?? NEXT, 1) : [rest];
    const password = quoted ?? withoutEnd(text, at + start, own!);
    const plain = (SPECIAL.test(password) ? 'X0x#' : 'X0').padEnd(password.length, 'x');
    return isMadeUp(password) ? run.slice(0, start) + plain + run.slice(start + password.length) : run;
  });
/** Few others have such a sign: "iPhone15,2/iOS17.4" */
const SPECIAL = /[!#$%&*^@]/;

/** A sentence ends with one sign, and a line by itself with none. All others belong to the password. */
function withoutEnd(text: string, start: number, run: string): string {
  const mark = endsLabelledLine(text, start, start + run.length) ? /,$/ : /[.,;:?]$/;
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
