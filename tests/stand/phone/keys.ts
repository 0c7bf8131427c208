/** Android's keys, by number and name, and what they are in a browser. Those without a name there reach no app. */
const KEYS: [code: number, name: string, key?: string][] = [
  [3, 'HOME'],
  [4, 'BACK'],
  [19, 'DPAD_UP', 'ArrowUp'],
  [20, 'DPAD_DOWN', 'ArrowDown'],
  [21, 'DPAD_LEFT', 'ArrowLeft'],
  [22, 'DPAD_RIGHT', 'ArrowRight'],
  [23, 'DPAD_CENTER', 'Enter'],
  [24, 'VOLUME_UP'],
  [25, 'VOLUME_DOWN'],
  [26, 'POWER'],
  [59, 'SHIFT_LEFT', 'Shift'],
  [61, 'TAB', 'Tab'],
  [62, 'SPACE', 'Space'],
  [66, 'ENTER', 'Enter'],
  [67, 'DEL', 'Backspace'],
  [82, 'MENU'],
  [92, 'PAGE_UP', 'PageUp'],
  [93, 'PAGE_DOWN', 'PageDown'],
  [111, 'ESCAPE', 'Escape'],
  [112, 'FORWARD_DEL', 'Delete'],
  [113, 'CTRL_LEFT', 'Control'],
  [122, 'MOVE_HOME', 'Home'],
  [123, 'MOVE_END', 'End'],
  [187, 'APP_SWITCH'],
  [224, 'WAKEUP'],
  ...Array.from('0123456789', (digit, index): [number, string, string] => [7 + index, digit, digit]),
  ...Array.from('ABCDEFGHIJKLMNOPQRSTUVWXYZ', (letter, index): [number, string, string] => [
    29 + index,
    letter,
    letter.toLowerCase(),
  ]),
];

/** By "66", "ENTER" or "KEYCODE_ENTER". */
export function findKey(name: string): { name: string; key?: string } | undefined {
  // A number is taken as a code before it could be a digit: "7" finds code 7, which is the digit
  // 0, while the digit 7 answers to "14" or "KEYCODE_7". Names of one character do not count by
  // themselves, so "A" and "1" find nothing.
  const found = KEYS.find(
    ([code, word]) => [String(code), `KEYCODE_${word}`].includes(name) || (word === name && word.length > 1),
  );
  // Undefined means an unknown key. A known one that reaches no app, such as HOME, comes back with
  // its name and no key, so the two can be told apart.
  return found && { name: found[1], key: found[2] };
}
