// Which messages of an agent wait for the user.
import type { ChatMessage } from '@zorvanta/shared-types';
import { wishOf } from './cards.ts';
import { shownAs } from './messageKinds.ts';

const WAITING: ReadonlySet<string> = new Set([
  'pause_for_url_correction',
  'pause_for_device_setup',
  'assistant_v2_fallback_offered',
  // One without a card here comes from an engine elsewhere, which may be newer.
  'present_checkpoint',
]);

/** An agent on its own has answered itself. */
export function needsUser(message: ChatMessage): boolean {
  const { actionName = '', actionArgs } = message;
  if (actionArgs?.autoApproved === true) return false;
  const wish = wishOf(message);
  return wish ? ['approval', 'answer', 'help'].includes(wish) : WAITING.has(actionName);
}

/**
 * The scope or the plans that wait for the user's approval. Whoever asks something about them first still finds their
 * choice there: only the approval, agents at work or another card settle it.
 */
export function findWaitingCard(messages: readonly ChatMessage[]): string | undefined {
  const latest = messages.findLast(message => {
    const kind = shownAs(message);
    if (kind === 'request') return /^\s*approved\b/i.test(message.text ?? '');
    return message.actionName === 'spawn_agent' || (kind === 'card' && !isTalk(message));
  });
  return latest && wishOf(latest) === 'approval' ? latest.id : undefined;
}

/** The agent may ask back, too. */
const isTalk = (message: ChatMessage): boolean => ['notice', 'answer'].includes(wishOf(message) ?? '');

/** Whether the next message may be the reply that the agent needs to go on. */
export function waitsForReply(messages: readonly ChatMessage[]): boolean {
  const card = findWaitingCard(messages);
  const latest = messages.findLast(
    message => !message.childAgent && (message.role === 'user' || needsUser(message)),
  );
  return [messages.find(({ id }) => id === card), latest].some(message => message && needsUser(message));
}
