import { expect, test } from 'vitest';
import { isStopReply } from './stopReply.ts';

test('only a whole reply means stop, in any language', () => {
  const stops = [
    'stop',
    'STOP!!',
    ' please stop now. ',
    'Stop the run',
    'cancel',
    'never mind',
    'No wait, stop',
    'Stopp bitte',
  ];
  const others = [
    'abbrechen',
    'hör auf',
    'arrête',
    'basta',
    'Alles abbrechen',
    'Стоп',
    'хватит',
    '停止',
    'やめて',
  ];
  expect([...stops, ...others].filter(text => !isStopReply(text))).toEqual([]);

  const more = [
    'Cancel my order',
    "don't stop",
    'wait',
    'stop the login test and test the cart',
    'Test the stop button',
    'test cancel',
    'all',
    '',
  ];
  expect(more.filter(text => isStopReply(text))).toEqual([]);
});
