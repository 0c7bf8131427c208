// How heavy the application's page is, how soon it shows something, and what a long chat costs.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { gzipSync } from 'node:zlib';
import { chromium } from 'playwright-core';
import { findChromium } from '../src/shell/findChromium.mjs';
import { findPageFile } from '../src/shell/pages.ts';
import { measureCards } from './cards.ts';
import { median, type Report } from './figure.ts';
import { measureLivePictures } from './livePictures.ts';
import { measureProjects } from './projects.ts';
import { measureTranscript } from './transcript.ts';

/**
 * Holds the finished build, which must exist before measuring: readdirSync throws on a missing
 * folder.
 */
const PAGE = fileURLToPath(new URL('../dist/ui', import.meta.url));
const ORIGIN = 'https://page.test';
const LOADS = 11;

export async function measure(report: Report): Promise<void> {
  // The names keep their subfolders, as in "assets/a.js", so join finds the files at any depth.
  const scripts = readdirSync(PAGE, { recursive: true, encoding: 'utf8' }).filter(name =>
    name.endsWith('.js'),
  );
  // Each script is compressed alone, as it would travel, and the sizes are added up afterwards.
  const bytes = scripts.map(name => gzipSync(readFileSync(join(PAGE, name))).length);
  report({
    name: 'script after gzip',
    value: bytes.reduce((sum, size) => sum + size, 0) / 1024,
    unit: 'KB',
  });

  // The empty page shows what browser and machine cost by themselves: 60 ms for ours against 40
  // gives a ratio of 1.5.
  const empty = await firstPaint('<!doctype html><p>An empty page');
  const ours = await firstPaint();
  report({ name: 'first paint', value: ours, unit: 'ms', against: empty, ratio: ours / empty });
  // Awaited one after the other, so that no measurement slows down another.
  await measureTranscript(report);
  await measureCards(report);
  await measureLivePictures(report);
  await measureProjects(report);
}

/** Time from the navigation to the first thing drawn, of the built page or of the one given. */
async function firstPaint(instead?: string): Promise<number> {
  const browser = await chromium.launch({ executablePath: findChromium() });
  try {
    const page = await browser.newPage();
    await page.route(`${ORIGIN}/**`, async route => {
      const path = await findPageFile(PAGE, new URL(route.request().url()).pathname);
      // A given body answers whatever path is asked for, so the built files play no part in that
      // case.
      if (instead) await route.fulfill({ contentType: 'text/html', body: instead });
      else if (path) await route.fulfill({ path });
      else await route.fulfill({ status: 404 });
    });
    const times: number[] = [];
    for (let load = 0; load < LOADS; load++) {
      // Each goto is a new navigation, from which the page's clock starts again at zero.
      await page.goto(`${ORIGIN}/index.html`);
      times.push(await page.evaluate(timeOfFirstPaint));
    }
    return median(times);
  } finally {
    await browser.close();
  }
}

/** Runs in the page. */
function timeOfFirstPaint(): Promise<number> {
  // The paint may come before this code runs. With "buffered" the observer still gets the earlier
  // entry; without it the promise could stay open for good. A list without the contentful paint
  // resolves nothing and the wait goes on.
  return new Promise(resolve => {
    new PerformanceObserver(list => {
      const paint = list.getEntriesByName('first-contentful-paint')[0];
      if (paint) resolve(paint.startTime);
    }).observe({ type: 'paint', buffered: true });
  });
}
