// Users write test accounts into the chat. They are kept with the project's other ones, and everything but the chat
// message itself names the password instead of repeating it.
import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import { SECRET_NAME } from '../../accounts/accountWords.ts';
import { overlap, placesIn } from '../../accounts/obviousSecrets.ts';
import { meansAccount } from '../../accounts/projectCredentials.ts';
import { statedPasswordsIn } from '../../accounts/statedPasswords.ts';
import { isEmailLike } from '../../accounts/testingEmailPolicy.ts';
import {
  isDistinct,
  type JudgedAccount,
  keepTypedAccount,
  MOST_KEPT,
  nameOf,
  replaceWord,
  STAND_IN,
  standInFor,
  storedSecretsIn,
  type TypedAccount,
  withoutDistinct,
  withoutPasswords,
} from '../../accounts/typedAccounts.ts';
import { messageOf } from '../../errors/errorText.ts';
import { withoutSignIns } from '../../scope/navigationScope.ts';
import { mapTexts, SHORTEST_DISTINCT_SECRET, withoutSecret } from '../../sinks/hiding.ts';
import type { ChatState } from '../chatState.ts';
import type { LeadAgent } from '../lead.ts';
import { isServerAsking, keepServerSignIn } from './serverSignIn.ts';
import { isShownInFiles } from './shownSecrets.ts';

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
    if (chat.typedSecrets.get(secret)) continue;
    secrets.noteSecret(secret);
    noteSecret(runtime, { secret }, name);
  }
}

/** Never fails. */
export async function captureChatProvidedCredentials(
  runtime: LeadAgent,
  session: Pick<ChatSession, 'projectId'> & Partial<ChatSession>,
  text: string,
): Promise<void> {
  const { projectId } = session;
  if (projectId) await rememberStoredSecrets(runtime, projectId, [text]);
  const { accounts = [] } = runtime.chat.judgedMessages.get(text) ?? {};
  const all = accounts.filter(account => isTold(account) && !account.isWrong);
  const isOfServer = ({ login, isOfServer }: JudgedAccount) =>
    login !== undefined && (isOfServer === true || isServerAsking(session));
  const ofServer = all.filter(isOfServer);
  for (const account of ofServer) noteSecret(runtime, account, '');
  await keepServerSignIn(runtime, session, text, ofServer.at(-1));
  const typed = all.filter(account => !isOfServer(account));
  if (projectId && typed.length > 0) {
    await keepAccounts(runtime, projectId, text, typed);
    // "It was Kettle-7 and is Maple-8 now": the old one is kept by another name.
    await rememberStoredSecrets(runtime, projectId, [text]);
  }
  await keepJudgement(runtime, text);
}

async function keepAccounts(
  runtime: LeadAgent,
  projectId: string,
  text: string,
  typed: readonly JudgedAccount[],
): Promise<void> {
  const { chat, baseDeps } = runtime;
  const { secretsService } = baseDeps;
  if (!secretsService?.upsertProjectCredential || typed.length === 0) return;
  // Others may have written it, and what it says takes the place of no account.
  const isFile = chat.judgedMessages.get(text)?.id === '';
  const isList = isFile && typed.length > MOST_KEPT;
  try {
    const listed = (await secretsService.listProjectCredentials?.(projectId)) ?? [];
    const stored = listed.filter(({ name }) => !chat.heldAccounts.has(name));
    for (const account of typed) {
      const ownName = nameOf(account);
      if (isList && !stored.some(each => meansAccount(ownName, each))) {
        const { heldAccounts } = chat;
        const { secret = account.secret } = heldAccounts.get(ownName) ?? {};
        const isOwn = account.isValid !== false && secret === account.secret;
        hold(runtime, text, account, isOwn ? ownName : `${ownName} (${heldAccounts.size + 2})`);
        continue;
      }
      const mayReplace = account.isValid === true && !isFile;
      // "Start again" sends the same words, and the user may have corrected the account elsewhere.
      if (account.account && stored.some(({ name }) => name === account.account)) {
        noteSecret(runtime, account, account.account);
        continue;
      }
      const [kept] = [...keptIn(chat)].find(([, sign]) => sign === signOf(account)) ?? [];
      const known = kept ?? nameHere(runtime, account);
      // Else it would stand in its own way.
      if (chat.heldAccounts.get(ownName)?.secret === account.secret) chat.heldAccounts.delete(ownName);
      const name = await keepTypedAccount(secretsService, projectId, account, { known, mayReplace });
      if (name === undefined) {
        chat.accountNames.add(account.secret);
        // Whoever has read the chat before took it for a password.
        chat.typedSecrets.delete(account.secret);
        continue;
      }
      noteSecret(runtime, account, name);
      keptIn(chat).set(name, signOf(account));
      chat.heldAccounts.delete(name);
    }
    chat.unstoredAccounts.delete(text);
    const credentials = typed.map(({ secret }) => chat.typedSecrets.get(secret));
    runtime.log('info', 'CoordinatorRuntime', 'captured chat-provided credentials', { credentials });
  } catch (error) {
    chat.unstoredAccounts.add(text);
    for (const account of typed)
      hold(runtime, text, account, chat.typedSecrets.get(account.secret) || nameOf(account));
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', 'failed to persist chat-provided credentials', details);
  }
}

/** Until an agent signs in with it. */
function hold(runtime: LeadAgent, text: string, account: JudgedAccount, name: string): void {
  const { heldAccounts, judgedMessages } = runtime.chat;
  noteSecret(runtime, account, name);
  heldAccounts.set(name, { secret: account.secret, isOfFile: judgedMessages.get(text)?.id === '' });
}

/** After a restart nobody has to judge the message again. Never fails. */
async function keepJudgement(runtime: LeadAgent, text: string): Promise<void> {
  const { chat, sessionId, baseDeps } = runtime;
  const judged = chat.judgedMessages.get(text);
  if (!judged?.id || judged.isUnread) return;
  const named = judged.accounts.map(account =>
    account.isWrong || !isTold(account) ? account : { ...account, account: nameHere(runtime, account) },
  );
  chat.judgedMessages.set(text, { ...judged, accounts: named });
  const passwords = named.map(({ start, secret, login, isWrong, account = '' }) => ({
    start,
    length: secret.length,
    ...(login && { login }),
    ...(isWrong ? { isWrong } : { account }),
  }));
  await baseDeps.chatRepo
    .changeMessage(sessionId, judged.id, stored => ({ ...stored, passwords }))
    .catch(() => null);
}

/**
 * An agent has typed it as a password, behind this login. If the user has written it, it is one of theirs from now on.
 * Never fails.
 */
export async function learnPassword(runtime: LeadAgent, secret: string, login = ''): Promise<void> {
  const { chat, sessionId, baseDeps } = runtime;
  const shortest = /\d/.test(secret) ? SHORTEST_PIN : SHORTEST_DISTINCT_SECRET;
  const mayBeHis = isDistinct(secret) || (secret.length >= shortest && !SECRET_NAME.test(secret));
  if (!mayBeHis || secret === login || isEmailLike(secret) || chat.typedSecrets.has(secret)) return;
  const { chatRepo, secretsService } = baseDeps;
  const { projectId = '' } = (await chatRepo.getSession(sessionId).catch(() => null)) ?? {};
  const stored = (await secretsService?.listProjectCredentials?.(projectId).catch(() => [])) ?? [];
  // Agents also try what happens when the login is typed there.
  if (stored.some(each => meansAccount(secret, each))) return;
  const messages = await chatRepo.listMessages(sessionId, { withOutlines: false }).catch(() => []);
  // The messages themselves are without hidden words.
  const texts = [
    ...messages.flatMap(({ role, text }) => (role === 'user' && text) || []),
    ...chat.judgedMessages.keys(),
  ];
  const text = texts.findLast(each => holds(each, secret));
  if (!text) {
    if (await learnFromOthers(runtime, projectId, secret, login)) await hideInChat(runtime, messages, secret);
    return;
  }
  const known = [...chat.judgedMessages.values()].flatMap(({ accounts }) => accounts);
  if (known.some(account => account.isWrong && account.secret === secret)) return;
  const isHis = login && text.includes(login);
  // Whoever tries out a form writes plain words, too.
  if (!isHis && !isDistinct(secret) && !/\d/.test(secret)) return;
  runtime.secrets.noteSecret(secret);
  chat.typedSecrets.set(secret, '');
  noteWordTold(chat, secret);
  const places = placesIn(text, secret);
  const { start } = places.find(place => isHis && place.start > text.indexOf(login)) ??
    places[0] ?? { start: 0 };
  const account = { start, secret, ...(isHis && { login }) };
  const judged = chat.judgedMessages.get(text);
  if (judged) {
    const accounts = [...judged.accounts.filter(other => !overlap(other, account)), account];
    accounts.sort((one, other) => one.start - other.start);
    chat.judgedMessages.set(text, { ...judged, accounts });
  }
  await keepAccounts(runtime, projectId, text, [account]);
  await keepJudgement(runtime, text);
  await hideInChat(runtime, messages, secret);
}

/** The orders of agents, who were told it in clear. */
async function hideInChat(
  runtime: LeadAgent,
  messages: readonly ChatMessage[],
  secret: string,
): Promise<void> {
  const { sessionId, baseDeps } = runtime;
  const told = messages.filter(
    message => message.role !== 'user' && JSON.stringify(message).includes(secret),
  );
  const hide = (stored: ChatMessage) => hideTypedSecrets(runtime, stored);
  await Promise.allSettled([
    ...told.map(({ id }) => baseDeps.chatRepo.changeMessage(sessionId, id, hide)),
    hideInSession(runtime),
  ]);
}

/** Notes, pictures and PDFs stay as they are, and may be of others: what they say takes the place of no account. */
async function learnFromOthers(
  runtime: LeadAgent,
  projectId: string,
  secret: string,
  login: string,
): Promise<boolean> {
  const { secretsService, memoryRepo } = runtime.baseDeps;
  if (!secretsService || !isDistinct(secret)) return false;
  const notes = await memoryRepo.list(projectId).catch(() => []);
  const note = notes.find(({ text }) => holds(text, secret))?.text;
  const text = note ?? ((await isShownInFiles(runtime, secret, login)) ? `${login} ${secret}` : '');
  if (!text) return false;
  const account = { start: 0, secret, ...(text.includes(login) && login && { login }) };
  const name = await keepTypedAccount(secretsService, projectId, account, { mayReplace: false }).catch(
    () => undefined,
  );
  if (name === undefined) return false;
  runtime.secrets.noteSecret(secret);
  noteSecret(runtime, account, name);
  return true;
}

const holds = (text: string, secret: string): boolean => withoutSecret(text, secret) !== text;
const SHORTEST_PIN = 4;
/** Passwords that agents have read in clear, because the model had taken them for something else. */
const wordsTold = new WeakMap<ChatState, ReadonlySet<string>>();
const noteWordTold = (chat: ChatState, word: string): void =>
  void wordsTold.set(chat, new Set(wordsTold.get(chat)).add(word));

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
function accountsIn({ chat }: Chat, text: string): readonly JudgedAccount[] {
  const accounts: readonly JudgedAccount[] =
    chat.judgedMessages.get(text)?.accounts ?? statedPasswordsIn(text);
  return accounts.filter(({ isWrong }) => !isWrong);
}

/** Of the others only their place is hidden: they may be ordinary words. */
const isTold = ({ account }: JudgedAccount): boolean => account !== '';

// ---- What others read in its place

/** By the names of their accounts, of which several may have one password. */
const typedAccountsOf = new WeakMap<ChatState, Map<string, Omit<TypedAccount, 'start'>>>();

function noteSecret({ chat }: Chat, account: Omit<JudgedAccount, 'start'>, name: string): void {
  const { secret, login } = account;
  const replaced = typedAccountsOf.get(chat)?.get(name);
  if (replaced && replaced.secret !== secret) chat.typedSecrets.set(replaced.secret, '');
  const others = [...(typedAccountsOf.get(chat) ?? [])].filter(
    ([, other]) => other.secret !== secret || (other.login ?? login) !== login,
  );
  typedAccountsOf.set(chat, new Map([...others, [name, account]]));
  chat.typedSecrets.set(secret, name);
}

/** Each once: a password that was corrected would come back with its text. */
const textsRead = new WeakMap<ChatState, Set<string>>();

/** After a restart nobody knows any more how a password without a login was called. */
export function rememberTypedSecrets(runtime: Chat, text: string, isNew = false): void {
  const read = textsRead.get(runtime.chat) ?? new Set();
  if (read.has(text) && !isNew) return;
  textsRead.set(runtime.chat, read.add(text));
  for (const account of accountsIn(runtime, text).filter(isTold)) {
    if (runtime.chat.accountNames.has(account.secret)) continue;
    // Nobody signs in with it yet, and the login's own password keeps that name.
    const isFurther = account.isValid === false;
    const name = account.account ?? (isFurther ? '' : (account.login ?? ''));
    if (nameHere(runtime, account) === undefined) noteSecret(runtime, account, name);
  }
}

function nameHere({ chat }: Chat, { login, secret }: Omit<TypedAccount, 'start'>): string | undefined {
  const accounts = [...(typedAccountsOf.get(chat) ?? [])];
  const own = accounts.find(([, account]) => account.secret === secret && account.login === login);
  return own?.[0] ?? (login ? undefined : chat.typedSecrets.get(secret));
}

/** In the place of a message that nobody has read yet. */
const UNREAD = '[a message that is being read]';

/** For everything but the chat message itself. */
export function withoutTypedSecrets(runtime: Chat, text: string, isReadBefore = false): string {
  const { typedSecrets, judgedMessages } = runtime.chat;
  const { accounts, isUnread } = judgedMessages.get(text) ?? {};
  if (isUnread && !isReadBefore) return UNREAD;
  const isHidden = (account: JudgedAccount) =>
    !account.isWrong && (!isTold(account) || typedSecrets.has(account.secret));
  if (!accounts?.some(isHidden) && ![...typedSecrets.keys()].some(secret => text.includes(secret)))
    return withoutSignIns(text);
  const words = wordsTold.get(runtime.chat);
  const whole = typedSecrets.get(text.trim());
  if (whole !== undefined && (isDistinct(text) || words?.has(text.trim()))) return standInFor(whole);
  const known = (accounts ?? statedPasswordsIn(text)).filter(isHidden);
  const named = withoutPasswords(text, known, account =>
    standInFor(nameHere(runtime, account) ?? typedSecrets.get(account.secret) ?? ''),
  );
  const isName = (secret: string) => [...typedSecrets.values()].some(name => name.includes(secret));
  return [...typedSecrets]
    .filter(([secret]) => named.includes(secret) && !isName(secret))
    .reduce((rest, [secret, name]) => {
      if (isDistinct(secret)) return withoutDistinct(rest, secret, standInFor(name));
      // What else it means in a message of the user, the model has told.
      if (accounts) return rest;
      const { login } = typedAccountsOf.get(runtime.chat)?.get(name) ?? {};
      return replaceWord(rest, { word: secret, login, isToldInClear: words?.has(secret) }, standInFor(name));
    }, named);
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
