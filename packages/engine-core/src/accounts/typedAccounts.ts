// Accounts that people spell out in what they write: in the chat, and in the steps of a plan. Whoever has to know which
// words of a text are a password asks here.
import type { ChatMessage, TypedPassword } from '@zorvanta/shared-types';
import type { CredentialSummary, ISecretsService } from '../contracts/services.ts';
import { remembering } from '../reading/remembering.ts';
import { withoutSignIns } from '../scope/navigationScope.ts';
import { mapTexts, REDACTED, SHORTEST_DISTINCT_SECRET, withoutSecret } from '../sinks/hiding.ts';
import { ACCOUNT_WORDS, SECRET_NAME } from './accountWords.ts';
import { isEverydayWord } from './commonWords.ts';
import { NAMES_CODE, speaksOfAccount, wordsOfUser } from './plainText.ts';
import { possibleSecretsIn, type TypedSecret } from './possibleSecrets.ts';
import { freeName, meansAccount, nameForLogin, passwordsFor, withoutNumber } from './projectCredentials.ts';
import { signInsWithin, signInTold } from './serverSignIn.ts';
import { escapeForPattern, isEmailLike } from './testingEmailPolicy.ts';
import { readWords, rowPattern } from './wordRow.ts';

export interface TypedAccount extends TypedSecret {
  /** Absent for a key, and where nobody says whose password it is. */
  login?: string;
  isKey?: boolean;
}

/** A password of a text, as a model has understood the text. */
export interface JudgedAccount extends TypedAccount {
  /** Somebody signs in with it now, so it takes the place of a stored one. */
  isValid?: boolean;
  /** Also the login. */
  isBoth?: boolean;
  /** The app is to refuse it. */
  isWrong?: boolean;
  /** A test is to set it. */
  isToSet?: boolean;
  /** The app has no form for it. */
  isOfServer?: boolean;
  /** Under which the project keeps it. Empty where nobody has told what it is: it is hidden in its place, and kept nowhere. */
  account?: string;
}

// ---- Before anybody has told what the words are

/**
 * Possible secrets right beside the word for one: "password: copper kettle", "kettle as the password". They may be kept while
 * no model can tell, but belong to nobody. An answer may leave out what its question has said.
 */
export function typedSecretsIn(text: string, question = ''): readonly TypedAccount[] {
  const labelled = SECRET_NAME.test(text) ? readAgain(text) : [];
  if (labelled.length > 0 || !speaksOfAccount(question) || text.split(/\s+/).length > MOST_WORDS)
    return labelled;
  const words = possibleSecretsIn(text, { isAboutAccount: true });
  return words.slice(NAMES_PASSWORD.test(question) && !NAMES_USER.test(question) ? 0 : 1);
}
/** Of an answer that is nothing but an account */
const MOST_WORDS = 4;
const NAMES_PASSWORD = new RegExp(ACCOUNT_WORDS.password!, 'iu');
const NAMES_USER = new RegExp(ACCOUNT_WORDS.user!, 'iu');

/** Each turn looks at the same messages again. */
const readAgain = remembering(1_000_000, (text): readonly TypedAccount[] =>
  phrasesOf(
    text,
    possibleSecretsIn(text).filter(({ isEveryday }) => !isEveryday),
  ).flatMap(({ start, secret }) => {
    // "hidden behind dots", "8 characters"
    if (secret.length < SHORTEST || !isOwnWord(/^\S*[\p{L}\d]/u.exec(secret)?.[0] ?? '')) return [];
    const [lead, key] = BEFORE.exec(text.slice(Math.max(0, start - LONGEST_LABEL), start)) ?? [];
    const end = start + secret.length;
    const isNamed = lead !== undefined || BEHIND.test(text.slice(end, end + LONGEST_LABEL));
    return isNamed ? { start, secret, isKey: key !== undefined } : [];
  }),
);
const SHORTEST = 3;
const LONGEST_LABEL = 60;
const BEFORE = new RegExp(
  `(?:(${ACCOUNT_WORDS.key})|${SECRET_NAME.source})["'\`*]{0,3} ?(?:(?:[:=]|${ACCOUNT_WORDS.is}|${ACCOUNT_WORDS.with})\\s{0,3})?["'\`“„«]? ?$`,
  'iu',
);
const BEHIND = new RegExp(
  `^["'\`”“»]? (?:(?:${ACCOUNT_WORDS.as})(?: (?:${ACCOUNT_WORDS.the}))?|(?:${ACCOUNT_WORDS.to}) (?:${ACCOUNT_WORDS.the})) ["'“„«]?(?:${ACCOUNT_WORDS.password})`,
  'iu',
);

/** "DB_PASSWORD=Kettle-7": a model that loses count takes it for something else. */
export const isLabelled = ({ start, secret }: TypedSecret, text: string): boolean =>
  isDistinct(secret) && LABEL.test(text.slice(Math.max(0, start - LONGEST_LABEL), start));
const LABEL = new RegExp(`(?:${SECRET_NAME.source})["'\`*]{0,3}\\s{0,3}[:=]\\s{0,3}["'\`“„«]?$`, 'iu');

/** "correct", "horse" and "battery" are one password. */
function phrasesOf(text: string, words: readonly TypedSecret[]): TypedSecret[] {
  const phrases: TypedSecret[] = [];
  for (const { start, secret } of words) {
    const last = phrases.at(-1);
    const between = last && text.slice(last.start + last.secret.length, start);
    if (last && /^[^\S\n]+$/.test(between!)) last.secret += between + secret;
    else phrases.push({ start, secret });
  }
  return phrases;
}

/** For whoever hears of a message in a chat about accounts before anybody has told what its words are. */
export const withoutCorrection = (text: string, standIn: string): string =>
  withoutPasswords(text, possibleSecretsIn(text, { isAboutAccount: true }), () => standIn);

/** For titles, which go everywhere before anybody has told what the words are, and need no more than the beginning. */
export function withoutPossibleSecrets(text: string, standIn: string): string {
  const beginning = text.slice(0, LONGEST_BEGINNING);
  return withoutPasswords(beginning, possibleSecretsIn(beginning), () => standIn);
}
const LONGEST_BEGINNING = 4000;

// ---- For whoever reads, stores or tells a text

/** A mere word may mean something else in another place of the text. */
export const isDistinct = (secret: string): boolean =>
  secret.length >= SHORTEST_DISTINCT_SECRET && /[^\p{L}]/u.test(secret);

/** No word by which people speak of accounts, or of what a password is like. */
export const isOwnWord = (word: string): boolean => ONE_WORD.test(readWords(word).signs);
const ONE_WORD = new RegExp(rowPattern('^ (?:word|odd) $').source);

/** A plain word that is known to be a password, behind `lead` and whatever else may lead to one: "you need dana and kettle". */
export function replaceWord(
  text: string,
  { word, lead }: { word: string; lead: string },
  standIn: string,
): string {
  if (!text.includes(word)) return text;
  const leads = [LEADS_TO_PASSWORD, ...(lead.trim() ? [escapeForPattern(lead)] : [])].join('|');
  const told = `(?<!\\p{L})${escapeForPattern(word)}(?!\\p{L})(?<=(?:${leads})${escapeForPattern(word)})`;
  return text.replace(new RegExp(told, 'giu'), found => (found === word ? standIn : found));
}
const LEADS_TO_PASSWORD = `(?:[,:;=/(\\n]|[-–—]\\s|\\S@\\S+\\s|${['and', 'with', 'password', 'is', 'as', 'to'].map(kind => ACCOUNT_WORDS[kind]).join('|')})\\s*["'“„«]?`;

/** What follows a "?" may be what a form has sent. */
const PLACE = /(\bhttps?:\/\/[^\s?#,;|"'<>\\]+)/i;

/** Without a secret that is no mere word. A tenant may be called like its password, and nobody finds it without its address. */
export const withoutDistinct = (text: string, secret: string, standIn: string): string =>
  text.includes(secret)
    ? text
        .split(PLACE)
        .map((part, index) => (index % 2 === 1 ? part : withoutSecret(part, secret, standIn)))
        .join('')
    : text;

/** Whatever is no distinct secret, or also somebody's name, gives way only where it is a password. Addresses sign nobody in. */
export function withoutPasswords<Account extends Pick<TypedAccount, 'login' | 'secret' | 'start'>>(
  text: string,
  accounts: readonly Account[],
  standIn: (account: Account) => string,
): string {
  const hidden = accounts.toReversed().reduce((rest, account) => {
    const { start, secret } = account;
    return rest.slice(0, start) + standIn(account) + rest.slice(start + secret.length);
  }, text);
  const isName = (secret: string) => accounts.some(({ login }) => login?.includes(secret));
  const others = accounts.filter(
    ({ secret }) => hidden.includes(secret) && isDistinct(secret) && !isName(secret),
  );
  return withoutSignIns(
    others.reduce((rest, account) => withoutDistinct(rest, account.secret, standIn(account)), hidden),
  );
}

/**
 * Whatever the words around it, a stored password is one. Only the host knows them, and tells those that stand in the text.
 * Never fails.
 */
export async function storedSecretsIn(
  secretsService: Pick<ISecretsService, 'findProjectSecrets' | 'listProjectCredentials'> | undefined,
  projectId: string,
  text: string,
): Promise<StoredSecret[]> {
  try {
    const stored = (await secretsService?.findProjectSecrets?.(projectId, wordsOfUser(text))) ?? [];
    // A plain word may mean anything, unless it is long and its account is named as well.
    const isOwn = ({ name, secret }: StoredSecret) =>
      secret.length >= SHORTEST_OWN_WORD &&
      isOwnWord(secret) &&
      !isEverydayWord(secret) &&
      text.includes(name);
    const meant = stored.filter(each => isDistinct(each.secret) || isOwn(each));
    if (meant.length === 0) return [];
    return withoutNames(meant, (await secretsService?.listProjectCredentials?.(projectId)) ?? []);
  } catch {
    return [];
  }
}

export interface StoredSecret {
  name: string;
  secret: string;
}

/** "Log in as demo-user", whose password is the same */
export const withoutNames = <Stored extends StoredSecret>(
  stored: readonly Stored[],
  accounts: readonly CredentialSummary[],
): Stored[] =>
  stored.filter(
    ({ secret }) =>
      !isEmailLike(secret) &&
      // Earlier versions took the beginning of such a name for a password, too.
      !standInFor('-').startsWith(secret) &&
      !accounts.some(each => meansAccount(secret, each)),
  );

const SHORTEST_OWN_WORD = 8;

/** Whatever repeats these words later loses them, so they are no part of a sentence. */
export const typedPasswordsIn = (text: string): string[] =>
  typedSecretsIn(text).flatMap(({ secret }) => (/\s/.test(secret) ? [] : secret));

/** A copy in which no text, at any depth, spells out a password. For titles, records and diagnostics. */
export const withoutTypedPasswords = <Value>(value: Value, standIn = REDACTED): Value =>
  mapTexts(value, text => withoutPasswords(text, typedSecretsIn(text), () => standIn));

/** For what agents write: they quote pages, on which much looks like an account, and may repeat these passwords. */
export function withoutRepeatedPasswords(text: string, known: ReadonlySet<string>): string {
  const repeated = [...known].filter(word => text.includes(word));
  if (repeated.length === 0) return text;
  return text.replace(/.+/g, line =>
    speaksOfAccount(line)
      ? repeated.reduce((rest, word) => replaceWord(rest, { word, lead: '' }, REDACTED), line)
      : line,
  );
}

/** "839201" says by itself not what it is: the question does. */
export const secretsInAnswer = (question: string, answer: string): string[] => [
  ...typedSecretsIn(answer, question).map(({ secret }) => secret),
  ...(NAMES_CODE.test(question) ? (answer.match(WORD_WITH_DIGIT) ?? []) : []),
];

const WORD_WITH_DIGIT = /(?<![\p{L}\d-])[\p{L}-]*\d[\p{L}\d-]*/gu;

// ---- For what is kept

/** What agents read in the place of a password, and how they call it when they type it. */
export const standInFor = (name: string): string =>
  name ? `[project credential "${name}"]` : '[stored password]';

/** An account goes by its login. What belongs to nobody goes by what it is. */
export const nameOf = ({ login, isKey }: TypedAccount): string => login ?? (isKey ? 'API key' : 'password');

interface KeptMessage {
  /** With names in the place of passwords. */
  text: string;
  /** Where these stand. */
  passwords: TypedPassword[];
  /** What could not be stored. */
  held: { name: string; secret: string }[];
}

interface TypedText {
  text: string;
  /** Which it answers. */
  question?: string;
  /** By password, those that were typed before. */
  names?: Map<string, string>;
  /** The address of the app. */
  app?: string;
  /** The text stays, and whoever reads it again would miss an ordinary word. */
  isNote?: boolean;
  /** Others may have written it, and what it says takes the place of no account. */
  isFile?: boolean;
  /** Its accounts, where a model has told them. */
  judged?: readonly JudgedAccount[];
}

/** A test needs few accounts of a longer list. */
export const MOST_KEPT = 20;

export async function keepTypedAccounts(
  secretsService: ISecretsService,
  projectId: string,
  { text, question = '', names = new Map(), isNote = false, isFile = false, app, judged }: TypedText,
): Promise<KeptMessage> {
  const held: KeptMessage['held'] = [];
  const hidden = new Map<TypedAccount, string>();
  const accounts: readonly JudgedAccount[] =
    judged?.filter(({ isWrong }) => !isWrong) ?? typedSecretsIn(text, question);
  for (const account of accounts) {
    const { secret, isKey } = account;
    // Agents write keys into requests, and only the lead agent's can do so by name.
    if (isKey && !question) continue;
    if (account.account === '' || (isFile && hidden.size >= MOST_KEPT)) {
      if (isNote) continue;
      hidden.set(account, '');
      continue;
    }
    const signIn = account.isOfServer && signInTold(account, app);
    if (signIn && secretsService.setSiteSignIn) {
      // Otherwise it will ask the user.
      await secretsService.setSiteSignIn(projectId, signIn).catch(() => {});
      hidden.set(account, '');
      continue;
    }
    let name: string | undefined = nameOf(account);
    try {
      const known = names.get(secret);
      const mayReplace = account.isValid === true && !isFile;
      name = await keepTypedAccount(secretsService, projectId, account, { known, mayReplace });
    } catch {
      held.push({ name: nameOf(account), secret });
    }
    if (name === undefined) continue;
    names.set(secret, name);
    hidden.set(account, name);
  }
  const standIn = (account: TypedAccount) => standInFor(hidden.get(account)!);
  const passwords = Array.from(hidden, ([{ start, secret }, account]) => ({
    start,
    length: secret.length,
    account,
  }));
  for (const signIn of signInsWithin(text))
    await secretsService.setSiteSignIn?.(projectId, signIn).catch(() => {}); // Its server will ask for it.
  return { text: withoutPasswords(text, [...hidden.keys()], standIn), passwords, held };
}

/** A message with something else in the place of its passwords, where somebody has told which these are. */
export const withoutToldPasswords = (
  { text = '', passwords = [] }: Pick<ChatMessage, 'text' | 'passwords'>,
  standIn: (account: string) => string,
): string =>
  withoutSignIns(
    passwords.reduceRight(
      (rest, { start, length, account = '', isWrong }) =>
        isWrong ? rest : rest.slice(0, start) + standIn(account) + rest.slice(start + length),
      text,
    ),
  );

/**
 * Keeps it with the project's other ones, and answers with its name there. `known` is that of the same password, if it
 * was typed before. Only one with which somebody signs in now replaces a stored one. Nothing when it is no password:
 * "Log in as admin/customer".
 */
export async function keepTypedAccount(
  secretsService: ISecretsService,
  projectId: string,
  account: JudgedAccount,
  { known = '', mayReplace = account.isValid === true }: { known?: string; mayReplace?: boolean } = {},
): Promise<string | undefined> {
  const { login, secret, isValid = true } = account;
  const stored = (await secretsService.listProjectCredentials?.(projectId)) ?? [];
  if (!login && stored.some(each => meansAccount(secret, each))) return undefined;
  const isNew = isValid && !stored.some(each => meansAccount(login ?? '', each));
  if (login && (mayReplace || isNew)) {
    await secretsService.upsertProjectCredential?.(projectId, login, secret);
    return nameForLogin(login, stored);
  }
  const wanted = nameOf(account);
  const isSame = known && (!login || withoutNumber(known) === wanted);
  // Other chats may have typed it: tests change passwords back and forth every day.
  const own = passwordsFor(wanted, stored);
  const same = (await secretsService.findProjectSecrets?.(projectId, secret)) ?? [];
  const kept = same.find(each => each.secret === secret && own.includes(each.name));
  if (kept && !isSame) return kept.name;
  // Whoever has yet to register is no account.
  const owners = login && !isValid ? [...stored, { name: login }] : stored;
  const name = isSame ? known : freeName(wanted, owners);
  await secretsService.upsertProjectCredential?.(projectId, name, secret);
  return name;
}
