import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { takePicture } from '../capture/picture.ts';

const DRAWING_LIMIT_MS = 500;

/** Nothing when the browser gives no picture. */
export const pictureOf = (page: Page): Promise<string | undefined> =>
  takePicture(page).catch(() => undefined);

/** Whether the page looks different from a picture of it, or will in a moment. True when nobody can tell. */
export async function looksDifferent(page: Page, before: string): Promise<boolean> {
  const end = performance.now() + DRAWING_LIMIT_MS;
  for (;;) {
    if ((await pictureOf(page)) !== before) return true;
    if (performance.now() > end) return false;
    await pause(50);
  }
}
