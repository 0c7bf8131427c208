import { expect, test } from 'vitest';
import { readAndroidScreen } from './androidScreen.ts';

type Place = [top: number, bottom: number];

const node = (type: string, told: object, [top, bottom]: Place, [left, right]: Place, parts = '') => {
  const attributes = Object.entries({
    class: `android.${type}`,
    enabled: true,
    package: 'com.shop',
    ...told,
  });
  const written = attributes.map(([name, value]) => ` ${name}="${value}"`).join('');
  return `<node${written} bounds="[${left},${top}][${right},${bottom}]">${parts}</node>`;
};
const text = (words: string, place: Place) => node('widget.TextView', { text: words }, place, [100, 600]);
const TOGGLE = { checkable: true, clickable: true };
const box = (place: Place, text = '') => node('widget.CheckBox', { ...TOGGLE, text }, place, [600, 700]);
const row = (place: Place, ...parts: string[]) =>
  node('view.ViewGroup', { clickable: true }, place, [0, 700], parts.join(''));

test.each<[where: string, names: string[], screen: string]>([
  [
    'beside a title and what explains it',
    ['Night light, From 8 pm', 'Vibrate'],
    row([0, 140], text('Night light', [10, 50]), text('From 8 pm', [90, 120]), box([55, 85])) +
      row([140, 280], text('Vibrate', [190, 230]), box([195, 225])),
  ],
  ['in a list without rows', ['Bread'], box([0, 50]) + text('Bread', [5, 45]) + text('Milk', [55, 95])],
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
  ['with a name of its own', ['I agree'], row([0, 90], text('Terms', [20, 60]), box([20, 60], 'I agree'))],
])('a box %s is called %j', async (_where, names, screen) => {
  const stdout = `<hierarchy rotation="0">${screen}</hierarchy>`;
  const adb = { onDevice: async () => ({ stdout }) } as never;
  const elements = await readAndroidScreen(adb, { unlock: async () => {} }, 'phone');
  const boxes = elements.filter(({ checked, selected }) => checked !== undefined || selected);
  expect(boxes.map(each => each.text || each.label)).toEqual(names);
});
