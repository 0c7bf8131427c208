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

test('filling in a form or reloading the page makes no other screen, a new text does', () => {
  const screens = checkpoints();
  const isNoted = (url: string, ...lines: string[]) => {
    const newTexts = screens.updateObservationScreenState(url, lines.join('\n'));
    const call = { name: 'click_at', args: {} };
    return [screens.maybeBlockForObservationCheckpoint(call, {} as ToolCallContext) === null, newTexts];
  };
  const form = (ref: string) => [
    `- heading "Sign up" [level=1] [ref=${ref}1]`,
    `- textbox "Name" [ref=${ref}2]`,
    `- button "Save" [ref=${ref}3]`,
  ];
  expect(isNoted('/form', ...form('e'))).toEqual([false, []]);
  screens.markObservationCheckpoint();
  const filled = ['- textbox "Name" [active] [ref=e2]:', '  - /placeholder: Ada', '  - text: Quinn'];
  expect(isNoted('/form', ...filled)).toEqual([true, []]);
  expect(isNoted('/form', '- button "Save" [active] [ref=e3]')).toEqual([true, []]);
  expect(isNoted('/form', '')).toEqual([true, []]);
  expect(isNoted('/form', '- alert [ref=e4]: Saved')).toEqual([false, ['Saved']]);
  expect(isNoted('/form', '- text: Saved 3 s ago')).toEqual([false, ['Saved 3 s ago']]);
  expect(isNoted('/form', '- text: Saved 14 s ago'), 'a clock is no answer').toEqual([false, []]);
  expect(isNoted('/', '- heading "Home" [ref=f1e1]')).toEqual([false, ['Home']]);
  expect(isNoted('/form', ...form('f2e')), 'it was noted before').toEqual([
    true,
    ['Sign up', 'Name', 'Save'],
  ]);
});
