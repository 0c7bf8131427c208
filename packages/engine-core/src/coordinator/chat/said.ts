// What the user has said, with the questions that they answer.
import type { ChatMessage } from '@zorvanta/shared-types';
import type { Said } from '../turn.ts';

/** Whoever writes more says by themselves what it is about. */
const LONGEST_REPLY = 30;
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

const asks = ({ childAgent, actionName, text = '' }: ChatMessage): boolean =>
  !childAgent && (actionName === 'ask_user' || /[?？؟]/.test(text));

/** The user's own messages, the oldest first. */
export const saidIn = (messages: readonly ChatMessage[]): (ChatMessage & Said)[] =>
  messages.flatMap((message, place) =>
    message.role === 'user' ? { ...message, ...withQuestion(message.text ?? '', messages, place) } : [],
  );

export const tell = ({ text, repliesTo }: Said): string =>
  repliesTo ? `(asked: "${repliesTo}") ${text}` : text;
