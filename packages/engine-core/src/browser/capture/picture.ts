import { setTimeout as pause } from 'node:timers/promises';
import type { CDPSession, Frame, Page } from 'playwright-core';
import { withLimit } from '../limits.ts';

interface PictureOptions {
  /** In CSS pixels of the document. */
  clip?: { x: number; y: number; width: number; height: number; scale: number };
  captureBeyondViewport?: boolean;
}

const PICTURE_LIMIT_MS = 5000;
const MOST_ATTEMPTS = 10;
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

/** A PNG in base64. This way costs about half of the driver's own pictures. */
export async function takePicture(page: Page, options: PictureOptions = {}): Promise<string> {
  const picture = Promise.withResolvers<string>();
  let attempts = 0;
  const attempt = async (): Promise<void> => {
    attempts += 1;
    try {
      const devTools = await devToolsOf(page);
      const request = { format: 'png', optimizeForSpeed: true, ...options } as const;
      picture.resolve((await devTools.send('Page.captureScreenshot', request)).data);
    } catch (error) {
      if (attempts >= MOST_ATTEMPTS || page.isClosed()) return picture.reject(error);
      sessions.delete(page);
      await pause(RETRY_PAUSE_MS);
      await attempt();
    }
  };
  // The browser forgets a request when another document comes at the wrong moment.
  const repeat = (frame: Frame) => {
    if (frame === page.mainFrame() && attempts < MOST_ATTEMPTS) void attempt();
  };
  page.on('framenavigated', repeat);
  void attempt();
  try {
    return await withLimit('screenshot', PICTURE_LIMIT_MS, picture.promise);
  } finally {
    page.off('framenavigated', repeat);
  }
}
