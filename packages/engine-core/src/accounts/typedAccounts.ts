// Accounts that people spell out in what they write, what others read in the place of their passwords, and how they are kept.
import type { ChatMessage, TypedPassword } from '@zorvanta/shared-types';
import type { CredentialSummary, ISecretsService } from '../contracts/services.ts';
import { matcherOf } from '../reading/negators.ts';
import { remembering } from '../reading/remembering.ts';
import { withoutSignIns } from '../scope/navigationScope.ts';
import { REDACTED, SHORTEST_DISTINCT_SECRET, withoutSecret } from '../sinks/hiding.ts';
import { ACCOUNT_WORDS, SECRET_NAME, speaksOfAccount } from './accountWords.ts';
import type { TypedSecret } from './obviousSecrets.ts';
import {
  freeName,
  meansAccount,
  nameForLogin,
  passwordsFor,
  signsInAs,
  withoutNumber,
} from './projectCredentials.ts';
import { signInsWithin, signInTold } from './serverSignIn.ts';
import { escapeForPattern, isEmailLike } from './testingEmailPolicy.ts';

export interface TypedAccount extends TypedSecret {
  /** Absent for a key, and where nobody says whose password it is. */
  login?: string;
  isKey?: boolean;
}

/** A password of a text, as a model has understood the text. */
export interface JudgedAccount extends TypedAccount {
  /** Somebody signs in with it now, so it takes the place of a stored one. */
  isValid?: boolean;
  /** The app is to refuse it. */
  isWrong?: boolean;
  /** A test is to set it. */
  isToSet?: boolean;
  /** The app has no form for it. */
  isOfServer?: boolean;
  /** Under which the project keeps it. Empty where nobody has told what it is: it is hidden in its place, and kept nowhere. */
  account?: string;
}

// ---- For whoever reads, stores or tells a text

/** A mere word may mean something else in another place of the text. */
export const isDistinct = (secret: string): boolean =>
  secret.length >= SHORTEST_DISTINCT_SECRET && /[^\p{L}]/u.test(secret);

/**
 * A plain word is a password only where it stands right behind its login or a label: "admin" is also a menu. Whoever was told
 * it in clear goes on to write "with kettle", or quotes it.
 */
export function replaceWord(
  text: string,
  { word, login = '', isToldInClear = false }: { word: string; login?: string; isToldInClear?: boolean },
  standIn: string,
): string {
  if (!text.includes(word)) return text;
  const places = placesOf(JSON.stringify([word, login, isToldInClear]));
  return text.replace(places, found => (found === word ? standIn : found));
}

/** Many texts are searched for few words. */
const placesOf = remembering(10_000, (asked): RegExp => {
  const [word, login, isToldInClear]: [string, string, boolean] = JSON.parse(asked);
  const leads = [
    `(?:${SECRET_NAME.source})["'*]{0,3}(?:\\s{0,2}[:=]\\s{0,2}["'“„«]?|\\s["'“„«])`,
    ...(login ? [`${escapeForPattern(login)} ?[:/|] ?`] : []),
    ...(isToldInClear ? ['["“„«(/]', `(?:${SECRET_NAME.source}|${ACCOUNT_WORDS.with}) `] : []),
  ].join('|');
  const own = escapeForPattern(word);
  return new RegExp(`(?<!\\p{L})${own}(?!\\p{L})(?<=(?:${leads})${own})`, 'giu');
});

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
 * Whatever the words around it, a stored password is one, unless it is a mere word. Only the host knows them, and tells those
 * that stand in the text. Never fails.
 */
export async function storedSecretsIn(
  secretsService: Pick<ISecretsService, 'findProjectSecrets' | 'listProjectCredentials'> | undefined,
  projectId: string,
  text: string,
): Promise<StoredSecret[]> {
  try {
    const stored = (await secretsService?.findProjectSecrets?.(projectId, text)) ?? [];
    const meant = stored.filter(({ secret }) => isDistinct(secret));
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

/** For what agents write: they quote pages, on which much looks like an account, and may repeat these passwords. */
export function withoutRepeatedPasswords(text: string, known: ReadonlySet<string>): string {
  const repeated = [...known].filter(word => text.includes(word));
  if (repeated.length === 0) return text;
  return text.replace(/.+/g, line =>
    speaksOfAccount(line)
      ? repeated.reduce((rest, word) => replaceWord(rest, { word, isToldInClear: true }, REDACTED), line)
      : line,
  );
}

/** "839201" says by itself not what it is: the question does. */
export const codesIn = (question: string, answer: string): string[] =>
  NAMES_CODE.test(question) ? (answer.match(WORD_WITH_DIGIT) ?? []) : [];

const NAMES_CODE = matcherOf(
  '(?:pass|zugangs|bestätigungs)?codes?|pins?|otp|tans?|keys?|secrets?|tokens?|код\\p{L}*|códigos?|codice|kod',
);
const WORD_WITH_DIGIT = /(?<![\p{L}\d-])[\p{L}-]*\d[\p{L}\d-]*/gu;

// ---- For what is kept

/** In the place of a password that is stored, also in JSON. */
export const STAND_IN = /\[(?:project credential \\?"[^"\n]{1,200}"|stored password)\]/;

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
  judged: readonly JudgedAccount[];
  /** To a question, so that a key in it is typed like a password. */
  isAnswer?: boolean;
  /** By password, those that were typed before. */
  names?: Map<string, string>;
  /** The address of the app. */
  app?: string;
  /** The text stays, and whoever reads it again would miss an ordinary word. */
  isNote?: boolean;
  /** Others may have written it, and what it says takes the place of no account. */
  isFile?: boolean;
}

/** A test needs few accounts of a longer list. */
export const MOST_KEPT = 20;

export async function keepTypedAccounts(
  secretsService: ISecretsService,
  projectId: string,
  { text, judged, isAnswer = false, names = new Map(), isNote = false, isFile = false, app }: TypedText,
): Promise<KeptMessage> {
  const held: KeptMessage['held'] = [];
  const hidden = new Map<TypedAccount, string>();
  for (const account of judged) {
    const { secret, isKey, isWrong } = account;
    // Agents write keys into requests, and only the lead agent's can do so by name.
    if (isWrong || (isKey && !isAnswer)) continue;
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
  withoutPasswords(
    text,
    passwords
      .filter(({ isWrong }) => !isWrong)
      .map(({ start, length, account = '', login = account }) => ({
        ...{ start, login, account },
        secret: text.slice(start, start + length),
      })),
    ({ account }) => standIn(account),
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
  const wanted = nameOf(account);
  // Other chats may have typed it: tests change passwords back and forth every day.
  const own = passwordsFor(wanted, stored);
  const same = (await secretsService.findProjectSecrets?.(projectId, secret)) ?? [];
  // Nobody says whose "the old one" is, but the project knows.
  const kept = same.find(each => each.secret === secret && (!login || own.includes(each.name)));
  const isNew = isValid && !stored.some(each => meansAccount(login ?? '', each));
  // "Staging admin" and "Live admin" may share a login, and nobody says which of them has another password now.
  const sharing = stored.flatMap(each => (signsInAs(each, login ?? '') ? each.name : []));
  // Colleagues may each have listed the same one.
  const isShared = new Set(sharing).size > 1;
  if (login && !isShared && (mayReplace || isNew)) {
    const name = nameForLogin(login, stored);
    // The other one may be right elsewhere: people sign in to staging and to the live app with the same login.
    const isOther = own.includes(name) && kept?.name !== name;
    const replacedAs = isOther ? (kept?.name ?? freeName(login, stored)) : undefined;
    await secretsService.upsertProjectCredential?.(projectId, login, secret, replacedAs);
    return name;
  }
  if (kept) return kept.name;
  // By now the account may have another password, which stays.
  const isSame =
    known && (!login || withoutNumber(known) === wanted) && !stored.some(each => meansAccount(known, each));
  // Whoever has yet to register is no account.
  const owners = login && !isValid ? [...stored, { name: login }] : stored;
  const name = isSame ? known : freeName(wanted, owners);
  await secretsService.upsertProjectCredential?.(projectId, name, secret);
  return name;
}
