import { setTimeout as pause } from 'node:timers/promises';
import type { CDPSession, Frame, Page } from 'playwright-core';
import { withLimit } from '../limits.ts';
import { askPage } from '../pageTools.ts';

interface PictureOptions {
  /** In CSS pixels of the document. */
  clip?: { x: number; y: number; width: number; height: number; scale: number };
  captureBeyondViewport?: boolean;
}

const PICTURE_LIMIT_MS = 5000;
const FRAME_LIMIT_MS = 1000;
/** A page that loads itself again and again is pictured as it is. */
const MOST_REPETITIONS = 10;
const RETRY_PAUSE_MS = 50;

const sessions = new WeakMap<Page, Promise<CDPSession>>();

/** The page's own DevTools session. It outlasts navigations, also those to another process. */
export function devToolsOf(page: Page): Promise<CDPSession> {
  const known = sessions.get(page);
  if (known) return known;
  const session = page.context().newCDPSession(page);
  sessions.set(page, session);
  return session;
}

/**
 * In base64. A page that crashes while the browser draws it for a picture takes the whole browser along, and with it the
 * pages of all other agents. So only a page that answers at this moment is drawn.
 */
export async function draw(
  devTools: CDPSession,
  request: PictureOptions & { format?: 'png' | 'jpeg'; quality?: number; optimizeForSpeed: true },
): Promise<string> {
  await devTools.send('Runtime.evaluate', { expression: '0' });
  return (await devTools.send('Page.captureScreenshot', request)).data;
}

/**
 * Once the page has drawn its frame for the picture that was asked for last, the browser goes on without it. What the page
 * is asked before that holds up both.
 */
export async function whenDrawn(page: Page): Promise<void> {
  const drawing = async () => {
    // Answered only behind the question with which the picture begins.
    await (await devToolsOf(page)).send('Runtime.evaluate', { expression: '0' });
    await askPage(page, 'nextFrame');
  };
  await withLimit('a frame', FRAME_LIMIT_MS, drawing()).catch(() => {}); // A busy page is read all the same.
}

/** A PNG in base64. This way costs about half of the driver's own pictures. */
export async function takePicture(
  page: Page,
  options: PictureOptions = {},
  limit = PICTURE_LIMIT_MS,
): Promise<string> {
  const picture = Promise.withResolvers<string>();
  let isOver = false;
  const attempt = async (): Promise<void> => {
    try {
      const devTools = await devToolsOf(page);
      picture.resolve(await draw(devTools, { format: 'png', optimizeForSpeed: true, ...options }));
    } catch (error) {
      if (page.isClosed() || /crashed/i.test(String(error))) return picture.reject(error);
      // A new document has nothing to show until it is drawn, which takes longest when the machine is busy.
      sessions.delete(page);
      await pause(RETRY_PAUSE_MS);
      if (!isOver) await attempt();
    }
  };
  // The browser forgets a request when another document comes at the wrong moment.
  let repetitions = 0;
  const repeat = (frame: Frame) => {
    if (frame !== page.mainFrame() || repetitions === MOST_REPETITIONS) return;
    repetitions += 1;
    void attempt();
  };
  page.on('framenavigated', repeat);
  void attempt();
  try {
    return await withLimit('screenshot', limit, picture.promise);
  } finally {
    isOver = true;
    page.off('framenavigated', repeat);
  }
}
