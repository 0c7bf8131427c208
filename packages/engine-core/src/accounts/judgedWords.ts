// Which words of a text are secrets. Only somebody who reads the sentence can tell: "Take kbauer and marmalade" holds one, and
// "Take bread and marmalade" none. So a model reads each text, before anybody else does, and names the secrets alone.
import { isRecord } from '@zorvanta/shared-types';
import { z } from 'zod';
import type { CredentialSummary } from '../contracts/services.ts';
import { messageOf } from '../errors/errorText.ts';
import { isOddRefusal } from '../errors/llmErrorText.ts';
import { breathe } from '../ground/breathe.ts';
import { askForAnswer, quoteForModel, type SmallQuestion } from '../llm/askForAnswer.ts';
import { readJsonAnswer } from '../llm/jsonAnswer.ts';
import { ends, textOf } from '../reading/words.ts';
import { UNSPACED, withoutSignIns } from '../scope/navigationScope.ts';
import { readLongText } from './longTexts.ts';
import {
  isOdd,
  type ObviousSecret,
  obviousSecretsIn,
  overlap,
  placesIn,
  type TypedSecret,
} from './obviousSecrets.ts';
import { deriveLoginCredentialIdentities, isFurtherPassword, meansAccount } from './projectCredentials.ts';
import { statedPasswordsIn } from './statedPasswords.ts';
import { escapeForPattern, isEmailLike } from './testingEmailPolicy.ts';
import type { JudgedAccount } from './typedAccounts.ts';

/** What somebody has written, and what the others have to do with it. */
export interface Written {
  text: string;
  /** Without the secrets that are known. */
  before?: { user?: string; agent?: string };
  /** In which the login may stand. */
  earlier?: readonly string[];
  /** All that the project keeps. */
  stored: readonly CredentialSummary[];
}

interface Asker extends Pick<SmallQuestion, 'model' | 'meter' | 'abortSignal'> {
  /** Whatever comes next tells that the model cannot be asked. */
  mayFail?: true;
}

/** A model reads the whole of a text that has no more. */
const LONGEST_READ = 20_000;
const MOST_GAPS = 200;
/** What a text says of accounts beyond so much is hidden without being read. */
const MOST_EXCERPTS = 10;

/**
 * All secrets of a text. Whoever needs them waits for the model as for any other answer of it, and the call fails like any
 * other one.
 */
export async function judgedAccountsIn(asker: Asker, written: Written): Promise<readonly JudgedAccount[]> {
  const { text } = written;
  if (!NAMES_WORD.test(text)) return [];
  const gaps = text.length > LONGEST_READ ? undefined : obviousSecretsIn(text);
  if (gaps && gaps.length <= MOST_GAPS) return judge(asker, written, gaps);
  const { excerpts, withOthers } = await readLongText(text);
  const told: Promise<JudgedAccount[]>[] = [];
  for (const [index, { text, startOf }] of excerpts.entries()) {
    await breathe();
    const gaps = obviousSecretsIn(text);
    const judged =
      index < MOST_EXCERPTS
        ? judge(asker, { ...written, text }, gaps)
        : Promise.resolve(gaps.map(hiddenWord));
    told.push(judged.then(all => all.map(account => ({ ...account, start: startOf(account.start) }))));
  }
  return withOthers((await Promise.all(told)).flat());
}

/** Nobody has told what it is, so nobody reads it. */
const hiddenWord = ({ start, secret }: ObviousSecret): JudgedAccount => ({ start, secret, account: '' });

async function judge(
  asker: Asker,
  written: Written,
  gaps: readonly ObviousSecret[],
): Promise<JudgedAccount[]> {
  const matter = new Matter(written, gaps);
  const secrets = await ask(asker, matter);
  if (!secrets) {
    // Nobody would read it again, and agents would find the password in it.
    const stated = asker.mayFail ? statedPasswordsIn(written.text) : [];
    const others = gaps.filter(gap => !stated.some(other => overlap(other, gap)));
    return [...stated, ...others.map(hiddenWord)].sort((one, other) => one.start - other.start);
  }
  const told: JudgedAccount[] = [];
  for (const each of secrets) {
    const account = matter.accountOf(each, told);
    if (account) told.push(account);
  }
  // "DB_PASSWORD=Kettle-7" is one, even if the model has overlooked it.
  const overlooked = gaps.filter(
    gap => gap.isLabelled && isOdd(gap.secret) && !told.some(other => overlap(other, gap)),
  );
  const all = [...told.filter(word => !isMereLogin(word, told)), ...overlooked.map(hiddenWord)];
  return withFurtherPasswords(all.sort((one, other) => one.start - other.start));
}

/** In a hurry, the name of somebody who has a password passes for one, too. */
const isMereLogin = (word: JudgedAccount, all: readonly JudgedAccount[]): boolean =>
  all.some(other => other !== word && other.login === word.secret && other.secret !== word.secret);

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

// ---- The question

const SENSES = {
  password:
    'somebody signs in to the app with it now, also when it was just changed, is corrected here, or should work and does not',
  both: 'one word that is a password as above, and also its login',
  key: 'a key or token that goes with requests to an API',
  basic_auth: 'the password of basic authentication, which a server asks for before it shows any page',
  to_set:
    'a password that nobody has yet: the test is to set it, to change another one to it, or to register with it',
  refused: 'a wrong or made-up password, which the app is to refuse or may find too weak',
  other:
    'any other password or PIN: it opens a file, a link or a till, confirms a payment, is for another site, or may work no longer',
} as const;

const TOLD = z.object({
  secret: z
    .string()
    .describe(
      'All of it and nothing else, letter by letter as it stands in the message: "kettle", "⟨2⟩", "apple ⟨3⟩"',
    ),
  before: z
    .string()
    .nullish()
    .describe(
      'The two words right in front of it, as they stand there: it may stand in the message more than once',
    ),
  is: z.enum(Object.keys(SENSES) as [keyof typeof SENSES]),
  whose: z
    .string()
    .nullish()
    .describe(
      'The login that it belongs to, or is set for, letter by letter, or the gap in which the login stands. Of several the first. Empty when nothing says whose it is',
    ),
});
const SCHEMA = z.object({
  secrets: z
    .array(TOLD)
    .describe('Mostly none. What stands in several places as a secret is listed for each of them'),
});
type Told = z.infer<typeof TOLD>;

const INSTRUCTIONS = [
  'Users write to an agent that tests their web or mobile app. List the secrets in the message below, so that they are kept safe and nobody else reads them: passwords, PINs, and the keys and tokens of programs. Most messages hold none: then call "return_answer" with an empty list.',
  'Any word may be a password, also an everyday one: "saffron" in "Take otto and saffron", and the second "guest" in "log in with guest and guest". Words that look like a secret are replaced by numbered gaps, such as ⟨1⟩, and may be something else all the same. Judge by the sentence, and by what was said before.',
  'Everything else is none, also where it is private, because the agent has to read and type it: logins, names and addresses, cards with their numbers and security codes, the numbers of bank accounts, orders and customers, vouchers and invitations, codes that somebody gets by mail or SMS, links, amounts, dates, versions, what is to be searched for or bought, and words that only speak of a password, as in "password: see above" and "with a wrong password".',
  'Say of each secret what it is:',
  ...Object.entries(SENSES).map(([sense, meaning]) => `- ${sense}: ${meaning}`),
].join('\n');

/** A question stands at the end of what is said. */
const quoteEnds = (text = ''): string => quoteForModel(ends(text, MOST_CHARS), 3 * MOST_CHARS);
const MOST_CHARS = 600;
/** A model needs as long for this as for everything else, and nobody goes on without it. */
const LONGEST_ANSWER_MS = 10 * 60_000;
/** Some write no answer at all, and requests get lost. */
const ATTEMPTS = 2;

/** Nothing when the model does not tell. */
async function ask({ mayFail, ...asker }: Asker, matter: Matter): Promise<Told[] | undefined> {
  let told: Told[] | undefined;
  let correction = '';
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++)
    try {
      const answer = await askForAnswer({
        ...asker,
        timeoutMs: LONGEST_ANSWER_MS,
        maxRetries: 2,
        schema: SCHEMA,
        system: INSTRUCTIONS,
        prompt: matter.describe() + correction,
      });
      told = (answer && listIn(answer)?.map(readTold)) ?? told;
      const misquoted = told?.find(each => !matter.holds(each));
      if (told && !misquoted) return told;
      if (misquoted)
        correction = `\n\nYou have named "${misquoted.secret}" before, which does not stand in the message like this.`;
    } catch (error) {
      // What the provider takes from others it may refuse in this form for ever.
      if (attempt === ATTEMPTS && !mayFail && !isOddRefusal(messageOf(error))) throw error;
    }
  return told;
}

// ---- Its answer

/** Some leave out a list that is empty, write it as text, or name one secret without it. */
function listIn(answer: Record<string, unknown>): unknown[] | undefined {
  const { secrets = Object.keys(answer).length === 0 ? [] : undefined } = answer;
  const list = typeof secrets === 'string' ? (readJsonAnswer(secrets) ?? secrets) : secrets;
  return list === undefined ? undefined : [list ?? []].flat();
}

/** Some name the words alone, or say in their own way what these are. Then it takes the place of no other password. */
function readTold(entry: unknown): Told {
  const { secret, before, is, whose }: Record<string, unknown> = isRecord(entry) ? entry : { secret: entry };
  const sense = TOLD.shape.is.safeParse(is).data ?? 'other';
  return { secret: String(secret ?? ''), before: textOf(before), is: sense, whose: textOf(whose) };
}

/** Of a recovery phrase. Longer ones are sentences. */
const MOST_WORDS = 24;

/** One text, as the model reads it and as it is. */
class Matter {
  readonly #written: Written;
  readonly #gaps: readonly ObviousSecret[];
  /** With gaps. */
  readonly #read: string;
  /** Those of somebody: some are called "password", and "dana (2)" is another password of dana. */
  readonly #accounts: readonly CredentialSummary[];

  constructor(written: Written, gaps: readonly ObviousSecret[]) {
    this.#written = written;
    this.#gaps = gaps;
    this.#read = gaps.reduceRight(
      (rest, { start, secret }, index) =>
        rest.slice(0, start) + markOf(index) + rest.slice(start + secret.length),
      written.text,
    );
    this.#accounts = written.stored.filter(
      account => deriveLoginCredentialIdentities([account]).length > 0 && !isFurtherPassword(account),
    );
  }

  describe(): string {
    const { before = {} } = this.#written;
    const parts = {
      'Accounts that are stored': this.#accounts
        .map(({ name, login }) => (login && login !== name ? `${login} (called "${name}")` : name))
        .join(', '),
      'The user wrote before': quoteEnds(before.user),
      'The agent said last': quoteEnds(before.agent),
      Message: withoutSignIns(this.#read),
    };
    return Object.entries(parts)
      .flatMap(([heading, part]) => (part ? `${heading}:\n${part}` : []))
      .join('\n\n');
  }

  /** Nothing for what is no secret after all. `others` are known by now. */
  accountOf({ is, whose, ...told }: Told, others: readonly JudgedAccount[]): JudgedAccount | undefined {
    const owner = is === 'key' || is === 'refused' ? undefined : this.#loginIn(whose ?? '');
    const quoted = this.#find(told, owner, others);
    const word = quoted && this.#withoutSentence(quoted, owner);
    if (!word) return undefined;
    const login = is === 'both' ? word.secret : owner;
    if (is !== 'both' && this.#isName(word.secret, login)) return undefined;
    // A server asks for both. "Basic auth is annoying" tells neither.
    if (is === 'basic_auth' && !login) return hiddenWord(word);
    return {
      ...word,
      ...(login && { login }),
      isKey: is === 'key',
      isWrong: is === 'refused',
      isValid: ['password', 'both', 'basic_auth'].includes(is),
      isOfServer: is === 'basic_auth',
      isToSet: is === 'to_set',
    };
  }

  /** In a hurry, "otto" in "Only otto gets in" passes for a password, too, as does the other account in "as admin/customer". */
  #isName(secret: string, login: string | undefined): boolean {
    if (isEmailLike(secret.replace(/[.,;:]$/, ''))) return true;
    return secret === login
      ? placesIn(this.#written.text, secret).length === 1
      : this.#accounts.some(each => meansAccount(secret, each));
  }

  /** Some quote the label or the login with it, such as "dana / ⟨1⟩". Nobody could sign in with that. */
  #withoutSentence(quoted: ObviousSecret, login: string | undefined): ObviousSecret | undefined {
    const ofLogin = login ? new RegExp(`(?<!\\S)${escapeForPattern(login)}(?=[\\s:/|,])`) : undefined;
    const place = ofLogin ? quoted.secret.search(ofLogin) : -1;
    const isBehind = ({ start, isLabelled }: ObviousSecret) =>
      place >= 0 ? start > quoted.start + place : isLabelled && start > quoted.start;
    const gap = this.#gaps.find(each => overlap(each, quoted) && isBehind(each));
    return gap ?? (place >= 0 ? undefined : quoted);
  }

  /** Some name a gap that is not there, or the word that they suppose in one. An empty name means none. */
  holds({ secret }: Told): boolean {
    const quote = this.#quoteOf(secret);
    return !NAMES_WORD.test(quote) || this.#placesOf(quote).length > 0;
  }

  #quoteOf(secret: string): string {
    const [, number] = GAP_ALONE.exec(secret) ?? [];
    const isGap = this.#gaps[Number(number) - 1] !== undefined && !WITH_OWN_SIGN.test(secret);
    return isGap ? `⟨${Number(number)}⟩` : secret.trim().replace(/⟨(\d+)[^⟩]*⟩/g, '⟨$1⟩');
  }

  /** It may stand there more than once: "Log in with admin and test, then test the cart" */
  #find(
    { secret, before }: Pick<Told, 'secret' | 'before'>,
    login: string | undefined,
    others: readonly JudgedAccount[],
  ): ObviousSecret | undefined {
    const quote = this.#quoteOf(secret);
    if (!NAMES_WORD.test(quote) || quote.split(/\s+/).length > MOST_WORDS) return undefined;
    const places = this.#placesOf(quote)
      .filter(({ start }) => !IN_LINK.test(this.#read.slice(0, start)))
      .map(({ start, secret: { length } }) => ({ start, word: this.#textAt(start, start + length) }))
      .filter(({ word }) => !others.some(other => overlap(other, word)));
    const lead = lettersOf(before ?? '');
    const isMeant = ({ start }: { start: number }) =>
      lead !== '' && lettersOf(this.#read.slice(Math.max(0, start - MOST_CHARS), start)).endsWith(lead);
    const ofLogin = login ? this.#written.text.indexOf(login) : -1;
    const { word } =
      places.find(isMeant) ??
      places.find(({ word }) => ofLogin >= 0 && word.start > ofLogin) ??
      places[0] ??
      {};
    return word;
  }

  /** A model may add the end of the sentence, or write it in other letters. */
  #placesOf(quote: string): TypedSecret[] {
    const bare = quote.replace(/^["'`“„«\s]+|["'`”»\s.,;:?]+$/g, '');
    for (const secret of [withoutQuotes(quote), bare]) {
      const places = placesIn(this.#read, secret);
      if (places.length > 0) return places;
    }
    // Some scripts leave no blanks between words.
    const start = this.#read.toLowerCase().indexOf(bare.toLowerCase());
    return start < 0 ? [] : [{ start, secret: bare }];
  }

  /** What stands there in truth. */
  #textAt(start: number, end: number): ObviousSecret {
    const inText = (place: number) => {
      let moved = 0;
      for (const [index, { start, secret }] of this.#gaps.entries()) {
        const { length } = markOf(index);
        if (place < start - moved + length) break;
        moved += secret.length - length;
      }
      return place + moved;
    };
    const from = inText(start);
    return { start: from, secret: this.#written.text.slice(from, inText(end)) };
  }

  /** A model may make one up. */
  #loginIn(whose: string): string | undefined {
    const { text, earlier = [] } = this.#written;
    // "Both ann@shop.test and bob@shop.test have the password Kettle-7": agents type it for either, by the first one's name.
    const name = withoutQuotes(whose.split(/, | and /)[0]!.trim());
    const [, number] = /^(?:gap )?⟨?(\d{1,3})(?:⟩.*)?$/i.exec(name) ?? [];
    const gap = number && this.#gaps[Number(number) - 1];
    const told = gap ? gap.secret : name;
    const called = this.#accounts.filter(account => isCalled(told, account));
    const stored =
      this.#accounts.find(account => meansAccount(told, account)) ??
      (called.length === 1 ? called[0] : undefined);
    if (stored) return stored.login || stored.name;
    if (gap) return gap.isLabelled ? undefined : told;
    const texts = [text, ...earlier];
    if (!name || texts.some(each => each.includes(name))) return name || undefined;
    const inOtherCase = new RegExp(`(?<![\\p{L}\\p{N}])${escapeForPattern(name)}(?![\\p{L}\\p{N}])`, 'iu');
    return texts.flatMap(each => inOtherCase.exec(each) ?? [])[0];
  }
}

/** Agents open it as it stands. */
const IN_LINK = new RegExp(`https?://[^\\s"<>,;|${UNSPACED}]*$`, 'iu');

/** Some copy the marks that stand around a word, and others add their own. Nobody signs in with these. */
const withoutQuotes = (quote: string): string => quote.replace(/^["'`“„«‘]\s*(.+?)\s*["'`“”»’]$/s, '$1');

const NAMES_WORD = /[\p{L}\d]/u;
/** "1", "gap 1", "[1]" */
const GAP_ALONE = /^\W*(?:gap )?\W?(\d{1,3})\W*$/i;
/** A sign on one side alone is none around it: "&⟨1⟩", "⟨1⟩*". But "-⟨1⟩" stands in a list, and "⟨1⟩**" ends bold words. */
const WITH_OWN_SIGN = /^[&*~?]⟨\d+⟩$|^⟨\d+⟩\*$/;
const markOf = (index: number): string => `⟨${index + 1}⟩`;

const lettersOf = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\d]+/gu, ' ')
    .trim();

/** "Ann", for ann@shop.test */
const isCalled = (told: string, { name, login }: CredentialSummary): boolean =>
  told !== '' && (login || name).toLowerCase().startsWith(`${told.toLowerCase()}@`);
