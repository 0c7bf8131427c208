/*
 * Checks that tag and role are compared regardless of case, and that an empty or undefined target
 * is refused without throwing.
 */
import { expect, test } from 'vitest';
import { isInteractiveClickTarget } from './loopBlockAttribution.ts';

test.each([
  [{ tag: 'BUTTON', role: '' }, true],
  [{ tag: 'div', role: 'MenuItem' }, true],
  [{ tag: 'div', role: 'presentation' }, false],
  [{}, false],
  [undefined, false],
])('%j is made for clicking: %s', (target, interactive) => {
  expect(isInteractiveClickTarget(target)).toBe(interactive);
});
