// The life of the application as the desktop sees it: where its data lies, how it starts, how it ends.
import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { APPLICATION_NAME, PAGE_ORIGIN } from '@zorvanta/shared/settings';
import { type Chromium, startChromium } from './chromium.ts';
import { findPageFile, servePages } from './pages.ts';
import { type Shell, ShellError, type ShellWindow, type WindowOptions } from './shell.ts';
import { Transport } from './transport.ts';
import { ChromiumWindow, claimWindow, type WindowTarget } from './window.ts';

const SIZE = { width: 1200, height: 800 };

/** What the window shows before the page paints: the page's own background, so that nothing flashes. */
const FIRST_PAGE = `<title>${APPLICATION_NAME}</title><body style="background:#0C0C0E">`;

export interface ShellOptions {
  userData: string;
  /** For machines without a display: the window exists, but nobody sees it. */
  headless: boolean;
  /** Opens a debugging port into the window; 0 lets Chromium choose one. Any local program can then read the page. */
  debuggingPort?: string;
}

/** The per-user folder of this system, unless the environment names another. */
export function userDataFolder(environment = process.env, platform: string = process.platform): string {
  if (environment.ZORVANTA_TEST_USER_DATA) return environment.ZORVANTA_TEST_USER_DATA;
  const home = homedir();
  const base = {
    darwin: join(home, 'Library', 'Application Support'),
    win32: environment.APPDATA || join(home, 'AppData', 'Roaming'),
  }[platform];
  return join(base ?? (environment.XDG_CONFIG_HOME || join(home, '.config')), APPLICATION_NAME);
}

export function hasDisplay(environment = process.env, platform: string = process.platform): boolean {
  return platform !== 'linux' || Boolean(environment.DISPLAY || environment.WAYLAND_DISPLAY);
}

/** Starts Chromium at once, so that its window appears while the host still loads its own parts. */
export function startShell({ userData, headless, debuggingPort }: ShellOptions): Shell {
  mkdirSync(userData, { recursive: true, mode: 0o700 });
  const chromium = startChromium({
    profile: join(userData, 'Chromium'),
    headless,
    firstPage: FIRST_PAGE,
    size: SIZE,
    debuggingPort,
  });
  return {
    openWindow: async options => {
      try {
        return await openWindow(chromium, join(userData, 'Messages'), options);
      } catch (error) {
        if (!chromium.connection.dead) throw error;
        const { profileInUse, words } = await chromium.exited;
        throw new ShellError(
          profileInUse
            ? `${APPLICATION_NAME} is running already.`
            : `Chromium ended before the window opened.\n${words}`,
        );
      }
    },
    end: () => end(chromium),
  };
}

async function openWindow(
  chromium: Chromium,
  messages: string,
  options: WindowOptions,
): Promise<ShellWindow> {
  const { connection } = chromium;
  const { browser } = connection;
  if (!(await findPageFile(options.page, 'index.html'))) {
    throw new ShellError(`The page is not built: ${options.page} holds no index.html.`);
  }
  const target = await claimWindow(connection);
  const { page, id: topFrame } = target;
  const transport = new Transport(page, { topFrame, folder: messages, answer: options.answer });
  const { page: folder, openOutside } = options;
  // All of it is answered before the way to the page begins: Chromium holds messages back while a page is on its way,
  // so waiting for them then could last forever.
  await Promise.all([
    page.send('Page.enable'),
    transport.open(`{ const hostPlatform = ${JSON.stringify(process.platform)};\n${options.earlyScript}\n}`),
    servePages(page, { folder, topFrame, openOutside }),
    // The page's storage can hold the only copy of the user's work; without this, Chromium may clear it.
    browser.send('Browser.grantPermissions', { origin: PAGE_ORIGIN, permissions: ['durableStorage'] }),
  ]);
  await load(target);
  return new ChromiumWindow(browser, target, transport);
}

async function load({ page, closed }: WindowTarget): Promise<void> {
  // The window's first page reports its own end of loading, perhaps only now: it does not count.
  const loaded = new Promise<void>(resolve => {
    page.on('Page.frameNavigated', ({ frame }) => {
      if (frame.url.startsWith(PAGE_ORIGIN)) page.on('Page.loadEventFired', () => resolve());
    });
  });
  const { errorText } = await page.send('Page.navigate', { url: `${PAGE_ORIGIN}/index.html#/` });
  if (errorText) throw new Error(`The page failed to load: ${errorText}`);
  await Promise.race([loaded, closed]);
}

async function end({ connection, exited, kill }: Chromium): Promise<void> {
  const patience = setTimeout(kill, 3000);
  connection.browser.send('Browser.close').catch(() => {});
  await exited;
  clearTimeout(patience);
}
