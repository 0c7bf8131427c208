import {
  chatActivityOf,
  llmKeyMissingAtom,
  outgoingOfSessionAtom,
  turnsUnderWayAtom,
  withMessage,
} from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { useMemo } from 'react';

/** A chat as it is at this moment: with the messages that its agent has not taken yet, and with what agents do. */
export function useLiveMessages(sessionId: string, stored: ChatMessage[]) {
  const outgoingOfSession = useAtomValue(outgoingOfSessionAtom);
  const agentActivity = useAtomValue(chatActivityOf(sessionId));
  // Between taking a message and beginning its turn, an agent announces nothing.
  const isInTurn = useAtomValue(turnsUnderWayAtom)[sessionId] !== undefined;
  const needsKey = useAtomValue(llmKeyMissingAtom);

  const outgoing = useMemo(() => outgoingOfSession(sessionId), [outgoingOfSession, sessionId]);
  const messages = useMemo(
    () =>
      outgoing.reduce<ChatMessage[]>(
        (known, message) => withMessage(known, { ...message, role: 'user' }),
        stored,
      ),
    [outgoing, stored],
  );
  // Without a key a message waits for the user, not for an agent.
  const isRunning = agentActivity.isRunning || isInTurn || (outgoing.length > 0 && !needsKey);
  const activity = useMemo(() => ({ ...agentActivity, isRunning }), [agentActivity, isRunning]);
  return { messages, activity };
}
