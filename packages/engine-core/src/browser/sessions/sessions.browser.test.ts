import { chromium } from 'playwright-core';
import { expect, test, vi } from 'vitest';
import { findChromium } from '../../../../../src/shell/findChromium.mjs';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import { devToolsOf } from '../capture/picture.ts';
import type { ServiceHooks } from './heldSession.ts';
import { DISABLED_FEATURES } from './launchOptions.ts';
import type { BrowserSession } from './session.ts';

const stand = openAgentBrowser({ patience: { busyPage: 5000 } });
const { service, openSession } = stand;
const liveSession = (id: string) => service.browserOf(id)!;
const pause = (milliseconds: number) => new Promise(resolve => setTimeout(resolve, milliseconds));

// Tests have no screen for a visible browser.
const hooks = service as unknown as ServiceHooks;
const openContext = hooks.openContext.bind(service);
hooks.openContext = ({ settings, ...session }, signInState) =>
  openContext({ ...session, settings: { ...settings, headless: true } }, signInState);

const ACCIDENTS: Record<string, (session: BrowserSession) => Promise<unknown>> = {
  'its renderer crashes': ({ page }) => page.goto('chrome://crash').catch(() => {}),
  'its context closes': ({ context }) => context.close(),
  'the browser is killed': async ({ context }) => {
    const devTools = await context.browser()!.newBrowserCDPSession();
    const { processInfo } = await devTools.send('SystemInfo.getProcessInfo');
    process.kill(processInfo.find(({ type }) => type === 'browser')!.id, 'SIGKILL');
  },
};

test.for(Object.keys(ACCIDENTS))('an agent gets its page back when %s', async accident => {
  const { sessionId, act } = openSession();
  const { url } = await act('navigate', { url: '/obstacles/toast' });
  await ACCIDENTS[accident]!(liveSession(sessionId));
  const afterwards = await act('screenshot');
  expect(afterwards).toMatchObject({ url, metadata: { note: expect.stringMatching(/opened again/) } });

  const waiting = act('wait', { seconds: 3 });
  await pause(1000);
  await ACCIDENTS[accident]!(liveSession(sessionId));
  expect(await waiting).toMatchObject({ url, aiSnapshot: expect.stringContaining('Save settings') });
});

test('a page that crashes is never used twice, and not at all before the agent has seen it again', async () => {
  const { sessionId, act } = openSession();
  await act('navigate', { url: '/obstacles/toast' });
  const payments: string[] = [];
  const crash = async () => {
    const { context, page } = liveSession(sessionId);
    void (await context.newCDPSession(page)).send('Page.crash').catch(() => {});
  };
  liveSession(sessionId).context.on('request', request => {
    if (!request.url().endsWith('/pay')) return;
    payments.push(request.method());
    void crash();
  });
  const onLoad = `document.body.innerHTML = '<button>Pay</button>'; onclick = () => fetch('/pay', { method: 'POST' })`;
  await liveSession(sessionId).context.addInitScript(`addEventListener('load', () => { ${onLoad} })`);
  await act('navigate', { url: '/obstacles/toast' });
  const paid = await act('click_at', { label: 'Pay' });
  expect(paid.metadata?.error).toContain('may have taken effect');
  expect(paid.aiSnapshot).toContain('Pay');

  await crash();
  await pause(500);
  expect((await act('click_at', { label: 'Pay' })).metadata?.error).toContain('was not carried out');
  expect(payments).toEqual(['POST']);
});

test.each(['its renderer crashes', 'its context closes'])(
  'what a click has sent is told with it when %s only behind it',
  async accident => {
    const { sessionId, act } = openSession();
    await act('navigate', { url: '/obstacles/toast' });
    const session = liveSession(sessionId);
    await session.page.evaluate(() => {
      document.body.innerHTML = '<button>Pay</button><p role="status"></p>';
      document.querySelector('button')!.onclick = async () => {
        await fetch('/obstacles/toast?pay', { method: 'POST' });
        document.querySelector('p')!.textContent = 'Paid';
      };
    });
    let isPaid = false;
    session.context.on('response', () => {
      isPaid = true;
    });
    const devTools = await devToolsOf(session.page);
    const send = devTools.send.bind(devTools);
    vi.spyOn(devTools, 'send').mockImplementation(async (method, options) => {
      if (isPaid && method === 'Page.captureScreenshot') await ACCIDENTS[accident]!(session);
      return send(method, options as never);
    });
    const { metadata } = await act('click_at', { label: 'Pay' });
    expect(metadata).toMatchObject({
      error: expect.stringContaining('may have taken effect'),
      events: { recentWrites: [{ method: 'POST', url: expect.stringContaining('?pay') }] },
    });
  },
);

test('a page that crashes while it is busy leaves those of all other agents alone', async () => {
  const [other, busy] = [openSession(), openSession()];
  for (const { act } of [other, busy]) await act('navigate', { url: '/obstacles/toast' });
  await service.evaluate(other.sessionId, `document.title = 'half filled in'`);
  const hang = `document.body.innerHTML = '<button onclick="setTimeout(() => { for (;;); }, 50)">Add up</button>'`;
  await service.evaluate(busy.sessionId, hang);
  const devTools = await liveSession(busy.sessionId).context.browser()!.newBrowserCDPSession();
  const renderers = async () => {
    const { processInfo } = await devTools.send('SystemInfo.getProcessInfo');
    return processInfo.filter(({ type }) => type === 'renderer');
  };
  const before = new Map((await renderers()).map(({ id, cpuTime }) => [id, cpuTime]));
  const clicked = busy.act('click_at', { label: 'Add up' });
  await pause(3000);
  const work = ({ id, cpuTime }: { id: number; cpuTime: number }) => cpuTime - (before.get(id) ?? 0);
  const [busiest] = (await renderers()).sort((one, another) => work(another) - work(one));
  process.kill(busiest!.id, 'SIGKILL');
  expect((await clicked).metadata?.error).toContain('may have taken effect');
  expect(await service.evaluate(other.sessionId, 'document.title')).toBe('half filled in');
});

test('a browser that cannot be brought back is an error, and the next action tries again', async () => {
  const { sessionId, act } = openSession();
  const { url } = await act('navigate', { url: '/obstacles/toast' });
  await liveSession(sessionId).context.close();
  const failing = vi.spyOn(hooks, 'openContext');
  failing.mockRejectedValueOnce(new Error('no memory'));
  await expect(act('screenshot')).rejects.toThrow('Browser session recovery failed: no memory');
  expect((await act('screenshot')).url).toBe(url);
});

test('actions of a session follow one another until it is closed, which ends them without a retry', async () => {
  const { sessionId, act } = openSession();
  await act('navigate', { url: '/obstacles/toast' });
  const order: string[] = [];
  await Promise.all([
    act('wait', { seconds: 1 }).then(() => order.push('first')),
    act('screenshot').then(() => order.push('second')),
  ]);
  expect(order).toEqual(['first', 'second']);

  const waiting = [act('wait', { seconds: 20 }), act('screenshot')].map(each =>
    expect(each).rejects.toThrow(/was closed/),
  );
  await pause(300);
  await service.cleanupSession(sessionId);
  await Promise.all(waiting);
  expect(liveSession(sessionId)).toBeUndefined();
  expect((await act('screenshot')).url).toBe('about:blank');
});

test('the browsers of a chat are those of the agents that it has sent out, and they go with it', async () => {
  const { sessionId } = openSession();
  const ids = [`${sessionId}:child-browser`, `${sessionId}0:child-browser`];
  const config = { model: 'test:model', screenWidth: 1280, screenHeight: 720 };
  for (const id of ids) await service.invoke({ sessionId: id, action: 'screenshot', args: {}, config });
  await service.cleanupSession(sessionId);
  expect(ids.map(id => liveSession(id) !== undefined)).toEqual([false, true]);
  await service.cleanupSession(ids[1]!);
});

test('the browsers of a page that has gone are closed, and the next page has its own at once', async () => {
  const [before, after] = [openSession(), openSession()];
  await before.act('screenshot');
  const closing = service.closeSessions();
  await after.act('screenshot');
  await closing;
  expect([before, after].map(({ sessionId }) => liveSession(sessionId) !== undefined)).toEqual([false, true]);
});

test('whoever stops an action gets an answer at once, and finds the page as it was', async () => {
  const { sessionId, act } = openSession();
  await act('navigate', { url: '/obstacles/toast' });
  await service.evaluate(sessionId, "document.body.innerHTML = '<textarea aria-label=Note></textarea>'");
  const config = { model: 'test:model', screenWidth: 1280, screenHeight: 720 };
  const endless = { label: 'Note', text: 'word\n'.repeat(2000) };
  const actions = [
    ['wait', { seconds: 30 }],
    ['type_text_at', endless],
    ['screenshot', {}],
  ] as const;
  const stop = new AbortController();
  const stopped = actions.map(([action, args]) =>
    expect(service.invoke({ sessionId, action, args, config }, stop.signal)).rejects.toBe('enough'),
  );
  await pause(500);
  const start = performance.now();
  stop.abort('enough');
  await Promise.all(stopped);
  // Each of them would go on for half a minute.
  expect(performance.now() - start).toBeLessThan(3000);
  expect((await act('screenshot')).aiSnapshot).toContain('Note');
  expect(performance.now() - start).toBeLessThan(10_000);
});

test('a page that blocks itself for good makes way for a fresh one', { timeout: 120_000 }, async () => {
  const { act } = openSession();
  const { url } = await act('navigate', { url: '/obstacles/toast' });
  await act('run_js', { code: 'setTimeout(() => { while (true); }, 3000)' });
  await pause(3500);
  const afterwards = await act('screenshot');
  expect(afterwards).toMatchObject({ url, metadata: { note: expect.stringMatching(/had not answered/) } });
  expect(afterwards.aiSnapshot).toContain('Save settings');
});

test('a page that changes its address without end slows down no other agent', async () => {
  const [rogue, other] = [openSession(), openSession()];
  await rogue.act('navigate', { url: '/obstacles/rogue?does=route' });
  await rogue.act('wait', { seconds: 1 });
  await other.act('navigate', { url: '/obstacles/toast' });
  const start = performance.now();
  for (let time = 0; time < 3; time += 1) await other.act('click_at', { label: 'Save settings' });
  // Otherwise it takes half a minute and more.
  expect(performance.now() - start).toBeLessThan(10_000);
});

test('what a page uploads stays between the browser and the server', async () => {
  const { sessionId, act } = openSession();
  await act('navigate', { url: '/about' });
  const bodies: unknown[] = [];
  service.browserOf(sessionId)!.context.on('request', request => bodies.push(request.postDataBuffer()));
  const post = `fetch('/upload', { method: 'POST', body: new Uint8Array(2 ** 20) }).then(() => true, () => true)`;
  expect(await service.evaluate(sessionId, post)).toBe(true);
  expect(bodies).toEqual([null]);
});

test('a page cannot put its own tools in the place of those that watch it', async () => {
  const { sessionId, act } = openSession();
  await act('navigate', { url: '/obstacles/toast' });
  await service.evaluate(
    sessionId,
    `for (const name in zorvantaPageTools) {
      try { zorvantaPageTools[name] = () => ({ hasChanged: true, missed: false, controlChanged: true }) } catch {}
    }
    document.body.innerHTML = '<button>Dead</button>'`,
  );
  await act('screenshot');
  expect((await act('click_at', { label: 'Dead' })).metadata?.effectObserved).toBe(false);
});

test.each([
  ['prints', 'print()', /print dialog/],
  [
    'wants a passkey',
    'navigator.credentials.get({ publicKey: { challenge: new Uint8Array(9) } })',
    /passkey/,
  ],
  ['records the screen', 'navigator.mediaDevices.getDisplayMedia()', /record the screen/],
  ['looks for people', 'navigator.geolocation.getCurrentPosition(() => {})', /location/],
])('a button that %s has an effect, and the page goes on', async (_, script, dialog) => {
  const { act, sessionId } = openSession();
  await act('navigate', { url: '/' });
  const buttons = `<button onclick="${script}">Ask</button><button onclick="this.textContent = 'Went on'">Go on</button>`;
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(buttons)}`);
  const asked = await act('click_at', { label: 'Ask' });
  expect(asked.metadata).toMatchObject({ effectObserved: true, note: expect.stringMatching(dialog) });
  expect((await act('click_at', { label: 'Go on' })).aiSnapshot).toContain('Went on');
});

test('who stops an action while a server thinks keeps the page before it', async () => {
  const { act, sessionId } = openSession();
  await act('navigate', { url: '/' });
  const link = '<a href="/obstacles/slow?seconds=40">Report</a> <input aria-label="Name" value="Mira">';
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(link)}`);
  const config = { model: 'test:model', screenWidth: 1280, screenHeight: 720 };
  const click = { sessionId, action: 'click_at' as const, args: { label: 'Report' }, config };
  await expect(service.invoke(click, AbortSignal.timeout(1500))).rejects.toThrow();
  expect((await act('screenshot')).aiSnapshot).toContain('Mira');
});

test('an action that never ends gives way to the next one', async () => {
  const { act } = openSession();
  const { url } = await act('navigate', { url: '/obstacles/toast' });
  const endless = vi.spyOn(hooks, 'dispatchPlatformAction');
  endless.mockReturnValueOnce(new Promise(() => {}));
  const usual = { ...service.patience };
  Object.assign(service.patience, { action: 500 });
  await expect(act('screenshot')).rejects.toThrow('screenshot: Timeout 500ms exceeded');
  Object.assign(service.patience, usual);
  expect((await act('screenshot')).url).toBe(url);
});

test('a changed configuration keeps page, sign-in and credentials, and does not undo a chosen layout', async () => {
  const { sessionId, act } = openSession();
  const actWith = (config: object) =>
    service.invoke({
      sessionId,
      action: 'screenshot',
      args: {},
      config: { model: 'test:model', screenWidth: 1280, screenHeight: 720, ...config },
    });
  const read = (expression: string) => service.evaluate(sessionId, expression);

  const { url } = await act('navigate', { url: '/obstacles/toast' });
  await read("document.cookie = 'seat=12; max-age=999'; localStorage.seat = '12'; window.mark = 'kept'");
  await service.seedCredentials(sessionId, [{ name: 'admin', secret: 'hush' }]);
  await act('switch_layout', { width: 400, height: 700 });
  await act('screenshot');
  expect(await read("innerWidth + ' ' + innerHeight")).toBe('400 700');

  await actWith({ screenWidth: 1000 });
  expect(await read("[innerWidth, innerHeight, window.mark].join(' ')")).toBe('1000 720 kept');

  const moved = await actWith({ screenWidth: 1000, headless: false });
  expect(moved.url).toBe(url);
  expect(await read("[innerWidth, localStorage.seat, window.mark, document.cookie].join(' ')")).toMatch(
    /^1000 12 {2}.*seat=12/,
  );
  expect(service.credentialsOf(sessionId)).toHaveLength(1);
});

test('a seeded sign-in state is written once, so that signing out lasts', async () => {
  const { sessionId, act } = openSession({
    seedCookies: [
      { name: 'bad' },
      { name: 'seat', value: '12', domain: 'localhost', path: '/', expires: -1, sameSite: 'Lax' },
    ],
    seedLocalStorage: [
      { url: stand.site.url, items: { token: 'a' } },
      { url: `${stand.site.url}/deeper`, items: { theme: 'dark' } },
      { url: 'nowhere', items: { token: 'b' } },
    ],
  });
  const read = () =>
    service.evaluate(sessionId, "[localStorage.token, localStorage.theme, document.cookie].join(' ')");
  await act('navigate', { url: '/obstacles/toast' });
  expect(await read()).toMatch(/^a dark .*seat=12/);
  expect(await service.getStorageState(sessionId)).toMatchObject({
    cookies: expect.arrayContaining([expect.objectContaining({ name: 'seat' })]),
    origins: [
      { origin: stand.site.url, localStorage: expect.arrayContaining([{ name: 'token', value: 'a' }]) },
    ],
  });

  await service.evaluate(sessionId, "localStorage.clear(); document.cookie = 'seat=; path=/; max-age=0'");
  await act('navigate', { url: '/obstacles/toast' });
  expect(await read()).toMatch(/^ {2}(?!.*seat)/);
});

test('pages see no automated browser', async () => {
  const { sessionId, act } = openSession();
  await act('navigate', { url: '/obstacles/toast' });
  const seen = await service.evaluate(sessionId, "navigator.webdriver + ' ' + navigator.userAgent");
  expect(seen).toMatch(/^false .* Chrome\/\d/);
  expect(seen).not.toContain('Headless');
});

test('the list of disabled features holds what the driver disables', async () => {
  const server = await chromium.launchServer({ executablePath: findChromium() });
  const list = server.process().spawnargs.find(each => each.startsWith('--disable-features='));
  await server.close();
  expect(DISABLED_FEATURES).toEqual(expect.arrayContaining(list!.split('=')[1]!.split(',')));
});
