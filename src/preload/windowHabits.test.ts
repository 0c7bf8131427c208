/*
 * Checks which key presses `isBrowserKey` claims on each platform, using events built from
 * spellings such as "Cmd+W".
 */
import { expect, test } from 'vitest';
import { isBrowserKey } from './windowHabits.ts';

/** What a page hears of keys such as "Ctrl+Shift+N". */
function press(keys: string) {
  const held = keys.split('+');
  const key = held.pop()!;
  return {
    key,
    keyCode: key.length === 1 ? key.charCodeAt(0) : 0,
    ctrlKey: held.includes('Ctrl'),
    metaKey: held.includes('Cmd'),
    altKey: held.includes('Alt'),
    shiftKey: held.includes('Shift'),
  };
}

const PC = {
  ignored: ['Ctrl+W', 'Ctrl+F4', 'Ctrl+N', 'Ctrl+Shift+N', 'Ctrl+T', 'Ctrl+P', 'Ctrl+S', 'Ctrl+H', 'Ctrl+J'],
  left: ['W', 'Ctrl+C', 'Ctrl+Alt+S', 'Ctrl+Shift+J'],
};

test.each([
  {
    platform: 'darwin',
    ignored: ['Cmd+W', 'Cmd+N', 'Cmd+Shift+N', 'Cmd+T', 'Cmd+P', 'Cmd+S', 'Cmd+Y', 'Cmd+Shift+J'],
    left: ['Cmd+H', 'Cmd+M', 'Cmd+Q', 'Cmd+C', ...[...'DHNOPT'].map(letter => `Ctrl+${letter}`)],
  },
  { platform: 'win32', ...PC },
  { platform: 'linux', ...PC },
])("the browser's own keys do nothing on $platform, and no others", ({ platform, ignored, left }) => {
  // `filter` keeps the order, so one comparison proves that all of `ignored` match and none of
  // `left` do.
  expect([...ignored, ...left].filter(keys => isBrowserKey(press(keys), platform))).toEqual(ignored);
});

test('the keys are the same ones where they write another alphabet', () => {
  // `key` is no Latin letter here, but `keyCode` stays 87, which reads back as "W".
  expect(isBrowserKey({ ...press('Ctrl+W'), key: 'ц' }, 'linux')).toBe(true);
});
