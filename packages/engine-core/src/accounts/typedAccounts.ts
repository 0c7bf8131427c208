// Accounts that people spell out in what they write: in the chat, and in the steps of a plan.
import { matcherOf } from '../reading/negators.ts';
import { remembering } from '../reading/remembering.ts';
import { mapTexts, withoutSecret } from '../sinks/hiding.ts';

/** Also what a user wants typed to see it refused. */
export const WRONG_LOGIN = matcherOf(
  '(?:wrong|invalid|bad|incorrect|falsche\\p{L}?|ungültige\\p{L}?|неверн\\p{L}+|неправильн\\p{L}+)[ -]?(?:password|e-?mail|credentials|user ?name|passwort|kennwort|anmeldedaten|парол\\p{L}+|логин\\p{L}*)',
);

/** Users paste whole documents. */
const MOST_CHARS = 200;
const QUOTED = ['""', '“”', "''", '‘’', '``'].map(
  ([open, close]) => `${open}([^${close}\\n]{2,${MOST_CHARS}})${close}`,
);
const OPENING_QUOTES = '"“\'‘`';

/** Scripts that leave no blanks between words. */
const UNSPACED = String.raw`\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}`;
/** Finds what stands behind a label; between quotes also with blanks in it. */
const behind = (label: string, link: string, end = ''): RegExp =>
  new RegExp(
    String.raw`(?:(?<![\p{L}\d_])|(?<=[${UNSPACED}]))(?:${label})(?![\p{L}\d_])["'*]*${link}(?:${QUOTED.join('|')}|([^\s${OPENING_QUOTES}${end}][^\s${end}]{1,${MOST_CHARS}}))`,
    'diu',
  );
const COLON = String.raw`\s*[:=：＝]\s*`;
const IS = String.raw`\s{1,9}(?:is|ist|lautet|es|est|это)\s{1,9}`;
/** "Test email" is an address to sign up with, as the scope card puts it. */
const NAME_OF_USER = [
  'user[ _-]?(?:name|id)?|login|(?<!test )e-?mail|account',
  'benutzer(?:name)?|utilisateur|identifiant|usuario|usuário|correo|логин|пользователь|почта',
  'ユーザー(?:名|ID)?|ログインID|メール(?:アドレス)?|アカウント|用户名|用戶名|账号|帳號|邮箱|아이디|이메일',
].join('|');
const NAME_OF_PASSWORD = [
  'password|passcode|pass|pwd|passwort|kennwort|пароль|паролем|contraseña|mot de passe',
  'senha|wachtwoord|hasło|şifre|lösenord|parola|パスワード|密码|密碼|비밀번호|كلمة المرور|סיסמה',
].join('|');
const USERNAME = behind(NAME_OF_USER, COLON, ',;、，；');
const PASSWORD = behind(`${NAME_OF_PASSWORD}|secret`, COLON, '、。，');
/** "The user name is anna, the password is hunter2" */
const TOLD_USERNAME = behind(NAME_OF_USER, IS, ',;');
const TOLD_PASSWORD = behind(NAME_OF_PASSWORD, IS);
/** "パスワードはhunter2です" */
const TOLD_UNSPACED =
  /(?:パスワード|密码|密碼|비밀번호)\s{0,9}(?:は|是|为|為|는)\s{0,9}[「"“]?([!-~]{4,200})/du;
const PAIR =
  /\b(?:log-?in|credentials?|account|auth|sign[ -]?in)\b\s{0,9}([:=]?)\s{0,9}([^\s/／,;:]{2,200})\s{0,9}[/／]\s{0,9}([^\s/／]{2,200})/diu;

/** An e-mail address needs no label: "log in with anna@shop.test / …", "anna@shop.test, password …". */
const MAIL_PAIR = new RegExp(
  String.raw`([^\s/／,;:@]{1,64}@[^\s/／,;:@]{3,190})(?:\s{0,9}[/／]|[,;]?\s(?:\p{L}{1,12}\s){0,2}(?:${NAME_OF_PASSWORD})(?!\p{L})[\s:=]{0,9})\s{0,9}(?:${QUOTED.join('|')}|([^\s/／@${OPENING_QUOTES}][^\s/／@]{4,200}))(?!\S*@)`,
  'diu',
);

const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
/** Also without a scheme, as people write them. */
const ADDRESS =
  /\b(?:[a-z][a-z+.-]{0,20}:\/\/|www\.)\S+|(?<![@\w.-])(?:[\w-]+\.)+(?:com|org|net|io|dev|app|ai|edu|gov|info|test|local|[a-z]{2})(?::\d+)?\/\S*|\blocalhost(?::\d+)?\S*/giu;

interface Found {
  secret: string;
  start: number;
}

export interface TypedCredential extends Found {
  name: 'username' | 'password';
}

/** With their places in the text. Each turn looks at the same messages again. */
export const parseChatCredentials = remembering(1_000_000, (given): TypedCredential[] => {
  const text = given.replace(ADDRESS, blank);
  const found = findAccount(text);
  const password = found.find(({ name }) => name === 'password');
  if (!password || !isMeantToFail(password, text)) return found;
  // Behind it may stand the right one.
  const end = password.start + password.secret.length;
  const rest = findAccount(blank(text.slice(0, end)) + text.slice(end));
  return rest.some(({ name }) => name === 'password') ? rest : [];
});

const blank = (text: string): string => ' '.repeat(text.length);

const NEXT_CLAUSE =
  /[.!?;\n]\s|(?<!\p{L})(?:then|after|right|correct|valid|dann|danach|richtig\p{L}*|потом|затем)(?!\p{L})/iu;

/** What the app says: 'I only get "Invalid credentials" …', "… an invalid password error …" */
const REFUSAL = new RegExp(`["“'‘][^"”'’]{0,80}["”'’]|${WRONG_LOGIN.source}\\s+(?:error|message)`, 'giu');

/** "Log in as anna@shop.test with the wrong password …" must not replace the one that is stored for her. */
const isMeantToFail = ({ secret, start }: Found, text: string): boolean =>
  /wrong|invalid|incorrect/i.test(secret) ||
  WRONG_LOGIN.test(text.slice(0, start).replace(REFUSAL, '').split(NEXT_CLAUSE).at(-1)!);

function findAccount(text: string): TypedCredential[] {
  const username = lastGroup(text.match(USERNAME));
  const password = lastGroup(text.match(PASSWORD));
  if (password && (username || isLikelySecret(password, text))) return account(username, password);
  const told = lastGroup(text.match(TOLD_PASSWORD)) ?? lastGroup(text.match(TOLD_UNSPACED));
  if (told && looksLikeSecret(told, text)) {
    return account(username ?? lastGroup(text.match(TOLD_USERNAME)) ?? onlyAddress(text), told);
  }
  // "The login: it hangs" names nobody.
  if (username && EMAIL.test(username.secret)) return account(username);
  return readPair(text);
}

const account = (username?: Found, password?: Found): TypedCredential[] => [
  ...(username ? [{ ...username, name: 'username' as const }] : []),
  ...(password ? [{ ...password, name: 'password' as const }] : []),
];

/** What the last group that took part has found. */
function lastGroup(match: RegExpMatchArray | null): Found | undefined {
  const group = match?.findLastIndex(part => part !== undefined) ?? 0;
  const start = match?.indices?.[group]?.[0];
  // The end of a sentence is no part of a password.
  const secret = match?.[group]?.replace(/(?<=..)[.,;)。、，；」]+$/, '');
  return group > 0 && secret && start !== undefined ? { secret, start } : undefined;
}

/** Words that go on behind it make a sentence about passwords. */
function isLikelySecret({ secret, start }: Found, text: string): boolean {
  return /[^\p{L}]/u.test(secret) || /^["”'’`]?\s*(?:[.,;)\n]|$)/u.test(text.slice(start + secret.length));
}

/** "case-sensitive", "auto-generated", "one-time" */
const QUALITY =
  /-(?:\p{L}*(?:ed|ive|ing|less|able)|known|only|time|free|empty|long|short|safe|wide|side|in|up|off|case)$/iu;

/** Most that is said of a password is no password: "it is wrong", "case-sensitive", "8 characters long". */
function looksLikeSecret({ secret, start }: Found, text: string): boolean {
  const isMixed = /\p{L}.*\d|\d.*\p{L}|\d{4}|[\p{L}\d][!@#$%^&*+_-][\p{L}\d]/u.test(secret);
  const isDescription = secret.length < 5 || QUALITY.test(secret);
  const rest = text.slice(start + secret.length);
  const endsClause =
    /^["”'’`」]?\s*(?:[.,;!)。、，\n]|$|です|(?:and|but|for|und|für|y|para|et|pour|и|для)\s)/iu.test(rest);
  return isMixed && !isDescription && endsClause;
}

/** "Sign in as anna@shop.test, the password is …" */
function onlyAddress(text: string): Found | undefined {
  const [address, ...others] = text.matchAll(/[^\s,;:()<>"'@]{1,64}@[^\s,;:()<>"'@]{3,190}(?<![.!?])/gu);
  return address && others.length === 0 ? { secret: address[0], start: address.index } : undefined;
}

/** "account settings/profile" is a page, "account: anna/secret" an account. */
function readPair(text: string): TypedCredential[] {
  const match = text.match(PAIR);
  const password = lastGroup(match);
  const [, colon, username = ''] = match ?? [];
  if (!password) return readMailPair(text);
  const isAccount =
    EMAIL.test(username) || (colon ? isLikelySecret(password, text) : /\d/.test(password.secret));
  return isAccount
    ? account({ secret: username, start: match?.indices?.[2]?.[0] ?? 0 }, password)
    : readMailPair(text);
}

function readMailPair(text: string): TypedCredential[] {
  const match = text.match(MAIL_PAIR);
  const password = lastGroup(match);
  const [, username = ''] = match ?? [];
  const isAccount = password && EMAIL.test(username) && /[^\p{L}]/u.test(password.secret);
  return isAccount ? account({ secret: username, start: match?.indices?.[1]?.[0] ?? 0 }, password) : [];
}

// ---- For what leaves the application

/** 'Enter "hunter2" into the "Password" field', 'Fill "Password" with "hunter2"' */
const FILLED_IN = new RegExp(
  String.raw`["“]([^"“”\n]{2,${MOST_CHARS}})["”]\s(?:in|into|as|for|to|ins?|als)\s(?:\p{L}{1,12}\s){0,2}["“]?(?:${NAME_OF_PASSWORD})(?!\p{L})|(?<!\p{L})(?:${NAME_OF_PASSWORD})(?:\sfield)?["”]?\s(?:(?:field\s)?(?:with|to|as|mit)\s)?["“]([^"“”\n]{2,${MOST_CHARS}})["”]`,
  'giu',
);

/** Also those that may be wrong: diagnostics need neither. */
export const typedPasswordsIn = (text: string): string[] => [
  ...passwordsOf([...parseChatCredentials(text), ...findAccount(text.replace(ADDRESS, blank))]),
  ...[...text.matchAll(FILLED_IN)].flatMap(([, before, behind]) => before ?? behind ?? []),
];

/** A copy in which no text, at any depth, spells out a password. */
export const withoutTypedPasswords = <Value>(value: Value): Value =>
  mapTexts(value, text => typedPasswordsIn(text).reduce(withoutSecret, text));

export const passwordsOf = (typed: readonly TypedCredential[]): string[] =>
  typed.flatMap(({ name, secret }) => (name === 'password' ? [secret] : []));

// ---- For what is kept

export interface TypedAccount {
  name: string;
  secret: string;
}

/** An account goes by its own name, as the screens keep it, so that a second one leaves the first alone. */
export function typedAccountIn(text: string): TypedAccount | undefined {
  const typed = parseChatCredentials(text);
  const password = typed.find(({ name }) => name === 'password');
  const username = typed.find(({ name }) => name === 'username');
  return password && { name: username?.secret ?? password.name, secret: password.secret };
}

/** Names the password instead of repeating it, where the project keeps it. */
export function namingKeptAccount(text: string, kept: readonly { name: string }[]): string {
  const account = typedAccountIn(text);
  if (!account || !kept.some(({ name }) => name === account.name)) return text;
  return text.replaceAll(account.secret, `[project credential "${account.name}"]`);
}

const ASKS_FOR_CODE = matcherOf(
  '(?:pass|zugangs|bestätigungs)?codes?|pins?|otp|tans?|keys?|secrets?|tokens?|код\\p{L}*|códigos?|codice|kod',
);
const WORD_WITH_DIGIT = /(?<![\p{L}\d-])[\p{L}-]*\d[\p{L}\d-]*/gu;

/** "839201" says by itself not what it is: the question does. */
export const secretsInAnswer = (question: string, answer: string): string[] => [
  ...typedPasswordsIn(answer),
  ...(ASKS_FOR_CODE.test(question) ? (answer.match(WORD_WITH_DIGIT) ?? []) : []),
];
