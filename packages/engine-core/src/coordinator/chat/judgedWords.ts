// Passwords in what the user has just written. A model tells which of its words are some before anybody else reads them.
import type { ChatMessage } from '@zorvanta/shared-types';
import { hiddenWord, judgedAccountsIn } from '../../accounts/judgedWords.ts';
import { speaksOfAccount } from '../../accounts/plainText.ts';
import { possibleSecretsIn } from '../../accounts/possibleSecrets.ts';
import type { JudgedAccount } from '../../accounts/typedAccounts.ts';
import type { JudgedMessage } from '../chatState.ts';
import type { LeadAgent } from '../lead.ts';
import { lastWordsIn } from './said.ts';
import { questionAtEndOf, rememberTypedSecrets, withoutTypedSecrets } from './typedCredentials.ts';

/** A question stands right before its answer, but for what agents did meanwhile. */
const REACH = 50;

/** Of a part of the chat: a bare answer says only behind its question what it is. */
export function rememberTypedIn({ chat, sessionId }: LeadAgent, messages: readonly ChatMessage[]): void {
  const { judgedMessages, newRequests, userMessages } = chat;
  // The application may have been closed before anybody could tell what the user wrote last. Then a note of that, which has
  // no text, stands behind it.
  const isUnanswered = (index: number) =>
    userMessages === undefined &&
    messages.slice(index).every(({ role, childAgent, text }) => role === 'user' || childAgent || !text);
  for (const [index, message] of messages.entries()) {
    const { id, role, text, passwords } = message;
    if (role !== 'user' || !text) continue;
    const judged = judgedMessages.get(text);
    if (passwords && !judged)
      judgedMessages.set(text, { id, accounts: accountsAt(text, passwords), toldBy: 'model' });
    const isNew = isUnanswered(index) || [...newRequests].some(({ messageId }) => messageId === id);
    const isOwn = message.sessionId === sessionId;
    const question = questionAtEndOf(messages.slice(Math.max(0, index - REACH), index));
    // The same words may mean something else by now.
    if (isOwn && isNew && !passwords && judged?.id !== id)
      judgedMessages.set(text, {
        id,
        accounts: judged?.accounts ?? hiddenWordsIn(text),
        toldBy: 'nobody',
      });
    if (judgedMessages.get(text)?.toldBy !== 'nobody') rememberTypedSecrets({ chat }, text, question);
  }
}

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

/** Agents at work may read it meanwhile. */
const hiddenWordsIn = (text: string): JudgedMessage['accounts'] =>
  possibleSecretsIn(text, { isAboutAccount: true }).map(hiddenWord);

/**
 * The same messages, after a model has told what the words of the new ones are. Whoever works on them waits for it as for any
 * other answer of the model, and fails with it.
 */
export async function withJudgedWords(
  runtime: LeadAgent,
  messages: readonly ChatMessage[],
): Promise<ChatMessage[]> {
  const { judgedMessages, newRequests, unstoredAccounts } = runtime.chat;
  const judged = [...messages];
  for (const [index, message] of messages.entries()) {
    const [text, state] = [...judgedMessages].find(([, { id }]) => id === message.id) ?? [];
    if (text === undefined || state?.toldBy !== 'nobody') continue;
    const before = judged.slice(Math.max(0, index - REACH), index);
    state.telling ??= judge(runtime, { id: message.id, text }, before).finally(() => {
      state.telling = undefined;
    });
    await state.telling;
    // The agent that was to take it up is gone with an earlier window.
    if (![...newRequests].some(({ messageId }) => messageId === message.id)) unstoredAccounts.add(text);
    judged[index] = { ...message, text: withoutTypedSecrets(runtime, text) };
  }
  return judged;
}

/** Of a message that has just come. */
export async function tellsSecret(runtime: LeadAgent, text: string): Promise<boolean> {
  const { chatRepo } = runtime.baseDeps;
  const newest = await chatRepo.listMessages(runtime.sessionId, { withOutlines: false, newest: REACH });
  await withJudgedWords(runtime, newest);
  return withoutTypedSecrets(runtime, text) !== text;
}

async function judge(
  runtime: LeadAgent,
  { id, text }: { id: string; text: string },
  before: readonly ChatMessage[],
): Promise<void> {
  const { chat, baseDeps, sessionId, model, turn } = runtime;
  const { projectId = '' } = (await baseDeps.chatRepo.getSession(sessionId).catch(() => null)) ?? {};
  const stored = (await baseDeps.secretsService?.listProjectCredentials?.(projectId).catch(() => [])) ?? [];
  const user = before.findLast(({ role }) => role === 'user')?.text ?? '';
  const answer = lastWordsIn(before).map(({ text = '' }) => text);
  const agent = answer.filter(Boolean).join('\n');
  // Behind a result stands the next task.
  const last = answer.at(-1) ?? '';
  const question = questionAtEndOf(before);
  // Some agents ask in the middle of what they tell.
  const asked = question || (last.includes('?') ? last.slice(-MOST_CHARS_OF_QUESTION) : '');
  const told = await judgedAccountsIn(
    { model, meter: runtime.sessionAuxMeter(), abortSignal: turn.signal },
    {
      text,
      question: asked,
      before: { user, agent },
      goesOn: chat.typedSecrets.size > 0 || [user, agent].some(speaksOfAccount),
      followsAccount: speaksOfAccount(last),
      known: [...chat.typedSecrets.keys()],
      earlier: before.map(message => message.text ?? ''),
      stored,
    },
  );
  const earlier = chat.judgedMessages.get(text)?.accounts ?? [];
  const keptAs = ({ secret, login }: JudgedAccount) =>
    earlier.find(each => each.account && each.secret === secret && each.login === login)?.account;
  // One that was right before is no more shown than it was.
  const accounts = told?.map(account => ({
    ...account,
    account: account.account ?? keptAs(account),
    isWrong: account.isWrong === true && !chat.typedSecrets.has(account.secret),
  }));
  chat.judgedMessages.set(
    text,
    accounts ? { id, accounts, toldBy: 'model' } : { id, accounts: [], toldBy: 'rules' },
  );
  rememberTypedSecrets(runtime, text, question);
}
const MOST_CHARS_OF_QUESTION = 300;
