// What one step of an agent costs in the browser. The browser driver alone is the floor: a click, the page's outline
// and a screenshot, one after the other, with nothing waited for.
import { type Browser, chromium, type Page } from 'playwright-core';
import { findChromium } from '../src/shell/findChromium.mjs';
import { startSite } from '../tests/stand/site/index.ts';
import { median, type Report } from './figure.ts';

const STEPS = 15;

export async function measure(report: Report): Promise<void> {
  const site = await startSite();
  const browser = await chromium.launch({ executablePath: findChromium() });
  try {
    for (const rows of [50, 200, 1000]) {
      const page = await openTable(browser, `${site.url}/obstacles/table?rows=${rows}`);
      const value = Math.round(await timeOfOneStep(page));
      report({ name: `step of the driver alone, ${rows} rows`, value, unit: 'ms' });
      await page.close();
    }
  } finally {
    await browser.close();
    await site.close();
  }
}

async function openTable(browser: Browser, url: string): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 1280, height: 720 } });
  await page.goto(url);
  return page;
}

async function timeOfOneStep(page: Page): Promise<number> {
  const times: number[] = [];
  const heading = page.getByRole('heading').first();
  for (let step = 0; step < STEPS; step++) {
    const started = performance.now();
    await heading.click();
    await page.ariaSnapshot({ mode: 'ai' });
    await page.screenshot();
    times.push(performance.now() - started);
  }
  return median(times);
}
