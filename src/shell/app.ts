// The life of the application as the desktop sees it: where its data lies, how it starts, how it ends.
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { APPLICATION_NAME, PAGE_ORIGIN } from '@zorvanta/shared/settings';
import { type Chromium, startChromium } from './chromium.ts';
import { openDialogs } from './dialogs.ts';
import { explainFailure } from './failedStart.ts';
import { endHangs } from './hungPage.ts';
import { findPageFile, PAGE_PATH, servePages } from './pages.ts';
import { type Shell, ShellError, type ShellWindow, type WindowOptions } from './shell.ts';
import { Transport } from './transport.ts';
import { ChromiumWindow, claimWindow, type WindowTarget } from './window.ts';

const SIZE = { width: 1200, height: 800 };

/** What the window shows before the page paints: the page's own background, so that nothing flashes. */
const FIRST_PAGE = `<title>${APPLICATION_NAME}</title><body style="background:#0C0C0E">`;

const END_LIMIT_MS = 3000;

/** There is no installer yet: every run comes from a development tree. */
export const PACKAGED: boolean = false;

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

/** Only Linux tells by itself whether there is one. An empty DISPLAY asks every system to do without. */
export function hasDisplay(
  { DISPLAY, WAYLAND_DISPLAY }: NodeJS.ProcessEnv = process.env,
  platform: string = process.platform,
): boolean {
  return platform === 'linux' ? Boolean(DISPLAY || WAYLAND_DISPLAY) : DISPLAY !== '';
}

/** What the system must run to start this same application. */
export function startCommand(): string[] {
  return [process.execPath, resolve(process.argv[1])];
}

/** Starts Chromium at once, so that its window appears while the host still loads its own parts. */
export function startShell(
  { userData, headless, debuggingPort }: ShellOptions,
  platform: string = process.platform,
): Shell {
  const profile = join(userData, 'Chromium');
  const chromium = startChromium({
    profile,
    headless,
    firstPage: FIRST_PAGE,
    size: SIZE,
    debuggingPort,
  });
  return {
    openWindow: async options => {
      try {
        const messages = join(userData, 'Messages');
        return await openWindow(chromium, { ...options, messages, headless, platform });
      } catch (error) {
        throw error instanceof ShellError ? error : await explainFailure(error, chromium, profile);
      }
    },
    end: () => end(chromium),
  };
}

async function openWindow(
  chromium: Chromium,
  options: WindowOptions & { messages: string; headless: boolean; platform: string },
): Promise<ShellWindow> {
  const { connection } = chromium;
  const { browser } = connection;
  if (!(await findPageFile(options.page, PAGE_PATH))) {
    throw new ShellError(`The page is not built: ${options.page} holds no ${PAGE_PATH}.`);
  }
  const target = await claimWindow(connection);
  const { page, id: topFrame } = target;
  const { page: folder, webService, openOutside, messages, headless, platform, answer, onPageGone } = options;
  const transport = new Transport(page, { topFrame, folder: messages, answer, onPageGone });
  // All of it is answered before the way to the page begins: Chromium holds messages back while a page is on its way,
  // so waiting for them then could last forever.
  await Promise.all([
    page.send('Page.enable'),
    page.send('Inspector.enable'),
    transport.open(`{ const hostPlatform = ${JSON.stringify(platform)};\n${options.earlyScript}\n}`),
    servePages(page, { folder, topFrame, webService, openOutside }),
    openDialogs(browser, page, headless),
  ]);
  await load(target);
  page.on('Inspector.targetCrashed', () => {
    console.error('[shell] The page has crashed, and is loaded anew.');
    page.send('Page.reload').catch(() => {});
  });
  void target.closed.then(endHangs(page));
  return new ChromiumWindow(browser, target, transport);
}

/** The page tells it by itself: on a busy machine Chromium may leave out the events of its first navigation. */
const UNTIL_LOADED = `() => new Promise(done => {
  if (document.readyState === 'complete') done();
  else addEventListener('load', () => done());
})`;

async function load({ page, closed }: WindowTarget): Promise<void> {
  let stopListening = () => {};
  const loaded = new Promise<void>(resolve => {
    stopListening = page.on('Runtime.executionContextCreated', ({ context: { origin, uniqueId } }) => {
      if (origin !== PAGE_ORIGIN) return;
      const loading = { uniqueContextId: uniqueId, functionDeclaration: UNTIL_LOADED, awaitPromise: true };
      // Fails when the page is loaded anew, which makes another context.
      page.send('Runtime.callFunctionOn', loading).then(
        () => resolve(),
        () => {},
      );
    });
  });
  const { errorText } = await page.send('Page.navigate', { url: `${PAGE_ORIGIN}${PAGE_PATH}#/` });
  if (errorText) throw new Error(`The page failed to load: ${errorText}`);
  await Promise.race([loaded, closed]);
  stopListening();
}

async function end({ connection, exited, kill }: Chromium): Promise<void> {
  const patience = setTimeout(kill, END_LIMIT_MS);
  connection.browser.send('Browser.close').catch(() => {});
  await exited;
  clearTimeout(patience);
}
