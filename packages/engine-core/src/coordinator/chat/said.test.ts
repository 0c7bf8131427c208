/*
 * Checks that a reply is tied to the lead agent's question, even when a system line stands between
 * the two.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { withQuestion } from './said.ts';

test('what an agent has done is no question that the user replies to', () => {
  const line = (role: ChatMessage['role'], text: string): ChatMessage => ({
    id: text,
    sessionId: 's',
    role,
    text,
    timestamp: 1,
  });
  // The report has a question mark in its address, so the mark alone would make it a question; its
  // role rules it out.
  const [report, offer] = ['Explorer completed (2s): /search?q=mug works.', 'Shall I test the cart next?'];
  const replyTo = (...lines: ChatMessage[]) => withQuestion('No, the profile page', lines).repliesTo;
  expect(replyTo(line('user', 'Test the search'), line('system', report))).toBeUndefined();
  expect(replyTo(line('model', offer), line('system', report))).toBe(offer);
});
