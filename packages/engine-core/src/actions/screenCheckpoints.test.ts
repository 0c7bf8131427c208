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

test('a screen is known by its address and the beginning of its text', () => {
  const keyOf = (url?: string, text?: string) => {
    const screens = checkpoints();
    screens.updateObservationScreenState(url, text);
    return screens.currentObservationScreenKey;
  };
  const beginning = 'x'.repeat(2000);
  expect(keyOf('/a', `${beginning}1`)).toBe(keyOf('/a', `${beginning}2`));
  expect(keyOf('/a', 'one')).not.toBe(keyOf('/a', 'two'));
  expect(keyOf('/a', 'one')).not.toBe(keyOf('/b', 'one'));
  expect(keyOf('', ' ')).toBeNull();
});
