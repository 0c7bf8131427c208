// Accounts that people spell out in what they write: in the chat, and in the steps of a plan. Whoever has to know which
// words of a text are a password asks here.
import type { CredentialSummary, ISecretsService } from '../contracts/services.ts';
import { matcherOf } from '../reading/negators.ts';
import { remembering } from '../reading/remembering.ts';
import { mapTexts, REDACTED, SHORTEST_DISTINCT_SECRET } from '../sinks/hiding.ts';
import { findPlaces, IN_ANSWER, IN_STEP, IN_TEXT, lastLoginIn, nameOwners } from './accountPlaces.ts';
import { ACCOUNT_WORDS } from './accountWords.ts';
import { freeName, nameForLogin, signsInAs } from './projectCredentials.ts';
import { readWords, rowPattern, textOfWords } from './wordRow.ts';

/** Also what a user wants typed to see it refused. */
export const WRONG_LOGIN = matcherOf(
  '(?:wrong|invalid|bad|incorrect|falsche\\p{L}?|ungültige\\p{L}?|mauvaise?|неверн\\p{L}+|неправильн\\p{L}+)[ -]?(?:password|e-?mail|credentials|user ?name|passwort|kennwort|anmeldedaten|mots? de passe|identifiants|парол\\p{L}+|логин\\p{L}*)',
);

export interface TypedAccount {
  /** Absent for a key, and where nobody says whose password it is. */
  login?: string;
  secret: string;
  /** Where it stands in the text. */
  start: number;
  isKey: boolean;
  /** The app is to refuse it. */
  isWrong: boolean;
}

// ---- Reading

/** Also without a scheme, as people write them. */
const ADDRESS =
  /\b(?:[a-z][a-z+.-]{0,20}:\/\/|www\.)\S+|(?<![@\w.-])(?:[\w-]+\.)+(?:com|org|net|io|dev|app|ai|edu|gov|info|test|local|[a-z]{2})(?::\d+)?\/\S*|\blocalhost(?::\d+)?\S*/giu;
const blank = (text: string): string => ' '.repeat(text.length);

/** Without one of these nobody speaks of an account, and most texts need no reading. */
const SUBJECT = new RegExp(
  ['@', ...['key', 'password', 'account', 'signIn', 'user'].map(kind => ACCOUNT_WORDS[kind])].join('|'),
  'iu',
);

/** In the order of the text. Each turn looks at the same messages again. */
export const typedAccountsIn = remembering(1_000_000, text =>
  SUBJECT.test(text) ? readAccounts(text, IN_TEXT) : [],
);

/** The same for an answer, which may be nothing but the password. */
export function typedAccountsInAnswer(question: string, answer: string): readonly TypedAccount[] {
  const found = typedAccountsIn(answer);
  const isBare = found.length === 0 && ASKS_FOR_PASSWORD.test(readWords(question).signs);
  return isBare ? readAccounts(answer, IN_ANSWER) : found;
}
const ASKS_FOR_PASSWORD = new RegExp(rowPattern('password').source);

/** `known` passwords count wherever one could stand. */
function readAccounts(
  given: string,
  frames: typeof IN_TEXT,
  known: ReadonlySet<string> = new Set(),
): readonly TypedAccount[] {
  const text = given.replace(ADDRESS, blank);
  const row = readWords(text);
  const places = findPlaces(row.signs, frames).map(place => {
    const { start, end } = textOfWords(text, row, place.words);
    const secret = text.slice(start, end);
    return { ...place, start, secret, isWrong: isMeantToFail(text.slice(0, start), secret) };
  });
  nameOwners(
    row.signs,
    places.filter(({ isWrong }) => !isWrong),
  );
  const isMeant = ({ needsLogin, login, isKey, secret }: (typeof places)[number]) =>
    // "The token SAME_AGAIN" is the name of one.
    (!needsLogin || login !== undefined) && (!isKey || /\d/.test(secret));
  return places
    .filter(place => known.has(place.secret) || isMeant(place))
    .map(({ login, secret, start, isKey = false, isWrong }) => {
      const owner = login === undefined ? undefined : row.words[login];
      return { ...(owner && { login: text.slice(owner.start, owner.end) }), secret, start, isKey, isWrong };
    });
}

/** "Log in as dana": the password may come in the next message. */
export function loginNamedIn(text: string): string | undefined {
  const { signs, words } = readWords(text);
  const login = words[lastLoginIn(signs) ?? -1];
  return login && text.slice(login.start, login.end);
}

/** "My email: dana@shop.test" is no account yet. The testing address is another one. */
export const typedAddressIn = (text: string): string | undefined => text.match(OWN_ADDRESS)?.[1];
const OWN_ADDRESS =
  /(?<!\p{L}|test )(?:e-?mail|user(?: ?name)?|login|account)\s{0,9}[:=]\s{0,9}([^\s,;@]{1,64}@[^\s,;@]{1,190}\.\p{L}{2,20})/iu;

const NEXT_CLAUSE =
  /[.!?;\n]\s|(?<!\p{L})(?:then|after|right|correct|valid|dann|danach|richtig\p{L}*|puis|luego|потом|затем)(?!\p{L})/iu;
/** What the app says: 'I only get "Invalid credentials" …', "… an invalid password error …" */
const REFUSAL = new RegExp(`["“'‘][^"”'’]{0,80}["”'’]|${WRONG_LOGIN.source}\\s+(?:error|message)`, 'giu');

/** "Log in as anna@shop.test with the wrong password …" must not replace the one that is stored for her. */
const isMeantToFail = (before: string, secret: string): boolean =>
  /wrong|invalid|incorrect/i.test(secret) ||
  WRONG_LOGIN.test(before.replace(REFUSAL, '').split(NEXT_CLAUSE).at(-1)!);

// ---- For whoever reads, stores or tells a text

/** A mere word may mean something else in another place of the text. */
export const isDistinct = (secret: string): boolean =>
  secret.length >= SHORTEST_DISTINCT_SECRET && /[^\p{L}]/u.test(secret);

/** Whatever is no distinct secret gives way only where it is a password. */
export function withoutPasswords(
  text: string,
  accounts: readonly TypedAccount[],
  standIn: (account: TypedAccount) => string,
): string {
  const hidden = accounts.toReversed().reduce((rest, account) => {
    const { start, secret } = account;
    return rest.slice(0, start) + standIn(account) + rest.slice(start + secret.length);
  }, text);
  return accounts
    .filter(({ secret }) => isDistinct(secret))
    .reduce((rest, account) => rest.replaceAll(account.secret, () => standIn(account)), hidden);
}

/** Also those that may be wrong: diagnostics need neither. */
const allTypedIn = (text: string): readonly TypedAccount[] => {
  const found = typedAccountsIn(text);
  return found.length === 0 && SUBJECT.test(text) ? readAccounts(text, IN_STEP) : found;
};

export const typedPasswordsIn = (text: string): string[] => allTypedIn(text).map(({ secret }) => secret);

/** A copy in which no text, at any depth, spells out a password. For titles, records and diagnostics. */
export const withoutTypedPasswords = <Value>(value: Value, standIn = REDACTED): Value =>
  mapTexts(value, text => withoutPasswords(text, allTypedIn(text), () => standIn));

/** For what agents write: they quote pages, on which much looks like an account, and may repeat these passwords. */
export const withoutRepeatedPasswords = (text: string, known: ReadonlySet<string>): string =>
  withoutPasswords(
    text,
    readAccounts(text, [...IN_TEXT, ...IN_STEP], known).filter(({ secret }) => known.has(secret)),
    () => REDACTED,
  );

/** "839201" says by itself not what it is: the question does. */
export const secretsInAnswer = (question: string, answer: string): string[] => [
  ...typedPasswordsIn(answer),
  ...typedAccountsInAnswer(question, answer).map(({ secret }) => secret),
  ...(ASKS_FOR_CODE.test(question) ? (answer.match(WORD_WITH_DIGIT) ?? []) : []),
];

const ASKS_FOR_CODE = matcherOf(
  '(?:pass|zugangs|bestätigungs)?codes?|pins?|otp|tans?|keys?|secrets?|tokens?|код\\p{L}*|códigos?|codice|kod',
);
const WORD_WITH_DIGIT = /(?<![\p{L}\d-])[\p{L}-]*\d[\p{L}\d-]*/gu;

// ---- For what is kept

/** What agents read in the place of a password, and how they call it when they type it. */
export const standInFor = (name: string): string =>
  name ? `[project credential "${name}"]` : '[stored password]';

/** An account goes by its login. What belongs to nobody goes by what it is. */
export const nameOf = ({ login, isKey }: TypedAccount): string => login ?? (isKey ? 'API key' : 'password');

export function typedAccountIn(text: string): { name: string; secret: string } | undefined {
  const account = typedAccountsIn(text).find(({ isWrong }) => !isWrong);
  return account && { name: nameOf(account), secret: account.secret };
}

/** Names the passwords that the project keeps instead of repeating them. */
export function namingKeptAccount(text: string, kept: readonly CredentialSummary[]): string {
  const keptAs = (account: TypedAccount) => kept.find(each => signsInAs(each, nameOf(account)))?.name;
  const known = typedAccountsIn(text).filter(account => keptAs(account) !== undefined);
  return withoutPasswords(text, known, account => standInFor(keptAs(account)!));
}

/**
 * Keeps it with the project's other ones, and answers with its name there. `known` is that of a password without a login,
 * if it was typed before: such a one takes nobody's place.
 */
export async function keepTypedAccount(
  secretsService: ISecretsService,
  projectId: string,
  account: TypedAccount,
  known?: string,
): Promise<string> {
  const { login, secret } = account;
  const stored = (await secretsService.listProjectCredentials?.(projectId)) ?? [];
  const name = login ? nameForLogin(login, stored) : known || freeName(nameOf(account), stored);
  await secretsService.upsertProjectCredential?.(projectId, login ?? name, secret);
  return name;
}
