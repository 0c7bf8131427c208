/*
 * Runs the built application headless and checks the bridge between its page and the host from
 * both ends. Playwright drives the page over the debugging port, while the host's side replies
 * through `answer`, which tests replace as they need. All tests share one shell and window and
 * depend on their order: the crash test connects to the new page and sets pagesGone back to zero,
 * and the last test counts from there. The build must lie in dist beforehand.
 */
import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import type {} from '@zorvanta/platform';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startShell } from '../../src/shell/app.ts';
import type { AnswerPage, Shell, ShellWindow } from '../../src/shell/shell.ts';
import { connect, pageOf, removeUserData, temporaryUserData, until } from './openedWindow.ts';

const built = (name: string) => fileURLToPath(new URL(`../../dist/${name}`, import.meta.url));

let userData: string;
let shell: Shell;
let appWindow: ShellWindow;
let page: Page;
let answer: AnswerPage = async () => undefined;
const openedOutside: string[] = [];
let pagesGone = 0;

beforeAll(async () => {
  userData = await temporaryUserData();
  // Port 0 leaves the choice of a free port to the system.
  shell = startShell({ userData, headless: true, debuggingPort: '0' });
  appWindow = await shell.openWindow({
    page: built('ui'),
    earlyScript: await readFile(built('preload.js'), 'utf8'),
    // The variable is read at each request, so a test can swap the answer while the window stays
    // open.
    answer: (...asked) => answer(...asked),
    openOutside: url => openedOutside.push(url),
    onPageGone: () => pagesGone++,
  });
  page = await pageOf(await connect(userData));
});

afterAll(async () => {
  // If the start failed there is no shell to end, but the folder still has to go.
  await shell?.end();
  await removeUserData(userData);
});

test.each([
  [5_000_000, '', ''],
  [100_000, ' with half a character', '\ud800'],
])(
  'a text of %i letters%s goes both ways unharmed, and messages keep their order',
  async (length, _, end) => {
    // Quotes, backslash, line separator, NUL and line break all need care in a message. The lone
    // surrogate that ends the second row's piece has no UTF-8 form and would be replaced if it
    // were sent as plain text.
    const piece = `${'x'.repeat(970)} "quoted" \\ é 😀 \u2028 \0 \n${end}`;
    const times = Math.ceil(length / piece.length);
    const text = piece.repeat(times);
    let arrived: unknown;
    answer = async (_channel, [request]) => {
      arrived = (request as { path: string }).path;
      // The long message is sent first and the short one straight after it, so a short one that
      // overtakes shows up in the order.
      appWindow.send('auth:callback', { accessToken: text, refreshToken: 'long' });
      appWindow.send('auth:callback', { accessToken: '', refreshToken: 'short' });
      return text;
    };
    // The driver hands over only the piece and the count. The page builds the long text itself, so
    // that it is the bridge that has to carry it.
    const seen = await page.evaluate(
      async ([piece, times]) => {
        const text = piece.repeat(times);
        const order: string[] = [];
        const stop = window.desktopAPI!.auth.onAuthCallback(event => order.push(event.refreshToken));
        const back: unknown = await window.desktopAPI!.fileRead.readImage(text);
        stop();
        return { unharmed: back === text, order };
      },
      [piece, times] as const,
    );
    // Comparing to a boolean keeps a failure from printing millions of letters.
    expect(arrived === text).toBe(true);
    expect(seen).toEqual({ unharmed: true, order: ['long', 'short'] });
  },
);

test('the work for a request ends when nobody waits for its answer any more', async () => {
  const ended = new Promise(resolve => {
    // This answer never comes, so `ended` resolves only if the page's abort reaches the host's
    // signal.
    answer = (_channel, _args, signal) =>
      new Promise(() => signal.addEventListener('abort', () => resolve(true)));
  });
  const failure = await page.evaluate(() => {
    const run = new AbortController();
    const asked = window.desktopAPI!.app.getVersion(run.signal);
    // The delay gives the request time to reach the host before it is given up.
    setTimeout(() => run.abort(new Error('stopped')), 50);
    return asked.catch(error => error.message);
  });
  expect(failure).toBe('stopped');
  expect(await ended).toBe(true);
});

test("a failure reaches the page with the host's text", async () => {
  answer = async () => {
    throw new Error('SlowSiteError: no answer after 30 s');
  };
  const failure = await page.evaluate(() =>
    window.desktopAPI!.app.getVersion().catch(error => error.message),
  );
  // The text must arrive as it was thrown, with nothing put before it.
  expect(failure).toBe('SlowSiteError: no answer after 30 s');
});

test("the page learns where a picked or dropped file lies on the user's disk", async () => {
  await page.evaluate(() => {
    document.body.append(Object.assign(document.createElement('input'), { type: 'file' }));
  });
  // As the user's own choice does it; the test driver would send the file's content without its path.
  const devtools = await page.context().newCDPSession(page);
  // The result is a handle to the element, not a copy, and its objectId tells the next command
  // which input to fill.
  const { result } = await devtools.send('Runtime.evaluate', {
    expression: "document.querySelector('input')",
  });
  await devtools.send('DOM.setFileInputFiles', { files: [built('preload.js')], objectId: result.objectId });
  const path = await page.evaluate(() =>
    window.desktopAPI!.getPathForFile(document.querySelector('input')!.files![0]!),
  );
  expect(path).toBe(built('preload.js'));

  // Not awaited here, as it resolves only with the drop that is sent further down.
  const droppedPath = page.evaluate(
    () =>
      new Promise(resolve => {
        // Without this the browser does not take the page for a drop target, and no drop event
        // would come.
        addEventListener('dragover', event => event.preventDefault());
        addEventListener('drop', event => {
          event.preventDefault();
          resolve(window.desktopAPI!.getPathForFile(event.dataTransfer!.files[0]!));
        });
      }),
  );
  const data = { items: [], files: [built('preload.js')], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await devtools.send('Input.dispatchDragEvent', { type, x: 100, y: 100, data });
  }
  expect(await droppedPath).toBe(built('preload.js'));
  // A file made by script has no path, and the bridge must refuse it rather than return an empty
  // one.
  const madeByThePage = page.evaluate(() => window.desktopAPI!.getPathForFile(new File([], 'x')));
  await expect(madeByThePage).rejects.toThrow('does not lie on the disk');
});

test('no address but the built files can be loaded into the window', async () => {
  // In the last path the encoded slash keeps the browser from resolving the two dots itself, so
  // they reach the host. The file they point to does exist, one folder above the page's.
  const statuses = await page.evaluate(() =>
    Promise.all(
      ['/index.html', '/', '/settings', '/assets', '/..%2fpreload.js'].map(
        async path => (await fetch(path)).status,
      ),
    ),
  );
  expect(statuses).toEqual([200, 404, 404, 404, 404]);

  const here = page.url();
  await page.evaluate(() => {
    location.href = '/settings';
  });
  await page.evaluate(() => {
    location.href = 'https://example.com/followed';
  });
  await until(async () => openedOutside.length === 1);
  await page.evaluate(() => {
    open('https://example.com/opened', '_blank', 'noopener');
  });
  await until(async () => openedOutside.length === 2);
  // The page's own '/settings' is missing here: it is neither followed in the window nor handed
  // outside.
  expect(openedOutside).toEqual(['https://example.com/followed', 'https://example.com/opened']);
  expect(page.url()).toBe(here);
  await until(async () => page.context().pages().length === 1);
});

test('the window stays the only one, and large enough', async () => {
  const devtools = await page.context().newCDPSession(page);
  const browser = await page.context().browser()!.newBrowserCDPSession();
  const { targetId } = await browser.send('Target.createTarget', {
    url: 'chrome://version',
    newWindow: true,
  });
  // The foreign window may exist for a moment; what counts is that it goes away.
  await until(async () => {
    const { targetInfos } = await browser.send('Target.getTargets');
    return targetInfos.every(target => target.targetId !== targetId);
  });

  const { windowId } = await devtools.send('Browser.getWindowForTarget');
  await devtools.send('Browser.setWindowBounds', { windowId, bounds: { width: 300, height: 300 } });
  // Asked for 300 by 300, the window has to settle at 375 by 600.
  await until(async () => {
    const { bounds } = await devtools.send('Browser.getWindowBounds', { windowId });
    return bounds.width === 375 && bounds.height === 600;
  });
});

test('a page whose process dies is there again at once', async () => {
  const failures = vi.spyOn(console, 'error').mockReturnValue();
  let gone = false;
  // A request that stays open shows whether the host gives up its work when the page that asked is
  // dead.
  answer = async (_channel, _args, signal) => {
    signal.addEventListener('abort', () => {
      gone = true;
    });
    return new Promise(() => {});
  };
  void page.evaluate(() => window.desktopAPI!.app.getVersion()).catch(() => {});
  const devtools = await page.context().newCDPSession(page);
  // Not awaited, since a crashing page may never confirm the command.
  devtools.send('Page.crash').catch(() => {});
  await until(async () => gone);
  answer = async () => undefined;
  // The old page object belongs to the dead process, so this test and the next need a new
  // connection.
  page = await pageOf(await connect(userData));
  // While the page is still loading the evaluation may fail, which counts as not yet.
  await until(() => page.evaluate(() => 'desktopAPI' in window).catch(() => false));
  expect(failures.mock.calls.flat()).toEqual([expect.stringContaining('The page has crashed')]);
  pagesGone = 0;
});

test('frames and foreign pages in the window get no bridge, and the host does not hear them', async () => {
  const asked: string[] = [];
  answer = async channel => asked.push(channel);
  // What the bridge itself would send, spoken past it.
  const intrude = (channel: string) => {
    // Where the host's function is absent nothing is sent, and the return value alone tells
    // whether there is a bridge.
    const toHost = Reflect.get(globalThis, '__zorvantaToHost');
    toHost?.(`${JSON.stringify({ message: { id: 1, channel, args: [] }, extras: [] })}\n`);
    return 'desktopAPI' in globalThis;
  };

  expect(await page.evaluate(intrude, 'own page')).toBe(true);
  await page.evaluate(() => {
    document.body.append(Object.assign(document.createElement('iframe'), { srcdoc: '<p>frame' }));
  });
  // The first frame is the page itself, the second the one just added.
  const frame = await until(async () => page.frames()[1]);
  expect(await frame.evaluate(intrude, 'frame')).toBe(false);

  expect(pagesGone).toBe(0);
  await page.goto('data:text/html,<p>foreign page');
  // Leaving the built page counts as losing it, even though no process died.
  expect(pagesGone).toBe(1);
  expect(await page.evaluate(intrude, 'foreign page')).toBe(false);
  await page.goto('https://zorvanta.localhost/index.html');
  // The page's own questions are proper channels.
  await until(async () => asked.some(channel => channel.includes(':')));
  // Channels with a colon are the page's own. Of the three names sent by hand only the first may
  // have arrived.
  expect(asked.filter(channel => !channel.includes(':'))).toEqual(['own page']);
});
