// Users write test accounts into the chat. They are kept with the project's other ones, and everything but the chat
// message itself names the password instead of repeating it.
import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import { meansAccount } from '../../accounts/projectCredentials.ts';
import {
  isDistinct,
  keepTypedAccount,
  loginNamedIn,
  nameOf,
  secretsInAnswer,
  standInFor,
  type TypedAccount,
  typedAccountsIn,
  typedAccountsInAnswer,
  typedAddressIn,
  withoutPasswords,
} from '../../accounts/typedAccounts.ts';
import { STAND_IN } from '../../accounts/wordRow.ts';
import { messageOf } from '../../errors/errorText.ts';
import type { ChatState } from '../chatState.ts';
import type { LeadAgent } from '../lead.ts';

type Chat = Pick<LeadAgent, 'chat'>;

/** Never fails. */
export async function captureChatProvidedCredentials(
  runtime: LeadAgent,
  { projectId }: ChatSession,
  text: string,
): Promise<void> {
  const { chat, turn, baseDeps } = runtime;
  const { secretsService } = baseDeps;
  const typed = accountsIn(text, questionAtEndOf(turn.messages));
  const address = typed.length === 0 ? typedAddressIn(text) : undefined;
  if (!secretsService?.upsertProjectCredential || !projectId || (typed.length === 0 && !address)) return;
  try {
    if (address) await secretsService.upsertProjectCredential(projectId, 'username', address);
    for (const account of typed) {
      const known = nameHere(runtime, account);
      const owned = await withLogin(runtime, projectId, account);
      const name = await keepTypedAccount(secretsService, projectId, owned, known);
      if (name === undefined) {
        chat.accountNames.add(account.secret);
        // Whoever has read the chat before took it for a password.
        chat.typedSecrets.delete(account.secret);
        continue;
      }
      noteSecret(runtime, text, account, name);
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

/** What the app is to refuse stays in the text, and is typed as it is. */
const accountsIn = (text: string, question: string): TypedAccount[] =>
  typedAccountsInAnswer(question, text).filter(({ isWrong }) => !isWrong);

/** "The password is kettle", after "Log in as dana". A stored one gives way only when the agent has asked for it. */
async function withLogin(
  { turn: { messages }, baseDeps: { secretsService } }: LeadAgent,
  projectId: string,
  account: TypedAccount,
): Promise<TypedAccount> {
  if (account.login || account.isKey) return account;
  const asked = loginNamedIn(questionAtEndOf(messages));
  if (asked) return { ...account, login: asked };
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
  const others = [...(typedAccountsOf.get(chat) ?? [])].filter(
    ([, other]) => other.secret !== secret || other.login !== login,
  );
  typedAccountsOf.set(chat, new Map([...others, [name, account]]));
  chat.typedSecrets.set(secret, name);
  // A bare answer does not say by itself what it is.
  if (typedAccountsIn(text).length === 0) chat.typedSecrets.set(text.trim(), name);
}

/** After a restart nobody knows any more how a password without a login was called. */
export function rememberTypedSecrets(runtime: Chat, text: string, question = ''): void {
  for (const account of accountsIn(text, question)) {
    if (runtime.chat.accountNames.has(account.secret)) continue;
    const name = account.isGuess ? '' : (account.login ?? '');
    if (nameHere(runtime, account) === undefined) noteSecret(runtime, text, account, name);
  }
}

function nameHere({ chat }: Chat, { login, secret }: TypedAccount): string | undefined {
  const accounts = [...(typedAccountsOf.get(chat) ?? [])];
  const own = accounts.find(([, account]) => account.secret === secret && account.login === login);
  return own?.[0] ?? (login ? undefined : chat.typedSecrets.get(secret));
}

/** Of a message that has just come. */
export const secretsTypedIn = ({ turn }: Pick<LeadAgent, 'turn'>, text: string): string[] =>
  secretsInAnswer(questionIn(turn.lastWord), text);

/** For everything but the chat message itself. */
export function withoutTypedSecrets(runtime: Chat, text: string): string {
  const { typedSecrets } = runtime.chat;
  const whole = typedSecrets.get(text.trim());
  if (whole !== undefined) return standInFor(whole);
  const known = typedAccountsIn(text).filter(({ secret }) => typedSecrets.has(secret));
  const named = withoutPasswords(text, known, account =>
    standInFor(nameHere(runtime, account) ?? typedSecrets.get(account.secret)!),
  );
  return [...typedSecrets]
    .filter(([secret]) => isDistinct(secret))
    .reduce((rest, [secret, name]) => rest.replaceAll(secret, () => standInFor(name)), named);
}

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
