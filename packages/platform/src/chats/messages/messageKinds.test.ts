/*
 * Runs missing text, a bare token and a token after a word through the blank check.
 */
import { expect, test } from 'vitest';
import { isBlankModelText } from './messageKinds.ts';

test('control tokens alone are no text', () => {
  expect([undefined, ' <CTRL46> ', 'a <ctrl46>'].map(isBlankModelText)).toEqual([true, true, false]);
});
