/*
 * Checks that advice meant for the model is cut from wait errors before people read them, and that
 * nothing is shown when internal terms remain.
 */
import { expect, test } from 'vitest';
import {
  clientWaitFailureEvidence,
  stripWaitToolCoaching,
  WAIT_NOT_FOUND_COACHING,
  waitCanvasNotVisibleError,
  waitNotFoundError,
} from './waitToolCoaching.ts';

test('people read only the fact of a failed wait', () => {
  const error = waitNotFoundError('Order placed', 10);
  // Proves that the advice was there at first, so the next check shows a removal.
  expect(error).toContain(WAIT_NOT_FOUND_COACHING);
  expect(clientWaitFailureEvidence(error)).toBe('Text "Order placed" not found within 10s.');
});

test.each([
  [
    'a text on a canvas',
    waitCanvasNotVisibleError('Say "hi"\nnow'),
    'The text "Say "hi"\nnow" was not found in the page\'s readable content.',
  ],
  ['a tool name', 'wait_for_text gave up', undefined],
  ['an internal term', 'The Oracle disagrees', undefined],
  ['nothing but coaching', WAIT_NOT_FOUND_COACHING, undefined],
  ['no error', undefined, undefined],
])('evidence from %s', (_, error, evidence) => {
  expect(clientWaitFailureEvidence(error)).toBe(evidence);
});

test('coaching inside a text leaves no gap', () => {
  // Removing both copies leaves several spaces before the comma; they shrink to one, which then
  // goes because punctuation follows.
  const error = `Not found ${WAIT_NOT_FOUND_COACHING} ${WAIT_NOT_FOUND_COACHING} , then blocked .`;
  expect(stripWaitToolCoaching(error)).toBe('Not found, then blocked.');
});
