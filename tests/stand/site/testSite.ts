import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll } from 'vitest';
import { launchOptions } from '../../../packages/engine-core/src/browser/sessions/launchOptions.ts';
import { findChromium } from '../../../src/shell/findChromium.mjs';
import { type RunningSite, startSite } from './index.ts';

/** One site and one browser for a test file; every opened page is a visitor of its own. */
export function openStand() {
  let browser: Browser;
  // Making a page costs more than most tests, so a test's first page serves the next test again.
  let spare: Page | undefined;
  let first: Page | undefined;

  const stand = {
    site: undefined as unknown as RunningSite,
    async open(path: string): Promise<Page> {
      const page = spare ?? (await browser.newPage());
      spare = undefined;
      first ??= page;
      page.setDefaultTimeout(8000);
      await page.goto(stand.site.url + path);
      return page;
    },
  };

  beforeAll(async () => {
    [stand.site, browser] = await Promise.all([
      startSite(),
      chromium.launch(launchOptions(findChromium()!, true)),
    ]);
  });
  afterEach(async ({ task }) => {
    const kept = task.result?.state === 'fail' ? undefined : first;
    const pages = browser.contexts().flatMap(context => context.pages());
    await Promise.all(pages.filter(page => page !== kept).map(page => page.close()));
    kept?.removeAllListeners();
    await kept?.context().clearCookies();
    spare = kept;
    first = undefined;
  });
  afterAll(async () => {
    await browser?.close();
    await stand.site?.close();
  });
  return stand;
}
