import { expect, test } from 'vitest';
import { describeElements, readElements } from './mobileElements.ts';

const screen = { width: 1000, height: 2000 };
const rect = { x: 100, y: 200, width: 100, height: 200 };
const list = (...elements: unknown[]) =>
  describeElements(readElements(`Found these elements on screen: ${JSON.stringify(elements)}`), screen);

test('elements are listed with their centres on the 0-1000 scale', () => {
  const frame = { type: 'android.widget.FrameLayout', label: 'Card', rect };
  expect(
    list(
      { type: 'android.widget.Button', text: '', label: ' Buy ', coordinates: rect },
      frame,
      { ...frame, focused: true },
      { type: 'Text', name: 'x'.repeat(50), rect },
      { type: 'Text', text: 'below the screen', rect: { ...rect, y: 2100 } },
      { type: 'Text', text: 'nowhere' },
      { type: 'Text', text: ' ', rect },
      null,
    ).split('\n'),
  ).toEqual([
    'Elements on screen:',
    '[Button] "Buy" (150, 150)',
    '[FrameLayout] "Card" (150, 150) focused',
    `[Text] "${'x'.repeat(40)}..." (150, 150)`,
  ]);
  expect(list(frame)).toBe('');
});

test('a list that stands in for a picture tells what is ticked, disabled and filled in', () => {
  const type = 'android.widget.CheckBox';
  expect(
    list(
      { type, text: 'Face unlock', checked: true, rect },
      { type, text: 'Alerts', checked: false, enabled: false, rect },
      { type: 'android.widget.EditText', text: '20', label: 'Amount', focused: true, rect },
      { type: 'TextField', label: 'Recipient', value: 'Ana', rect },
    ).split('\n'),
  ).toEqual([
    'Elements on screen:',
    '[CheckBox] "Face unlock" (150, 150) ticked',
    '[CheckBox] "Alerts" (150, 150) not ticked, disabled',
    '[EditText] "20" (150, 150) focused, named "Amount"',
    '[TextField] "Recipient" (150, 150) holding "Ana"',
  ]);
});
