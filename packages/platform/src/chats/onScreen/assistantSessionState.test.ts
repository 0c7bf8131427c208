/*
 * Folds an agent's message and then the stored list through the reducer, and checks that the
 * result is sorted and holds no message twice.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { assistantSessionReducer, initialSessionState } from './assistantSessionState.ts';

const message = (id: string, timestamp: number, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  sessionId: 's1',
  role: 'system',
  timestamp,
  ...fields,
});

test('what the agent says while the stored messages are being read stays, in order and once', () => {
  const added = message('b', 2, { role: 'model', text: 'new', hasScreenshot: true });
  const heard = assistantSessionReducer(initialSessionState(), {
    type: 'message:added',
    event: { sessionId: 's1', message: added },
  });
  // The stored list comes unsorted and with another copy of `b`. It is sorted first and the heard
  // messages are folded over it, so the heard `b` wins. `a` and `b` share timestamp 2, so time
  // alone does not settle their order.
  const { messages } = assistantSessionReducer(heard, {
    type: 'messages-loaded',
    messages: [message('c', 3), message('b', 2, { hasScreenshot: false }), message('a', 2)],
  });
  expect(messages.map(({ id }) => id)).toEqual(['a', 'b', 'c']);
  expect(messages[1]).toEqual(added);
});
