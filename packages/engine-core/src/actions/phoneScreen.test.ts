import { expect, test } from 'vitest';
import type { ScreenElement } from '../contracts/mobileService.ts';
import { PhoneScreen } from './phoneScreen.ts';

const size = { width: 100, height: 200 };
const at = (y: number, height = 10) => ({ x: 0, y, width: 100, height });
const text = (words: string, y: number): ScreenElement => ({
  type: 'widget.TextView',
  text: words,
  rect: at(y),
});
const field = (value: string, y: number): ScreenElement => ({
  ...{ type: 'android.widget.EditText', label: 'Note', text: value, focused: true, rect: at(y) },
});
const look = (screen: PhoneScreen, elements: ScreenElement[], swiped?: string, picture = 'P') =>
  screen.show({ elements, picture, size, swiped });

test('a screen reads like a page, in the words of Android and of iOS', () => {
  const shown = look(new PhoneScreen(), [
    { type: 'android.webkit.WebView', text: 'Title', rect: at(0, 200) },
    text('Total\n€57.00', 0),
    field('Two', 10),
    { type: 'android.widget.CheckBox', text: 'Gift', checked: true, rect: at(20) },
    { type: 'Switch', label: 'News', value: '1', rect: at(30) },
    { type: 'XCUIElementTypeButton', label: 'Pay', name: 'Pay', enabled: false, rect: at(40) },
    { type: 'android.view.ViewGroup', clickable: true, rect: at(50) },
    { type: 'android.view.View', label: 'Help', clickable: true, rect: at(50) },
  ]);
  expect(shown.snapshotKind).toBe('full');
  expect(shown.aiSnapshot!.split('\n')).toEqual([
    '- text: Total €57.00',
    '- textbox "Note": Two',
    '- checkbox "Gift" [checked]',
    '- switch "News" [checked]',
    '- button "Pay" [disabled]',
    '- button "Help"',
  ]);
});

test('what was scrolled out of view is still on the page, until something else happens', () => {
  const screen = new PhoneScreen();
  const bar = text('Menu', 190);
  look(screen, [text('Milk', 0), text('Bread', 50), bar]);
  const scrolled = look(screen, [text('Bread', 0), text('Tea', 50), bar], 'up');
  expect(scrolled.aiSnapshot!.match(/\w+$/gm)).toEqual(['Milk', 'Bread', 'Tea', 'Menu']);
  expect(scrolled.changes, 'the app has done nothing').toBeUndefined();

  // Swiped away, and what is below moves up.
  const swiped = look(screen, [text('Tea', 0), bar], 'left');
  expect(swiped.aiSnapshot).not.toContain('Bread');
  expect(swiped.changes).toContainEqual({ what: 'gone', role: 'text', name: 'Bread' });
  // To pull a list down may refresh it, and then an entry can be gone for good.
  look(screen, [text('Milk', 0), text('Tea', 50)]);
  expect(look(screen, [text('Tea', 0)], 'down').aiSnapshot).not.toContain('Milk');
});

test('a tap is known by its control, and only by what is there', () => {
  const screen = new PhoneScreen();
  look(screen, [
    { type: 'android.view.ViewGroup', clickable: true, rect: at(0, 200) },
    { type: 'android.view.ViewGroup', clickable: true, rect: at(0, 20) },
    text('Anna', 0),
    text('2 messages', 10),
    text('Version 3', 150),
  ]);
  const name = (y: number) => screen.touch(50, y)?.accessibleName;
  expect([name(5), name(155)]).toEqual(['Anna 2 messages', 'Version 3']);
  expect(screen.touch(50, 100)).toBeUndefined();
});

test('nobody calls a tap dead where only a picture may have changed', () => {
  const screen = new PhoneScreen();
  const same = [text('Lamp', 0)];
  look(screen, same);
  expect(look(screen, same, undefined, 'P').isOther).toBe(false);
  expect(look(screen, same, undefined, 'Q').isOther).toBeUndefined();
  expect(look(screen, [text('Lamps', 0)]).isOther).toBe(true);
  const game = { type: 'android.view.SurfaceView', rect: at(0, 200) };
  expect(look(screen, [game]).canvasDominant).toBe(true);
  expect(look(screen, []).unread, 'the phone told nothing').toBe('blank');
});
