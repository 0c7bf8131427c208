import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { typeNewlineSafeEnabled } from '../../ground/featureFlags.ts';
import { getPlatformInfo } from '../../ground/hostPlatform.ts';
import { withLimit } from '../limits.ts';
import type { BrowserSession } from '../sessions/session.ts';

/**
 * For the answer to one key, and for a whole text. What is missing then stays untyped, so that it cannot run into the
 * next action.
 */
const KEY_LIMIT_MS = 5000;
const TEXT_LIMIT_MS = 30_000;
/** Masks, counters and the like watch single keys, but hardly in fields for more text than this. */
const LONGEST_BY_KEYS = 40;
/** As fast as a good typist, for pages that lose keys that come faster. */
const HUMAN_PAUSE_MS = 25;
const END_OF_TEXT = getPlatformInfo().multiSelectModifier === 'Meta' ? 'Meta+ArrowDown' : 'Control+End';
/** Some editors follow the caret only ten times a second. */
const SELECTION_MS = 110;
/** What a field takes to open at the first key. */
const OPENING_MS = 50;
/** Grids take "%" without Shift for an arrow key, as both have the same old code. */
const NEEDS_SHIFT = /[A-Z~!@#$%^&*()_+{}|:"<>?]/;

export interface TypingManner {
  /** No field yet: the first key may open one. Only keys arrive until then. */
  opensField?: boolean;
  slowly?: boolean;
  /** A plain text area takes line breaks as part of a text; rich editors want the keys for them. */
  insertsLines?: boolean;
}

/** Types one text on a page's keyboard. */
export class Typist {
  private readonly page: Page;
  private readonly end = performance.now() + TEXT_LIMIT_MS;
  private readonly mayStrike: (() => Promise<boolean>) | undefined;
  private readonly signal: AbortSignal;

  /** With `mayStrike`, every character of a text waits for its permission, and the first refusal ends the text. */
  constructor({ page, signal }: BrowserSession, mayStrike?: () => Promise<boolean>) {
    this.page = page;
    this.signal = signal;
    this.mayStrike = mayStrike;
  }

  async type(text: string, { opensField, slowly, insertsLines }: TypingManner = {}): Promise<void> {
    const characters = [...text];
    if (opensField || slowly || this.mayStrike || characters.length <= LONGEST_BY_KEYS) {
      for (const [index, character] of characters.entries()) {
        if (this.mayStrike && !(await this.mayStrike())) return;
        if (slowly) await pause(HUMAN_PAUSE_MS);
        await this.strike(character);
        if (opensField && index === 0) await pause(OPENING_MS);
        // An editor draws the new line first, and has the caret elsewhere until then.
        if (character === '\n' && !insertsLines) await pause(HUMAN_PAUSE_MS);
      }
      return;
    }
    // The keys at both ends are real: some fields open at the first, and scripts look at the text after the last.
    await this.strike(characters[0]!);
    const middle = characters.slice(1, -1).join('');
    for (const [index, part] of (insertsLines ? [middle] : middle.split('\n')).entries()) {
      if (index > 0) {
        await this.strike('\n');
        await pause(HUMAN_PAUSE_MS);
      }
      await this.insert(part);
    }
    await this.strike(characters.at(-1)!);
  }

  /** In one piece, as it comes from a clipboard: nothing reacts to single characters. */
  async insert(text: string): Promise<void> {
    this.signal.throwIfAborted();
    if (text) await this.inTime(this.page.keyboard.insertText(text));
  }

  async press(key: string): Promise<void> {
    await this.inTime(this.page.keyboard.press(key));
  }

  /** Without a moment in which all is selected: editors notice a selection late, and would replace it. */
  async goToEnd(): Promise<void> {
    await this.press(END_OF_TEXT);
    await pause(SELECTION_MS);
  }

  /** Gives the editor the time to notice. */
  async select(select: () => Promise<boolean>): Promise<boolean> {
    const isSelected = await select();
    if (isSelected) await pause(SELECTION_MS);
    return isSelected;
  }

  private async strike(character: string): Promise<void> {
    this.signal.throwIfAborted();
    const { keyboard } = this.page;
    if (character === '\n') return this.press(typeNewlineSafeEnabled() ? 'Shift+Enter' : 'Enter');
    const hasKey = character >= ' ' && character <= '~';
    if (!hasKey) return this.inTime(keyboard.insertText(character));
    // The browser keeps the order of all parts; waiting for each would multiply the time.
    const needsShift = NEEDS_SHIFT.test(character);
    const stroke = [
      needsShift && keyboard.down('Shift'),
      keyboard.down(character),
      keyboard.up(character),
      needsShift && keyboard.up('Shift'),
    ];
    await this.inTime(Promise.all(stroke));
  }

  private async inTime(input: Promise<unknown>): Promise<void> {
    const rest = Math.max(this.end - performance.now(), 1);
    await withLimit('typing', Math.min(rest, KEY_LIMIT_MS), input);
  }
}
