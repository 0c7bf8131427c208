/*
 * Runs the chat storage in a real Chromium to see what is left after a kill and after the loss of
 * files. The storage code is bundled once and injected into an empty page, and three browser
 * launches share one profile directory, which carries the data from one to the next. The first
 * stores and is killed, the second counts and closes properly, and the third reads after two files
 * were deleted. The steps build on each other and have to run in this order.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type BrowserContext, chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findChromium } from '../../../../src/shell/findChromium.mjs';
import type { chatRepo } from './chatRepo.ts';

/** `local` is the bundle of `chatRepo.ts` in the page. */
type InPage = typeof globalThis & { local: { chatRepo: typeof chatRepo } };

const profile = mkdtempSync(join(tmpdir(), 'zorvanta-survival-'));
let script = '';
let context: BrowserContext;

beforeAll(async () => {
  // The bundle stays in memory. As an `iife` named `local` it puts its exports into a global of
  // that name, where the page functions find them.
  const results = await build({
    configFile: false,
    root: fileURLToPath(new URL('.', import.meta.url)),
    logLevel: 'warn',
    build: { write: false, lib: { entry: 'chatRepo.ts', formats: ['iife'], name: 'local' } },
  });
  script = ([results].flat() as { output: { code: string }[] }[])[0]!.output[0]!.code;
});
afterAll(async () => {
  // There is no context yet when the setup failed. The browser has to end before its profile is
  // removed.
  await context?.close();
  rmSync(profile, { recursive: true, force: true });
});

async function openWindow(): Promise<Page> {
  context = await chromium.launchPersistentContext(profile, { executablePath: findChromium() });
  // Every request is answered with an empty page, so no server is needed. The address has to be
  // the same each time, because IndexedDB belongs to an origin.
  await context.route('**/*', route => route.fulfill({ contentType: 'text/html', body: '' }));
  const page = await context.newPage();
  await page.goto('https://zorvanta.localhost/');
  await page.addScriptTag({ content: script });
  return page;
}

async function killBrowser(): Promise<void> {
  const browser = context.browser()!;
  const session = await browser.newBrowserCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  // Listens before the kill, or the closing could be missed and the wait would never end.
  const gone = new Promise(resolve => context.once('close', resolve));
  // SIGKILL cannot be handled, so the browser gets no chance to write anything more on its way
  // out.
  process.kill(processInfo.find(({ type }) => type === 'browser')!.id, 'SIGKILL');
  await gone;
}

test('what was stored survives a killed browser and the loss of one file', async () => {
  const first = await openWindow();
  await first.evaluate(async () => {
    const { chatRepo } = (globalThis as InPage).local;
    const config = { model: '', screenWidth: 1, screenHeight: 1 };
    // Larger than what the database keeps inside its own files.
    const text = Array.from({ length: 10_000 }, () => Math.random()).join(' ');
    for (const id of ['chat_1', 'chat_2']) {
      // The fixed id replaces the generated one, so that later launches can ask for the same
      // chats.
      const session = { ...(await chatRepo.createSession('p1', config)), id };
      await chatRepo.upsertSession({ ...session, conversationTrace: [{ role: 'user', parts: [{ text }] }] });
    }
    await chatRepo.addMessage({ id: 'large', sessionId: 'chat_1', role: 'user', text, timestamp: 0 });
    // Odd numbers go to `chat_1`, even ones to `chat_2`: ten each.
    for (let i = 0; i < 20; i++) {
      const sessionId = i % 2 ? 'chat_1' : 'chat_2';
      await chatRepo.addMessage({ id: `m${i}`, sessionId, role: 'user', text: 'stored', timestamp: i });
    }
    // Still being written when the browser dies.
    void chatRepo.addMessage({ id: 'late', sessionId: 'chat_3', role: 'user', text, timestamp: 99 });
  });
  await killBrowser();

  const second = await openWindow();
  const counts = await second.evaluate(() => {
    const { chatRepo } = (globalThis as InPage).local;
    return Promise.all(['chat_1', 'chat_2'].map(id => chatRepo.countMessages([id])));
  });
  // Ten small messages and the large one make 11. The late message belongs to `chat_3`, so these
  // counts hold whether or not it was stored in time.
  expect(counts).toEqual([11, 10]);
  await context.close();

  const files = readdirSync(profile, { recursive: true, encoding: 'utf8' });
  // In the order in which they were written: two conversations, then the large message.
  const [conversation, , message] = files.filter(file => /\.blob.\d+.\d+.\w+$/.test(file)).sort();
  // Takes away the large content of the first conversation and of the large message; the second
  // conversation keeps its file.
  for (const lost of [conversation, message]) rmSync(join(profile, lost!));

  const third = await openWindow();
  const found = await third.evaluate(async () => {
    const { chatRepo } = (globalThis as InPage).local;
    const sessions = await Promise.all(['chat_1', 'chat_2'].map(id => chatRepo.getSession(id)));
    return {
      conversations: sessions.map(session => [session?.id, session?.conversationTrace?.length]),
      messages: (await chatRepo.listMessages('chat_1')).map(({ text }) => text),
    };
  });
  // A lost file costs only what it held: `chat_1` is still found but without its trace, and of its
  // 11 messages the ten small ones remain.
  expect(found).toEqual({
    conversations: [
      ['chat_1', undefined],
      ['chat_2', 1],
    ],
    messages: Array(10).fill('stored'),
  });
});
