/*
 * Checks how a run of frameless pictures is counted and that the thrown error keeps its details
 * when only its text is passed on.
 */
import { expect, test } from 'vitest';
import { recoverBrowserUnobservableError } from '../../errors/blockErrors.ts';
import { SessionView } from './sessionView.ts';

test('gives up on a browser that draws nothing three times in a row', () => {
  const view = new SessionView();
  const miss = () => view.noteFramelessPicture('https://shop.test/');
  miss();
  miss();
  // Sets the count back; without it the very next miss would throw outside the try.
  view.notePicture();
  miss();
  miss();
  const error = (() => {
    try {
      return miss();
    } catch (thrown) {
      // Only its text reaches the agents.
      return recoverBrowserUnobservableError(new Error(`invoke: ${thrown}`));
    }
  })();
  expect(error).toMatchObject({ url: 'https://shop.test/', consecutiveCaptures: 3 });
});
