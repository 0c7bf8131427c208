/*
 * Presses keys through `key_combination` and checks what reaches the page. A listener on the
 * contact page keeps the latest key with its modifiers in `window.pressed`, which the tests read
 * back. They share one session and build on the page, focus and listeners that the test before has
 * left. The listener is lost with the first navigation or reload, so whatever reads `pressed` has
 * to stand before those.
 */
import { beforeAll, expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';

const { service, openSession } = openAgentBrowser();
const { sessionId, act } = openSession();
const read = (expression: string) => service.evaluate(sessionId, expression);

beforeAll(async () => {
  await act('navigate', { url: '/contact' });
  // Modifiers raise a keydown of their own, but the next key overwrites it: Control and then A
  // leave just "ctrlKey a". The flags stand in the order of this list, not in that of pressing.
  await read(`addEventListener('keydown', event => {
    const held = ['ctrlKey', 'metaKey', 'altKey', 'shiftKey'].filter(name => event[name]);
    window.pressed = [...held, event.key].join(' ');
  })`);
});

const COMMAND = process.platform === 'darwin' ? 'metaKey' : 'ctrlKey';

// "Control++" is split at its first plus only, and since "+" needs Shift, the keys are Control,
// Shift and +. In "Ctrl+Shift+=" the named Shift turns "=" into "+", which gives the same result.
test.each([
  [['Control', 'A'], 'ctrlKey a'],
  [['ctrl+shift+k'], 'ctrlKey shiftKey K'],
  [['Command', 'b'], `${COMMAND} b`],
  [['esc'], 'Escape'],
  [['+'], 'shiftKey +'],
  [['Control', '+'], 'ctrlKey shiftKey +'],
  [['Control++'], 'ctrlKey shiftKey +'],
  [['Ctrl+Shift+='], 'ctrlKey shiftKey +'],
  [['Ctrl + -'], 'ctrlKey -'],
  [['Ctrl-Shift-Z'], 'ctrlKey shiftKey Z'],
  [['-'], '-'],
  [[' '], ' '],
  [['down'], 'ArrowDown'],
  [['Page Down'], 'PageDown'],
])('%j reaches the page as %s', async (keys, pressed) => {
  await act('key_combination', { keys });
  expect(await read('pressed')).toBe(pressed);
});

test('an app may react to the number pad alone, and an agent learns of it', async () => {
  // The blur matters: with the focus in a field, a sign is mere text and no note would come.
  await read(
    `document.activeElement.blur(); onkeydown = ({ code }) => { if (code === 'NumpadAdd') document.title = 'zoomed' }`,
  );
  expect((await act('key_combination', { keys: ['+'] })).metadata?.note).toContain('Numpad+');
  expect((await act('key_combination', { keys: ['Numpad+'] })).metadata?.note).toBeUndefined();
  expect(await read('document.title')).toBe('zoomed');
});

test('a key that does not exist leaves no other key pressed', async () => {
  // Control is already down when the driver stumbles over the second name. Were it still held, the
  // x below would arrive as "ctrlKey x".
  const { metadata } = await act('key_combination', { keys: ['Control', 'Enter key'] });
  expect(metadata?.error).toContain('There is no key "Enter key"');
  await act('key_combination', { keys: ['x'] });
  expect(await read('pressed')).toBe('x');
});

test('Tab moves on, Enter sends the form, F5 loads the page anew', async () => {
  await read('document.querySelector("#name").focus()');
  await act('key_combination', { keys: ['Tab'] });
  expect(await read('document.activeElement.id')).toBe('email');
  const sent = await act('key_combination', { keys: ['Enter'] });
  expect(sent.aiSnapshot).toContain('Tell us your name.');
  await act('navigate', { url: '/contact' });
  await read('document.querySelector("#name").value = "Ada"');
  // The name was set in the page alone, so an empty field proves that the page was really loaded
  // anew.
  await act('key_combination', { keys: ['F5'] });
  expect(await read('document.querySelector("#name").value')).toBe('');
});

test('a key of the browser that the app takes for itself does nothing else', async () => {
  await act('navigate', { url: '/contact' });
  // Alt arrives as a keydown of its own, hence three names in the title. A reload or a step back
  // would have lost what was added to it.
  await read('onkeydown = event => { event.preventDefault(); document.title += event.key; }');
  await act('key_combination', { keys: ['F5'] });
  await act('key_combination', { keys: ['Alt', 'ArrowLeft'] });
  expect(await read('document.title')).toMatch(/F5AltArrowLeft$/);
});
