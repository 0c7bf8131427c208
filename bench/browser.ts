// What one step of an agent costs in the browser: a click by reference with its effect, the page's outline, a picture,
// the changes and the page's events. The floor is the browser driver alone: click, outline and screenshot, one after
// the other, with nothing waited for. Both take turns on the same page, so that a busy machine slows down both.
import { setTimeout as pause } from 'node:timers/promises';
import { NoOpSink } from '@zorvanta/engine-core';
import { BasePlaywrightService } from '@zorvanta/engine-core/browser';
import { type Browser, chromium, type Page } from 'playwright-core';
import { findChromium } from '../src/shell/findChromium.mjs';
import { startSite } from '../tests/stand/site/index.ts';
import { median, type Report } from './figure.ts';

const STEPS = 25;
const WARM_UP = 3;
/** Agents think between two answers. Clicks that follow each other faster are kept apart. */
const THINKING_MS = 500;
const SESSION = 'bench';
const CONFIG = { model: 'none', screenWidth: 1280, screenHeight: 720 };

export async function measure(report: Report): Promise<void> {
  const site = await startSite();
  const driver = await chromium.launch({ executablePath: findChromium() });
  const service = new BasePlaywrightService({
    sink: new NoOpSink(),
    findExecutable: async () => findChromium()!,
  });
  try {
    for (const rows of [50, 200, 1000]) {
      const url = `${site.url}/obstacles/table?rows=${rows}`;
      const { ours, floor } = await measureSteps(service, driver, url);
      report({
        name: `step of an agent against the driver alone, ${rows} rows`,
        value: ours,
        unit: 'ms',
        against: floor,
        ratio: ours / floor,
        goal: 1,
      });
    }
  } finally {
    await Promise.all([service.cleanup(), driver.close()]);
    await site.close();
  }
}

async function measureSteps(
  service: BasePlaywrightService,
  driver: Browser,
  url: string,
): Promise<{ ours: number; floor: number }> {
  const act = (action: 'navigate' | 'snapshot' | 'click_at', args: Record<string, unknown>) =>
    service.invoke({ sessionId: SESSION, action, args, config: CONFIG });
  await act('navigate', { url });
  const buttons = payButtons((await act('snapshot', {})).aiSnapshot ?? '');
  const page = await openPage(driver, url);
  const driversButtons = payButtons(await page.ariaSnapshot({ mode: 'ai' }));

  const times = { ours: [] as number[], floor: [] as number[] };
  for (let step = 0; step < STEPS; step++) {
    await pause(THINKING_MS);
    const ours = await timeOf(() => act('click_at', { ref: buttons[step] }));
    const floor = await timeOf(async () => {
      await page.locator(`aria-ref=${driversButtons[step]}`).click();
      await page.ariaSnapshot({ mode: 'ai' });
      await page.screenshot();
    });
    if (step < WARM_UP) continue;
    times.ours.push(ours);
    times.floor.push(floor);
  }
  await page.close();
  return { ours: median(times.ours), floor: median(times.floor) };
}

/** A click on one changes its row at once. */
const payButtons = (outline: string): string[] =>
  [...outline.matchAll(/button "Mark [^"]+ as paid" \[ref=(\w+)\]/g)].map(([, ref]) => ref!);

async function openPage(driver: Browser, url: string): Promise<Page> {
  const page = await driver.newPage({ viewport: { width: 1280, height: 720 } });
  await page.goto(url);
  return page;
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const started = performance.now();
  await work();
  return performance.now() - started;
}
