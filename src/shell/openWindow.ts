// Turns the first page of a started Chromium into the application's window.
import { join } from 'node:path';
import { PAGE_ORIGIN } from '@zorvanta/shared/settings';
import type { Chromium } from './chromium.ts';
import { openDialogs } from './dialogs.ts';
import { explainFailure } from './failedStart.ts';
import { endHangs } from './hungPage.ts';
import { findPageFile, PAGE_PATH, servePages } from './pages.ts';
import { ShellError, type ShellWindow, type WindowOptions } from './shell.ts';
import { Transport } from './transport.ts';
import { ChromiumWindow, type WindowTarget } from './window.ts';

export interface FirstWindow {
  chromium: Chromium;
  /** Fails when Chromium ends before it has one. */
  target: Promise<WindowTarget>;
  userData: string;
  profile: string;
  headless: boolean;
  platform: string;
}

export async function openWindow(first: FirstWindow, options: WindowOptions): Promise<ShellWindow> {
  try {
    return await showPage(first, options);
  } catch (error) {
    throw error instanceof ShellError ? error : await explainFailure(error, first.chromium, first.profile);
  }
}

async function showPage(first: FirstWindow, options: WindowOptions): Promise<ShellWindow> {
  const { chromium, userData, headless, platform } = first;
  const { page: folder, webService, openOutside, answer, onPageGone, earlyScript } = options;
  const { browser } = chromium.connection;
  if (!(await findPageFile(folder, PAGE_PATH))) {
    throw new ShellError(`The page is not built: ${folder} holds no ${PAGE_PATH}.`);
  }
  const target = await first.target;
  const { page, id: topFrame } = target;
  const messages = join(userData, 'Messages');
  const transport = new Transport(page, { topFrame, folder: messages, answer, onPageGone });
  // All of it is answered before the way to the page begins: Chromium holds messages back while a page is on its way,
  // so waiting for them then could last forever.
  await Promise.all([
    page.send('Page.enable'),
    page.send('Inspector.enable'),
    transport.open(`{ const hostPlatform = ${JSON.stringify(platform)};\n${earlyScript}\n}`),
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
