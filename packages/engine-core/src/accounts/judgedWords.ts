// What the words of a text are that might be secrets. The sentence around them says it, in whatever language, and so a
// model tells that reads the sentence and never the words. It is asked before anybody else reads the text.
import { z } from 'zod';
import type { CredentialSummary } from '../contracts/services.ts';
import { within } from '../ground/abort.ts';
import { askForAnswer, quoteForModel, type SmallQuestion } from '../llm/askForAnswer.ts';
import { kindOf, type PossibleSecret, possibleSecretsIn } from './possibleSecrets.ts';
import { deriveLoginCredentialIdentities, isFurtherPassword, meansAccount } from './projectCredentials.ts';
import { type JudgedAccount, speaksOfAccount, withoutPasswords } from './typedAccounts.ts';

/** What somebody has written, and what the others have to do with it. */
export interface Written {
  text: string;
  /** Which it answers. */
  question?: string;
  /** Without the passwords that are known. */
  before?: { user?: string; agent?: string };
  /** It may go on about an account without saying so. */
  goesOn?: boolean;
  /** In which the login may stand. */
  earlier?: readonly string[];
  /** All that the project keeps. */
  stored: readonly CredentialSummary[];
}

export interface Judgement {
  /** In the order of the text. */
  accounts: JudgedAccount[];
  told: PossibleSecret[];
  /** Nobody has told what these are. */
  unread: PossibleSecret[];
}

export interface Asker extends Pick<SmallQuestion, 'model' | 'meter'> {
  onFailure(error: unknown): void;
}

/** "It's kettle now" */
const MOST_CHARS_OF_CORRECTION = 60;
/** A log or a page has more, and nobody could tell them apart. */
const MOST_GAPS = 200;
const GAPS_PER_QUESTION = 40;

/** Nothing for a text without any such words, or with too many. */
export function wordsToJudge(written: Written): Matter | undefined {
  const matter = readMatter(written);
  return matter.words.length > 0 && matter.words.length <= MOST_GAPS ? matter : undefined;
}

/** The passwords of a text, for whoever cannot do without. Nothing where no model tells them all in time. Never fails. */
export async function judgedAccountsIn(
  asker: Asker,
  written: Written,
): Promise<readonly JudgedAccount[] | undefined> {
  const matter = wordsToJudge(written);
  const judgement = matter && (await within(LONGEST_WAIT_MS, judgeWords(asker, matter)));
  return judgement?.unread.length === 0 ? judgement.accounts : undefined;
}
/** Somebody sits before the screen, and the rules over wordings know the usual ones. */
const LONGEST_WAIT_MS = 12_000;

/** Never fails. */
export async function judgeWords(asker: Asker, matter: Matter): Promise<Judgement> {
  const { text, words } = matter;
  const beginnings = words.flatMap((_, index) => (index % GAPS_PER_QUESTION === 0 ? index : []));
  const senses = (await Promise.all(beginnings.map(first => askPatiently(asker, matter, first)))).flat();
  const judged = words.flatMap(
    (word, index) => (senses[index] && accountOf(senses[index], word, matter)) ?? [],
  );
  return {
    accounts: withWholePhrases(text, withoutLogins(judged)),
    told: words.filter((_, index) => senses[index]),
    unread: words.filter((_, index) => !senses[index]),
  };
}

export interface Matter extends Written {
  words: readonly PossibleSecret[];
  /** Those of somebody. */
  accounts: readonly CredentialSummary[];
}

function readMatter(written: Written): Matter {
  const { text, question = '', goesOn = false, stored } = written;
  // Some are called "password", and belong to nobody, and "dana (2)" is another password of dana.
  const accounts = stored.filter(
    account => deriveLoginCredentialIdentities([account]).length > 0 && !isFurtherPassword(account),
  );
  const names = accounts.flatMap(({ name, login = '' }) => [name, login]).filter(Boolean);
  const isAboutAccount = (sentence: string) =>
    speaksOfAccount(sentence) || names.some(name => sentence.toLowerCase().includes(name.toLowerCase()));
  const words = possibleSecretsIn(text, question, {
    isAboutAccount,
    goesOn: goesOn && text.length <= MOST_CHARS_OF_CORRECTION,
  });
  return { ...written, accounts, words: words.filter(word => !isName(text, word, accounts)) };
}

/** "Log in as admin/customer", but not "as admin/admin" */
function isName(
  text: string,
  { start, secret }: PossibleSecret,
  accounts: readonly CredentialSummary[],
): boolean {
  const isRepeated = /[^\s:/|]*(?=[\s:/|]+$)/.exec(text.slice(0, start))?.[0] === secret;
  return !isRepeated && accounts.some(account => meansAccount(secret, account));
}

/** In a hurry, the name of somebody who has a password passes for one, too. But not the second word of "admin/admin". */
const withoutLogins = (accounts: readonly JudgedAccount[]): JudgedAccount[] =>
  accounts.filter(({ secret }, index) =>
    accounts.every(({ login }, other) => login !== secret || other === index),
  );

/** "copper" and "kettle" are one password where nothing stands between them. */
function withWholePhrases(text: string, accounts: readonly JudgedAccount[]): JudgedAccount[] {
  const whole: JudgedAccount[] = [];
  for (const account of accounts) {
    const last = whole.at(-1);
    const between = last && text.slice(last.start + last.secret.length, account.start);
    if (last && between?.trim() === '' && !between.includes('\n')) {
      const secret = last.secret + between + account.secret;
      whole.splice(-1, 1, { ...last, login: last.login ?? account.login, secret });
    } else whole.push(account);
  }
  return whole;
}

// ---- The question

const SENSES = {
  login: 'the name or address with which somebody signs in, and no password',
  password:
    'a password, PIN or passcode that somebody signs in with now, also when it was just changed, is corrected here, or should work and does not',
  key: 'a key or token that goes with requests to an API',
  basic_auth: 'the password of basic authentication, which a server asks for before it shows any page',
  to_set:
    'a password that nobody has yet: the test is to set it, to change another one to it, or to register with it',
  doubtful: 'a password of which the test is to find out whether it works, or still works',
  refused: 'a wrong or made-up password, which the app is to refuse or may find too weak',
  other:
    'none of these: the name of somebody or something, a word to search for, an order, a code, an amount, a date',
} as const;

const SCHEMA = z.object({
  gaps: z.array(
    z.object({
      gap: z.number().describe('Its number'),
      is: z.enum(Object.keys(SENSES) as [keyof typeof SENSES]),
      whose: z
        .string()
        .nullish()
        .describe(
          'For a password: the login that it belongs to, or is set for, letter by letter as it is written below, or the number of the gap in which the login stands. Empty when nothing says whose it is.',
        ),
    }),
  ),
});

const INSTRUCTIONS = [
  'Users write to an agent that tests their web or mobile app. In the message below, each word that might be a secret is replaced by a numbered gap, which only tells what the word looked like. Say of every gap what stood there:',
  ...Object.entries(SENSES).map(([sense, meaning]) => `- ${sense}: ${meaning}`),
  'Most gaps may be ordinary words. Judge by the sentence, not by what the word looked like. A password may have several words: say the same of each of them.',
].join('\n');

const MOST_CHARS = 600;

function describe({ text, words, before = {}, accounts }: Matter): string {
  const parts = {
    'Accounts that are stored': accounts
      .map(({ name, login }) => (login && login !== name ? `${login} (called "${name}")` : name))
      .join(', '),
    'The user wrote before': quoteForModel(before.user ?? '', MOST_CHARS),
    'The agent said last': quoteForModel(before.agent ?? '', MOST_CHARS),
    Message: withoutPasswords(text, words, word => `⟨${words.indexOf(word) + 1}: ${kindOf(word.secret)}⟩`),
  };
  return Object.entries(parts)
    .flatMap(([heading, part]) => (part ? `${heading}:\n${part}` : []))
    .join('\n\n');
}

type Told = z.infer<typeof SCHEMA>['gaps'][number];

/** Of one attempt after another. A slow model takes its time for everything, but a lost question is better asked again. */
const PATIENCE_MS = [10_000, 30_000];

/** Of the gaps from `first` on, in their order. Nothing for one of which nobody tells. */
async function askPatiently(
  { onFailure, ...asker }: Asker,
  matter: Matter,
  first: number,
): Promise<(Told | undefined)[]> {
  const numbers = matter.words.slice(first, first + GAPS_PER_QUESTION).map((_, index) => first + index + 1);
  const isAll = numbers.length === matter.words.length;
  const wanted = isAll ? '' : `\n\nTell of the gaps ${numbers[0]} to ${numbers.at(-1)} alone.`;
  let gaps: Told[] = [];
  const toldOf = (number: number) => gaps.find(({ gap }) => gap === number);
  for (const timeoutMs of PATIENCE_MS) {
    try {
      const answer = await askForAnswer({
        ...asker,
        abortSignal: AbortSignal.timeout(timeoutMs),
        timeoutMs,
        schema: SCHEMA,
        system: INSTRUCTIONS,
        prompt: describe(matter) + wanted,
      });
      gaps = [...SCHEMA.parse(answer).gaps, ...gaps];
      if (numbers.every(toldOf)) break;
    } catch (error) {
      onFailure(error);
    }
  }
  return numbers.map(toldOf);
}

// ---- Its answer

/** Nothing for an ordinary word. */
function accountOf({ is, whose }: Told, word: PossibleSecret, matter: Matter): JudgedAccount | undefined {
  if (is === 'other' || is === 'login') return undefined;
  const isValid = is === 'password' || is === 'basic_auth';
  const login = isValid || is === 'to_set' ? loginIn(whose ?? '', word, matter) : undefined;
  return {
    start: word.start,
    secret: word.secret,
    ...(login && { login }),
    isKey: is === 'key',
    isGuess: false,
    isWrong: is === 'refused',
    isValid,
    ...(is === 'basic_auth' && { isOfServer: true }),
  };
}

/** A model may make one up. */
function loginIn(
  whose: string,
  word: PossibleSecret,
  { text, words, earlier = [], accounts }: Matter,
): string | undefined {
  const name = whose.trim();
  const [, number] = /^(?:gap )?⟨?(\d{1,3})(?:\D.*)?$/i.exec(name) ?? [];
  const gap = number && words[Number(number) - 1];
  if (gap === word) return undefined;
  const told = gap ? gap.secret : name;
  const called = accounts.filter(account => isCalled(told, account));
  const stored =
    accounts.find(account => meansAccount(told, account)) ?? (called.length === 1 ? called[0] : undefined);
  if (stored) return stored.login || stored.name;
  if (gap) return told;
  const isWritten = [text, ...earlier].some(each => each.includes(name));
  return name && isWritten ? name : undefined;
}

/** "Ann", for ann@shop.test */
const isCalled = (told: string, { name, login }: CredentialSummary): boolean =>
  told !== '' && (login || name).toLowerCase().startsWith(`${told.toLowerCase()}@`);
