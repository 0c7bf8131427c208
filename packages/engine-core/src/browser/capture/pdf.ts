// The browser shows a PDF in a viewer of its own, of which no outline tells: it can only be read in a picture.
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { withLimit } from '../limits.ts';
import { askPage } from '../pageTools.ts';

const VIEWER = 'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/';
/** What the viewer asks for is none of the app's doing. */
export const isOfPdfViewer = (url: string): boolean =>
  url.startsWith(VIEWER) || url.startsWith('chrome://resources/');

export const showsPdf = (page: Page): Promise<boolean> => askPage(page, 'isPdf').catch(() => false);

const LIMIT_MS = 15_000;
const ROUND_MS = 100;
const ANSWER_MS = 2000;
/** The viewer has the pages a little before it shows them. */
const DRAWING_MS = 700;

/** Until then the picture is blank. */
export async function waitUntilDrawn({ page, signal }: { page: Page; signal: AbortSignal }): Promise<void> {
  const end = performance.now() + LIMIT_MS;
  while (performance.now() < end && !signal.aborted && !page.isClosed()) {
    if (await hasLoaded(page)) return pause(DRAWING_MS);
    await pause(ROUND_MS);
  }
}

async function hasLoaded(page: Page): Promise<boolean> {
  const viewer = page.frames().find(frame => frame.url().startsWith(VIEWER));
  if (!viewer) return false;
  const progress = viewer.evaluate(`document.querySelector('pdf-viewer')?.loadProgress_`);
  return (await withLimit('PDF viewer', ANSWER_MS, progress).catch(() => 0)) === 100;
}
