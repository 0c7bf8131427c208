// A page with its agents at work is asked before it closes, so one that hangs could not be closed any more: Chromium's own
// patience with pages that do not answer has no end while a debugging pipe is open.
import type { CdpSession } from './cdp.ts';

const PAUSE_MS = 5000;
/** In a row. No work of the page takes a second, but a busy machine may leave it without a processor for long. */
const MOST_MISSES = 12;

/**
 * Ends a page that hangs; it is loaded anew then, and tells which work was interrupted. To end its script alone would leave
 * agents standing who wait for what that script had begun. Gives the function that ends the watch.
 */
export function endHangs(page: CdpSession, pauseMs = PAUSE_MS): () => void {
  let misses = 0;
  let isAsking = false;
  let isDialogOpen = false;
  page.on('Page.javascriptDialogOpening', () => {
    isDialogOpen = true;
  });
  page.on('Page.javascriptDialogClosed', () => {
    isDialogOpen = false;
  });
  const look = () => {
    if (isAsking && !isDialogOpen) misses += 1;
    if (misses === MOST_MISSES) {
      console.error('[shell] The page has stopped answering.');
      page.send('Page.crash').catch(() => {});
    }
    if (isAsking) return;
    isAsking = true;
    const settle = () => {
      isAsking = false;
      misses = 0;
    };
    page.send('Runtime.evaluate', { expression: '0' }).then(settle, settle);
  };
  const timer = setInterval(look, pauseMs);
  timer.unref();
  return () => clearInterval(timer);
}
