// Four agents show what they see and are recorded: how long a key press waits meanwhile, and what stays in memory.
import { execFileSync } from 'node:child_process';
import type { Browser, Page } from 'playwright-core';
import { median, type Report } from './figure.ts';
import { onStage } from './stage.ts';

const AGENTS = 4;
/** What the host sends of a page that moves all the time. */
const PICTURES_A_SECOND = 12;
const ROUNDS = 5;
const KEYS = 60;

/** What the page offers; its own types need the page's compiler settings. */
declare const watchedAgents: {
  start(): void;
  show(place: number, picture: string): void;
  stop(): void;
};

/**
 * The keys come first, because the memory part leaves its agents running and would disturb them.
 */
export async function measureLivePictures(report: Report): Promise<void> {
  await onStage('src/ui/parts/media/watchedAgents.fixture.tsx', async page => {
    await page.waitForFunction('window.watchedAgents');
    const pictures = await drawPictures(browserOf(page));
    await measureKeys(page, pictures, report);
    await measureMemory(page, pictures, report);
  });
}

const browserOf = (page: Page): Browser => page.context().browser() as Browser;

/** Of a page that scrolls. */
async function drawPictures(browser: Browser): Promise<string[]> {
  const shop = await browser.newPage({ viewport: { width: 1280, height: 720 } });
  const product = (_: unknown, place: number) =>
    `<section><h2>Lamp ${place}</h2><p>${place * 7}.99 Euro</p><button>Add to cart</button></section>`;
  await shop.setContent(`<style>main { display: grid; grid-template-columns: repeat(4, 1fr); gap: 24px; font: 16px sans-serif }
section { padding: 24px; border: 1px solid #bbb; background: linear-gradient(45deg, #dfe7d8, white) }</style>
<main>${Array.from({ length: 80 }, product).join('')}</main>`);
  const pictures: string[] = [];
  for (let step = 0; step < 24; step++) {
    // Moves on by 40 pixels a picture, from 0 to 920, so that no two pictures of the series are
    // alike.
    await shop.evaluate(top => scrollTo(0, top), step * 40);
    pictures.push((await shop.screenshot({ type: 'jpeg', quality: 40 })).toString('base64'));
  }
  await shop.close();
  return pictures;
}

/**
 * Each round measures alone and watched right after each other, so that a change in the machine's
 * load meets both.
 */
async function measureKeys(page: Page, pictures: string[], report: Report): Promise<void> {
  const slowest = { watched: [] as number[], alone: [] as number[] };
  for (let round = 0; round <= ROUNDS; round++) {
    const alone = await slowestKey(page);
    await page.evaluate(() => watchedAgents.start());
    let sent = 0;
    // One timer serves all agents in turn: 1000 / 12 / 4 is about 21 ms between pictures, which
    // makes 12 a second for each agent.
    const timer = setInterval(
      () => {
        // Not waited for: a page that falls behind gets its pictures at the same pace all the
        // same, as from a real host.
        void show(page, pictures, sent++);
      },
      1000 / PICTURES_A_SECOND / AGENTS,
    );
    const watched = await slowestKey(page);
    // The timer ends before the agents do, so that no picture is sent after the stop.
    clearInterval(timer);
    await page.evaluate(() => watchedAgents.stop());
    if (round === 0) continue; // compiles the page's code
    slowest.alone.push(alone);
    slowest.watched.push(watched);
  }
  const value = median(slowest.watched);
  const against = median(slowest.alone);
  const name = `slowest key press while ${AGENTS} agents are recorded, against none`;
  report({ name, value, unit: 'ms', against, ratio: value / against, goal: 50 });
}

/**
 * The count picks both agent and picture: 25 goes to agent 1 with picture 1 of 24. Since 24 is a
 * multiple of 4, an agent sees every fourth picture, and two in a row always differ.
 */
const show = (page: Page, pictures: string[], count: number): Promise<void> =>
  page.evaluate(([place, picture]) => watchedAgents.show(place, picture), [
    count % AGENTS,
    pictures[count % pictures.length],
  ] as const);

/** From the press to the next picture of the page. */
async function slowestKey(page: Page): Promise<number> {
  await page.getByRole('textbox').focus();
  // A handle instead of a value, because the observer goes on writing to this object in the page
  // while the keys are pressed. Each call starts from a new object at 0, so earlier rounds do not
  // count.
  const slowest = await page.evaluateHandle(() => {
    const seen = { duration: 0 };
    new PerformanceObserver(list => {
      for (const { name, duration } of list.getEntries()) {
        // Events below the threshold of 16 ms are not reported; if all keys are that fast, the
        // result is 0.
        if (name === 'keydown') seen.duration = Math.max(seen.duration, duration);
      }
    }).observe({ type: 'event', durationThreshold: 16 } as PerformanceObserverInit);
    return seen;
  });
  for (let key = 0; key < KEYS; key++) {
    await page.keyboard.press('a');
    // Keeps the presses apart. Sixty of them take at least three seconds, in which about 144
    // pictures are sent.
    await page.waitForTimeout(50);
  }
  return slowest.evaluate(({ duration }) => duration);
}

async function measureMemory(page: Page, pictures: string[], report: Report): Promise<void> {
  await page.evaluate(() => watchedAgents.start());
  await page.getByRole('button', { name: 'Live video' }).first().click();
  const sizeAfter = async (first: number, last: number) => {
    // Waited for one by one, unlike during the key presses: here the number of pictures matters,
    // not their pace.
    for (let count = first; count < last; count++) await show(page, pictures, count);
    return memoryOf(page);
  };
  const against = await sizeAfter(0, 1000);
  // Continues in the same page, so the second size comes after 10,000 pictures in all. If memory
  // was 500 MB after the first 1,000, up to 550 MB meets the goal.
  const value = await sizeAfter(1000, 10_000);
  const name = 'memory after 10,000 live pictures, against 1,000';
  report({ name, value, unit: 'MB', against, ratio: value / against, goal: 1.1 * against });
}

/** Of all processes of the browser, since pictures may lie in any of them. */
async function memoryOf(page: Page): Promise<number> {
  const client = await page.context().newCDPSession(page);
  // Otherwise pictures that are already let go but not yet collected would count as kept.
  await client.send('HeapProfiler.collectGarbage');
  await client.detach();
  // The list of processes is only to be had from a session with the whole browser, not from one
  // with a page.
  const browser = await browserOf(page).newBrowserCDPSession();
  const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
  await browser.detach();
  const ids = processInfo.map(({ id }) => id).join(',');
  const sizes = execFileSync('ps', ['-o', 'rss=', '-p', ids], { encoding: 'utf8' }).trim().split(/\s+/);
  // Adds up ps's kilobytes and turns them into megabytes. Memory that processes share counts once
  // for each of them, in both sizes alike.
  return sizes.reduce((sum, size) => sum + Number(size), 0) / 1024;
}
