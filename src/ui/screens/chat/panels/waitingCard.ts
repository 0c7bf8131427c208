import { shownAs, wishOf } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { createContext, useContext } from 'react';
import type { CardProps } from '../../../parts/transcript/transcriptContext.ts';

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

export const WaitingCardContext = createContext<string | undefined>(undefined);

export function useIsWaiting({ message, isLatest }: CardProps): boolean {
  const waiting = useContext(WaitingCardContext);
  return (isLatest || waiting === message.id) && !message.actionArgs?.autoApproved;
}
