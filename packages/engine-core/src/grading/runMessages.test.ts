/*
 * Checks with bare objects which picture a step is judged by and which messages count for a run.
 * The expected picks depend on the order of the list as well as on the step numbers, so moving an
 * entry changes what a case tests.
 */
import { expect, test } from 'vitest';
import { resolveBaselineMessage, resolveEvidenceMessage, scopeRunMessages } from './runMessages.ts';

const message = (id: string, planStepIndex?: number, hasScreenshot = true) => ({
  id,
  planStepIndex,
  hasScreenshot,
});

test('a step is judged by its last picture, else by the last one before it', () => {
  const messages = [
    message('text', 1, false),
    message('start'),
    message('one', 1),
    message('three', 3),
    message('three again', 3),
    message('back to two', 2),
  ];
  // Step 0 gets nothing because "start" has no step number, and step 4 falls back to the newest
  // picture of step 3.
  const ids = [0, 1, 2, 4].map(step => resolveEvidenceMessage(messages, step)?.id);
  expect(ids).toEqual([undefined, 'one', 'back to two', 'three again']);
  expect(resolveBaselineMessage(messages)?.id).toBe('start');
});

test('messages of other runs are left out, those of no run only count alone', () => {
  const [own, other, unmarked] = [{ runId: 'a' }, { runId: 'b' }, {}];
  expect(scopeRunMessages([own, other, unmarked], 'a')).toEqual({ messages: [own], usedFallback: false });
  expect(scopeRunMessages([other, unmarked], 'a')).toEqual({ messages: [unmarked], usedFallback: true });
  expect(scopeRunMessages([other], 'a')).toEqual({ messages: [], usedFallback: false });
});
