// Looks into a window of the application that was started with the debugging port 0 and a folder of its own.
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';

export function temporaryUserData(): Promise<string> {
  return mkdtemp(join(tmpdir(), 'zorvanta-e2e-'));
}

export function removeUserData(userData: string): Promise<void> {
  return rm(userData, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
}

/** Where Chromium writes the port that it chose. */
export const portFileOf = (userData: string): string => join(userData, 'Chromium', 'DevToolsActivePort');

/** Waits until the window's Chromium has opened its port; `pause` is the time between two looks. */
export function debuggingPort(userData: string, pause?: number): Promise<string> {
  const look = async () => (await readFile(portFileOf(userData), 'utf8').catch(() => '')).split('\n')[0];
  return until(look, undefined, pause);
}

/** Playwright waits in vain for a page that changes its document while it is being attached, so the window comes first. */
export async function connect(userData: string): Promise<Browser> {
  const address = `http://127.0.0.1:${await debuggingPort(userData)}`;
  await until(async () => {
    const response = await fetch(`${address}/json/list`);
    const targets = (await response.json()) as { title: string }[];
    return targets.some(({ title }) => title.startsWith('Zorvanta'));
  });
  return chromium.connectOverCDP(address);
}

export async function pageOf(browser: Browser): Promise<Page> {
  return until(async () => browser.contexts()[0]?.pages()[0]);
}

/** Looks again and again until something is there; both times are in milliseconds. */
export async function until<Found>(
  look: () => Promise<Found>,
  patience = 90_000,
  pause = 20,
): Promise<NonNullable<Found>> {
  for (const start = Date.now(); Date.now() - start < patience; ) {
    const found = await look();
    if (found) return found;
    await new Promise(resolve => setTimeout(resolve, pause));
  }
  throw new Error(`Waited ${patience} ms in vain for ${look}`);
}
