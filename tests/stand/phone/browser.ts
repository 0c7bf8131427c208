import { type Browser, chromium } from 'playwright-core';
import { findChromium, missingChromium } from '../../../src/shell/findChromium.mjs';

/** A pixel of a page is this many pixels of the picture wide. */
export const DENSITY = 2;

let running: Promise<Browser> | undefined;
let users = 0;

/** All phones of a process share one; it ends with the last of them. */
export function borrowBrowser(): Promise<Browser> {
  users += 1;
  const executablePath = findChromium();
  if (!executablePath) throw new Error(missingChromium());
  // Only the browser's own density makes pictures as sharp as the pages that it emulates.
  running ??= chromium.launch({ executablePath, args: [`--force-device-scale-factor=${DENSITY}`] });
  return running;
}

export async function returnBrowser(): Promise<void> {
  users -= 1;
  if (users > 0) return;
  const browser = running;
  running = undefined;
  await (await browser)?.close();
}
