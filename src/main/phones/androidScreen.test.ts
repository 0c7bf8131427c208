/*
 * Builds small screens as the XML that uiautomator dumps, has readAndroidScreen parse and name
 * them, and compares the names, kinds and states that come out. The builders nest by string: what
 * one returns is handed to another as its parts, and the finished string goes to read, which puts
 * it in a hierarchy and answers through a stub in place of a phone. Names come from where the
 * middles of rectangles lie, so the coordinates decide a case as much as the words do. The first
 * table is about boxes and tabs named by words near them, the second about kinds, states and
 * fields.
 */
import type { ScreenElement } from '@zorvanta/engine-core';
import { expect, test } from 'vitest';
import { readAndroidScreen } from './androidScreen.ts';

/**
 * Two edges along one axis, smaller first: node takes a second pair for left and right. A pair
 * without extent would make readElement drop the view.
 */
type Place = [top: number, bottom: number];

/**
 * The defaults stand before what is told, so a case can override them, as with enabled: false. The
 * package counts too: without one of an app, the first attempt would unlock and pause 300 ms
 * before a second one reads the screen.
 */
const node = (type: string, told: object, [top, bottom]: Place, [left, right]: Place, parts = '') => {
  const attributes = Object.entries({
    class: `android.${type}`,
    enabled: true,
    package: 'com.shop',
    ...told,
  });
  // Values are written unescaped, so a double quote in the words would end the attribute early.
  const written = attributes.map(([name, value]) => ` ${name}="${value}"`).join('');
  return `<node${written} bounds="[${left},${top}][${right},${bottom}]">${parts}</node>`;
};
/**
 * Its middle is at x = 350, left of a box from 600 to 700, so the two meet in a row but not in
 * each other.
 */
const text = (words: string, place: Place) => node('widget.TextView', { text: words }, place, [100, 600]);
/**
 * Being checkable gives an element a checked value even when it is false, and that marks it as a
 * box.
 */
const TOGGLE = { checkable: true, clickable: true };
const box = (place: Place, text = '') => node('widget.CheckBox', { ...TOGGLE, text }, place, [600, 700]);
const row = (place: Place, ...parts: string[]) =>
  node('view.ViewGroup', { clickable: true }, place, [0, 700], parts.join(''));

// In the list, the box from 0 to 50 has no row, so a strip of its own height is searched: "Bread"
// has its middle at 25, "Milk" at 75. On the screen that takes taps everywhere, 900 is not below
// ten times the box's height of 40, so that ground is no row and "Register" stays out.
test.each<[where: string, names: string[], screen: string]>([
  [
    'beside a title and what explains it',
    ['Night light, From 8 pm', 'Vibrate'],
    row([0, 140], text('Night light', [10, 50]), text('From 8 pm', [90, 120]), box([55, 85])) +
      row([140, 280], text('Vibrate', [190, 230]), box([195, 225])),
  ],
  ['in a list without rows', ['Bread'], box([0, 50]) + text('Bread', [5, 45]) + text('Milk', [55, 95])],
  [
    'on a screen that takes taps everywhere',
    ['Terms'],
    row([0, 900], text('Register', [10, 50]), box([60, 100]), text('Terms', [60, 100])),
  ],
  ['around its words', ['Wi-Fi'], node('view.View', TOGGLE, [0, 90], [0, 700], text('Wi-Fi', [20, 60]))],
  [
    'as one of several tabs',
    ['Archive'],
    node('view.View', { clickable: true }, [0, 90], [0, 100], text('Inbox', [20, 60])) +
      node(
        'view.View',
        { clickable: true, selected: true },
        [100, 190],
        [0, 700],
        text('Archive', [120, 160]),
      ),
  ],
  [
    'with another one in its row',
    ['', ''],
    row([0, 90], box([20, 60]), text('Mon', [20, 60]), box([20, 60])),
  ],
  [
    'beside a title and a button',
    ['Milk'],
    row(
      [0, 90],
      box([20, 60]),
      text('Milk', [20, 60]),
      node(
        'view.View',
        { clickable: true },
        [0, 90],
        [0, 100],
        node('view.View', { 'content-desc': 'Delete' }, [20, 60], [20, 80]),
      ),
    ),
  ],
  ['with a name of its own', ['I agree'], row([0, 90], text('Terms', [20, 60]), box([20, 60], 'I agree'))],
])('a box %s is called %j', async (_where, names, screen) => {
  const elements = await read(screen);
  // A tab has no checked value and is found by selected, which is absent on "Inbox".
  const boxes = elements.filter(({ checked, selected }) => checked !== undefined || selected);
  expect(boxes.map(each => each.text || each.label)).toEqual(names);
});

/**
 * Neither words nor taps: withNames drops such a part and gives its type to the control around it.
 */
const mark = (place: Place) => node('widget.Button', {}, place, [100, 600]);

// In the case around another one, the mark's middle at (350, 45) lies in the switch too. The
// switch covers 4000 and the mark 63000, so the kind goes to the larger control. A field takes its
// name from above its middle: at 45, "No address" from 70 on is too low.
test.each<[how: string, screen: string, told: string[]]>([
  [
    'with its words in parts',
    node(
      'view.View',
      { clickable: true, enabled: false },
      [0, 90],
      [100, 600],
      text('Save', [20, 60]) + mark([5, 85]),
    ),
    ['Button "Save" disabled'],
  ],
  [
    'with an icon in a row that takes taps',
    row(
      [0, 90],
      text('Milk', [20, 60]),
      node(
        'view.View',
        { clickable: true },
        [0, 90],
        [600, 700],
        node('view.View', { 'content-desc': 'Delete' }, [20, 60], [620, 680]) +
          node('widget.Button', {}, [0, 90], [600, 700]),
      ),
    ),
    ['ViewGroup ""', 'TextView "Milk"', 'Button "Delete"'],
  ],
  [
    'that is no button to the phone',
    node('view.ViewGroup', { clickable: true, enabled: false }, [0, 90], [0, 700], text('Save', [20, 60])),
    ['ViewGroup "Save" disabled'],
  ],
  [
    'beside its words',
    row(
      [0, 90],
      text('Backup', [20, 60]),
      node('widget.Switch', { ...TOGGLE, enabled: false }, [20, 60], [600, 700]),
    ),
    ['ViewGroup ""', 'TextView "Backup"', 'Switch "Backup" disabled'],
  ],
  [
    'that is chosen already',
    node(
      'view.View',
      { checkable: true, checked: true },
      [0, 90],
      [0, 700],
      text('Express', [20, 60]) + node('widget.RadioButton', {}, [0, 90], [0, 700]),
    ),
    ['RadioButton "Express" checked'],
  ],
  [
    'that is open already',
    node('view.View', { selected: true }, [0, 90], [0, 350], text('Cart', [20, 60])),
    ['View "Cart" selected'],
  ],
  [
    'as a field around its name',
    node(
      'widget.EditText',
      { text: 'Dora', clickable: true },
      [0, 90],
      [100, 600],
      text('Name', [5, 25]) + text('Too short', [70, 88]),
    ),
    ['EditText "Name"', 'TextView "Too short"'],
  ],
  [
    'as a field whose icons come before its name',
    node(
      'widget.EditText',
      { clickable: true },
      [0, 90],
      [100, 600],
      node('view.View', { 'content-desc': 'Lock' }, [20, 60], [110, 150]) +
        node(
          'view.View',
          { clickable: true },
          [10, 70],
          [500, 590],
          node('view.View', { 'content-desc': 'Show password' }, [20, 60], [510, 580]) +
            node('widget.Button', {}, [10, 70], [500, 590]),
        ) +
        text('Password', [20, 60]),
    ),
    ['EditText "Password"', 'TextView "Lock"', 'Button "Show password"'],
  ],
  [
    'as a field without a name',
    node(
      'widget.EditText',
      { text: 'dora@', clickable: true },
      [0, 90],
      [100, 600],
      text('No address', [70, 88]),
    ),
    ['EditText "dora@"', 'TextView "No address"'],
  ],
  [
    'around another one',
    node(
      'view.View',
      { clickable: true },
      [0, 90],
      [0, 700],
      text('Mug', [10, 30]) +
        node('widget.Switch', TOGGLE, [25, 65], [300, 400]) +
        node('widget.Button', {}, [0, 90], [0, 700]),
    ),
    ['Button "Mug"', 'Switch "Mug"'],
  ],
  [
    'beside a text that is only described',
    node('view.View', { 'content-desc': 'Alerts' }, [0, 90], [100, 400]) + box([20, 60]),
    ['TextView "Alerts"', 'CheckBox "Alerts"'],
  ],
])('a control %s has its name and its state', async (_how, screen, told) => {
  const elements = await read(screen);
  const tell = ({ type, text, label, ...states }: ScreenElement) => {
    const { checked, selected, enabled } = states;
    // One state is told at most, and checked wins over disabled.
    const state = checked ? ' checked' : selected ? ' selected' : enabled === false ? ' disabled' : '';
    // The label comes first because a field's text is what was typed: "Dora" stands in the field
    // called "Name".
    return `${type!.split('.').at(-1)} "${label || text}"${state}`;
  };
  expect(elements.map(tell)).toEqual(told);
});

function read(screen: string): Promise<ScreenElement[]> {
  const stdout = `<hierarchy rotation="0">${screen}</hierarchy>`;
  // Reading needs nothing of adb but onDevice, and the cast lets so small a stub pass the type
  // check.
  const adb = { onDevice: async () => ({ stdout }) } as never;
  return readAndroidScreen(adb, { unlock: async () => {} }, 'phone');
}
