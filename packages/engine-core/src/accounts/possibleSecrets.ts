// No rule over wordings knows what a word of a message is: a password, a new one, or the number of an order. Here are only
// found the words that might be secrets, rather too many of them. Whoever may not read them finds gaps in their place.
import { portsIn } from '../scope/addressesInText.ts';
import { ANY } from './accountPlaces.ts';
import { SECRET_NAME, TOLD_ELSEWHERE } from './accountWords.ts';
import { isCommonWord } from './commonWords.ts';
import { isFirstName } from './firstNames.ts';
import { cellsOf } from './longTexts.ts';
import { escapeForPattern } from './testingEmailPolicy.ts';
import {
  NAMES_CODE,
  overlap,
  speaksOfAccount,
  type TypedSecret,
  typedSecretsIn,
  withoutPasswords,
  withWholePasswords,
  wordsOfUser,
} from './typedAccounts.ts';
import { readWords, rowPattern, textOfWords } from './wordRow.ts';

interface Subject {
  /** What was written before speaks of an account. */
  isAboutAccount?: boolean;
  /** The text may go on about an account without saying so: "It's kettle now". */
  goesOn?: boolean;
  /** Passwords that were typed before: "It's kettle, not teapot" */
  known?: readonly string[];
}

/** Whoever pastes a log or a page has too many odd words to tell apart. */
export const LONGEST_READ = 20_000;

/** In the order of the text. Words that only few people use are some where somebody or an account is spoken of. */
export function possibleSecretsIn(
  text: string,
  { isAboutAccount = false, goesOn = false, known = [] }: Subject = {},
): TypedSecret[] {
  const found: TypedSecret[] = [];
  const add = (word: TypedSecret) => {
    if (!found.some(other => overlap(other, word))) found.push(word);
  };
  const plain = withWholePasswords(text);
  for (const { 0: word, index: start } of plain.matchAll(IN_CONNECTION))
    add({ start, secret: text.slice(start, start + word.length) });
  if (text.length > LONGEST_READ) return [...found, ...typedSecretsIn(text)];
  const given = wordsOfUser(plain).replace(MARK, mark => ' '.repeat(mark.length));
  const row = readWords(given);
  const { signs, words } = row;
  const wordAt = (index: number) => given.slice(words[index]!.start, words[index]!.end);
  const among = (kinds: RegExp) => Array.from(signs.matchAll(kinds), ({ index }) => index);
  const isOfAccount = isAboutAccount || speaksOfAccount(given);
  const isHeard = isOfAccount || (given.match(/\p{L}+/gu) ?? []).some(isFirstName);

  /** All words of what the pattern calls a secret: only some of them may be the password. But not those of "see above". */
  const placesOf = (pattern: RegExp) =>
    Array.from(signs.matchAll(pattern), ({ indices }) => indices!.groups!.secret!).flatMap(
      ([first, behind]) =>
        TOLD_ELSEWHERE.test(wordAt(first))
          ? []
          : Array.from({ length: behind - first }, (_, index) => first + index),
    );
  const odd = among(ODD_WORD).filter(
    index =>
      // "STRIPE_KEY=…"
      !/^=[^=\s]/.test(text.slice(words[index]!.end, words[index]!.end + 2)) &&
      !(isHeard || goesOn || NAMES_CODE.test(given) ? JOINED : HARMLESS).test(wordAt(index)),
  );
  const patterns = [
    ...(isAboutAccount ? [CORRECTION] : []),
    ...(isHeard || goesOn || odd.length > 0 ? VALUES : []),
  ];
  const values = patterns.flatMap(placesOf).filter(index => isHeard || !isCommonWord(wordAt(index)));
  const rare = isHeard ? [...among(PLAIN_WORD), ...odd].filter(index => !isCommonWord(wordAt(index))) : [];
  // No words are known of its language.
  const isForeign = words.length > FEW_WORDS && rare.length * 2 > words.length;
  const likely = [...odd, ...values, ...(isForeign ? [] : rare)];
  // "dana / Plum Jam 4"
  const numbers = likely.flatMap(index =>
    words[index + 1] && /^\d+$/.test(wordAt(index + 1)) ? index + 1 : [],
  );
  const all = [...new Set([...likely, ...numbers])].sort((one, other) => one - other);
  const firstOfPairs = new Set(among(FIRST_OF_PAIR));
  for (const index of all) {
    const { start, end } =
      firstOfPairs.has(index) && LOGIN.test(wordAt(index))
        ? words[index]!
        : textOfWords(given, row, [index, index + 1]);
    const secret = text.slice(start, end);
    // "Haus am See" is no "see above".
    const isToldElsewhere = TOLD_ELSEWHERE.test(secret) && !all.includes(index - 1);
    const isOther = isToldElsewhere || [HOST, OWNER, AMOUNT].some(pattern => pattern.test(secret));
    if (/[\p{L}\d]/u.test(secret) && !isOther && !isPort(text, start, end)) add({ start, secret });
  }
  for (const word of [
    ...typedSecretsIn(text),
    ...belowNames(text),
    ...known.flatMap(secret => placesIn(text, secret)),
  ])
    add(word);
  // "Assign it to Peter"
  const areMereNames = !isOfAccount && found.every(({ secret }) => isFirstName(secret));
  return areMereNames ? [] : found.sort((one, other) => one.start - other.start);
}

/** "user;password", and below it "anna;welcome" */
function belowNames(text: string): TypedSecret[] {
  let start = 0;
  let [column, signsOfTable] = [-1, ''];
  return text.split(/(?<=\n)/).flatMap(line => {
    const { signs, cells } = cellsOf(line, start);
    start += line.length;
    if (signs === '' || signs !== signsOfTable)
      [column, signsOfTable] = [cells.findIndex(({ secret }) => NAMES_SECRET.test(secret)), signs];
    else if (cells[column]) return withoutQuotes(cells[column]);
    return [];
  });
}
const NAMES_SECRET = new RegExp(`^\\P{L}*(?:${SECRET_NAME.source})\\P{L}*$`, 'iu');

function withoutQuotes({ start, secret }: TypedSecret): TypedSecret[] {
  const word = secret.replace(/^["'`*]+|["'`*]+$/g, '');
  return /[\p{L}\d]/u.test(word) ? [{ start: start + secret.indexOf(word), secret: word }] : [];
}

/** Not of "admin": everybody says that. */
const placesIn = (text: string, secret: string): TypedSecret[] =>
  text.includes(secret) && !isCommonWord(secret)
    ? Array.from(
        text.matchAll(new RegExp(`(?<![\\p{L}\\d])${escapeForPattern(secret)}(?![\\p{L}\\d])`, 'gu')),
        ({ index: start }) => ({ start, secret }),
      )
    : [];

const PAUSE = '(?=stop|comma|open|close|line|$)';
const OF_PHRASE = '(?:of|to|the|talk|state|odd|word)';
/** Where a password may be a word that everybody uses. */
const VALUES = [
  // "dana/welcome", "for the user dana/welcome first"
  '(?:tie|slash) (?<secret>word|odd|state|key|signIn) (?=stop|comma|close|and|with|of|line|slash|$)',
  // "It's welcome now"
  `(?:(?:colon|dash|open|owner) (?:the|talk)* state?|is (?:the|talk)*) (?<secret>word|odd|quote) (?=(?:talk|word)?(?:stop|line|$)|comma|close|and|with|slash|dash|signIn)`,
  // "I've changed it to welcome"
  `talk to the? (?<secret>word|odd) ${PAUSE}`,
  // "dana@shop.test and copper kettle"
  `(?:mail|(?:with|account|user|colon|open) the? (?!state)${ANY} (?:and|with|slash|comma|tie|dash|open|line)) (?:and|with|slash|comma|tie|dash|open|line)* the? (?<secret>odd|word (?:word|odd){0,2}) ${PAUSE}`,
  // "the password is, as always, head over heels", but "the password is kettle for now"
  `password ${ANY}{0,6} (?:colon|dash|is) (?:comma ${ANY}{1,3} comma)? (?<secret>quote|odd|word (?:(?:the|state|odd|word) ${OF_PHRASE}{0,4})?|state (?:word|odd){2,7}) ${OF_PHRASE}{0,5} ${PAUSE}`,
  // "the password is house by the sea", but "… is kettle for now"
  `password ${ANY}{0,4} is talk? (?<secret>word ${OF_PHRASE}{1,4} word) ${PAUSE}`,
  // "password: to be or not to be"
  `password ${ANY}{0,4} colon (?<secret>(?:is|with|as|of|to|and|the|talk|state|word){2,8}) ${PAUSE}`,
  `(?:with|as|comma|and|open|line|dash|slash|mail|word|odd) the? password (?<secret>odd|(?:word|state) (?:word|odd|state){0,7}|signIn) ${PAUSE}`,
  // 'the password "welcome" works'
  '(?<=password [^line]{0,30}) (?!said) (?<secret>quote)',
].map(rowPattern);
/** "Sorry, welcome" */
const CORRECTION = rowPattern('^ (?:talk|word) comma (?<secret>word|odd) stop? $');
/** "dana/kettle", and in tables "dana;kettle;York" */
const FIRST_OF_PAIR = rowPattern(`(?<!tie|slash) ${ANY} (?=tie|slash)|(?<=^|line) ${ANY} (?=comma)`);
/** "anna.k7", "AnnaKern" or "ADMIN", but "xM4:Xw9" is one password. */
const LOGIN = /^(?:\p{Lu}?[\p{Ll}\d._@+-]+|(?:\p{Lu}?\p{Ll}+)+[\d._-]*|[\p{Lu}\d._-]+)$/u;
const ODD_WORD = rowPattern('odd');
/** But "basic auth is disabled", and "no login required" */
const PLAIN_WORD = rowPattern('word|quote|(?<!(?:account|signIn) (?:is|colon|talk|the|state)*) state');

/** "otto / marmalade" */
const FEW_WORDS = 5;

/** "It runs on port 5173": without it, nobody would find the app. */
const isPort = (text: string, start: number, end: number): boolean =>
  /^\d{4,8}$/.test(text.slice(start, end)) &&
  portsIn(text.slice(Math.max(0, start - LONGEST_LEAD), end)).length > 0;
const LONGEST_LEAD = 30;

/** The application's own: "Q1. Which account?", and what a click approves */
const MARK = /^(?:Answers to your questions:|Q\d+\.|Approved\. Test(?:ing all| only these) areas[\s\S]*)/gm;
/** "postgres://shop:kettle@db.test", "anna:kettle@shop.test". With the addresses of pages, it signs in there. */
const IN_CONNECTION =
  /(?<=\b(?!https?:)[a-z][a-z+.-]{1,20}:\/\/[^\s/:@]{0,100}:|(?<![^\s"'(=])(?!mailto:|e-?mail:|login:|user:)[\w.-]{1,64}:)[^\s/@]{1,200}(?=@[\w-]+[.:])/gi;
/** "Dana's password": who does not read her name cannot tell whose it is. */
const OWNER = /^\p{L}[\p{L}\d._-]*['’]s$/u;
/** "kite-shop.com" */
const HOST =
  /^(?:[a-z\d-]{1,63}\.){1,9}(?:com|org|net|io|dev|app|ai|edu|gov|info|test|local|example|[a-z]{2})$/i;
/** "59.90" */
const AMOUNT = /^\d{1,3}[.,]\d+$/;
/** "check-out" */
const JOINED = /^\p{L}+(?:[-'’]\p{L}+)*$/u;
/** The same, and "2024-05-01" */
const HARMLESS = new RegExp(`${JOINED.source}|^\\P{L}+$`, 'u');

/** "It's kettle now", or "sorry, kettle": any of its words may correct a password that was typed before. */
export const mayCorrect = (text: string): boolean => text.length <= MOST_CHARS_OF_CORRECTION;
const MOST_CHARS_OF_CORRECTION = 60;

/** For whoever hears of a message in a chat about accounts before anybody has told what its words are. */
export const withoutCorrection = (text: string, standIn: string): string =>
  mayCorrect(text)
    ? withoutPasswords(text, possibleSecretsIn(text, { isAboutAccount: true }), () => standIn)
    : text;

/** For titles, which go everywhere before anybody has told what the words are, and need no more than the beginning. */
export function withoutPossibleSecrets(text: string, standIn: string): string {
  const beginning = text.slice(0, LONGEST_BEGINNING);
  return withoutPasswords(beginning, possibleSecretsIn(beginning), () => standIn);
}
const LONGEST_BEGINNING = 4000;

/** What is told of a word in whose place there is a gap. */
export function kindOf(secret: string): string {
  const count = secret.split(/\s+/).length;
  if (count > 1) return `${count} words${/\d/.test(secret) ? ' and digits' : ''}`;
  if (/^\d+$/.test(secret)) return `${secret.length} digits`;
  if (isFirstName(secret)) return 'a first name';
  if (/^\p{L}+$/u.test(secret)) return /^\p{Lu}/u.test(secret) ? 'a word with a capital' : 'a word';
  const parts = { letters: /\p{L}/u, digits: /\d/, signs: /[^\p{L}\d]/u };
  return Object.entries(parts)
    .flatMap(([name, pattern]) => (pattern.test(secret) ? name : []))
    .join(' and ');
}
