// No rule over wordings knows what a word of a message is: a password, a new one, or the number of an order. Here are only
// found the words that might be secrets, rather too many of them. Whoever may not read them finds gaps in their place.
import { portsIn } from '../scope/addressesInText.ts';
import { SECRET_NAME, TOLD_ELSEWHERE } from './accountWords.ts';
import { isCommonWord } from './commonWords.ts';
import { isFirstName } from './firstNames.ts';
import { NAMES_CODE, speaksOfAccount, withWholePasswords, wordsOfUser } from './plainText.ts';
import { escapeForPattern } from './testingEmailPolicy.ts';
import { readWords, rowPattern, textOfWords, type WordRow } from './wordRow.ts';

export interface TypedSecret {
  secret: string;
  /** Where it stands in the text. */
  start: number;
  /** Whoever has to understand the sentence may read it: everybody says it, or its language is unknown here. */
  isEveryday?: boolean;
}

export const overlap = (one: TypedSecret, other: TypedSecret): boolean =>
  one.start < other.start + other.secret.length && other.start < one.start + one.secret.length;

interface Subject {
  /** What was written before speaks of an account. */
  isAboutAccount?: boolean;
  /** What was said right before does, and a reply of one word may correct its password: "Sorry, kettle" */
  followsAccount?: boolean;
  /** The text may go on about an account without saying so: "It's kettle now". */
  goesOn?: boolean;
  /** In the middle of more words, it may tell which password to use instead: "That was the old one. Use kettle" */
  mayReplace?: boolean;
  /** Passwords that were typed before: "It's kettle, not teapot" */
  known?: readonly string[];
}

/** Whoever pastes a log or a page has too many odd words to tell apart. */
export const LONGEST_READ = 20_000;

/** But none within quotation marks. */
const BETWEEN = /("(?:[^"\n]|"")*"(?=\s*(?:[,;|\t}\]]|$)))|[,;|\t]|(?<=\S):(?=\S)|\s[/–-]\s/g;
export function cellsOf(text: string, start: number): { signs: string; cells: TypedSecret[] } {
  const between = [...text.matchAll(BETWEEN)].filter(([, quoted]) => quoted === undefined);
  const ends = [...between.map(({ index }) => index), text.length];
  const cells = ends.map((end, index) => {
    const begin = index === 0 ? 0 : between[index - 1]!.index + between[index - 1]![0].length;
    const cell = text.slice(begin, end);
    return { start: start + begin + cell.search(/\S|$/), secret: cell.trim() };
  });
  return { signs: between.map(([sign]) => sign).join(''), cells };
}

/** In the order of the text. Words that only few people use are some where somebody or an account is spoken of. */
export function possibleSecretsIn(text: string, subject: Subject = {}): TypedSecret[] {
  const found: TypedSecret[] = [];
  const add = (word: TypedSecret) => {
    if (!found.some(other => overlap(other, word))) found.push(word);
  };
  const plain = withWholePasswords(text);
  for (const { 0: word, index: start } of plain.matchAll(IN_CONNECTION))
    add({ start, secret: text.slice(start, start + word.length) });
  if (text.length > LONGEST_READ) return [...found, ...nearLabels(text)];
  const given = wordsOfUser(plain).replace(MARK, mark => ' '.repeat(mark.length));
  const isOfAccount = subject.isAboutAccount || speaksOfAccount(given);
  const row = readWords(given);
  const { hidden, readable, isLogin } = likelyIn({ text, given }, row, { ...subject, isOfAccount });
  for (const word of belowNames(text)) add(word);
  for (const index of [...hidden, ...readable].sort((one, other) => one - other)) {
    const { start, end } = isLogin(index) ? row.words[index]! : textOfWords(given, row, [index, index + 1]);
    const secret = text.slice(start, end);
    const isOther = [HOST, OWNER, AMOUNT].some(pattern => pattern.test(secret));
    const isEveryday = !hidden.has(index) && !WITH_SIGNS.test(secret);
    if (/[\p{L}\d]/u.test(secret) && !isOther && !isPort(text, start, end))
      add({ start, secret, ...(isEveryday && { isEveryday }) });
  }
  const known = subject.known?.filter(secret => !isCommonWord(secret)) ?? [];
  for (const word of known.flatMap(secret => placesIn(text, secret))) add(word);
  // "Assign it to Peter"
  const areMereNames = !isOfAccount && found.every(({ secret }) => isFirstName(secret));
  return areMereNames ? [] : found.sort((one, other) => one.start - other.start);
}

interface Likely {
  /** By their places in the row. */
  hidden: ReadonlySet<number>;
  /** For whoever has to understand the sentence. */
  readable: ReadonlySet<number>;
  /** Such a word is no part of what stands right behind it. */
  isLogin(index: number): boolean;
}

/** `given` is the text as `wordsOfUser` leaves it. */
function likelyIn(
  { text, given }: { text: string; given: string },
  { signs, words }: WordRow,
  { isAboutAccount, followsAccount, goesOn, mayReplace, isOfAccount }: Subject & { isOfAccount: boolean },
): Likely {
  const wordAt = (index: number) => given.slice(words[index]!.start, words[index]!.end);
  const behind = (index: number) => text.slice(words[index]!.end, words[index]!.end + 2);
  const runs = (kinds: RegExp) =>
    Array.from(signs.matchAll(kinds)).flatMap(({ 0: run, index }) =>
      TOLD_ELSEWHERE.test(wordAt(index)) ? [] : [Array.from(run, (_, next) => index + next)],
    );
  const among = (kinds: RegExp) => runs(kinds).flat();
  const isRare = (index: number) => !isCommonWord(wordAt(index)) || /\d{4}/.test(wordAt(index));

  // Not the name in "STRIPE_KEY=…"
  const oddWords = among(ODD_WORD).filter(index => !/^=[^=\s]/.test(behind(index)));
  const isHeard = isOfAccount || (given.match(/\p{L}+/gu) ?? []).some(isFirstName);
  const harmless = isHeard || goesOn || NAMES_CODE.test(given) ? JOINED : HARMLESS;
  const odd = oddWords.filter(index => !harmless.test(wordAt(index)));
  const unusual = [...among(PLAIN_WORD), ...oddWords].filter(isRare);
  // No words are known of its language: without all of them, nobody would understand it.
  const isForeign = words.length > FEW_WORDS && unusual.length * 2 > words.length;
  const named = among(PAIRED).filter(index => LOGIN_OF_MANY.test(wordAt(index - 2)));
  const paired = [...among(BEHIND_LOGIN), ...named].filter(isRare);
  const rare = isHeard ? unusual : [];

  // "The password is as of today kettle since yesterday"
  const withoutSentence = (run: number[]) => {
    const [only, ...more] = run.filter(isRare);
    if (only === undefined || more.length > 0) return run;
    const isWhole = only === run.at(-1) || /^[\s\p{L}]/u.test(behind(only));
    return isWhole && run.every(index => index === only || /^\p{L}+$/u.test(wordAt(index))) ? [only] : run;
  };
  const labelled = isHeard ? LABELLED.flatMap(runs).flatMap(withoutSentence) : [];
  const told = isHeard || goesOn || odd.length > 0 ? POSSIBLE.flatMap(among) : [];
  if (isAboutAccount || followsAccount) told.push(...among(CORRECTION));
  if (mayReplace) told.push(...among(TOLD_TO_USE).filter(isRare));

  const gaps = [...odd, ...paired, ...labelled, ...told.filter(isRare), ...(isForeign ? [] : rare)];
  // "dana / Plum Jam 4"
  const isNumber = (index: number) => words[index] !== undefined && /^\d+$/.test(wordAt(index));
  const hidden = new Set(gaps.flatMap(index => (isNumber(index + 1) ? [index, index + 1] : index)));
  const firstOfPairs = new Set(among(FIRST_OF_PAIR));
  return {
    hidden,
    readable: new Set([...(isHeard ? told : []), ...rare].filter(index => !hidden.has(index))),
    isLogin: index => firstOfPairs.has(index) && LOGIN.test(wordAt(index)),
  };
}

/** Of a longer text, what follows the first words for a secret. */
function nearLabels(text: string): TypedSecret[] {
  const found: TypedSecret[] = [];
  const labels = new RegExp(SECRET_NAME.source, 'giu');
  for (let times = 0; times < MOST_LABELS && labels.test(text); times++) {
    const label = text.slice(0, labels.lastIndex).search(/\S+$/);
    for (const { start, secret } of possibleSecretsIn(text.slice(label, labels.lastIndex + NEAR)))
      found.push({ start: label + start, secret });
    labels.lastIndex += NEAR;
  }
  return found;
}
const NEAR = 100;
const MOST_LABELS = 100;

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

export const placesIn = (text: string, secret: string): TypedSecret[] =>
  text.includes(secret)
    ? Array.from(
        text.matchAll(new RegExp(`(?<![\\p{L}\\d])${escapeForPattern(secret)}(?![\\p{L}\\d])`, 'gu')),
        ({ index: start }) => ({ start, secret }),
      )
    : [];

const ANY =
  '(?:key|password|account|signIn|user|name|is|with|as|of|to|and|the|talk|state|mail|quote|odd|word)';
const PAUSE = '(?=stop|comma|open|close|line|$)';
const OF_PHRASE = '(?:of|to|the|talk|state|odd|word)';
const JOINTS = '(?:and|with|slash|comma|tie|dash|open|line)';
const VALUE = '(?:word|odd|quote)';
/** "correct horse battery", but of "kettle for now" and "kettle to see the orders" the first word alone */
const PHRASE = `state? ${VALUE} (?:(?<!odd) (?:word|state){1,5})? (?=the? and|${OF_PHRASE}{0,5} ${PAUSE})`;
/** Beside the word for a password, or a login that is certain, stands one, whatever else it means. */
const LABELLED = [
  // "password: welcome", "the password of dana is now welcome"
  `(?<=password ${ANY}{0,6} (?:colon|tie|dash|is) (?:the|talk)?) (?:${PHRASE}|${VALUE})`,
  // "dana, password welcome"
  `(?<=(?:^|${JOINTS}|as|mail|word|odd) the? password) (?:${PHRASE}|described ${PAUSE})`,
  // "password test", "password: hidden"
  `(?<=password (?:is talk?)?) (?:the|key|signIn) ${PAUSE}|(?<=password colon) ${ANY} (?=talk? ${PAUSE})`,
  // "welcome as the password"
  `${VALUE} (?=as the? password)`,
  // "admin/admin", "dana@shop.test / welcome"
  '(?<=(?:odd|mail) (?:slash|tie)) (?:word|odd|described)',
].map(rowPattern);
/** Here may stand one, or anything else. */
const POSSIBLE = [
  // "with admin and welcome", "dana@shop.test welcome"
  `(?<=(?:mail|(?:with|is|colon|open|account|user|signIn) the? ${ANY} ${JOINTS}|as ${ANY} (?:with|open)) ${JOINTS}? the?) (?:${VALUE}|the|key) (?=(?:the|signIn)? ${PAUSE}|the? ${JOINTS})`,
  // "dana / welcome", "admin/password"
  `(?<=${ANY} (?:slash|tie)) (?:${VALUE}|described|key)|(?<=(?:mail|word) (?:slash|tie)) password (?!colon|tie|is)`,
  // "It's welcome now", "The password of dana is secret"
  `(?<=(?:is|to|colon) talk?) ${VALUE} (?=talk? (?:stop|line|$)|comma|and)`,
  `(?<=is|to) (?:the|key) ${PAUSE}`,
].map(rowPattern);
/** Nothing else need tell that somebody signs in. But "zoom and pan" and "on iPhone / iPad" are ordinary words. */
const BEHIND_LOGIN = rowPattern(
  [
    // "as admin with kettle", "as buyer01, kettle"
    `(?<=as (?:${ANY} with|odd comma)) ${VALUE} (?!word|odd|state|described)`,
    // "as the buyer (kettle)", "(buyer / kettle)"
    `(?<=as the? ${ANY} open|open ${ANY} (?:slash|tie)) ${VALUE} (?=close)`,
    // "buyer / kettle" in front of the task
    `(?<=^ ${ANY} (?:slash|tie)) ${VALUE} (?=${PAUSE})`,
    // Below it, and at the end: the same, or each on a line of its own
    `(?<=line ${ANY} (?:slash|tie)|${ANY} ${ANY} line ${ANY} line) ${VALUE} (?=$)`,
  ].join('|'),
);
/** "Staging: admin / kettle", but "the admin / webhooks page" */
const PAIRED = rowPattern(`(?<=word (?:slash|tie)) ${VALUE} (?!word|odd|talk|state|described|slash|tie)`);
const LOGIN_OF_MANY = /^(?:admin|administrator|demo|root|tester)$/i;
/** "Sorry, welcome" */
const CORRECTION = rowPattern(`(?<=^ (?:talk|word) comma) ${VALUE} (?=stop? $)`);
/** "Oops, that was the old one, use kettle" */
const TOLD_TO_USE = rowPattern(`(?<=(?:^|stop|comma|line|talk) with) ${VALUE} (?=and|${PAUSE})`);
/** "dana/kettle", and in tables "dana;kettle;York" */
const FIRST_OF_PAIR = rowPattern(`(?<!tie|slash) ${ANY} (?=tie|slash)|(?<=^|line) ${ANY} (?=comma)`);
/** "anna.k7", "AnnaKern" or "ADMIN", but "xM4:Xw9" is one password. */
const LOGIN = /^(?:\p{Lu}?[\p{Ll}\d._@+-]+|(?:\p{Lu}?\p{Ll}+)+[\d._-]*|[\p{Lu}\d._-]+)$/u;
const ODD_WORD = rowPattern('odd');
/** But "basic auth is disabled", and "no login required" */
const PLAIN_WORD = rowPattern('word|quote|(?<!(?:account|signIn) (?:is|colon|talk|the|state)*) described');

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
/** "Change-Me-Now", "!admin!": its words are everybody's, and it is not. */
const WITH_SIGNS = /^(?=.*\p{L}).*[!#$%&*^~_-]/u;
/** "check-out" */
const JOINED = /^\p{L}+(?:[-'’]\p{L}+)*$/u;
/** The same, and "2024-05-01" */
const HARMLESS = new RegExp(`${JOINED.source}|^\\P{L}+$`, 'u');

/** "Sorry, that was the old one. Take kettle" */
export const mayCorrect = (text: string): boolean => text.length <= MOST_CHARS_OF_CORRECTION;
const MOST_CHARS_OF_CORRECTION = 300;

/** "It's kettle now", or "sorry, kettle": any of its words may do so. Whoever writes more mostly tells of the next task. */
export const isShortReply = (text: string): boolean => text.length <= MOST_CHARS_OF_SHORT;
const MOST_CHARS_OF_SHORT = 60;

/** What is told of a word in whose place there is a gap. */
export function kindOf(secret: string): string {
  const count = secret.split(/\s+/).length;
  if (count > 1) return `${count} words${/\d/.test(secret) ? ' and digits' : ''}`;
  if (/^\d+$/.test(secret)) return `${secret.length} digits`;
  // "admin/admin"
  if (isFirstName(secret) && !isCommonWord(secret)) return 'a first name';
  if (/^\p{L}+$/u.test(secret)) return /^\p{Lu}/u.test(secret) ? 'a word with a capital' : 'a word';
  const parts = { letters: /\p{L}/u, digits: /\d/, signs: /[^\p{L}\d]/u };
  return Object.entries(parts)
    .flatMap(([name, pattern]) => (pattern.test(secret) ? name : []))
    .join(' and ');
}
