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
