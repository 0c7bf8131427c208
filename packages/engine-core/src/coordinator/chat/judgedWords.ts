// Passwords in the messages of a chat, which a model tells before anybody else reads them.
import type { ChatMessage } from '@zorvanta/shared-types';
import { type Judgement, judgeWords, wordsToJudge } from '../../accounts/judgedWords.ts';
import { type JudgedAccount, speaksOfAccount } from '../../accounts/typedAccounts.ts';
import { messageOf } from '../../errors/errorText.ts';
import { within } from '../../ground/abort.ts';
import type { ChatState } from '../chatState.ts';
import type { LeadAgent } from '../lead.ts';
import {
  accountsByRules,
  captureChatProvidedCredentials,
  letGo,
  questionAtEndOf,
  rememberTypedSecrets,
  withoutTypedSecrets,
} from './typedCredentials.ts';
import { holdBack, overlap } from './unreadWords.ts';

/** A question stands right before its answer, but for what agents did meanwhile. */
const REACH = 50;

/** Of a part of the chat: a bare answer says only behind its question what it is. Never fails. */
export async function rememberTypedIn(runtime: LeadAgent, messages: readonly ChatMessage[]): Promise<void> {
  const { judgedMessages, newRequests } = runtime.chat;
  for (const [index, message] of messages.entries()) {
    const { id, role, text, passwords } = message;
    if (role !== 'user' || !text) continue;
    const before = messages.slice(Math.max(0, index - REACH), index);
    if (passwords && !judgedMessages.has(text)) {
      const accounts = passwords.map(({ start, length, ...kept }) => ({
        ...UNKNOWN,
        ...kept,
        start,
        secret: text.slice(start, start + length),
      }));
      judgedMessages.set(text, { id, accounts });
    }
    if ([...newRequests].some(request => request.text === text)) await judgeOnce(runtime, message, before);
    rememberTypedSecrets(runtime, text, questionAtEndOf(before));
  }
}

/** Of a message that has just come. */
export async function tellsSecret(runtime: LeadAgent, text: string): Promise<boolean> {
  // Whoever reads the chat learns what its words are.
  await runtime.baseDeps.chatRepo.listMessages(runtime.sessionId, { withOutlines: false, newest: REACH });
  return withoutTypedSecrets(runtime, text) !== text;
}

const UNKNOWN = { isKey: false, isGuess: false, isWrong: false, isValid: false };

const judging = new WeakMap<ChatState, Map<string, Promise<void>>>();

function judgeOnce(runtime: LeadAgent, message: ChatMessage, before: readonly ChatMessage[]): Promise<void> {
  const known = judging.get(runtime.chat) ?? new Map<string, Promise<void>>();
  judging.set(runtime.chat, known);
  const judged = known.get(message.id) ?? judge(runtime, message, before);
  known.set(message.id, judged);
  return judged;
}

async function judge(
  runtime: LeadAgent,
  { id, text = '' }: ChatMessage,
  before: readonly ChatMessage[],
): Promise<void> {
  const { chat, baseDeps, sessionId } = runtime;
  const { projectId = '' } = (await baseDeps.chatRepo.getSession(sessionId).catch(() => null)) ?? {};
  const stored = (await baseDeps.secretsService?.listProjectCredentials?.(projectId).catch(() => [])) ?? [];
  const lastOf = (wanted: ChatMessage['role']) =>
    before.findLast(({ role, childAgent }) => role === wanted && !childAgent)?.text ?? '';
  const question = questionAtEndOf(before);
  // Some agents ask in the middle of what they tell.
  const said = lastOf('model');
  const asked = question || (said.includes('?') ? said.slice(-MOST_CHARS_OF_QUESTION) : '');
  const asker = {
    model: runtime.model,
    meter: runtime.sessionAuxMeter(),
    onFailure(error: unknown) {
      const details = { error: messageOf(error) };
      runtime.log('warn', 'CoordinatorRuntime', 'Nobody could tell what the words of a message are', details);
    },
  };
  const matter = wordsToJudge({
    text,
    question: asked,
    before: {
      user: withoutTypedSecrets(runtime, lastOf('user')),
      agent: withoutTypedSecrets(runtime, said),
    },
    goesOn: chat.typedSecrets.size > 0 || [lastOf('user'), said].some(speaksOfAccount),
    earlier: before.map(message => message.text ?? ''),
    stored,
  });
  if (!matter) return;
  const keep = (judgement: Judgement) => keepJudged(runtime, { id, text, question }, judgement);
  const judging = judgeWords(asker, matter);
  const inTime = await within(PATIENCE_MS, judging);
  if (inTime) return keep(inTime);
  const plain = undoubtedIn(text);
  chat.judgedMessages.set(text, {
    id,
    accounts: inOrder([...plain, ...holdBack(runtime, matter.words, plain)]),
    isOpen: true,
  });
  judging
    .then(async late => {
      keep(late);
      await captureChatProvidedCredentials(runtime, { projectId }, text);
    })
    // The user has stopped the turn meanwhile.
    .catch(() => {});
}
const MOST_CHARS_OF_QUESTION = 300;
/** Then the work begins, with names in the place of the words. What is told later counts from there on. */
const PATIENCE_MS = 10_000;

function keepJudged(
  runtime: LeadAgent,
  { id, text, question }: { id: string; text: string; question: string },
  { accounts, told, unread }: Judgement,
): void {
  const { chat } = runtime;
  // One that was right before is no more shown than it was.
  const judged = accounts.map(account => ({
    ...account,
    isWrong: account.isWrong && !chat.typedSecrets.has(account.secret),
  }));
  for (const { secret } of told) letGo(runtime, secret);
  // A hasty model takes a password for a name. Where the rules have no doubt, that tells it to nobody.
  const read = told.length > 0 ? undoubtedIn(text) : accountsByRules(text, question);
  const known = [...judged, ...read.filter(account => !judged.some(other => overlap(account, other)))];
  chat.judgedMessages.set(text, { id, accounts: inOrder([...known, ...holdBack(runtime, unread, known)]) });
}

/** Not in the bare answer to a question: that may be any word. */
const undoubtedIn = (text: string): JudgedAccount[] =>
  accountsByRules(text).filter(({ isGuess }) => !isGuess);

const inOrder = (accounts: readonly JudgedAccount[]): JudgedAccount[] =>
  accounts.toSorted((one, other) => one.start - other.start);
