// Accounts that people spell out in what they write: in the chat, and in the steps of a plan. Whoever has to know which
// words of a text are a password asks here.
import type { CredentialSummary, ISecretsService } from '../contracts/services.ts';
import { JUST_NOT, matcherOf } from '../reading/negators.ts';
import { remembering } from '../reading/remembering.ts';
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
import { ACCOUNT_WORDS } from './accountWords.ts';
import { freeName, meansAccount, nameForLogin, signsInAs } from './projectCredentials.ts';
import { askedForByServer, signInTold } from './serverSignIn.ts';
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

// ---- Reading

/** Also without a scheme, as people write them: "The login for shop.test/admin is …". */
const ADDRESS = new RegExp(
  [
    String.raw`(?:(?:${ACCOUNT_WORDS.of}|${ACCOUNT_WORDS.to}|(?<!\p{L})(?:on|at|sur))\s+)?(?:\b(?:[a-z][a-z+.-]{0,20}:\/\/|www\.)\S+`,
    String.raw`(?<![@\w.-])(?:[\w-]+\.)+(?:com|org|net|io|dev|app|ai|edu|gov|info|test|local|[a-z]{2})(?::\d+)?\/\S*`,
    String.raw`\blocalhost(?::\d+)?\S*)(?<![,:;])`,
  ].join('|'),
  'giu',
);
/** Every other word stays where it is. */
export const withoutAddresses = (text: string): string =>
  text.replace(ADDRESS, address => ' '.repeat(address.length));

/** Without one of these nobody speaks of an account, and most texts need no reading. */
const SUBJECT = new RegExp(
  [
    '@',
    String.raw`(?<![\p{L}\d])(\p{L}[\p{L}\d]+) ?[/:|] ?\1(?![\p{L}\d])`,
    String.raw`\d[!#$%&*^]|[!#$%&*^]\d`,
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
  const text = withoutAddresses(given);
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

const REFUSED = new RegExp(
  [
    '(?<!\\p{L})(?:refus|reject|den(?:y|ied)|fail|error|invalid|wrong|abgelehnt|abgewiesen|fehler|falsch|scheiter|erreur|échou|rechaz|falla|inválid|отказ|ошибк)',
    // But "… that the cart is not empty"
    "(?:not|n['’]t|never|no|nicht)(?: \\p{L}+)? (?:work|accept|allow|possible|log|get in|geh|klapp|funktion|fonction|funcion|akzept|möglich|rein)",
    '(?:geht|klappt|funktioniert|marche) (?:nicht|pas)',
  ].join('|'),
  'iu',
);

const TOLD = new RegExp(`(?:[:=/|\\n]|${ACCOUNT_WORDS.is})\\s*["'“„«]?$`, 'iu');

/** "Check whether dana / kettle …" */
const IS_CHECKED = /(?<!\p{L})(?:if|whether|that|ob|dass|si|qu(?:e|['’])|che|czy|что|ли)(?!\p{L})|[?？]/iu;

/**
 * "Dana's password is kettle" or "dana / kettle", and not "Does dana get in with the old password kettle?": a test may use
 * whatever password it likes, and the right one must be there afterwards.
 */
function isTold(text: string, account: TypedAccount): boolean {
  if (account.login === undefined) return true;
  const { start, secret } = account;
  const [before, behind] = sentenceAround(text, account);
  const [line] = text.slice(start + secret.length).split('\n');
  const isTested = IS_CHECKED.test(before) || /[?？]/.test(behind) || REFUSED.test(`${before} ${line}`);
  return TOLD.test(text.slice(0, start)) && !isTested;
}

const sentenceAround = (
  text: string,
  { start, secret }: Pick<TypedAccount, 'start' | 'secret'>,
): [before: string, behind: string] => [
  text.slice(0, start).split(SENTENCE_END).at(-1)!,
  text.slice(start + secret.length).split(SENTENCE_END)[0]!,
];
const SENTENCE_END = /(?<=[.!?])\s|\n/;

/** "See that kettle-7 is refused for dana" */
export const isOfRefusal = (text: string, secret: string): boolean =>
  text.split('\n').some(line => line.includes(secret) && REFUSED.test(line));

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
    const stored = (await secretsService?.findProjectSecrets?.(projectId, withoutAddresses(text))) ?? [];
    // A plain word may mean anything, unless it is long and its account is named as well.
    const isOwn = (secret: string) => secret.length >= SHORTEST_OWN_WORD && isOwnWord(secret);
    const meant = stored.filter(
      ({ name, secret }) =>
        !isEmailLike(secret) && (isDistinct(secret) || (isOwn(secret) && text.includes(name))),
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
  const repeated = readAccounts(text, [...IN_TEXT, ...IN_STEP], known).filter(({ secret }) =>
    known.has(secret),
  );
  return withoutPasswords(text, repeated, () => REDACTED);
}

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
function accountsInAnswer(question: string, answer: string): TypedAccount[] {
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
}

export async function keepTypedAccounts(
  secretsService: ISecretsService,
  projectId: string,
  { text, question = '', names = new Map(), isNote = false, app }: TypedText,
): Promise<KeptMessage> {
  const held: KeptMessage['held'] = [];
  const hidden = new Map<TypedAccount, string>();
  for (const account of accountsInAnswer(question, text)) {
    const { secret, isGuess, isKey } = account;
    // Agents write keys into requests, and only the lead agent's can do so by name.
    if ((isGuess && isNote) || (isKey && !question)) continue;
    const signIn = account.isOfServer && signInTold(account, app);
    if (signIn && secretsService.setSiteSignIn) {
      // Otherwise it will ask the user.
      await secretsService.setSiteSignIn(projectId, signIn).catch(() => {});
      hidden.set(account, '');
      continue;
    }
    let name: string | undefined = nameOf(account);
    try {
      const mayReplace = isTold(text, account);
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
  return { text: withoutPasswords(text, [...hidden.keys()], standIn), held };
}

/**
 * Keeps it with the project's other ones, and answers with its name there. `known` is that of the same password, if it
 * was typed before. Only who tells login and password beyond doubt replaces a stored one. Nothing when it is no password:
 * "Log in as admin/customer".
 */
export async function keepTypedAccount(
  secretsService: ISecretsService,
  projectId: string,
  account: TypedAccount,
  { known = '', mayReplace = true }: { known?: string; mayReplace?: boolean } = {},
): Promise<string | undefined> {
  const { login, secret, isGuess } = account;
  const stored = (await secretsService.listProjectCredentials?.(projectId)) ?? [];
  if (isGuess && secret !== login && stored.some(each => meansAccount(secret, each))) return undefined;
  if (login && !isGuess && (mayReplace || !stored.some(each => meansAccount(login, each)))) {
    await secretsService.upsertProjectCredential?.(projectId, login, secret);
    return nameForLogin(login, stored);
  }
  const wanted = nameOf(account);
  // "dana (2)"
  const isSame = known && (!login || known.replace(/ \(\d+\)$/, '') === wanted);
  const name = isSame ? known : freeName(wanted, stored);
  await secretsService.upsertProjectCredential?.(projectId, name, secret);
  return name;
}
