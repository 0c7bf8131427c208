import type { ChatMessage } from '@zorvanta/shared-types';
import { isStopReply } from './stopReply.ts';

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
