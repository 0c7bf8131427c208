/*
 * Runs the bundled package in a real Chromium and checks what is left of chats after the browser
 * is killed, files are lost or databases are damaged. The bundle is built once and put into each
 * opened page. The launches share one profile folder, so a later window finds what an earlier one
 * stored. The tests depend on their order: the first one stores the messages that the next ones
 * expect, and each of the others begins by closing the window before it.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type BrowserContext, chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findChromium } from '../../../../src/shell/findChromium.mjs';
import type * as platformPackage from '../index.ts';

/** `platform` is the bundle of the whole package in the page. */
type InPage = typeof globalThis & { platform: typeof platformPackage };

/**
 * Shared by all launches, and only one browser can use it at a time. It has to be closed or killed
 * before the next launch and before its files are touched.
 */
const profile = mkdtempSync(join(tmpdir(), 'zorvanta-survival-'));
let script = '';
let context: BrowserContext;

beforeAll(async () => {
  // Nothing is written to disk: the code comes back in the result, as a script that defines the
  // global `platform`.
  const results = await build({
    configFile: false,
    root: fileURLToPath(new URL('../local', import.meta.url)),
    define: { 'process.env.NODE_ENV': '"production"' },
    logLevel: 'error',
    build: { write: false, lib: { entry: '../index.ts', formats: ['iife'], name: 'platform' } },
  });
  // Vite answers with one output or a list of them, and `flat` makes a list of both.
  script = ([results].flat() as { output: { code: string }[] }[])[0]!.output[0]!.code;
});
afterAll(async () => {
  // There is no context when the build or the first launch has failed.
  await context?.close();
  rmSync(profile, { recursive: true, force: true });
});

async function openWindow(): Promise<Page> {
  context = await chromium.launchPersistentContext(profile, { executablePath: findChromium() });
  // Each request gets an empty HTML page, so no server is needed. The origin still counts, because
  // the browser keeps storage apart by origin.
  await context.route('**/*', route => route.fulfill({ contentType: 'text/html', body: '' }));
  return openTab('https://zorvanta.localhost/');
}

/**
 * The script is added after the navigation, since a new document starts without it.
 */
async function openTab(url: string): Promise<Page> {
  const page = await context.newPage();
  await page.goto(url);
  await page.addScriptTag({ content: script });
  return page;
}

/**
 * SIGKILL leaves the browser no time to finish or flush anything, unlike `context.close()`. Its
 * process id is only known to the browser itself, hence the question over the DevTools protocol.
 */
async function killBrowser(): Promise<void> {
  const browser = context.browser()!;
  const session = await browser.newBrowserCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  // Listens before the kill, so that the event can't be missed.
  const gone = new Promise(resolve => context.once('close', resolve));
  process.kill(processInfo.find(({ type }) => type === 'browser')!.id, 'SIGKILL');
  await gone;
}

test('what was stored survives a killed browser and the loss of one file', async () => {
  const first = await openWindow();
  await first.evaluate(async () => {
    const { appStore, changeChatDraftAction, chatRepo } = (globalThis as InPage).platform;
    const draft = { text: 'written, not sent', attachments: [] };
    appStore.set(changeChatDraftAction, { sessionId: 'chat_1', change: () => draft });
    const config = { model: '', screenWidth: 1, screenHeight: 1 };
    // Larger than what the database keeps inside its own files.
    const text = Array.from({ length: 10_000 }, () => Math.random()).join(' ');
    for (const id of ['chat_1', 'chat_2']) {
      const session = { ...(await chatRepo.createSession('p1', config)), id };
      await chatRepo.upsertSession({ ...session, conversationTrace: [{ role: 'user', parts: [{ text }] }] });
    }
    await chatRepo.addMessage({ id: 'large', sessionId: 'chat_1', role: 'user', text, timestamp: 0 });
    // Odd numbers go to `chat_1` and even ones to `chat_2`, ten each. With the large message
    // `chat_1` has eleven.
    for (let i = 0; i < 20; i++) {
      const sessionId = i % 2 ? 'chat_1' : 'chat_2';
      await chatRepo.addMessage({ id: `m${i}`, sessionId, role: 'user', text: 'stored', timestamp: i });
    }
    // Still being written when the browser dies.
    void chatRepo.addMessage({ id: 'late', sessionId: 'chat_3', role: 'user', text, timestamp: 99 });
  });
  await killBrowser();

  const second = await openWindow();
  const survivors = await second.evaluate(async () => {
    const { appStore, chatDraftOfSessionAtom, chatRepo, startPlatform } = (globalThis as InPage).platform;
    await startPlatform();
    return {
      counts: await Promise.all(['chat_1', 'chat_2'].map(id => chatRepo.countMessages([id]))),
      draft: appStore.get(chatDraftOfSessionAtom)('chat_1').text,
    };
  });
  // The late message belongs to `chat_3`, so the counts hold whether or not it was stored.
  expect(survivors).toEqual({ counts: [11, 10], draft: 'written, not sent' });
  await context.close();

  const files = readdirSync(profile, { recursive: true, encoding: 'utf8' });
  // In the order in which they were written: two conversations, then the large message.
  const [conversation, , message] = files.filter(file => /\.blob.\d+.\d+.\w+$/.test(file)).sort();
  // The lost files belong to the conversation of `chat_1` and to the large message. The session is
  // still found, only without its trace, while the message drops out of the list: 11 - 1 = 10.
  for (const lost of [conversation, message]) rmSync(join(profile, lost!));

  const third = await openWindow();
  const found = await third.evaluate(async () => {
    const { chatRepo } = (globalThis as InPage).platform;
    const sessions = await Promise.all(['chat_1', 'chat_2'].map(id => chatRepo.getSession(id)));
    return {
      conversations: sessions.map(session => [session?.id, session?.conversationTrace?.length]),
      messages: (await chatRepo.listMessages('chat_1')).map(({ text }) => text),
    };
  });
  expect(found).toEqual({
    conversations: [
      ['chat_1', undefined],
      ['chat_2', 1],
    ],
    messages: Array(10).fill('stored'),
  });
});

/** Makes the browser delete databases at its next start. */
function damage(place: 'IndexedDB' | 'WebStorage'): void {
  // `IndexedDB` holds the databases themselves, `WebStorage` those in storage buckets, which is
  // where the safety copy lies. The browser must not be running meanwhile.
  const folder = join(profile, 'Default', place);
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' });
  for (const file of files.filter(name => /indexeddb\.leveldb.CURRENT$/.test(name))) {
    writeFileSync(join(folder, file), 'damaged');
  }
}

/** What a start finds, and what it tells the user. */
async function start() {
  // Leaves its window open, so the caller closes it before the next damage or launch.
  const page = await openWindow();
  return page.evaluate(async () => {
    const { appStore, chatRepo, startPlatform, toastsAtom } = (globalThis as InPage).platform;
    await startPlatform();
    // Every write waits until the copy has it, and with it everything else.
    await chatRepo.updateSessionTitle('chat_2', 'opened again');
    return {
      messages: (await chatRepo.listMessages('chat_2')).map(({ text }) => text),
      told: appStore.get(toastsAtom).map(({ message }) => message),
    };
  });
}

/** Kills the window while messages are copied in one of the two directions. */
async function killWhileCopying(by: 'add' | 'put'): Promise<void> {
  // `put` is how records go into the copy and `add` how they come back from it, so the method's
  // name picks the direction to be cut off.
  const page = await openWindow();
  await page.evaluate(async write => {
    const original = IDBObjectStore.prototype[write];
    // Resolves at the first write to `chatMessages`, when copying is surely under way but its
    // transaction can't have been committed.
    await new Promise<void>(reached => {
      IDBObjectStore.prototype[write] = function (this: IDBObjectStore, ...args) {
        if (this.name === 'chatMessages') {
          // A transaction that always has something to do never ends.
          const goOn = () => {
            this.count().onsuccess = goOn;
          };
          goOn();
          reached();
        }
        // The real write still happens, so the kill meets a transaction with records in it.
        return original.apply(this, args);
      };
      // Not awaited, because the copying that this sets off is never allowed to end.
      void (globalThis as InPage).platform.chatRepo.listMessages('chat_2');
    });
  }, by);
  await killBrowser();
}

/**
 * The even-numbered messages that the first test stored in `chat_2`.
 */
const STORED = Array(10).fill('stored');

test('copying that a killed window has cut off goes on at the next start, in both directions', async () => {
  await context.close();
  // With the copy gone, the next start has to write it anew. The original is whole, so the user is
  // told nothing.
  damage('WebStorage');
  await killWhileCopying('put');
  expect(await start()).toEqual({ messages: STORED, told: [] });
  await context.close();

  // Now the original is gone. The messages can only come from the copy that the start before has
  // completed, and the user is told of the restoring.
  damage('IndexedDB');
  await killWhileCopying('add');
  const told = [expect.stringContaining('only the very last changes may be missing')];
  expect(await start()).toEqual({ messages: STORED, told });
});

test('when the copy is damaged as well, the user learns that their work is gone', async () => {
  await context.close();
  damage('IndexedDB');
  damage('WebStorage');
  const told = [expect.stringContaining('the browser has deleted them')];
  expect(await start()).toEqual({ messages: [], told });
});

test('what one of two first windows has written is no lost work to the other', async () => {
  // Nothing is open yet when this test runs alone.
  await context?.close();
  await openWindow();
  // Another origin than in the other tests, so both tabs begin without any stored data.
  const [slow, quick] = [await openTab('https://new.localhost/'), await openTab('https://new.localhost/')];
  const told: string[] = [];
  slow.on('console', message => told.push(message.text()));
  const reading = slow.evaluate(() => {
    const { storageBuckets } = navigator as unknown as { storageBuckets: { open(name: string): unknown } };
    const open = storageBuckets.open.bind(storageBuckets);
    // Holds the slow tab for a second before it gets at the bucket, which gives the quick one time
    // to write. The title signals that this point is reached.
    storageBuckets.open = async name => {
      document.title = 'looks for a copy';
      await new Promise(resolve => setTimeout(resolve, 1000));
      return open(name);
    };
    return (globalThis as InPage).platform.chatRepo.listMessages('chat_1');
  });
  // The title is empty until then, and an empty string keeps this waiting.
  await slow.waitForFunction(() => document.title);
  await quick.evaluate(() =>
    (globalThis as InPage).platform.chatRepo.addMessage({
      ...{ id: 'first', sessionId: 'chat_1', role: 'user', text: 'stored', timestamp: 0 },
    }),
  );
  await reading;
  // A single message about upgrading is allowed. A further one, such as a report of restored or
  // lost work, would make the list longer and fail the test.
  expect(told).toEqual([expect.stringContaining('Upgrading')]);
});
