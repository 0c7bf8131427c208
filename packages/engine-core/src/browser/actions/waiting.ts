import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { CLICK_EFFECT_SETTLE_MS } from '../../errors/clickEffect.ts';
import { waitCanvasNotVisibleError, waitNotFoundError } from '../../errors/waitToolCoaching.ts';
import { identifierLabelAnchors, pageSnapshotSatisfiesTarget } from '../../evidence/verificationEvidence.ts';
import { comeToRest } from '../activity/atRest.ts';
import { noteLateDownload } from '../activity/settle.ts';
import { DOMINANT_SHARE } from '../capture/captureState.ts';
import { inOneLine } from '../guards/quote.ts';
import { withLimit } from '../limits.ts';
import { askPage } from '../pageTools.ts';
import type { ActionHandlers } from './action.ts';

const LONGEST_WAIT_S = 30;
/** Saved plans are repeated without anybody who could wait once more. */
const LONGEST_REPLAY_WAIT_S = 60;
/** Where nearly everything is painted, waiting for a text seldom helps. */
const LONGEST_CANVAS_WAIT_S = 10;

/** After this long the page may have other frames, or another tab may have come. */
const ROUND_MS = 500;
/** What a page gets on top to answer at all. */
const ANSWER_MS = 500;

export const waitingActions: ActionHandlers<'wait' | 'wait_for_element'> = {
  async wait({ session, args }) {
    await pause(secondsOf(args.seconds, 2, LONGEST_WAIT_S) * 1000, undefined, { signal: session.signal });
    noteLateDownload(session);
    return {};
  },

  async wait_for_element({ session, args }) {
    const { textContent: text } = args;
    if (typeof text !== 'string' || text.trim() === '') {
      return { metadata: { error: 'wait_for_element needs the text to wait for in textContent.' } };
    }
    const longest = session.config.isTestPlanReplay ? LONGEST_REPLAY_WAIT_S : LONGEST_WAIT_S;
    const seconds = secondsOf(args.timeoutSeconds, 5, longest);
    const start = performance.now();
    const left = (limit: number) => limit * 1000 - (performance.now() - start);
    let isPainted = false;
    do {
      const round = Math.min(ROUND_MS, left(seconds));
      if (await showsText(session.page, text, round, left(seconds))) {
        // A heading comes before its list, and a sum as 0 before it is added up.
        await comeToRest(session.page, 0, CLICK_EFFECT_SETTLE_MS);
        return {};
      }
      isPainted = await isMostlyPainted(session.page);
      session.signal.throwIfAborted();
      if (session.page.isClosed()) break;
    } while (left(isPainted ? Math.min(seconds, LONGEST_CANVAS_WAIT_S) : seconds) > 0);
    noteLateDownload(session);
    const other = await askPage(session.page, 'textInOtherCase', text).catch(() => undefined);
    if (other) session.note(`The page says "${inOneLine(other)}", with other capital letters.`);
    return {
      metadata: { error: isPainted ? waitCanvasNotVisibleError(text) : waitNotFoundError(text, seconds) },
    };
  },
};

function secondsOf(value: unknown, usual: number, longest: number): number {
  const seconds = Number(value ?? usual);
  return Number.isNaN(seconds) ? usual : Math.min(Math.max(seconds, 1), longest);
}

/** Whether the text shows anywhere on the page within the round. A page that is busy gets all the time there is. */
async function showsText(page: Page, text: string, round: number, left: number): Promise<boolean> {
  const searches = page.frames().map(async frame => {
    const search = askPage(frame, 'waitForText', text, round);
    const isMain = frame === page.mainFrame();
    if (!(await withLimit('wait for a text', (isMain ? left : round) + ANSWER_MS, search)))
      throw new Error('Not there');
  });
  // No frame has it, or the page is on its way to another document. The pause is for the latter.
  const isFound = await Promise.any(searches).then(
    () => true,
    () => pause(10, false),
  );
  return isFound || showsIdentifier(page, text, left);
}

/** Who waits for an "Order number" means any line that gives one, however it is worded. */
async function showsIdentifier(page: Page, text: string, left: number): Promise<boolean> {
  if (identifierLabelAnchors(text) === null || left <= 0) return false;
  const outline = await page.ariaSnapshot({ mode: 'ai', timeout: left }).catch(() => '');
  return pageSnapshotSatisfiesTarget(text, outline);
}

const isMostlyPainted = (page: Page): Promise<boolean> =>
  askPage(page, 'canvasShare').then(
    share => share >= DOMINANT_SHARE,
    () => false, // On its way to another document.
  );
