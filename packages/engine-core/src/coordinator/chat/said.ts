// What the user has said, with the questions that they answer, and what the lead agent has.
import type { ChatMessage } from '@zorvanta/shared-types';
import type { Said } from '../turn.ts';

/** Whoever writes more says by themselves what it is about. */
const LONGEST_REPLY = 100;
/** Questions stand at the end. */
const LONGEST_QUESTION = 600;

/** `place` is that of the text among the messages: behind all of them, if it is new. */
export function withQuestion(text: string, messages: readonly ChatMessage[], place = messages.length): Said {
  const previous = messages.slice(0, place).findLastIndex(({ role }) => role === 'user');
  const question = messages
    .slice(previous + 1, place)
    .findLast(asks)
    ?.text?.slice(-LONGEST_QUESTION);
  return { text, ...(question && text.length <= LONGEST_REPLY && { repliesTo: question }) };
}

const asks = (message: ChatMessage): boolean =>
  isOwnWord(message) && (message.actionName === 'ask_user' || /[?？؟]/.test(message.text ?? ''));

/**
 * What stands in the chat last, if it is a question: only that can a bare "cancel" answer. Once the user has written on, or an
 * agent has gone out, it ends their work, whatever was said beside that.
 */
export function askedJustNow(messages: readonly ChatMessage[]): string {
  const last = messages.findLast(message => {
    const { role, actionName, actionArgs } = message;
    const isQuestion = !actionArgs?.answersAside && asks(message);
    return role === 'user' || actionName === 'spawn_agent' || isQuestion;
  });
  return last && isOwnWord(last) ? wordsOf(last) : '';
}

/** The user's own messages, the oldest first. */
export const saidIn = (messages: readonly ChatMessage[]): (ChatMessage & Said)[] =>
  messages.flatMap((message, place) =>
    message.role === 'user' ? { ...message, ...withQuestion(message.text ?? '', messages, place) } : [],
  );

/** With what it offers. A card tells its content elsewhere, and its text is only the title. */
export function wordsOf({ text, actionName, actionArgs }: ChatMessage): string {
  if (!text || actionName === 'present_checkpoint') return '';
  const options = actionArgs?.options;
  return [text, ...(Array.isArray(options) ? options : [])].join('\n');
}

export const tell = ({ text, repliesTo }: Said): string =>
  repliesTo ? `(asked: "${repliesTo}") ${text}` : text;

/** Of the lead agent itself, and not of an agent that it has sent out. */
export const isOwnWord = ({ role, childAgent }: ChatMessage): boolean => role === 'model' && !childAgent;

/** All that it said in its last answer. Behind the model's own words may stand what the engine had to add. */
export function lastWordsIn(messages: readonly ChatMessage[]): ChatMessage[] {
  const until = messages.slice(0, messages.findLastIndex(isOwnWord) + 1);
  return until.slice(until.findLastIndex(({ role }) => role === 'user') + 1).filter(isOwnWord);
}
