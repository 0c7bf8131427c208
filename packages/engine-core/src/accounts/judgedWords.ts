// What the words of a text are that might be secrets. The sentence around them says it, in whatever language, and so a
// model tells that reads the sentence and never the words. It is asked before anybody else reads the text.
import { z } from 'zod';
import type { CredentialSummary } from '../contracts/services.ts';
import { messageOf } from '../errors/errorText.ts';
import { isOddRefusal } from '../errors/llmErrorText.ts';
import { breathe } from '../ground/breathe.ts';
import { askForAnswer, quoteForModel, type SmallQuestion } from '../llm/askForAnswer.ts';
import { ACCOUNT_WORDS, SECRET_NAME } from './accountWords.ts';
import { readLongText } from './longTexts.ts';
import { speaksOfAccount } from './plainText.ts';
import {
  isShortReply,
  kindOf,
  LONGEST_READ,
  mayCorrect,
  overlap,
  possibleSecretsIn,
  type TypedSecret,
} from './possibleSecrets.ts';
import { deriveLoginCredentialIdentities, isFurtherPassword, meansAccount } from './projectCredentials.ts';
import { placeOfQuoted } from './quotedPasswords.ts';
import { escapeForPattern } from './testingEmailPolicy.ts';
import {
  isLabelled,
  type JudgedAccount,
  type TypedAccount,
  typedSecretsIn,
  withoutPasswords,
} from './typedAccounts.ts';

/** What somebody has written, and what the others have to do with it. */
export interface Written {
  text: string;
  /** Which it answers. */
  question?: string;
  /** Without the passwords that are known. */
  before?: { user?: string; agent?: string };
  /** It may go on about an account without saying so. */
  goesOn?: boolean;
  /** It stands right behind words about one, and not behind a result: any word of a short reply may be its password. */
  followsAccount?: boolean;
  /** Passwords that were typed before. */
  known?: readonly string[];
  /** In which the login may stand. */
  earlier?: readonly string[];
  /** All that the project keeps. */
  stored: readonly CredentialSummary[];
}

interface Asker extends Pick<SmallQuestion, 'model' | 'meter' | 'abortSignal'> {
  /** Whatever comes next tells that the model cannot be asked. Until then, words that nobody has told stay hidden. */
  mayFail?: true;
}

/** Of a longer text the model names the secrets alone: nobody could wait until it has told of each word. */
const MOST_GAPS = 200;
const GAPS_PER_QUESTION = 40;
/** What a text says of accounts beyond so much is hidden by rules. */
const MOST_EXCERPTS = 10;

/**
 * All passwords of a text. Whoever needs them waits for the model as for any other answer of it, and the call fails like any
 * other one. Nothing for a text without any words that might be some.
 */
export async function judgedAccountsIn(
  asker: Asker,
  written: Written,
): Promise<readonly JudgedAccount[] | undefined> {
  const isLong = written.text.length > LONGEST_READ;
  const matter = isLong ? undefined : readMatter(written);
  if (matter && matter.words.length <= MOST_GAPS) return judge(asker, matter);
  const { excerpts, withOthers } = await readLongText(written.text);
  const matters: Matter[] = [];
  for (const { text } of excerpts) {
    await breathe();
    matters.push({ ...readMatter({ ...written, text }), isExcerpt: true });
  }
  const told = matters.map(async (matter, index) => {
    const hidden = () => matter.words.flatMap(word => untoldWord(word, matter) ?? []).map(hiddenWord);
    const accounts = index < MOST_EXCERPTS ? await judge(asker, matter) : hidden();
    return (accounts ?? []).map(account => ({ ...account, start: excerpts[index]!.startOf(account.start) }));
  });
  return withOthers((await Promise.all(told)).flat());
}

async function judge(asker: Asker, matter: Matter): Promise<readonly JudgedAccount[] | undefined> {
  const { text, words, possible, isAnswer, isExcerpt } = matter;
  if (possible.length === 0 && !isAnswer) return undefined;
  const size = (isExcerpt && words.length) || GAPS_PER_QUESTION;
  const beginnings = Array.from({ length: Math.ceil(words.length / size) || 1 }, (_, index) => index * size);
  const quotes = new Map<string, Quote>();
  const senses = (await Promise.all(beginnings.map(first => ask(asker, matter, first, quotes)))).flat();
  const judged = words.flatMap((word, index) => {
    const told = senses[index];
    return (told ? accountOf(told, word, matter) : untoldWord(word, matter)) ?? [];
  });
  const quoted = quotedIn(matter, { senses, judged }, [...quotes.values()]);
  const all = [...judged.filter(word => !quoted.some(account => overlap(account, word))), ...quoted].sort(
    (one, other) => one.start - other.start,
  );
  return withFurtherPasswords(withWholePhrases(text, withoutLogins(text, all)));
}

/** In a hurry, the name of somebody who has a password passes for one, too. */
const withoutLogins = (text: string, accounts: readonly JudgedAccount[]): JudgedAccount[] =>
  accounts.filter(
    ({ isBoth, secret }) =>
      isBoth ||
      text.indexOf(secret) !== text.lastIndexOf(secret) ||
      accounts.every(({ login }) => login !== secret),
  );

/** What the sentence itself gives away is kept, so that agents can type it. */
function untoldWord(word: TypedSecret, { given, isExcerpt }: Matter): JudgedAccount | undefined {
  const typed = given.find(secret => overlap(secret, word));
  if (typed) return { ...typed, ...word };
  // Without its plain words nobody could read a document.
  return isExcerpt && /^\p{L}+$/u.test(word.secret) ? undefined : hiddenWord(word);
}

/** Nobody has told what it is, so nobody reads it. */
export const hiddenWord = ({ start, secret }: TypedSecret): JudgedAccount => ({ start, secret, account: '' });

interface Matter extends Written {
  /** In whose place the model finds gaps. */
  words: readonly TypedSecret[];
  /** With those that it may read. */
  possible: readonly TypedSecret[];
  /** As its sentences tell by themselves. */
  given: readonly TypedAccount[];
  /** To a question for a password */
  isAnswer: boolean;
  /** Those of somebody. */
  accounts: readonly CredentialSummary[];
  /** Of a long text. */
  isExcerpt?: boolean;
}

function readMatter(written: Written): Matter {
  const { text, question = '', before = {}, goesOn = false, followsAccount = false, known, stored } = written;
  // Some are called "password", and belong to nobody, and "dana (2)" is another password of dana.
  const accounts = stored.filter(
    account => deriveLoginCredentialIdentities([account]).length > 0 && !isFurtherPassword(account),
  );
  const names = accounts.flatMap(({ name, login = '' }) => [name, login]).filter(Boolean);
  const isReply = goesOn && isShortReply(text);
  const isAboutAccount =
    speaksOfAccount(question) ||
    // "No, croissants" mostly is about the task. Behind "The login was refused" it may be a password.
    (isReply && followsAccount) ||
    names.some(name => text.toLowerCase().includes(name.toLowerCase()));
  const subject = {
    isAboutAccount,
    followsAccount: isReply && speaksOfAccount(before.agent ?? ''),
    goesOn: isReply,
    mayReplace: goesOn && mayCorrect(text),
    known,
  };
  const possible = possibleSecretsIn(text, subject).filter(word => !isName(text, word, accounts));
  const words = possible.filter(({ isEveryday }) => !isEveryday);
  const isAnswer = SECRET_NAME.test(question) && isShortReply(text);
  return { ...written, accounts, words, possible, given: typedSecretsIn(text, question), isAnswer };
}

/** "Log in as admin/customer", but not "as admin/admin" */
function isName(
  text: string,
  { start, secret }: TypedSecret,
  accounts: readonly CredentialSummary[],
): boolean {
  const before = text.slice(Math.max(0, start - secret.length - LONGEST_JOINT), start);
  const isRepeated = /[^\s:/|]*(?=[\s:/|]+$)/.exec(before)?.[0] === secret;
  return !isRepeated && accounts.some(account => meansAccount(secret, account));
}

const LONGEST_JOINT = 10;

/**
 * "His password is kettle and the PIN 4711": people sign in with the former, and the latter must not take its place. Nor does
 * the second password in "Staging: dana / kettle, production: dana / teapot".
 */
const withFurtherPasswords = (accounts: readonly JudgedAccount[]): JudgedAccount[] =>
  accounts.map((account, index) => {
    const { login, secret } = account;
    const isPin = /^\d+$/.test(secret);
    const isFurther = accounts.some((other, place) => {
      const isFirst = isPin === /^\d+$/.test(other.secret) ? place < index : isPin;
      return isFirst && other.isValid && other.login === login && other.secret !== secret;
    });
    return login !== undefined && isFurther ? { ...account, isValid: false } : account;
  });

/** "copper" and "kettle" are one password where nothing stands between them, and so are "copper" and "kettle" in "copper/kettle". */
function withWholePhrases(text: string, accounts: readonly JudgedAccount[]): JudgedAccount[] {
  const whole: JudgedAccount[] = [];
  for (const account of accounts) {
    const last = whole.at(-1);
    const between = last && text.slice(last.start + last.secret.length, account.start);
    const isSame = (['account', 'isWrong', 'login'] as const).every(key => last?.[key] === account[key]);
    if (last && isSame && NOTHING_BETWEEN.test(between!)) {
      const secret = last.secret + between + account.secret;
      whole.splice(-1, 1, { ...last, secret });
    } else whole.push(account);
  }
  return whole;
}

const NOTHING_BETWEEN = /^(?:[^\S\n]*|[^\s\p{L}\d])$/u;

// ---- The question

const SENSES = {
  login: 'the name or address with which somebody signs in, and no password',
  login_and_password: 'one word that is both, for the same person',
  password:
    'a password, PIN or passcode that somebody signs in with now, also when it was just changed, is corrected here, or should work and does not',
  key: 'a key or token that goes with requests to an API',
  basic_auth: 'the password of basic authentication, which a server asks for before it shows any page',
  other_use:
    'a password or PIN for anything but signing in to the app: it opens a file, a link or a till, confirms a payment, or is for another site',
  to_set:
    'a password that nobody has yet: the test is to set it, to change another one to it, or to register with it',
  doubtful: 'a password of which the test is to find out whether it works, or still works',
  hash: 'what a database keeps of a password, with which nobody can sign in',
  refused: 'a wrong or made-up password, which the app is to refuse or may find too weak',
  other:
    'none of these: the name of somebody or something, a word to search for, an amount, a date, or a number or code that is no secret, such as of an order, a booking, a customer, a voucher or a second factor, also when somebody signs in with it',
} as const;

const TOLD = z.object({
  is: z.enum(Object.keys(SENSES) as [keyof typeof SENSES]),
  whose: z
    .string()
    .nullish()
    .describe(
      'For a password: the login that it belongs to, or is set for, letter by letter as it is written below, or the number of the gap in which the login stands. Empty when nothing says whose it is.',
    ),
});
const GAP = TOLD.extend({ gap: z.coerce.number().describe('Its number') });
const QUOTE = TOLD.extend({
  password: z.string().describe('All of it and nothing else, letter by letter, with the gaps in it'),
});
const SCHEMA = z.object({
  gaps: z.array(GAP),
  readable: z.array(QUOTE).describe('Passwords with words that are no gaps. Mostly none'),
});

const INSTRUCTIONS = [
  'Users write to an agent that tests their web or mobile app. In the message below, each word that might be a secret is replaced by a numbered gap, which only tells what the word looked like. Say of every gap what stood there:',
  ...Object.entries(SENSES).map(([sense, meaning]) => `- ${sense}: ${meaning}`),
  'Most gaps may be ordinary words. Judge by the sentence, not by what the word looked like. A password may have several words: say the same of each of them.',
  'Everyday words are left as they are, and people have such passwords, too: "log in with guest and guest", "the password is apple ⟨3: a word⟩", "the password is ⟨4: a word⟩ by the sea". List these as well, under "readable".',
].join('\n');

/** The rest would take it minutes. */
const SECRETS_ALONE = 'This is a part of a long text: leave out all gaps that are "login" or "other".';

const MOST_CHARS = 600;
const MOST_NAMED = 20;

function describe({ text, words, possible, before = {}, accounts }: Matter): string {
  const everyday = possible.flatMap(({ secret, isEveryday }) => (isEveryday ? `"${secret}"` : []));
  const parts = {
    'Accounts that are stored': accounts
      .map(({ name, login }) => (login && login !== name ? `${login} (called "${name}")` : name))
      .join(', '),
    'The user wrote before': quoteForModel(before.user ?? '', MOST_CHARS),
    'The agent said last': quoteForModel(before.agent ?? '', MOST_CHARS),
    'Readable words where passwords may stand, but mostly none is one': [...new Set(everyday)]
      .slice(0, MOST_NAMED)
      .join(', '),
    // Whoever reads only parts of a document leaves the others blank.
    Message: withoutPasswords(text, words, describeGap(words)).replace(/\s{20,}/g, '\n…\n'),
  };
  return Object.entries(parts)
    .flatMap(([heading, part]) => (part ? `${heading}:\n${part}` : []))
    .join('\n\n');
}

/** "admin/admin" */
const describeGap = (words: readonly TypedSecret[]) => (word: TypedSecret) => {
  const first = words.findIndex(({ secret }) => secret === word.secret);
  const place = words.indexOf(word);
  return `⟨${place + 1}: ${first < place ? `the same as ${first + 1}` : kindOf(word.secret)}⟩`;
};

type Told = z.infer<typeof TOLD>;
type ToldGap = z.infer<typeof GAP>;
type Quote = z.infer<typeof QUOTE>;

/** A model needs as long for this as for everything else, and nobody goes on without it. */
const LONGEST_ANSWER_MS = 10 * 60_000;
/** Some leave gaps out, or write no answer at all, and requests get lost. */
const ATTEMPTS = 2;

/** Of the gaps from `first` on, in their order. Nothing for one of which the model does not tell. */
async function ask(
  { mayFail, ...asker }: Asker,
  matter: Matter,
  first: number,
  quotes: Map<string, Quote>,
): Promise<(ToldGap | undefined)[]> {
  const { isExcerpt, words, given } = matter;
  const last = isExcerpt ? words.length : first + GAPS_PER_QUESTION;
  const numbers = words.slice(first, last).map((_, index) => first + index + 1);
  const told = new Map<number, ToldGap>();
  let isAnswered = false;
  // The sentence itself gives a password away, and a model may be hasty.
  const isGivenAway = (gap: number) => given.some(secret => overlap(secret, words[gap - 1]!));
  const isDoubtful = ({ gap, is }: ToldGap) => (is === 'other' || is === 'login') && isGivenAway(gap);
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    const open = numbers.filter(
      number => !told.has(number) || (attempt > 1 && isDoubtful(told.get(number)!)),
    );
    if (open.length === 0 && isAnswered) break;
    const isAll = open.length === words.length;
    const isBrief = isExcerpt && isAll;
    try {
      const answer = await askForAnswer({
        ...asker,
        timeoutMs: LONGEST_ANSWER_MS,
        maxRetries: 2,
        schema: SCHEMA,
        system: isBrief ? `${INSTRUCTIONS}\n${SECRETS_ALONE}` : INSTRUCTIONS,
        prompt: `${describe(matter)}${isAll ? '' : `\n\nTell of these gaps alone: ${open.join(', ')}`}`,
      });
      isAnswered = true;
      const gaps = Array.isArray(answer?.gaps) ? answer.gaps : [];
      if (isBrief && answer?.gaps)
        for (const gap of open) if (!isGivenAway(gap)) told.set(gap, { gap, is: 'other' });
      for (const gap of gaps.flatMap(each => GAP.safeParse(each).data ?? [])) told.set(gap.gap, gap);
      const readable = Array.isArray(answer?.readable) ? answer.readable : [];
      for (const quote of readable.flatMap(each => QUOTE.safeParse(each).data ?? []))
        quotes.set(`${quote.password}\n${quote.whose}`, quote);
    } catch (error) {
      // What the provider takes from others it may refuse in this form for ever.
      if (attempt === ATTEMPTS && !mayFail && !isOddRefusal(messageOf(error))) throw error;
    }
  }
  return numbers.map(number => told.get(number));
}

// ---- Its answer

/** Nothing for an ordinary word. */
function accountOf({ is, whose }: Told, word: TypedSecret, matter: Matter): JudgedAccount | undefined {
  if (is === 'other' || is === 'login') return isLabelled(word, matter.text) ? hiddenWord(word) : undefined;
  if (is === 'hash') return hiddenWord(word);
  const isBoth = is === 'login_and_password';
  const hasOwner = is !== 'key' && is !== 'doubtful' && is !== 'refused';
  const login = isBoth ? word.secret : hasOwner && loginIn(whose ?? '', word, matter);
  // A server asks for both. "Basic auth is annoying" tells neither.
  if (is === 'basic_auth' && !login) return hiddenWord(word);
  return {
    start: word.start,
    secret: word.secret,
    ...(login && { login }),
    isBoth,
    isKey: is === 'key',
    isWrong: is === 'refused',
    isValid: isBoth || is === 'password' || is === 'basic_auth',
    isOfServer: is === 'basic_auth',
    isToSet: is === 'to_set',
  };
}

/** Passwords with words that the model could read. */
function quotedIn(
  matter: Matter,
  { senses, judged }: { senses: readonly (Told | undefined)[]; judged: readonly JudgedAccount[] },
  quotes: readonly Quote[],
): JudgedAccount[] {
  const { words } = matter;
  const others = words.filter((_, index) => ['other', 'login'].includes(senses[index]?.is ?? ''));
  const found: JudgedAccount[] = [];
  for (const { password, ...told } of quotes) {
    const secret = password.replace(/⟨(\d+)[^⟩]*⟩/g, (_, gap) => words[gap - 1]?.secret ?? '').trim();
    if (words.some(word => word.secret === secret)) continue;
    const login = loginIn(told.whose ?? '', { start: -1, secret }, matter);
    // Of some the model does not say whose they are.
    const hasOther = judged.some(other => other.isValid && (other.login ?? login) === login);
    const place = placeOfQuoted({ secret, login, hasOther }, matter, [...others, ...found]);
    if (place && !isName(matter.text, place, matter.accounts))
      found.push(...[accountOf(told, place, matter) ?? []].flat());
  }
  return found;
}

/** A model may make one up. */
function loginIn(
  whose: string,
  word: TypedSecret,
  { text, words, earlier = [], accounts }: Matter,
): string | undefined {
  // "Both ann@shop.test and bob@shop.test have the password Kettle-7": agents type it for either, by the first one's name.
  const name = whose.split(SEVERAL)[0]!.trim();
  const [, number] = /^(?:gap )?⟨?(\d{1,3})(?:\D.*)?$/i.exec(name) ?? [];
  const gap = number && words[Number(number) - 1];
  // "admin:admin"
  if (gap === word) return text.indexOf(word.secret) < word.start ? word.secret : undefined;
  const told = gap ? gap.secret : name;
  const called = accounts.filter(account => isCalled(told, account));
  const stored =
    accounts.find(account => meansAccount(told, account)) ?? (called.length === 1 ? called[0] : undefined);
  if (stored) return stored.login || stored.name;
  if (gap) return isLabelled(gap, text) ? undefined : told;
  const texts = [text, ...earlier];
  if (!name || texts.some(each => each.includes(name))) return name || undefined;
  const inOtherCase = new RegExp(`(?<![\\p{L}\\p{N}])${escapeForPattern(name)}(?![\\p{L}\\p{N}])`, 'iu');
  return texts.flatMap(each => inOtherCase.exec(each) ?? [])[0];
}

const SEVERAL = new RegExp(`, | (?:${ACCOUNT_WORDS.and}) `, 'iu');

/** "Ann", for ann@shop.test */
const isCalled = (told: string, { name, login }: CredentialSummary): boolean =>
  told !== '' && (login || name).toLowerCase().startsWith(`${told.toLowerCase()}@`);
