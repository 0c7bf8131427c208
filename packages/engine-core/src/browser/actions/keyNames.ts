// Models name keys as people do. The driver has one name for each, and presses what a keyboard of the US has.
import { getPlatformInfo } from '../../ground/hostPlatform.ts';

const COMMAND = getPlatformInfo().multiSelectModifier;
export const MODIFIERS = ['Control', 'Meta', 'Alt', 'Shift', 'ControlOrMeta'];
export const MOVES = 'Tab ArrowUp ArrowDown ArrowLeft ArrowRight Home End PageUp PageDown'.split(' ');
const NAMED = [
  ...MODIFIERS,
  ...MOVES,
  'Enter',
  'Escape',
  'Backspace',
  'Delete',
  'Insert',
  'Space',
  'CapsLock',
];

const ALIASES: Record<string, string> = {
  ...Object.fromEntries(NAMED.map(name => [name.toLowerCase(), name])),
  ctrl: 'Control',
  cmd: COMMAND,
  command: COMMAND,
  win: 'Meta',
  option: 'Alt',
  return: 'Enter',
  esc: 'Escape',
  del: 'Delete',
  '': 'Space',
  spacebar: 'Space',
  plus: '+',
  minus: '-',
  equal: '=',
  equals: '=',
  up: 'ArrowUp',
  down: 'ArrowDown',
  left: 'ArrowLeft',
  right: 'ArrowRight',
  pgup: 'PageUp',
  pgdn: 'PageDown',
  'numpad+': 'NumpadAdd',
  'numpad-': 'NumpadSubtract',
  'numpad*': 'NumpadMultiply',
  'numpad/': 'NumpadDivide',
};
/** Apps can tell these keys from those of the same sign on the number pad. */
export const ALSO_ON_NUMBER_PAD = '+-*/';

const BEFORE_HYPHEN = /\b(ctrl|control|cmd|command|meta|alt|option|shift)-(?=.)/gi;

/** Also of "Ctrl+A" in one, where the last plus may be a key itself. */
export const namedKeys = (given: unknown): string[] =>
  [given]
    .flat()
    .filter((name): name is string => typeof name === 'string' && name !== '')
    .flatMap(name => name.replace(BEFORE_HYPHEN, '$1+').split(/(?<=\S)\s*\+\s*(?=\S)/))
    .map(name => ALIASES[name.toLowerCase().replace(/\s/g, '')] ?? name.replace(/^f(\d+)$/, 'F$1'));

const PLAIN_SIGNS = "`1234567890-=[]\\;',./";
const SHIFTED_SIGNS = '~!@#$%^&*()_+{}|:"<>?';

/** Apps look at Shift as well, so it is held for the signs that need it. */
export function keysToPress(given: unknown): string[] {
  const keys = namedKeys(given);
  if (keys.length === 0) throw new Error('key_combination needs the names of the keys');
  const isShortcut = keys.some(key => key !== 'Shift' && MODIFIERS.includes(key));
  const hasShift = keys.includes('Shift');
  const spelled = keys.map(key => {
    if (key.length !== 1) return key;
    if (hasShift) return SHIFTED_SIGNS[PLAIN_SIGNS.indexOf(key)] ?? key.toUpperCase();
    return isShortcut ? key.toLowerCase() : key;
  });
  const needsShift = !hasShift && SHIFTED_SIGNS.includes(spelled.at(-1)!);
  return needsShift ? [...spelled.slice(0, -1), 'Shift', spelled.at(-1)!] : spelled;
}
