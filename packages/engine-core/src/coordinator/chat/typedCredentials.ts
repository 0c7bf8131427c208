// Users write test accounts into the chat. They are kept with the project's other ones, and everything but the chat
// message itself names the password instead of repeating it.
import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import { ACCOUNT_WORDS } from '../../accounts/accountWords.ts';
import { meansAccount } from '../../accounts/projectCredentials.ts';
import { isEmailLike } from '../../accounts/testingEmailPolicy.ts';
import {
  isDistinct,
  isOfRefusal,
  isTold,
  keepTypedAccount,
  loginNamedIn,
  nameOf,
  secretsInAnswer,
  standInFor,
  storedSecretsIn,
  type TypedAccount,
  typedAccountsIn,
  typedAccountsInAnswer,
  typedAddressIn,
  withoutPasswords,
} from '../../accounts/typedAccounts.ts';
import { STAND_IN } from '../../accounts/wordRow.ts';
import { messageOf } from '../../errors/errorText.ts';
import { mapTexts } from '../../sinks/hiding.ts';
import type { ChatState } from '../chatState.ts';
import type { LeadAgent } from '../lead.ts';

type Chat = Pick<LeadAgent, 'chat'>;

/** Also those of which no word says what they are. Never fails. */
export async function rememberStoredSecrets(
  runtime: LeadAgent,
  projectId: string,
  texts: readonly string[],
): Promise<void> {
  const { chat, secrets, baseDeps } = runtime;
  const text = texts.join('\n');
  for (const { name, secret } of await storedSecretsIn(baseDeps.secretsService, projectId, text)) {
    if (chat.typedSecrets.has(secret)) continue;
    secrets.noteSecret(secret);
    noteSecret(runtime, text, { ...OF_NOBODY, secret }, name);
  }
}

/** `learned` is an account that an agent has entered, where the text may not say whose the password is. Never fails. */
export async function captureChatProvidedCredentials(
  runtime: LeadAgent,
  { projectId }: Pick<ChatSession, 'projectId'>,
  text: string,
  learned?: Pick<TypedAccount, 'login' | 'secret'>,
): Promise<void> {
  const { chat, turn, baseDeps } = runtime;
  const { secretsService } = baseDeps;
  if (projectId) await rememberStoredSecrets(runtime, projectId, [text]);
  const typed = accountsIn(runtime, text, questionAtEndOf(turn.messages)).map(account =>
    account.login || account.secret !== learned?.secret ? account : { ...account, login: learned.login },
  );
  const address = typed.length === 0 ? typedAddressIn(text) : undefined;
  if (!secretsService?.upsertProjectCredential || !projectId || (typed.length === 0 && !address)) return;
  try {
    if (address) await secretsService.upsertProjectCredential(projectId, 'username', address);
    for (const account of typed) {
      const mayReplace = isTold(text, account) || isCorrection(text, account);
      const [kept] = [...keptIn(chat)].find(([, sign]) => sign === signOf(account)) ?? [];
      const known = kept ?? (mayReplace ? nameHere(runtime, account) : undefined);
      const owned = await withLogin(runtime, projectId, account, text);
      const name = await keepTypedAccount(secretsService, projectId, owned, { known, mayReplace });
      if (name === undefined) {
        chat.accountNames.add(account.secret);
        // Whoever has read the chat before took it for a password.
        chat.typedSecrets.delete(account.secret);
        continue;
      }
      noteSecret(runtime, text, owned, name);
      keptIn(chat).set(name, signOf(account));
      chat.heldAccounts.delete(name);
    }
    chat.unstoredAccounts.delete(text);
    const credentials = typed.map(({ secret }) => chat.typedSecrets.get(secret));
    runtime.log('info', 'CoordinatorRuntime', 'captured chat-provided credentials', { credentials });
  } catch (error) {
    chat.unstoredAccounts.add(text);
    for (const account of typed) {
      const name = chat.typedSecrets.get(account.secret) || nameOf(account);
      noteSecret(runtime, text, account, name);
      chat.heldAccounts.set(name, account.secret);
    }
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', 'failed to persist chat-provided credentials', details);
  }
}

/**
 * An agent has typed it as a password, behind this login. If the user has written it, it is one of theirs from now on.
 * Never fails.
 */
export async function learnPassword(
  runtime: LeadAgent,
  projectId = '',
  secret: string,
  login = '',
): Promise<void> {
  const { chat, sessionId, baseDeps } = runtime;
  if (!isDistinct(secret) || isEmailLike(secret) || chat.typedSecrets.has(secret)) return;
  const { chatRepo, secretsService } = baseDeps;
  const stored = (await secretsService?.listProjectCredentials?.(projectId).catch(() => [])) ?? [];
  // Agents also try what happens when the login is typed there.
  if (stored.some(each => meansAccount(secret, each))) return;
  const messages = await chatRepo.listMessages(sessionId, { withOutlines: false }).catch(() => []);
  const { text } = messages.findLast(({ role, text }) => role === 'user' && text?.includes(secret)) ?? {};
  const isWrong = text && typedAccountsIn(text).some(account => account.isWrong && account.secret === secret);
  if (!text || isWrong) return;
  runtime.secrets.noteSecret(secret);
  chat.typedSecrets.set(secret, '');
  const isHis = login && text.includes(login) && !isOfRefusal(text, secret);
  await captureChatProvidedCredentials(runtime, { projectId }, text, isHis ? { login, secret } : undefined);
  // The orders of agents, who were told it in clear.
  const told = messages.filter(
    message => message.role !== 'user' && JSON.stringify(message).includes(secret),
  );
  const hide = (stored: ChatMessage) => hideTypedSecrets(runtime, stored);
  await Promise.allSettled([
    ...told.map(({ id }) => chatRepo.changeMessage(sessionId, id, hide)),
    hideInSession(runtime),
  ]);
}

/** Chats are named after their first message, and keep what the latest one wants. */
async function hideInSession({ sessionId, baseDeps: { chatRepo } }: LeadAgent): Promise<void> {
  const { title, turnIntent } = (await chatRepo.getSession(sessionId)) ?? {};
  await chatRepo.updateSessionFields(sessionId, {
    ...(title && { title }),
    ...(turnIntent && { turnIntent }),
  });
}

/** What this chat has kept, by the names of the accounts. */
const keptAccounts = new WeakMap<ChatState, Map<string, string>>();
const signOf = ({ login = '', secret }: TypedAccount): string => `${login}\n${secret}`;

function keptIn(chat: ChatState): Map<string, string> {
  const kept = keptAccounts.get(chat) ?? new Map();
  keptAccounts.set(chat, kept);
  return kept;
}

/** What the app is to refuse stays in the text, and is typed as it is. */
function accountsIn({ chat }: Chat, text: string, question: string): TypedAccount[] {
  const typed = typedAccountsInAnswer(question, text);
  const asked = loginNamedIn(question);
  const told = typed
    .filter(({ isWrong }) => !isWrong)
    .map(account => ({ ...account, login: account.login ?? (account.isKey ? undefined : asked) }));
  const isNew = ({ start }: TypedAccount) =>
    !typed.some(other => other.start <= start && start < other.start + other.secret.length);
  return [...told, ...retypedIn(chat, text).filter(isNew)];
}

/** Nobody knows any more whose it was, or another one has taken its place. */
const OF_NOBODY: Omit<TypedAccount, 'secret'> = { start: 0, isKey: false, isWrong: false, isGuess: false };

/** "Sorry, it's kettle8": nothing but its likeness to the first one says what it is. */
function retypedIn(chat: ChatState, text: string): TypedAccount[] {
  const others = [...chat.typedSecrets].flatMap(([secret, name]) => (name ? [] : [{ ...OF_NOBODY, secret }]));
  const accounts = [...others, ...typedIn(chat)].filter(({ secret }) => isDistinct(secret));
  return [...text.matchAll(/[^\s"'“”„«»,;()]+/gu)].flatMap(({ 0: word, index }) => {
    // The end of a sentence is part of a password that had one before.
    const typedFor = (secret: string) => (/[.!?]$/.test(secret) ? word : word.replace(/[.!?]+$/, ''));
    const alike = accounts.filter(({ secret }) => isTypo(typedFor(secret), secret));
    const same =
      alike.find(({ secret }) => typedFor(secret) === secret) ??
      alike.findLast(({ login }) => login) ??
      alike[0];
    if (!same) return [];
    const secret = typedFor(same.secret);
    const account = { ...same, secret, start: index, isGuess: false };
    const isHis = secret === same.secret || isCorrection(text, account);
    return [isHis ? account : { ...account, login: undefined }];
  });
}

/** "No, the password is kettle" */
const TELLS = new RegExp(
  `(?:^|[.!?,;\\n])\\s*(?:(?:${ACCOUNT_WORDS.and}|${ACCOUNT_WORDS.the})\\s+)*(?:${ACCOUNT_WORDS.password})\\s*(?:${ACCOUNT_WORDS.is}|[:=])\\s*["'“„«]?$`,
  'iu',
);
const CORRECTS =
  /(?<!\p{L})(?:sorry|typo|oops|mis(?:take|typed|spelled)|meant|actually|tippfehler|vertippt|meinte|entschuldig\p{L}*|eigentlich|heißen|pardon|désolée?|erreur|voulais dire|perdón|errata|quería decir|опечатка|извини\p{L}*)(?!\p{L})/iu;
/** "It's kettle" */
const MOST_CHARS_ASIDE = 10;

/** Tests speak of other passwords, too, which must not replace the right one: "Check that the password kettle is refused". */
function isCorrection(text: string, { start, secret }: TypedAccount): boolean {
  const before = text.slice(0, start).split(SENTENCE_END).at(-1)!;
  const [behind] = text.slice(start + secret.length).split(SENTENCE_END);
  const aside = `${before} ${behind}`;
  return aside.trim().length <= MOST_CHARS_ASIDE || TELLS.test(before) || CORRECTS.test(aside);
}

const SENTENCE_END = /[.!?]\s|\n/;

const MOST_TYPOS = 2;

/** Whether two texts differ in one short place alone. */
function isTypo(text: string, other: string): boolean {
  const longest = Math.max(text.length, other.length);
  let same = 0;
  while (same < longest && text[same] === other[same]) same += 1;
  let sameAtEnd = 0;
  while (sameAtEnd < longest - same && text.at(-1 - sameAtEnd) === other.at(-1 - sameAtEnd)) sameAtEnd += 1;
  return longest - same - sameAtEnd <= MOST_TYPOS;
}

/** Those that are kept, in the order in which the user has given them. */
const typedIn = (chat: ChatState): TypedAccount[] =>
  [...(typedAccountsOf.get(chat) ?? [])].flatMap(([name, account]) => (name ? [account] : []));

const NEW = '(?<!\\p{L})(?:new|neue\\p{L}?|nouveau|nuev[oa]|nuova|nov[oa])(?!\\p{L})';
/** "… and change the password to kettle": that one is not yet right. */
const IS_TO_COME = new RegExp(`(?:${ACCOUNT_WORDS.to})\\s*["'“„«]?$|${NEW}[^.!?\\n]*$`, 'iu');
/** Whoever begins with "The new password is kettle" has changed it, and asks nobody to do so. */
const HAS_CHANGED = new RegExp(
  `^\\s*(?:(?:${ACCOUNT_WORDS.the}|${NEW})\\s+)*(?:${ACCOUNT_WORDS.password})(?:\\s+${NEW})?\\s*(?:(?!should|would)${ACCOUNT_WORDS.is}|[:=])\\s*["'“„«]?$`,
  'iu',
);

/**
 * "The password is kettle", after "Log in as dana". A stored one gives way only when the agent has asked for it, or when
 * the user has typed it in this chat.
 */
async function withLogin(
  { chat, turn: { messages }, baseDeps: { secretsService } }: LeadAgent,
  projectId: string,
  account: TypedAccount,
  text: string,
): Promise<TypedAccount> {
  if (account.login || account.isKey) return account;
  const latest = typedIn(chat).findLast(typed => typed.login);
  const before = text.slice(0, account.start);
  const isOther = !HAS_CHANGED.test(before) && (!isCorrection(text, account) || IS_TO_COME.test(before));
  if (latest && !isOther) {
    const isGuess = account.isGuess && !isTypo(account.secret, latest.secret);
    return { ...account, login: latest.login, isGuess };
  }
  const login = loginNamedIn(messages.findLast(({ role }) => role === 'user')?.text ?? '');
  const stored = (await secretsService?.listProjectCredentials?.(projectId)) ?? [];
  return login && !stored.some(each => meansAccount(login, each)) ? { ...account, login } : account;
}

export const questionAtEndOf = (messages: readonly ChatMessage[]): string =>
  questionIn(messages.findLast(({ role, childAgent }) => role === 'model' && !childAgent));

const questionIn = (message: ChatMessage | undefined): string =>
  message?.actionName === 'ask_user' ? (message.text ?? '') : '';

// ---- What others read in its place

/** By the names of their accounts, of which several may have one password. */
const typedAccountsOf = new WeakMap<ChatState, Map<string, TypedAccount>>();

function noteSecret({ chat }: Chat, text: string, account: TypedAccount, name: string): void {
  const { secret, login } = account;
  const replaced = typedAccountsOf.get(chat)?.get(name);
  if (replaced && replaced.secret !== secret) chat.typedSecrets.set(replaced.secret, '');
  const others = [...(typedAccountsOf.get(chat) ?? [])].filter(
    ([, other]) => other.secret !== secret || (other.login ?? login) !== login,
  );
  typedAccountsOf.set(chat, new Map([...others, [name, account]]));
  chat.typedSecrets.set(secret, name);
  // A bare answer does not say by itself what it is.
  if (!isDistinct(secret) && typedAccountsIn(text).length === 0) chat.typedSecrets.set(text.trim(), name);
}

/** Each once: a password that was corrected would come back with its text. */
const textsRead = new WeakMap<ChatState, Set<string>>();

/** After a restart nobody knows any more how a password without a login was called. */
export function rememberTypedSecrets(runtime: Chat, text: string, question = ''): void {
  const read = textsRead.get(runtime.chat) ?? new Set();
  if (read.has(question + text)) return;
  textsRead.set(runtime.chat, read.add(question + text));
  for (const account of accountsIn(runtime, text, question)) {
    if (runtime.chat.accountNames.has(account.secret)) continue;
    const name = account.isGuess ? '' : (account.login ?? '');
    if (nameHere(runtime, account) === undefined) noteSecret(runtime, text, account, name);
  }
}

/** A question stands right before its answer, but for what agents did meanwhile. */
const REACH = 50;

/** Of a part of the chat: a bare answer says only behind its question what it is. */
export function rememberTypedIn(runtime: Chat, messages: readonly ChatMessage[]): void {
  for (const [index, { role, text }] of messages.entries()) {
    if (role !== 'user' || !text) continue;
    const before = messages.slice(Math.max(0, index - REACH), index);
    rememberTypedSecrets(runtime, text, questionAtEndOf(before));
  }
}

function nameHere({ chat }: Chat, { login, secret }: TypedAccount): string | undefined {
  const accounts = [...(typedAccountsOf.get(chat) ?? [])];
  const own = accounts.find(([, account]) => account.secret === secret && account.login === login);
  return own?.[0] ?? (login ? undefined : chat.typedSecrets.get(secret));
}

/** Of a message that has just come. */
export const secretsTypedIn = ({ turn, chat }: Pick<LeadAgent, 'turn' | 'chat'>, text: string): string[] => [
  ...secretsInAnswer(questionIn(turn.lastWord), text),
  ...retypedIn(chat, text).map(({ secret }) => secret),
];

/** For everything but the chat message itself. */
export function withoutTypedSecrets(runtime: Chat, text: string): string {
  const { typedSecrets } = runtime.chat;
  if (![...typedSecrets.keys()].some(secret => text.includes(secret))) return text;
  const whole = typedSecrets.get(text.trim());
  if (whole !== undefined) return standInFor(whole);
  const known = typedAccountsIn(text).filter(({ secret }) => typedSecrets.has(secret));
  const named = withoutPasswords(text, known, account =>
    standInFor(nameHere(runtime, account) ?? typedSecrets.get(account.secret)!),
  );
  const isName = (secret: string) => [...typedSecrets.values()].some(name => name.includes(secret));
  return [...typedSecrets]
    .filter(([secret]) => isDistinct(secret) && !isName(secret))
    .reduce((rest, [secret, name]) => rest.replaceAll(secret, () => standInFor(name)), named);
}

/**
 * An agent may have read a password in a message before anybody knew that it is one, and repeat it later. What a page showed
 * is evidence, and was told without secrets.
 */
export const hideTypedSecrets = <Told>(runtime: Chat, told: Told): Told =>
  runtime.chat.typedSecrets.size === 0
    ? told
    : mapTexts(told, text => withoutTypedSecrets(runtime, text), ['a11ySnapshotText']);

/** What an agent has written, with the secrets whose names it was given. Nothing when this agent does not know them all. */
export function spellingOut({ chat }: Chat, text: string): string | undefined {
  const accounts = [...(typedAccountsOf.get(chat) ?? [])].filter(([name]) => name);
  const spelledOut = accounts.reduce((rest, [name, { secret }]) => {
    const standIn = standInFor(name);
    return rest.replaceAll(standIn, () => secret).replaceAll(inJson(standIn), () => inJson(secret));
  }, text);
  return STAND_IN.test(spelledOut) ? undefined : spelledOut;
}

const inJson = (text: string): string => JSON.stringify(text).slice(1, -1);
