// What the lead agent costs beside its model, which answers at once: how soon a message gets to it, also in a long chat,
// what agents cost each other that work side by side, and what stays in memory.
import { NoOpSink } from '@zorvanta/engine-core';
import { BasePlaywrightService } from '@zorvanta/engine-core/browser';
import { type Browser, chromium, type Page } from 'playwright-core';
import { callTool, newCoordinator } from '../packages/engine-core/src/coordinator/coordinator.fixture.ts';
import { findChromium } from '../src/shell/findChromium.mjs';
import { startSite } from '../tests/stand/site/index.ts';
import { median, type Report } from './figure.ts';
import { onStage } from './stage.ts';

/** What the page offers; its own types need the page's compiler settings. */
declare const leadAgentStage: {
  newChat(messageCount: number): Promise<string>;
  ask(chat: string): Promise<number>;
};

export async function measure(report: Report): Promise<void> {
  await onStage('packages/platform/src/agents/leadAgentStage.fixture.ts', async page => {
    await page.waitForFunction('window.leadAgentStage');
    await measureFirstCall(page, report);
    await measureHeap(page, report);
  });
  await measureSideBySide(report);
}

// ---- From a message to the model

const ROUNDS = 25;

const newChat = (page: Page, messages: number) =>
  page.evaluate(count => leadAgentStage.newChat(count), messages);
const ask = (page: Page, chat: string) => page.evaluate(id => leadAgentStage.ask(id), chat);

async function measureFirstCall(page: Page, report: Report): Promise<void> {
  const chats = { short: await newChat(page, 50), long: await newChat(page, 5000) };
  const times = { short: [] as number[], long: [] as number[] };
  for (let round = 0; round <= ROUNDS; round++) {
    const short = await ask(page, chats.short);
    const long = await ask(page, chats.long);
    if (round === 0) continue; // compiles the page's code
    times.short.push(short);
    times.long.push(long);
  }
  const value = median(times.long);
  const against = median(times.short);
  const name = 'from a message to the first model call in a chat of 5,000 messages, against 50';
  report({ name, value, unit: 'ms', against, ratio: value / against, goal: 1.5 * against });
}

// ---- What stays in memory

const TURNS = 100;

async function measureHeap(page: Page, report: Report): Promise<void> {
  const chat = await newChat(page, 50);
  const sizeAfter = async (turns: number) => {
    for (let turn = 0; turn < turns; turn++) await ask(page, chat);
    return heapOf(page);
  };
  const against = await sizeAfter(20);
  const value = await sizeAfter(TURNS);
  const name = `heap after ${TURNS} more turns, against 20`;
  report({ name, value, unit: 'MB', against, ratio: value / against, goal: 1.1 * against });
}

async function heapOf(page: Page): Promise<number> {
  const client = await page.context().newCDPSession(page);
  await client.send('HeapProfiler.collectGarbage');
  const { usedSize } = await client.send('Runtime.getHeapUsage');
  await client.detach();
  return usedSize / 2 ** 20;
}

// ---- Agents side by side, each in a real browser

const PAGES = ['/', '/cart', '/contact', '/products/brass-lamp', '/products/fern-pot'];
const RACES = 5;

async function measureSideBySide(report: Report): Promise<void> {
  const site = await startSite();
  const driver = await chromium.launch({ executablePath: findChromium() });
  const service = new BasePlaywrightService({
    sink: new NoOpSink(),
    findExecutable: async () => findChromium()!,
  });
  const { log, warn } = console;
  // Agents tell the console what they do; the figures go there too.
  console.log = console.warn = () => {};
  try {
    const ours = await longerForFour(count => timeOfExplorers(service, site.url, count));
    const floor = await longerForFour(count => timeOfDriver(driver, site.url, count));
    Object.assign(console, { log, warn });
    // What browsers take from each other on this machine, no agent can give back.
    const name = 'time of four Explorers side by side against one, beside the same with the driver alone';
    report({ name, value: ours, unit: '×', against: floor, ratio: ours / floor, goal: 1.3 });
  } finally {
    Object.assign(console, { log, warn });
    await Promise.all([service.cleanup(), driver.close()]);
    await site.close();
  }
}

/** How many times as long four take as one. */
async function longerForFour(timeOf: (count: number) => Promise<number>): Promise<number> {
  const times = { one: [] as number[], four: [] as number[] };
  for (let race = 0; race <= RACES; race++) {
    const one = await timeOf(1);
    const four = await timeOf(4);
    if (race === 0) continue; // starts the browser
    times.one.push(one);
    times.four.push(four);
  }
  return median(times.four) / median(times.one);
}

/** Opens the pages and takes a picture of each, with nothing else done or waited for. */
async function timeOfDriver(driver: Browser, url: string, count: number): Promise<number> {
  const start = performance.now();
  const visitAll = async () => {
    const context = await driver.newContext({ viewport: { width: 1280, height: 720 } });
    const page = await context.newPage();
    for (const path of PAGES) {
      await page.goto(url + path);
      await page.screenshot();
    }
    await context.close();
  };
  await Promise.all(Array.from({ length: count }, visitAll));
  return performance.now() - start;
}

async function timeOfExplorers(
  computerUseService: BasePlaywrightService,
  url: string,
  count: number,
): Promise<number> {
  const visits = PAGES.map(page => callTool('navigate', { url: url + page, intent: page, screen: 'Shop' }));
  const end = callTool('assistant_v2_report', { status: 'ok', summary: 'It works.', reflection: 'None.' });
  const { runtime, beginTurn, answerTo } = newCoordinator({
    config: { initialUrl: url },
    deps: { computerUseService },
    explorer: () => [...visits, end],
  });
  const endTurn = await beginTurn();
  const start = performance.now();
  for (let area = 1; area <= count; area++) {
    const prompt = `Test area ${area}`;
    await answerTo('spawn_agent', { type: 'explorer', label: prompt, prompt, background: true });
  }
  await runtime.onIterationStart(runtime.conversationTrace);
  const time = performance.now() - start;
  await endTurn();
  return time;
}
