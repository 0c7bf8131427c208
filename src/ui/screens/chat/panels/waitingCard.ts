/*
 * Tells whether a card still waits for the user: it is the latest or the context names its
 * message, unless auto-approved.
 */
import { createContext, useContext } from 'react';
import type { CardProps } from '../../../parts/transcript/transcriptContext.ts';

export const WaitingCardContext = createContext<string | undefined>(undefined);

export function useIsWaiting({ message, isLatest }: CardProps): boolean {
  const waiting = useContext(WaitingCardContext);
  return (isLatest || waiting === message.id) && !message.actionArgs?.autoApproved;
}
