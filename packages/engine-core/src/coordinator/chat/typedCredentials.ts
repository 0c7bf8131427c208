// Users write test accounts into the chat. They are kept with the project's other ones, and everything but the chat
// message itself names the password instead of repeating it.
import type { ChatSession } from '@zorvanta/shared-types';
import {
  parseChatCredentials,
  passwordsOf,
  type TypedAccount,
  typedAccountIn,
} from '../../accounts/typedAccounts.ts';
import { messageOf } from '../../errors/errorText.ts';
import { SHORTEST_DISTINCT_SECRET } from '../../sinks/hiding.ts';
import type { LeadAgent } from '../lead.ts';

/** Never fails. */
export async function captureChatProvidedCredentials(
  runtime: LeadAgent,
  { projectId }: ChatSession,
  text: string,
): Promise<void> {
  const { secretsService } = runtime.baseDeps;
  const typed = credentialsIn(text);
  if (!secretsService?.upsertProjectCredential || !projectId || typed.length === 0) return;
  try {
    for (const { name, secret } of typed) {
      await secretsService.upsertProjectCredential(projectId, name, secret);
    }
    runtime.chat.unstoredAccounts.delete(text);
    for (const { name } of typed) runtime.chat.heldAccounts.delete(name);
    const credentials = typed.map(({ name }) => name);
    runtime.log('info', 'CoordinatorRuntime', 'captured chat-provided credentials', { credentials });
  } catch (error) {
    runtime.chat.unstoredAccounts.add(text);
    for (const { name, secret } of typed) runtime.chat.heldAccounts.set(name, secret);
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', 'failed to persist chat-provided credentials', details);
  }
  rememberTypedSecrets(runtime, text);
}

/** Somebody may name a user and no password. */
function credentialsIn(text: string): TypedAccount[] {
  const account = typedAccountIn(text);
  return account ? [account] : parseChatCredentials(text);
}

// ---- What others read in its place

export function rememberTypedSecrets({ chat }: Pick<LeadAgent, 'chat'>, text: string): void {
  const passwords = passwordsOf(parseChatCredentials(text));
  for (const { name, secret } of credentialsIn(text)) {
    if (passwords.includes(secret)) chat.typedSecrets.set(secret, name);
  }
}

/** For everything but the chat message itself. */
export function withoutTypedSecrets({ chat }: Pick<LeadAgent, 'chat'>, text: string): string {
  const { typedSecrets } = chat;
  if (typedSecrets.size === 0) return text;
  let hidden = text;
  const typed = parseChatCredentials(text).find(({ name }) => name === 'password');
  const known = typed && typedSecrets.get(typed.secret);
  if (known) {
    hidden = text.slice(0, typed.start) + standIn(known) + text.slice(typed.start + typed.secret.length);
  }
  for (const [secret, name] of typedSecrets) {
    // A mere word may mean something else in another place.
    const isDistinct = secret.length >= SHORTEST_DISTINCT_SECRET && /[^\p{L}]/u.test(secret);
    if (isDistinct) hidden = hidden.replaceAll(secret, standIn(name));
  }
  return hidden;
}

const standIn = (name: string): string => `[project credential "${name}"]`;
