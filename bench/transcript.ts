// A chat of 5,000 messages against one of 50: how long it takes to open, to scroll and to show one more message.
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { findChromium } from '../src/shell/findChromium.mjs';
import { median, type Report } from './figure.ts';

const SHORT_TURNS = 5;
const LONG_TURNS = 500;
const RUNS = 9;
const ORIGIN = 'https://page.test';
const PAGE = `<!doctype html><html lang="en"><title>Transcript</title>
<link rel="stylesheet" href="/stage.css"><script type="module" src="/stage.js"></script>
<style>html, body, #root { height: 100% } #root { display: flex; flex-direction: column }</style>
<main id="root"></main>`;

/** What the page offers; its own types need the page's compiler settings. */
interface Stage {
  openLongChat(turnCount: number): void;
  addAnswer(): void;
}
declare const transcriptStage: Stage;

export async function measureTranscript(report: Report): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'zorvanta-bench-'));
  const browser = await chromium.launch({ executablePath: findChromium() });
  try {
    await buildStage(folder);
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
    await page.route(`${ORIGIN}/**`, async route => {
      const path = new URL(route.request().url()).pathname;
      if (path === '/') await route.fulfill({ contentType: 'text/html', body: PAGE });
      else await route.fulfill({ path: join(folder, path) });
    });
    await page.goto(ORIGIN);
    await page.waitForFunction('window.transcriptStage');

    const times = { short: [] as Times[], long: [] as Times[] };
    for (let run = 0; run <= RUNS; run++) {
      const short = await page.evaluate(openAndAdd, SHORT_TURNS);
      const long = await page.evaluate(openAndAdd, LONG_TURNS);
      if (run === 0) continue; // compiles the page's code
      times.short.push(short);
      times.long.push(long);
    }
    const compare = (name: string, kind: keyof Times, goal?: number) => {
      const value = median(times.long.map(run => run[kind]));
      const against = median(times.short.map(run => run[kind]));
      report({ name, value, unit: 'ms', against, ratio: value / against, goal });
    };
    compare('opening a chat of 5,000 messages, against 50', 'opened', 1000);
    compare('one more message in it, against 50', 'added');
    await measureScrolling(page, report);
  } finally {
    await browser.close();
    await rm(folder, { recursive: true });
  }
}

async function buildStage(folder: string): Promise<void> {
  const projectFile = (name: string) => fileURLToPath(new URL(`../${name}`, import.meta.url));
  await build({
    configFile: false,
    root: projectFile('src/ui'),
    logLevel: 'error',
    plugins: [react()],
    build: {
      outDir: folder,
      emptyOutDir: true,
      target: 'chrome130',
      rollupOptions: {
        input: { stage: projectFile('src/ui/parts/transcript/transcriptStage.fixture.tsx') },
        output: { entryFileNames: '[name].js', assetFileNames: '[name][extname]' },
      },
    },
  });
}

interface Times {
  opened: number;
  added: number;
}

/** Runs in the page. Both times end when the next frame is drawn. */
async function openAndAdd(turnCount: number): Promise<Times> {
  const drawn = () => new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)));
  const timeOf = async (change: () => void) => {
    await drawn();
    const start = performance.now();
    change();
    await drawn();
    return performance.now() - start;
  };
  const opened = await timeOf(() => transcriptStage.openLongChat(turnCount));
  const added = await timeOf(() => transcriptStage.addAnswer());
  return { opened, added };
}

/** Against a page with nothing on it, because a busy machine drops frames of any page. */
async function measureScrolling(page: Page, report: Report): Promise<void> {
  await page.evaluate(turnCount => transcriptStage.openLongChat(turnCount), LONG_TURNS);
  const ours = lateFrames(await page.evaluate(scrollUp));
  await page.setContent(EMPTY_PAGE);
  const empty = lateFrames(await page.evaluate(scrollUp));
  report({ name: 'late frames of 300 while scrolling', value: ours, unit: 'frames', against: empty });
}

const EMPTY_PAGE = `<main aria-label="Conversation" style="height: 800px; overflow: auto">
<div style="height: 60000px"></div></main>`;

const lateFrames = (times: number[]) => times.filter(time => time > 25).length;

/** Runs in the page: one turn of the wheel each frame, and the time between the frames. */
async function scrollUp(): Promise<number[]> {
  const container = document.querySelector('[aria-label="Conversation"]') as HTMLElement;
  const frame = () => new Promise<number>(resolve => requestAnimationFrame(resolve));
  const times: number[] = [];
  container.scrollTo({ top: container.scrollHeight, behavior: 'instant' });
  let previous = await frame();
  for (let step = 0; step < 300; step++) {
    container.scrollBy({ top: -120, behavior: 'instant' });
    const now = await frame();
    times.push(now - previous);
    previous = now;
  }
  return times;
}
