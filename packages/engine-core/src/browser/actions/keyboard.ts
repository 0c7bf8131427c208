/*
 * Presses one key or combination and tells what came of it. The names are first brought into the
 * driver's form, and the watch for an effect starts before the press, so that a quick reaction is
 * not missed. Reload, back and forward are then carried out by the engine itself, unless the page
 * has taken the key. Other keys wait until the page has settled.
 */
import type { Page } from 'playwright-core';
import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import { watchForEffect } from '../activity/settle.ts';
import { findFocusedField } from '../fields/focusedField.ts';
import { TimeLimitError, withLimit } from '../limits.ts';
import type { Journey } from '../navigation/arrival.ts';
import { arriveFilled } from '../navigation/filling.ts';
import { describeArrival } from '../navigation/openPage.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import type { ActionHandlers } from './action.ts';
import { ALSO_ON_NUMBER_PAD, keysToPress, MODIFIERS, MOVES } from './keyNames.ts';
import { navigatingActions } from './navigating.ts';

const KEY_LIMIT_MS = 10_000;
const FRAME_LIMIT_MS = 1000;
const LONGEST_NAME = 40;

/** The driver gives keys to the page alone. Whoever checks that something outlasts a reload needs a real one. */
const RELOADS = ['F5', 'Control+r', 'Meta+r', 'Control+F5', 'Control+Shift+R', 'Meta+Shift+R'];
/**
 * Compared as a whole with the joined keys, so the spelling has to be that of `keysToPress`:
 * "ctrl+R" comes out as "Control+r", and "ctrl+shift+r" as "Control+Shift+R".
 */
const BROWSER_KEYS = [...RELOADS, 'Alt+ArrowLeft', 'Alt+ArrowRight'];

export const keyboardActions: ActionHandlers<'key_combination'> = {
  async key_combination(call) {
    const { session, args } = call;
    const keys = keysToPress(args.keys);
    const combination = keys.join('+');
    const { keyboard } = session.page;
    const last = keys.at(-1)!;
    // Asked before the press, because the key itself may move the focus.
    const isSign = ALSO_ON_NUMBER_PAD.includes(last) && !(await findFocusedField(session.page));
    const watch = await watchForEffect(session);
    try {
      await withLimit('key', KEY_LIMIT_MS, keyboard.press(combination));
    } catch (error) {
      // The driver names the unknown key only in its message. That name may be empty or contain
      // line breaks, hence the `s` flag and the comparison with `undefined`.
      const [, unknown] = /Unknown key: "(.*)"/s.exec(String(error)) ?? [];
      if (unknown !== undefined) {
        // The driver still holds the keys before it, and every click from now on would be another one.
        for (const key of keys) if (MODIFIERS.includes(key)) await keyboard.up(key);
        const name = unknown.slice(0, LONGEST_NAME);
        const error = `There is no key "${name}", so nothing was pressed. Name keys like Control, Enter, ArrowDown, F2 or a.`;
        return { metadata: { error } };
      }
      // Only a press that ran out of time is told to the model; other failures are thrown on.
      if (!(error instanceof TimeLimitError)) throw error;
      return { metadata: { error: `The page did not react to ${combination} in time.` } };
    }
    const isForBrowser = BROWSER_KEYS.includes(combination) && !(await hasTakenKey(session.page));
    if (isForBrowser && combination === 'Alt+ArrowLeft')
      return navigatingActions.go_back({ ...call, action: 'go_back' });
    if (isForBrowser && combination === 'Alt+ArrowRight')
      return navigatingActions.go_forward({ ...call, action: 'go_forward' });
    if (isForBrowser) return { metadata: await reload(session) };
    // `movesOnly` takes a plain "+" for typing, as Shift alone makes no shortcut. Outside a field
    // it is more likely a command of the app, so `isSign` overrules that and an effect is
    // expected.
    const { observed } = await watch.settle({ expectsEffect: isSign || !movesOnly(keys) });
    const note = `Nothing reacted to it. The number pad has a key of its own for this sign: Numpad${last}.`;
    return isSign && !observed ? { metadata: { note } } : {};
  },
};

/** Then the app does something of its own, and a browser nothing more. */
async function hasTakenKey(page: Page): Promise<boolean> {
  // Each frame has its own limit, and one that fails or is too slow merely drops out.
  const answers = page
    .frames()
    .map(frame => withLimit('last key', FRAME_LIMIT_MS, askPage(frame, 'lastKey')).catch(() => undefined));
  const keys = (await Promise.all(answers)).filter(key => key !== undefined);
  // Frames may still remember an earlier key, so the latest answer decides. When no frame answers,
  // the key counts as not taken and the browser's own action follows.
  return keys.toSorted((one, other) => other.time - one.time)[0]?.isTaken === true;
}

async function reload(session: BrowserSession): Promise<EnvStateMetadata> {
  const { page, host } = session;
  const url = page.url();
  const journey: Journey = { url, go: options => page.reload(options) };
  const { patience } = host;
  const arrival = await arriveFilled(session, page, journey, patience.page, patience.server);
  return describeArrival(session, arrival, url);
}

/** These change what has the focus, or a text, and nothing that would take time. */
function movesOnly(keys: string[]): boolean {
  // The last key decides first: Control with ArrowLeft is still a move. A single character counts
  // as typing unless a modifier other than Shift is held, so Shift with A only types, while
  // Control with a may set off something.
  const [last] = keys.slice(-1);
  const isShortcut = keys.some(key => key !== 'Shift' && MODIFIERS.includes(key));
  return MOVES.includes(last!) || (last!.length === 1 && !isShortcut);
}
