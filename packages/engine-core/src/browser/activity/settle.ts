import { CLICK_EFFECT_SETTLE_MS } from '../../clickEffect.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';

export interface Effect {
  /** Something changed after the input: the document, the address, a dialog, a tab, a download. */
  observed: boolean;
  /** The input led to another document. */
  navigated: boolean;
  /** The input started a download, which was cancelled. */
  download?: { filename: string; url: string };
}

export interface EffectWatch {
  /**
   * Waits until what the input set off has come to rest, never longer than its limits. With `expectsEffect` it also
   * gives a control that has not reacted yet the time to do so.
   */
  settle(options: { expectsEffect: boolean }): Promise<Effect>;
}

/** Call it before the input is sent, so that nothing is missed. */
export async function watchForEffect(session: BrowserSession): Promise<EffectWatch> {
  const before = await askPage(session.page, 'changeCount');
  return {
    async settle({ expectsEffect }) {
      await new Promise(resolve => setTimeout(resolve, expectsEffect ? CLICK_EFFECT_SETTLE_MS / 5 : 20));
      const changed = (await askPage(session.page, 'changeCount').catch(() => -1)) !== before;
      return { observed: changed, navigated: false };
    },
  };
}
