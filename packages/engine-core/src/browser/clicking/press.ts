import type { Page } from 'playwright-core';
import { getPlatformInfo } from '../../ground/hostPlatform.ts';
import type { PressReport } from '../../inPage/clicking/pressGuard.ts';
import { TimeLimitError, withLimit } from '../limits.ts';
import { askPage } from '../pageTools.ts';
import type { PageAim } from '../targets/aimAt.ts';

export const MODIFIERS = ['Control', 'Shift', 'Alt', 'Meta'] as const;
export type Modifier = (typeof MODIFIERS)[number];

export interface Press {
  button?: 'left' | 'right';
  clickCount?: number;
  modifiers?: Modifier[];
  /** The page may need the moment for which people hold a button. */
  isHeld?: boolean;
}

const LIMIT_MS = 5000;
/**
 * People hold a button for a moment, and apps count on it: what was typed is stored as its field loses the focus, when the
 * button goes down, and read from there when it comes up. Days of a calendar, cells and shapes, which can be dragged as
 * well, listen for the release only once the press has been drawn. Apps that time double clicks themselves take two
 * presses of one millisecond for a single one. Anywhere else, the agent need not wait for it. Many boards take a press of
 * 100 ms for the beginning of a drag, and their cards then get no click.
 */
const HOLD_MS = 75;

/** With one of these held, browsers open a link in a tab or a window of its own. */
const NEW_TAB_KEYS: Modifier[] = ['Shift', getPlatformInfo().multiSelectModifier];

export const opensTab = ({ opens = '' }: PageAim, { button, modifiers = [] }: Press): boolean =>
  button !== 'right' && /^https?:/.test(opens) && modifiers.some(key => NEW_TAB_KEYS.includes(key));

/** Presses where the aim points. The page learns of it only if the target is still there. */
export async function press(page: Page, aim: PageAim, how: Press): Promise<PressReport> {
  const { button, clickCount = 1, modifiers = [], isHeld } = how;
  const { x, y } = aim.point!;
  const delay = isHeld || clickCount > 1 ? HOLD_MS : 0;
  const click = async () => {
    for (const key of modifiers) await page.keyboard.down(key);
    try {
      await page.mouse.click(x, y, { button, clickCount, delay });
    } finally {
      for (const key of modifiers) await page.keyboard.up(key);
    }
  };
  try {
    await withLimit('click', LIMIT_MS, click());
    // Another document has no report: the press has led there.
    return (await askPage(aim.frame, 'finishPress').catch(() => undefined)) ?? ARRIVED;
  } catch (error) {
    // A press may close its page, or keep it busy for longer than anyone waits. Either way it has arrived.
    if (page.isClosed() || error instanceof TimeLimitError) return ARRIVED;
    throw error;
  }
}

const ARRIVED: PressReport = { missed: false, controlChanged: false, isPrevented: false, slippedAway: false };
