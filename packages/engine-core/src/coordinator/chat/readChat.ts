import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import type { LeadAgent } from '../lead.ts';
import type { Said } from '../turn.ts';
import { withJudgedWords } from './judgedWords.ts';
import { saidIn } from './said.ts';
import {
  captureChatProvidedCredentials,
  hideTypedSecrets,
  rememberStoredSecrets,
  withoutTypedSecrets,
} from './typedCredentials.ts';

/** What is stored of the chat, read once a turn: its cards hold what the user has decided since. */
export async function readChat(runtime: LeadAgent, given: ChatSession): Promise<ChatSession> {
  const { sessionId, turn, chat, baseDeps } = runtime;
  const [stored, newest] = await Promise.all([baseDeps.chatRepo.getSession(sessionId), readNewest(runtime)]);
  // Nobody's question is answered by the word that a note is kept, or is not any more.
  const talk = newest.filter(({ actionArgs }) => !actionArgs?.keptNote && !actionArgs?.forgottenNote);
  // While the model reads the new message
  const others = Promise.all([
    baseDeps.memoryRepo.list(given.projectId).catch(() => []),
    // It may tell of a password that nobody had typed by then.
    baseDeps.journalRepo?.list(given.projectId).catch(() => []),
  ]);
  const messages = await withJudgedWords(runtime, talk);
  const { messageAt = Number.POSITIVE_INFINITY } = turn;
  // Only the user's own messages all have different times.
  const earlier = messages.filter(
    ({ role, timestamp }) => timestamp < messageAt || (timestamp === messageAt && role !== 'user'),
  );
  for (const text of [...chat.unstoredAccounts]) {
    chat.unstoredAccounts.delete(text);
    await captureChatProvidedCredentials(runtime, given, text);
  }
  chat.userMessages = await readUserMessages(runtime, earlier, messages.length < FEWEST_TO_READ);
  const [notes, journal] = await others;
  const texts = [...chat.userMessages, ...notes].flatMap(({ text }) => text || []);
  texts.push(...(journal ?? []).map(entry => JSON.stringify(entry)));
  await rememberStoredSecrets(runtime, given.projectId, texts);
  for (const entry of runtime.conversationTrace) Object.assign(entry, hideTypedSecrets(runtime, entry));
  turn.messages = earlier.map(message =>
    message.text ? { ...message, text: withoutTypedSecrets(runtime, message.text) } : message,
  );
  turn.notes = notes
    .filter(({ source }) => source === 'user')
    .map(({ text }) => withoutTypedSecrets(runtime, text));
  turn.userTexts = chat.userMessages.map(({ text, repliesTo = '' }) => ({
    text: withoutTypedSecrets(runtime, text),
    ...(repliesTo && { repliesTo: withoutTypedSecrets(runtime, repliesTo) }),
  }));
  return stored ?? given;
}

/** What the user has forbidden holds however long ago that was. The whole chat is read for it once. */
async function readUserMessages(
  { sessionId, baseDeps, chat }: LeadAgent,
  newest: readonly ChatMessage[],
  isWhole: boolean,
): Promise<(ChatMessage & Said)[]> {
  const begin = newest[0]?.timestamp ?? 0;
  const known =
    chat.userMessages ??
    (isWhole ? [] : saidIn(await baseDeps.chatRepo.listMessages(sessionId, { withOutlines: false })));
  return [...known.filter(({ timestamp }) => timestamp < begin), ...saidIn(newest)];
}

const FEWEST_TO_READ = 100;
/** Of the user and the lead agent: one child alone writes hundreds of steps between two cards. */
const ENOUGH_TO_LOOK_BACK = 40;

async function readNewest({ sessionId, baseDeps, chat }: LeadAgent): Promise<ChatMessage[]> {
  for (let newest = chat.messagesToRead; ; ) {
    const messages = await baseDeps.chatRepo.listMessages(sessionId, { withOutlines: false, newest });
    const own = messages.filter(({ childAgent }) => !childAgent).length;
    if (messages.length < newest) return messages;
    // If the rest of the chat is like these, with some to spare.
    const likely = Math.ceil((1.25 * ENOUGH_TO_LOOK_BACK * newest) / Math.max(own, 1));
    if (own >= ENOUGH_TO_LOOK_BACK) {
      chat.messagesToRead = Math.max(likely, FEWEST_TO_READ);
      return messages;
    }
    newest = Math.min(Math.max(likely, newest * 2), newest * 8);
  }
}
