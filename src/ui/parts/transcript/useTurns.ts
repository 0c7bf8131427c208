import type { ChatMessage } from '@zorvanta/shared-types';
import { useState } from 'react';
import { type ChatTurn, readTurns } from './chatTurns.ts';

/** The turns of a chat. What has not changed since the last time stays the same object. */
export function useTurns(messages: readonly ChatMessage[]): readonly ChatTurn[] {
  const [known, setKnown] = useState(() => ({ messages, turns: readTurns(messages) }));
  if (known.messages === messages) return known.turns;
  const turns = readTurns(messages, known.turns);
  setKnown({ messages, turns });
  return turns;
}
