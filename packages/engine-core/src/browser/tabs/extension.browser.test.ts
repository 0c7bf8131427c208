import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findChromium } from '../../../../../src/shell/findChromium.mjs';
import { type RunningSite, startSite } from '../../../../../tests/stand/site/index.ts';
import { installPageTools } from '../pageTools.ts';
import { BrowserSession, type SessionHost } from '../sessions/session.ts';

let folder: string;
let site: RunningSite;
const sessions: BrowserSession[] = [];

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'extension-'));
  site = await startSite();
});
afterAll(async () => {
  await Promise.all(sessions.map(({ context }) => context.close()));
  await site?.close();
  await rm(folder, { recursive: true, force: true });
});

/** A session with an extension that asks for approvals in a window, as wallets do. */
async function openWith(name: string, manifest: object): Promise<BrowserSession> {
  const extensionPath = join(folder, name);
  await mkdir(extensionPath);
  const files = {
    'manifest.json': JSON.stringify({ manifest_version: 3, name, version: '1', ...manifest }),
    'popup.html': '<h1>Wallet</h1>',
    'approve.html': '<h1>Approve?</h1>',
    'worker.js': "const ask = () => chrome.windows.create({ url: 'approve.html', type: 'popup' });",
  };
  for (const [file, text] of Object.entries(files)) await writeFile(join(extensionPath, file), text);
  const context = await chromium.launchPersistentContext(join(folder, `${name}-profile`), {
    executablePath: findChromium(),
    viewport: { width: 1280, height: 720 },
    ignoreDefaultArgs: ['--disable-extensions'],
    args: [`--disable-extensions-except=${extensionPath}`, `--load-extension=${extensionPath}`],
  });
  await installPageTools(context);
  const settings = { screenWidth: 1280, screenHeight: 720, headless: true, extensionPath };
  const config = { ...settings, model: 'test:model' };
  const host = { sink: { emit() {} } } as unknown as SessionHost;
  const session = new BrowserSession(name, context, settings, config, host);
  sessions.push(session);
  await session.tabs.follow();
  return session;
}

test('tab 1 is the extension, tab 2 the site, and approvals wait in tab 1', async () => {
  const { tabs, context } = await openWith('wallet', {
    action: { default_popup: 'popup.html' },
    background: { service_worker: 'worker.js' },
  });
  const popup = tabs.active.url();
  expect(popup).toMatch(/^chrome-extension:\/\/\w+\/popup\.html$/);
  expect(tabs.describe()).toEqual({ activeTab: 'tab1', tabCount: 1, tabUrls: [popup] });

  const address = `${site.url}/obstacles/tabs`;
  await (await tabs.pageForNavigation(address)).goto(address);
  expect(tabs.describe()).toEqual({ activeTab: 'tab2', tabCount: 2, tabUrls: [popup, address] });

  const approval = context.waitForEvent('page');
  await context.serviceWorkers()[0]!.evaluate('ask()');
  await approval;
  await tabs.follow();
  expect(tabs.describe()).toMatchObject({ activeTab: 'tab2', pendingExtensionPopup: true });

  await tabs.switchTo('tab1');
  expect(await tabs.active.textContent('h1')).toBe('Approve?');
  expect(tabs.describe()).not.toHaveProperty('pendingExtensionPopup');

  // Approved: the window closes itself, and the extension is there again.
  await tabs.active.close();
  await tabs.follow();
  expect(tabs.describe()).toEqual({ activeTab: 'tab1', tabCount: 2, tabUrls: [popup, address] });

  // A window of the site must not cost the site itself.
  await tabs.switchTo('tab2');
  const signIn = context.waitForEvent('page');
  await tabs.active.evaluate("window.open('/about') && undefined");
  await signIn;
  await tabs.follow();
  expect(tabs.active.url()).toBe(`${site.url}/about`);
  await tabs.closeActive();
  expect(tabs.active.url()).toBe(address);

  expect(await tabs.pageForNavigation(popup)).toBe(context.pages()[0]);
});

test('an extension without anything running is found as well', async () => {
  const { tabs } = await openWith('quiet', { action: { default_popup: 'popup.html' } });
  expect(await tabs.active.textContent('h1')).toBe('Wallet');
});
