// Accounts that people spell out in what they write: in the chat, and in the steps of a plan. Whoever has to know which
// words of a text are a password asks here.
import type { ChatMessage, TypedPassword } from '@zorvanta/shared-types';
import type { CredentialSummary, ISecretsService } from '../contracts/services.ts';
import { JUST_NOT, matcherOf } from '../reading/negators.ts';
import { remembering } from '../reading/remembering.ts';
import { withoutSignIns } from '../scope/navigationScope.ts';
import { mapTexts, REDACTED, SHORTEST_DISTINCT_SECRET, withoutSecret } from '../sinks/hiding.ts';
import {
  findPlaces,
  IN_ANSWER,
  IN_ANSWER_WITH_LOGIN,
  IN_STEP,
  IN_TEXT,
  lastLoginIn,
  nameOwners,
  type Place,
} from './accountPlaces.ts';
import { ACCOUNT_WORDS, SECRET_NAME } from './accountWords.ts';
import {
  freeName,
  meansAccount,
  nameForLogin,
  passwordsFor,
  signsInAs,
  withoutNumber,
} from './projectCredentials.ts';
import { askedForByServer, signInsWithin, signInTold } from './serverSignIn.ts';
import { isTold } from './testedPasswords.ts';
import { escapeForPattern, isEmailLike } from './testingEmailPolicy.ts';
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
  /** It may be an ordinary word. */
  isGuess: boolean;
  /** The app has no form for it. */
  isOfServer?: true;
}

/** A password of a text, as a model has understood the text. */
export interface JudgedAccount extends TypedAccount {
  /** Somebody signs in with it now, so it takes the place of a stored one. Absent where rules alone have read it. */
  isValid?: boolean;
  /** Under which the project keeps it. Empty where nobody has told what it is: it is hidden in its place, and kept nowhere. */
  account?: string;
}

// ---- Reading

/** Also without a scheme, as people write them: "The login for shop.test/admin is …". */
const ADDRESS = new RegExp(
  [
    String.raw`(?:(?:${ACCOUNT_WORDS.of}|${ACCOUNT_WORDS.to}|(?<!\p{L})(?:on|at|sur))\s+)?(?:\b(?:[a-z][a-z+.-]{0,20}:\/\/|www\.)\S+`,
    String.raw`(?<![@\w.-])(?:[\w-]+\.)+(?:com|org|net|io|dev|app|ai|edu|gov|info|test|local|[a-z]{2})(?::\d+)?\/\S*`,
    String.raw`(?<![@\w.-])(?:(?:\d{1,3}\.){3}\d{1,3}|(?:[\w-]+\.)+(?:com|org|net|io|dev|app|test|local|lan|corp|intra|internal))(?::\d{2,5})(?:\/\S*|(?!\S*\w))`,
    String.raw`\blocalhost(?::\d+)?\S*)(?<![,:;])`,
  ].join('|'),
  'giu',
);
/** The application's own words for an issue: '[retest:i1] Re-test issue "The PIN 1234 is refused"' */
const RETESTED_ISSUE = /^\[retest:\S+\] (?:Re-test issue "[^"\n]*"|.*)/gm;

const blank = (text: string): string => ' '.repeat(text.length);

/** Without addresses and the name of an issue. All other words stay where they are. "user=dana&password=kettle" has two parts. */
export const wordsOfUser = (text: string): string =>
  text
    .replace(RETESTED_ISSUE, blank)
    .replace(ADDRESS, blank)
    .replace(/&(?=[\p{L}_]{1,30}=)/gu, ' ');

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

/** In the order of the text. Each turn looks at the same messages again. */
export const typedAccountsIn = remembering(1_000_000, text =>
  SUBJECT.test(text) ? readAccounts(text, IN_TEXT) : [],
);

/** The same for an answer, which may be nothing but the password. */
export function typedAccountsInAnswer(question: string, answer: string): readonly TypedAccount[] {
  const found = typedAccountsIn(answer);
  if (!question || NO_ANSWER.test(answer)) return found;
  const asked = readWords(question).signs;
  const bare = found.length === 0 && ASKS_FOR_PASSWORD.test(asked) ? readAccounts(answer, IN_ANSWER) : [];
  if (bare.length > 0 || !ASKS_FOR_ACCOUNT.test(asked)) return [...found, ...bare];
  return readAccounts(answer, [...IN_ANSWER_WITH_LOGIN, ...IN_TEXT]);
}
const ASKS_FOR_PASSWORD = new RegExp(rowPattern('password').source);
const ASKS_FOR_ACCOUNT = new RegExp(rowPattern('account|signIn|user').source);
/** "No idea" */
const NO_ANSWER = new RegExp(`^\\s*(?:${JUST_NOT}) \\p{L}`, 'iu');

/** `known` passwords count wherever one could stand. */
function readAccounts(
  given: string,
  frames: typeof IN_TEXT,
  known: ReadonlySet<string> = new Set(),
): readonly TypedAccount[] {
  const text = wordsOfUser(given);
  const row = readWords(text);
  const find = (wanted: typeof IN_TEXT, others: readonly Found[]): Found[] => {
    const places = findPlaces(row.signs, wanted, others).map(place => {
      const { start, end } = textOfWords(text, row, place.words);
      const secret = text.slice(start, end);
      return { ...place, start, secret, isWrong: isMeantToFail(text.slice(0, start), secret) };
    });
    const all = [...others, ...places].sort((one, other) => one.start - other.start);
    nameOwners(
      row.signs,
      all.filter(({ isWrong }) => !isWrong),
    );
    return all.filter(place => known.has(place.secret) || isMeant(place));
  };
  const found = find(
    frames.filter(frame => !frame.isGuess),
    [],
  );
  const guesses = frames.filter(frame => frame.isGuess);
  const all = guesses.length > 0 ? find(guesses, found) : found;
  const owners = all.map(({ login }) => (login === undefined ? undefined : row.words[login]));
  const ends = all.map(
    ({ start, secret }, index) =>
      [
        Math.min(start, owners[index]?.start ?? start),
        Math.max(start + secret.length, owners[index]?.end ?? 0),
      ] as const,
  );
  const ofServer = askedForByServer(text, ends);
  return all.map(({ secret, start, isKey = false, isGuess = false, isWrong }, index) => {
    const owner = owners[index];
    const name = owner && { login: text.slice(owner.start, owner.end) };
    // Servers know people by short names.
    const isOfServer = name && ofServer[index] && !isEmailLike(name.login) && { isOfServer: true as const };
    return { ...name, secret, start, isKey, isGuess, isWrong, ...isOfServer };
  });
}

type Found = Place & Pick<TypedAccount, 'secret' | 'start' | 'isWrong'>;

/** "The token SAME_AGAIN" is the name of one. */
const isMeant = ({ needsLogin, login, isKey, secret }: Found): boolean =>
  (!needsLogin || login !== undefined) && (!isKey || /\d/.test(secret));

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

/** Whatever is no distinct secret, or also somebody's name, gives way only where it is a password. */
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
  return accounts
    .filter(({ secret }) => isDistinct(secret) && !isName(secret))
    .reduce((rest, account) => withoutSecret(rest, account.secret, standIn(account)), hidden);
}

/** Also those that may be wrong: diagnostics need neither. */
const allTypedIn = (text: string): readonly TypedAccount[] => {
  const found = typedAccountsIn(text);
  return found.length === 0 && SUBJECT.test(text) ? readAccounts(text, IN_STEP) : found;
};

/**
 * Whatever the words around it, a stored password is one. Only the host knows them, and tells those that stand in the text.
 * Never fails.
 */
export async function storedSecretsIn(
  secretsService: Pick<ISecretsService, 'findProjectSecrets' | 'listProjectCredentials'> | undefined,
  projectId: string,
  text: string,
): Promise<{ name: string; secret: string }[]> {
  try {
    const stored = (await secretsService?.findProjectSecrets?.(projectId, wordsOfUser(text))) ?? [];
    // A plain word may mean anything, unless it is long and its account is named as well.
    const isOwn = (secret: string) => secret.length >= SHORTEST_OWN_WORD && isOwnWord(secret);
    // Earlier versions took the beginning of such a name for a password, too.
    const isOfName = (secret: string) => standInFor('-').startsWith(secret);
    const meant = stored.filter(
      ({ name, secret }) =>
        !isEmailLike(secret) &&
        !isOfName(secret) &&
        (isDistinct(secret) || (isOwn(secret) && text.includes(name))),
    );
    if (meant.length === 0) return [];
    // "Log in as demo-user", whose password is the same
    const accounts = (await secretsService?.listProjectCredentials?.(projectId)) ?? [];
    return meant.filter(({ secret }) => !accounts.some(each => meansAccount(secret, each)));
  } catch {
    return [];
  }
}

const SHORTEST_OWN_WORD = 8;

/** Without mere guesses: whatever repeats these words later loses them. */
export const typedPasswordsIn = (text: string): string[] =>
  allTypedIn(text).flatMap(({ secret, isGuess }) => (isGuess ? [] : [secret]));

/** A copy in which no text, at any depth, spells out a password. For titles, records and diagnostics. */
export const withoutTypedPasswords = <Value>(value: Value, standIn = REDACTED): Value =>
  mapTexts(value, text => withoutPasswords(text, allTypedIn(text), () => standIn));

/** For what agents write: they quote pages, on which much looks like an account, and may repeat these passwords. */
export function withoutRepeatedPasswords(text: string, known: ReadonlySet<string>): string {
  const holdsOne = [...known].some(secret => text.includes(secret));
  if (!holdsOne || !SUBJECT.test(text)) return text;
  const told = text.replace(/.+/g, line => withoutContents(line, known));
  const repeated = readAccounts(told, [...IN_TEXT, ...IN_STEP], known).filter(({ secret }) =>
    known.has(secret),
  );
  return withoutPasswords(told, repeated, () => REDACTED);
}

/** 'the field "PIN" went from "" to "1111"' */
function withoutContents(line: string, known: ReadonlySet<string>): string {
  const [, field = ''] = QUOTED.exec(line) ?? [];
  return !known.has(field) && SECRET_NAME.test(field)
    ? line.replaceAll(new RegExp(QUOTED, 'g'), (whole, content) =>
        known.has(content) ? `"${REDACTED}"` : whole,
      )
    : line;
}
const QUOTED = /"([^"\n]{0,200})"/;

/** "839201" says by itself not what it is: the question does. */
export const secretsInAnswer = (question: string, answer: string): string[] => [
  ...typedPasswordsIn(answer),
  ...typedAccountsInAnswer(question, answer).flatMap(({ secret, isGuess }) => (isGuess ? [] : [secret])),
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

/** Without those that the app is to refuse: they stay in the text, and are typed as they are. */
export function accountsInAnswer(question: string, answer: string): TypedAccount[] {
  const owner = loginNamedIn(question);
  return typedAccountsInAnswer(question, answer)
    .filter(({ isWrong }) => !isWrong)
    .map(account => (account.login || account.isKey || !owner ? account : { ...account, login: owner }));
}

/** Names the passwords instead of repeating them. */
export function namingKeptAccounts(
  question: string,
  answer: string,
  kept: readonly CredentialSummary[],
): string {
  const keptAs = (account: TypedAccount) => kept.find(each => signsInAs(each, nameOf(account)))?.name;
  return withoutPasswords(answer, accountsInAnswer(question, answer), account =>
    standInFor(keptAs(account) ?? ''),
  );
}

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
  /** Its accounts, where a model has told them. */
  judged?: readonly JudgedAccount[];
}

export async function keepTypedAccounts(
  secretsService: ISecretsService,
  projectId: string,
  { text, question = '', names = new Map(), isNote = false, app, judged }: TypedText,
): Promise<KeptMessage> {
  const held: KeptMessage['held'] = [];
  const hidden = new Map<TypedAccount, string>();
  const accounts: readonly JudgedAccount[] =
    judged?.filter(({ isWrong }) => !isWrong) ?? accountsInAnswer(question, text);
  for (const account of accounts) {
    const { secret, isGuess, isKey } = account;
    // Agents write keys into requests, and only the lead agent's can do so by name.
    if ((isGuess && isNote) || (isKey && !question)) continue;
    if (account.account === '') {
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
      const mayReplace = account.isValid ?? isTold(text, account);
      name = await keepTypedAccount(secretsService, projectId, account, {
        known: names.get(secret),
        mayReplace,
      });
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
  return { text: withoutSignIns(withoutPasswords(text, [...hidden.keys()], standIn)), passwords, held };
}

/** A message with something else in the place of its passwords, where somebody has told which these are. */
export const withoutToldPasswords = (
  { text = '', passwords = [] }: Pick<ChatMessage, 'text' | 'passwords'>,
  standIn: (account: string) => string,
): string =>
  passwords.reduceRight(
    (rest, { start, length, account = '', isWrong }) =>
      isWrong ? rest : rest.slice(0, start) + standIn(account) + rest.slice(start + length),
    text,
  );

/**
 * Keeps it with the project's other ones, and answers with its name there. `known` is that of the same password, if it
 * was typed before. Only who tells login and password beyond doubt replaces a stored one. Nothing when it is no password:
 * "Log in as admin/customer".
 */
export async function keepTypedAccount(
  secretsService: ISecretsService,
  projectId: string,
  account: JudgedAccount,
  { known = '', mayReplace = true }: { known?: string; mayReplace?: boolean } = {},
): Promise<string | undefined> {
  const { login, secret, isGuess, isValid = true } = account;
  const stored = (await secretsService.listProjectCredentials?.(projectId)) ?? [];
  if (isGuess && secret !== login && stored.some(each => meansAccount(secret, each))) return undefined;
  const isNew = isValid && !stored.some(each => meansAccount(login ?? '', each));
  if (login && !isGuess && (mayReplace || isNew)) {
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
