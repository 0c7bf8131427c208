import type { ChatMessage } from '@zorvanta/shared-types';
import type { CoordinatorTurn } from '../turn.ts';
import { isStopReply } from './stopReply.ts';

/** The replies that the agent's own notices ask for. The whole message, so that a mere mention lets nothing through. */
const GO_ON = /^(?:(?:continue|proceed|resume)(?: anyway)?|override|(?:test|run|go|do)(?: it)? anyway)$/;

export const asksToGoOn = (text: string): boolean =>
  GO_ON.test(text.toLowerCase().replace(/^[\s"“]+|[\s.!"”]+$/g, ''));

/** What "continue" is about: the journal keeps it, and the findings answer it. */
export function lastRequest({ messages }: Pick<CoordinatorTurn, 'messages'>): string | undefined {
  // "How far are you?" was answered beside the work, and is not what the work was about.
  const asides = new Set(messages.map(({ actionArgs }) => actionArgs?.answersAside));
  const isRequest = ({ role, text = '', timestamp }: ChatMessage) =>
    role === 'user' && !asksToGoOn(text) && !isStopReply(text) && !asides.has(timestamp);
  return messages.findLast(isRequest)?.text;
}
