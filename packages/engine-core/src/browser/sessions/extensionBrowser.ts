import { access, cp, realpath, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { type Browser, type BrowserContext, chromium } from 'playwright-core';
import { extensionFolder } from '../extensionFolder.ts';
import { withLimit } from '../limits.ts';
import { limitDriverMemory, mendCalls } from './driverFaults.ts';
import { launchOptions } from './launchOptions.ts';
import type { SessionSettings } from './settings.ts';
import { buildStealthUserAgent } from './stealth.ts';

const START_LIMIT_MS = 20_000;
const CLOSE_LIMIT_MS = 8_000;

const EXTENSION_ARGS = [
  // Chrome takes no extension from its command line, but from whoever holds its debugging pipe.
  '--enable-unsafe-extension-debugging',
  // A profile that was copied from a running browser looks like one that crashed.
  '--hide-crash-restore-bubble',
];

const STORE_RECORDS = '_metadata';

/** A Chromium for one session alone, with the extension under test and a profile folder of its own. */
export interface ExtensionBrowser {
  context: BrowserContext;
  /** Resolves when the browser is gone, and with it all that writes to the profile. */
  end(): Promise<void>;
}

export async function startExtensionBrowser(
  executablePath: string,
  { screenWidth, screenHeight, headless, extensionPath = '' }: SessionSettings,
  profileFolder: string,
  environment?: Record<string, string>,
): Promise<ExtensionBrowser> {
  limitDriverMemory();
  const options = launchOptions(executablePath, headless, environment);
  const context = await chromium.launchPersistentContext(profileFolder, {
    ...options,
    args: [...options.args, ...EXTENSION_ARGS],
    ignoreDefaultArgs: [...options.ignoreDefaultArgs, '--disable-extensions'],
    viewport: { width: screenWidth, height: screenHeight },
    userAgent: headless ? await userAgentOf(executablePath, environment) : undefined,
  });
  const closed = new Promise<void>(resolve => context.once('close', () => resolve()));
  const browser = context.browser()!;
  let processId: number | undefined;
  const end = async () => {
    void context.close().catch(() => {});
    try {
      await withLimit('closing', CLOSE_LIMIT_MS, closed);
    } catch {
      // It does not even answer any more.
      if (processId) process.kill(processId, 'SIGKILL');
      await withLimit('ending', CLOSE_LIMIT_MS, closed);
    }
  };
  try {
    await mendCalls(browser);
    processId = await withLimit('browser', START_LIMIT_MS, processIdOf(browser));
    const folder = await loadableFolder(await extensionFolder(extensionPath), profileFolder);
    await withLimit('extension', START_LIMIT_MS, loadExtension(browser, folder));
  } catch (error) {
    await end();
    throw new Error(`The extension could not be loaded: ${(error as Error).message}`);
  }
  return { context, end };
}

async function processIdOf(browser: Browser): Promise<number | undefined> {
  const devTools = await browser.newBrowserCDPSession();
  const { processInfo } = await devTools.send('SystemInfo.getProcessInfo');
  await devTools.detach();
  return processInfo.find(({ type }) => type === 'browser')?.id;
}

/**
 * Chromium deletes a store's records from whatever it loads as a folder. In the user's own browser, that extension would
 * be a damaged one from then on, so a copy is loaded. It keeps its id, which stands in its manifest.
 */
async function loadableFolder(folder: string, profileFolder: string): Promise<string> {
  const isOfStore = await access(join(folder, STORE_RECORDS, 'verified_contents.json')).then(
    () => true,
    () => false,
  );
  if (!isOfStore) return folder;
  const copy = join(profileFolder, 'Extension under test');
  // A profile that begins with an earlier one may bring an older version.
  await rm(copy, { recursive: true, force: true });
  await cp(folder, copy, {
    recursive: true,
    filter: path => basename(path) !== STORE_RECORDS,
  });
  return copy;
}

async function loadExtension(browser: Browser, folder: string): Promise<void> {
  const devTools = await browser.newBrowserCDPSession();
  // The extension's id follows from where it lies.
  await devTools.send('Extensions.loadUnpacked', { path: await realpath(folder) });
  await devTools.detach();
}

/** What each Chromium calls itself. One with a profile takes its name at the start only, so another one is asked. */
const userAgents = new Map<string, Promise<string>>();

function userAgentOf(executablePath: string, environment?: Record<string, string>): Promise<string> {
  const known = userAgents.get(executablePath);
  if (known) return known;
  const asked = askUserAgent(executablePath, environment);
  userAgents.set(executablePath, asked);
  asked.catch(() => userAgents.delete(executablePath));
  return asked;
}

async function askUserAgent(executablePath: string, environment?: Record<string, string>): Promise<string> {
  const browser = await chromium.launch(launchOptions(executablePath, true, environment));
  try {
    const devTools = await browser.newBrowserCDPSession();
    const { userAgent } = await devTools.send('Browser.getVersion');
    return buildStealthUserAgent(userAgent);
  } finally {
    void browser.close().catch(() => {});
  }
}
