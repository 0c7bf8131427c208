import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import { getPlatformInfo } from '../../hostPlatform.ts';
import { watchForEffect } from '../activity/settle.ts';
import { TimeLimitError, withLimit } from '../limits.ts';
import { arrive, type Journey } from '../navigation/arrival.ts';
import { describeArrival } from '../navigation/openPage.ts';
import type { BrowserSession } from '../sessions/session.ts';
import type { ActionHandlers } from './action.ts';
import { navigatingActions } from './navigating.ts';

const KEY_LIMIT_MS = 10_000;
const LONGEST_NAME = 40;

/** The driver gives keys to the page alone. Whoever checks that something outlasts a reload needs a real one. */
const RELOADS = ['F5', 'Control+r', 'Meta+r', 'Control+F5', 'Control+Shift+R', 'Meta+Shift+R'];

export const keyboardActions: ActionHandlers<'key_combination'> = {
  async key_combination(call) {
    const { session, args } = call;
    const keys = keysOf(args.keys);
    const combination = keys.join('+');
    const { keyboard } = session.page;
    const watch = await watchForEffect(session);
    try {
      await withLimit('key', KEY_LIMIT_MS, keyboard.press(combination));
    } catch (error) {
      const [, unknown] = /Unknown key: "(.*)"/s.exec(String(error)) ?? [];
      if (unknown !== undefined) {
        // The driver still holds the keys before it, and every click from now on would be another one.
        for (const key of keys) if (MODIFIERS.includes(key)) await keyboard.up(key);
        const name = unknown.slice(0, LONGEST_NAME);
        const error = `There is no key "${name}", so nothing was pressed. Name keys like Control, Enter, ArrowDown, F2 or a.`;
        return { metadata: { error } };
      }
      if (!(error instanceof TimeLimitError)) throw error;
      return { metadata: { error: `The page did not react to ${combination} in time.` } };
    }
    if (combination === 'Alt+ArrowLeft') return navigatingActions.go_back({ ...call, action: 'go_back' });
    if (combination === 'Alt+ArrowRight')
      return navigatingActions.go_forward({ ...call, action: 'go_forward' });
    if (RELOADS.includes(combination)) return { metadata: await reload(session) };
    await watch.settle({ expectsEffect: !movesOnly(keys) });
    return {};
  },
};

async function reload(session: BrowserSession): Promise<EnvStateMetadata> {
  const { page, host } = session;
  const url = page.url();
  const journey: Journey = { url, go: options => page.reload(options) };
  return describeArrival(session, await arrive(page, journey, host.patience.page), url);
}

const COMMAND = getPlatformInfo().multiSelectModifier;
const MODIFIERS = ['Control', 'Meta', 'Alt', 'Shift', 'ControlOrMeta'];
const MOVES = 'Tab ArrowUp ArrowDown ArrowLeft ArrowRight Home End PageUp PageDown'.split(' ');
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
  ' ': 'Space',
  plus: '+',
  up: 'ArrowUp',
  down: 'ArrowDown',
  left: 'ArrowLeft',
  right: 'ArrowRight',
};

/** The driver's names for the keys that a model means; it may also write "Ctrl+A" as one. */
export const namedKeys = (given: unknown): string[] =>
  [given]
    .flat()
    .filter((name): name is string => typeof name === 'string' && name !== '')
    .flatMap(name => (name.length > 1 ? name.split(/(?<=.)\+/) : [name]))
    .map(name => ALIASES[name.toLowerCase()] ?? name.replace(/^f(\d+)$/, 'F$1'));

function keysOf(given: unknown): string[] {
  const keys = namedKeys(given);
  if (keys.length === 0) throw new Error('key_combination needs the names of the keys');
  const isShortcut = keys.some(key => key !== 'Shift' && MODIFIERS.includes(key));
  const spell = keys.includes('Shift') ? 'toUpperCase' : 'toLowerCase';
  return keys.map(key => (key.length === 1 && (isShortcut || keys.includes('Shift')) ? key[spell]() : key));
}

/** These change what has the focus, or a text, and nothing that would take time. */
function movesOnly(keys: string[]): boolean {
  const [last] = keys.slice(-1);
  const isShortcut = keys.some(key => key !== 'Shift' && MODIFIERS.includes(key));
  return MOVES.includes(last!) || (last!.length === 1 && !isShortcut);
}
