// Secrets in what the user has just written. A model tells which words are some before anybody else reads the message.
import type { ChatMessage } from '@zorvanta/shared-types';
import { judgedAccountsIn } from '../../accounts/judgedWords.ts';
import { isDistinct, type JudgedAccount } from '../../accounts/typedAccounts.ts';
import type { ChatState, JudgedMessage } from '../chatState.ts';
import type { LeadAgent } from '../lead.ts';
import { cardsOf } from './cards.ts';
import { lastWordsIn } from './said.ts';
import { rememberTypedSecrets, withoutTypedSecrets } from './typedCredentials.ts';

/** A question stands right before its answer, but for what agents did meanwhile. */
const REACH = 50;

/** Of a part of the chat. */
export function rememberTypedIn({ chat, sessionId }: LeadAgent, messages: readonly ChatMessage[]): void {
  const { judgedMessages, userMessages } = chat;
  // The application may have been closed before anybody could tell what the user wrote last. Then a note of that, which has
  // no text, stands behind it, or that the model could not be asked.
  const isUnanswered = (index: number) =>
    userMessages === undefined &&
    messages
      .slice(index)
      .every(
        ({ role, childAgent, text, actionArgs }) =>
          role === 'user' || childAgent || !text || actionArgs?.tellsFailure,
      );
  for (const [index, message] of messages.entries()) {
    const { id, role, text, passwords } = message;
    if (role !== 'user' || !text) continue;
    const judged = judgedMessages.get(text);
    if (passwords && !judged) judgedMessages.set(text, { id, accounts: accountsAt(text, passwords) });
    const isNew = isUnanswered(index) || isToTakeUp(chat, id);
    const isOwn = message.sessionId === sessionId;
    // The same words may mean something else by now.
    if (isOwn && isNew && !passwords && judged?.id !== id)
      judgedMessages.set(text, { id, accounts: judged?.accounts ?? [], isUnread: true });
    if (!judgedMessages.get(text)?.isUnread) rememberTypedSecrets({ chat }, text);
  }
}

const isToTakeUp = ({ newRequests }: ChatState, id: string): boolean =>
  [...newRequests].some(({ messageId }) => messageId === id);

/** Its words may be read once more by now, in another message: "no" answers many questions. */
export const isReadBefore = ({ chat }: Pick<LeadAgent, 'chat'>, { id, text = '' }: ChatMessage): boolean =>
  chat.judgedMessages.get(text)?.id !== id && !isToTakeUp(chat, id);

const accountsAt = (
  text: string,
  passwords: NonNullable<ChatMessage['passwords']>,
): JudgedMessage['accounts'] =>
  passwords.map(({ start, length, ...kept }) => ({
    ...kept,
    isValid: false,
    start,
    secret: text.slice(start, start + length),
  }));

/**
 * The same messages, after a model has read the new ones. Whoever works on them waits for it as for any other answer of the
 * model, and fails with it.
 */
export async function withJudgedWords(
  runtime: LeadAgent,
  messages: readonly ChatMessage[],
): Promise<ChatMessage[]> {
  const { judgedMessages, unstoredAccounts } = runtime.chat;
  const judged = [...messages];
  for (const [index, message] of messages.entries()) {
    const [text, state] = [...judgedMessages].find(([, { id }]) => id === message.id) ?? [];
    if (text === undefined || !state?.isUnread) continue;
    const before = judged.slice(Math.max(0, index - REACH), index);
    state.reading ??= judge(runtime, { ...message, text }, before).finally(() => {
      state.reading = undefined;
    });
    await state.reading;
    // The agent that was to take it up is gone with an earlier window.
    if (!isToTakeUp(runtime.chat, message.id)) unstoredAccounts.add(text);
    judged[index] = { ...message, text: withoutTypedSecrets(runtime, text) };
  }
  return judged;
}

/** The application itself understands it, so there is no secret in it. No model need be asked. */
export function noteUnderstood(runtime: LeadAgent, message: ChatMessage): void {
  const { id, text = '' } = message;
  runtime.chat.judgedMessages.set(text, { id, accounts: [] });
  runtime.tellDiagnostics({ sessionId: runtime.sessionId, message });
}

/** Of a message that has just come. */
export async function tellsSecret(runtime: LeadAgent, text: string): Promise<boolean> {
  const { chatRepo } = runtime.baseDeps;
  const newest = await chatRepo.listMessages(runtime.sessionId, { withOutlines: false, newest: REACH });
  await withJudgedWords(runtime, newest);
  return withoutTypedSecrets(runtime, text) !== text;
}

/** What a click sends, and nothing beside it. */
const OF_BUTTON =
  /^(?:Continue|Approved\. Testing all areas\.|\[retest:\S+\] Re-test issue "[^"\n]*"(?: at \S+)?)$/;

async function judge(
  runtime: LeadAgent,
  message: ChatMessage & { text: string },
  before: readonly ChatMessage[],
): Promise<void> {
  const { chat, secrets } = runtime;
  const { id, text } = message;
  const told = OF_BUTTON.test(text) ? [] : await read(runtime, text, before);
  const earlier = chat.judgedMessages.get(text)?.accounts ?? [];
  const keptAs = ({ secret, login }: JudgedAccount) =>
    earlier.find(each => each.account && each.secret === secret && each.login === login)?.account;
  const accounts = told.map(account => ({
    ...account,
    account: account.account ?? keptAs(account),
    // One that was right before is no more shown than it was.
    isWrong: account.isWrong === true && !chat.typedSecrets.has(account.secret),
  }));
  chat.judgedMessages.set(text, { id, accounts });
  // A plain word may mean something else elsewhere.
  for (const { secret, isWrong } of accounts) if (!isWrong && isDistinct(secret)) secrets.noteSecret(secret);
  rememberTypedSecrets(runtime, text, true);
  runtime.tellDiagnostics({
    sessionId: runtime.sessionId,
    message: { ...message, text: withoutTypedSecrets(runtime, text) },
  });
}

async function read(
  runtime: LeadAgent,
  text: string,
  before: readonly ChatMessage[],
): Promise<readonly JudgedAccount[]> {
  const { baseDeps, sessionId, model, turn } = runtime;
  const { projectId = '' } = (await baseDeps.chatRepo.getSession(sessionId).catch(() => null)) ?? {};
  const stored = (await baseDeps.secretsService?.listProjectCredentials?.(projectId).catch(() => [])) ?? [];
  const last = lastWordsIn(before);
  // Where a test was stopped by a login, only its card says so, and "dana maple" answers it.
  const results = cardsOf(last, 'findings').map(({ data }) => data.verdict?.rationale);
  return judgedAccountsIn(
    { model, meter: runtime.sessionAuxMeter(), abortSignal: turn.signal },
    {
      text,
      before: {
        user: before.findLast(({ role }) => role === 'user')?.text,
        agent: [...last.map(({ text }) => text), ...results].filter(Boolean).join('\n'),
      },
      earlier: before.map(message => message.text ?? ''),
      stored,
    },
  );
}
