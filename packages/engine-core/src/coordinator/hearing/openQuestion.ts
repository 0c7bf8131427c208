import type { ChatMessage } from '@zorvanta/shared-types';
import { isStopReply } from './stopReply.ts';

/** Of the lead agent itself, and not of an agent that it has sent out. */
export const isOwnWord = ({ role, childAgent }: ChatMessage): boolean => role === 'model' && !childAgent;

/** All that it said in its last answer. Behind the model's own words may stand what the engine had to add. */
export function lastWordsIn(messages: readonly ChatMessage[]): ChatMessage[] {
  const until = messages.slice(0, messages.findLastIndex(isOwnWord) + 1);
  return until.slice(until.findLastIndex(({ role }) => role === 'user') + 1).filter(isOwnWord);
}

/** Messages with which the lead agent itself asks for something that its task needs. */
const QUESTIONS = new Set(['ask_user', 'pause_for_url_correction', 'pause_for_device_setup']);

/** What the lead agent asked last, as long as the user has not ended the matter and no agent has worked since. */
export function findOpenQuestion(messages: readonly ChatMessage[]): ChatMessage | undefined {
  const index = messages.findLastIndex(({ role }) => role === 'model');
  const { actionName = '', actionArgs, childAgent } = messages[index] ?? {};
  if (!QUESTIONS.has(actionName) || childAgent || actionArgs?.autoApproved) return undefined;
  // Replies in quick succession interrupt each other, and all of them belong to the question.
  const isClosed = messages
    .slice(index + 1)
    .some(({ text = '', actionName }) => isStopReply(text) || actionName === 'spawn_agent');
  return isClosed ? undefined : messages[index];
}
