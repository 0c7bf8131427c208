import { type ChatMessage, TURN_ENDED } from '@zorvanta/shared-types';
import { cardNameOf } from './cards.ts';

/** As what a message stands in its chat by itself. */
export type MessageKind = 'request' | 'answer' | 'card' | 'fallbackOffer' | 'ending';

const BY_ACTION: Partial<Record<string, MessageKind>> = {
  assistant_v2_fallback_offered: 'fallbackOffer',
  [TURN_ENDED]: 'ending',
};

/** Nothing for a message that does not stand in the chat by itself. */
export function shownAs(message: ChatMessage): MessageKind | undefined {
  const { role, actionName = '', childAgent, sessionId, runId, text } = message;
  const isOfChild = childAgent || (!runId && sessionId.includes(':child-'));
  if (isOfChild || actionName === 'propose_memory') return undefined;
  if (role === 'user') return 'request';
  if (BY_ACTION[actionName]) return BY_ACTION[actionName];
  if (cardNameOf(message)) return 'card';
  // The system's other messages are steps and notes of the agents.
  return role === 'model' && !isBlankModelText(text) ? 'answer' : undefined;
}

/** True as well for a text of nothing but the model's control tokens. */
export function isBlankModelText(text: string | undefined): boolean {
  const hasTokens = text?.includes('<');
  return !(hasTokens ? text?.replace(/<ctrl\d+>/gi, '') : text)?.trim();
}
