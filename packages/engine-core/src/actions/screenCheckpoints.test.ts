/*
 * Checks which actions count as leading to another screen, and when ScreenCheckpoints refuses an
 * action or owes a reminder. The second test walks one instance through a single long story, so
 * each expectation depends on the count that the calls before it have left behind.
 */
import { expect, test } from 'vitest';
import type { ToolCallContext } from '../contracts/loop.ts';
import { ScreenCheckpoints } from './screenCheckpoints.ts';

const checkpoints = () => new ScreenCheckpoints({ isObservationCheckpointEnabled: () => true });

test.each([
  ['mobile_press_button', { button: 'back' }, true],
  ['mobile_press_button', { button: 'ENTER' }, false],
  ['mobile_tap', {}, true],
  ['mobile_swipe', {}, false],
  ['navigate', {}, true],
])('on a phone, %s %o leads to another screen: %s', (name, args, leadsAway) => {
  const context = { isMobile: true } as ToolCallContext;
  expect(checkpoints().isObservationStateChangingAction({ name, args }, context)).toBe(leadsAway);
});

test('an agent is reminded after 25 actions without a note, and never where it has noted something', () => {
  const screens = checkpoints();
  const isRefused = (callIndex = 0, ...others: string[]) => {
    const calls = ['click_at', ...others].map(name => ({ name, args: {} }));
    const context = { calls, callIndex } as unknown as ToolCallContext;
    return screens.maybeBlockForObservationCheckpoint(calls[0]!, context) !== null;
  };
  // Each call of isRefused counts as one more action, so asking also moves the counter on.
  const refusals = (times: number) => Array.from({ length: times }, () => isRefused()).filter(Boolean).length;
  screens.updateObservationScreenState('https://shop.test/cart?step=1');
  expect(refusals(25)).toBe(0);
  expect(isRefused(3), 'in the middle of an answer').toBe(false);
  // The action in the middle of an answer has counted too, so the 27th is refused. That sets the
  // count to zero, and the next one passes as the first.
  expect([isRefused(), isRefused()]).toEqual([true, false]);
  expect(refusals(24)).toBe(0);
  expect(isRefused(0, 'log_observation'), 'a note comes along').toBe(false);

  expect(refusals(25)).toBe(0);
  // With a second call in the answer nothing is refused; the reminder is owed instead, and taking
  // it clears it.
  expect([isRefused(0, 'type_text_at'), screens.takeReminder(), screens.takeReminder()]).toEqual([
    false,
    expect.stringContaining('log_observation'),
    undefined,
  ]);

  screens.markObservationCheckpoint();
  // Another query leaves the page the same, so the note still holds for it.
  screens.updateObservationScreenState('https://shop.test/cart?step=2');
  expect(refusals(60)).toBe(0);
  screens.updateObservationScreenState('https://shop.test/orders');
  // Refused at the 26th and the 52nd action, since each refusal starts the count again.
  expect(refusals(60)).toBe(2);
});
