/*
 * Drives the tools for recalling and noting through the explorer of the fixture, whose message
 * list serves both as the history to search and as the place where notes arrive. The first half
 * checks what a recall finds and how much of it is shown. The second follows a noted observation
 * into the turn's checkpoints and the chat, and checks when a screen counts as looked at.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import type { JournalRepo } from '../contracts/services.ts';
import { newExplorer } from './explorer.fixture.ts';

const message = (more: Partial<ChatMessage>): ChatMessage => ({
  id: 'm',
  sessionId: 'chat:child-1',
  role: 'model',
  timestamp: 1,
  ...more,
});

// "Total WRONG" does not stand in the message as one phrase, so it needs the looser match.
// "coupon" occurs only in the arguments of an action.
test.each([
  ['Total WRONG', '[Assistant]: The total in the cart is wrong'],
  ['coupon', '[Action type_text_at]: {"text":"Coupon SAVE10"}'],
  ['ok', 'No matches found for "ok". Try different keywords.'],
])('recalling %j', async (query, expected) => {
  const { messages, answerTo } = newExplorer();
  messages.push(
    message({ text: 'The total in the cart is wrong' }),
    message({ actionName: 'type_text_at', actionArgs: { text: 'Coupon SAVE10' } }),
  );
  expect((await answerTo('recall_history', { query })).results).toMatch(expected);
});

test('a long history is cut, and a journal that cannot be read costs nothing else', async () => {
  // The rejected journal must leave the history lines as the whole result.
  const list = () => Promise.reject(new Error('offline'));
  const { messages, answerTo } = newExplorer({ deps: { journalRepo: { list } as unknown as JournalRepo } });
  for (let n = 1; n <= 12; n++) messages.push(message({ role: 'user', text: `Order ${n}` }));
  const { results } = await answerTo('recall_history', { query: 'order' });
  // The heading counts all 12 matches although only the first 10 are listed.
  expect(String(results).split('\n')).toEqual([
    'Found 12 relevant entries:',
    ...Array.from({ length: 10 }, (_, index) => `[User]: Order ${index + 1}`),
  ]);
});

const fact = { fact: ' Total is 12 € ', purpose: 'include_in_plan' };

test('what the model noted is kept in the form that the report reads', async () => {
  const { runtime, messages, answerTo } = newExplorer();
  // Only the first entry is readable. The others have an unknown purpose, no fact, or are no
  // objects at all, which makes the 4 lost ones. In "replaces" the empty text and the number drop
  // out too.
  const observations = [
    { ...fact, subject: ' cart ', replaces: ['Total is 10 €', '', 7] },
    { fact: 'x', purpose: 'other' },
    { purpose: 'context_only' },
    null,
    'Total is 12 €',
  ];
  const answer = await answerTo('log_observation', { page: ' Cart ', url: 5, observations });
  const instruction = expect.stringContaining('4 of the observations were NOT kept');
  expect(answer).toEqual({ status: 'logged', decision: 'capture', factCount: 1, instruction });
  // The url is missing because 5 is not text.
  const noted = {
    page: 'Cart',
    observations: [
      { fact: 'Total is 12 €', purpose: 'include_in_plan', subject: 'cart', replaces: ['Total is 10 €'] },
    ],
  };
  expect(runtime.turn.loggedObservationCheckpoints).toEqual([noted]);
  expect(messages).toMatchObject([
    { role: 'system', text: 'Cart: Total is 12 €', actionArgs: { decision: 'capture', ...noted } },
  ]);
});

test('a look counts also when there was nothing to note, but not when the notes were lost', async () => {
  const { runtime, messages, answerTo } = newExplorer();
  const { checkpointedObservationScreenKeys: noted } = runtime.screenCheckpoints;
  // Three ways to lose notes: no list, a text in its place, and a purpose that is not known.
  for (const unreadable of [undefined, 'Total is 12 €', [{ fact: 'Total is 12 €', purpose: 'plan' }]]) {
    const lost = await answerTo('log_observation', { decision: 'capture', observations: unreadable });
    expect(lost.error).toContain('Nothing was noted');
  }
  // Were the screen marked here, the agent could leave it believing its facts were kept.
  expect(noted.size).toBe(0);
  // With "none" the fact sent along is ignored, yet the screen is marked as looked at.
  const answer = await answerTo('log_observation', { decision: 'none', observations: [fact] });
  expect(answer).toMatchObject({ decision: 'none', factCount: 0 });
  expect(noted.size).toBe(1);
  // Neither a place nor a fact was given, so the report has nothing to read.
  expect(runtime.turn.loggedObservationCheckpoints).toEqual([]);
  expect(messages[0]?.text).toBe('no durable observations');
});
