// A chat of 5,000 messages against one of 50: how long it takes to open, to scroll and to show one more message.
import type { Page } from 'playwright-core';
import { median, type Report } from './figure.ts';
import { onStage } from './stage.ts';

const SHORT_TURNS = 5;
const LONG_TURNS = 500;
const RUNS = 9;

/** What the page offers; its own types need the page's compiler settings. */
interface Stage {
  openLongChat(turnCount: number): void;
  addAnswer(): void;
}
declare const transcriptStage: Stage;

export async function measureTranscript(report: Report): Promise<void> {
  await onStage('src/ui/parts/transcript/transcriptStage.fixture.tsx', async page => {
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
