/*
 * Runs one chat with each kind of message through `toTranscript` and compares the lines, including
 * which messages leave none.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { toTranscript } from './summaryPrompt.ts';

test('a transcript keeps words and observed facts, and of passwords and other steps the name', () => {
  // The password starts at 9 and is 8 long, which is exactly "kettle77". Among the observations,
  // the null and the number must vanish without harm to their neighbours, and the summary notice
  // must leave no line at all.
  const messages: Partial<ChatMessage>[] = [
    { role: 'user', text: 'Test the cart' },
    { role: 'user', text: 'As ann / kettle77', passwords: [{ start: 9, length: 8, account: 'ann' }] },
    { role: 'system', actionName: 'click_at', text: 'Clicked' },
    { role: 'system', actionName: 'log_observation', text: 'The total is 5' },
    {
      role: 'system',
      actionName: 'log_observation',
      actionArgs: {
        page: '/cart',
        observations: [{ fact: ' Two items ' }, null, { fact: 5 }, { fact: 'No tax' }],
      },
    },
    { role: 'system', actionName: 'log_observation', actionArgs: { facts: ['Old fact'] } },
    { role: 'system', actionName: 'context_summarized', text: 'Chat context summarized' },
    { role: 'model', text: 'The cart works.' },
  ];
  expect(toTranscript(messages as ChatMessage[]).split('\n')).toEqual([
    'User: Test the cart',
    'User: As ann / [project credential "ann"]',
    '[Action: click_at]',
    '[Observation] The total is 5',
    '[Observation] /cart: Two items; No tax',
    '[Observation] Old fact',
    'Assistant: The cart works.',
  ]);
});
