/*
 * Runs an agent's actions against real browser pages and checks which tab the agent ends up on,
 * what it is told and what it sees there. Most checks read the answer to an action, because new
 * and closed windows are taken into account only while an action is handled. Where a test needs
 * something to happen behind the agent's back, it reaches past the actions to the live page or
 * context of the same session. The tests share one stand, and each opens a session of its own, so
 * tabs do not carry over between them.
 */
import type { EventEmitter } from 'node:events';
import { expect, test, vi } from 'vitest';
import { openAgentBrowser, refOf } from '../../../../../tests/stand/browserService.ts';
import type { BrowserSession } from '../sessions/session.ts';

const stand = openAgentBrowser();

const liveSession = (id: string): BrowserSession => stand.service.browserOf(id)!;

test('a new tab takes over, a third replaces it, and the agent can go back and forth', async () => {
  const { act } = stand.openSession();
  const { url } = stand.site;
  const first = await act('navigate', { url: '/obstacles/tabs' });
  // With a single tab the tab details are left out altogether, so the missing property is itself
  // the sign that one tab is left.
  expect(first.metadata).not.toHaveProperty('activeTab');

  const second = await act('click_at', { ref: refOf(first, 'link "Guest book in a new tab"') });
  expect(second.url).toBe(`${url}/obstacles/guest-book`);
  expect(second.metadata).toMatchObject({
    activeTab: 'tab2',
    tabCount: 2,
    tabUrls: [`${url}/obstacles/tabs`, `${url}/obstacles/guest-book`],
  });

  const back = await act('switch_tab', { tab: 'tab1' });
  expect(back).toMatchObject({ url: `${url}/obstacles/tabs`, metadata: { activeTab: 'tab1' } });
  // Tab 1 refuses to close, and the refusal must leave tab 2 alone, hence the count of 2.
  expect((await act('close_tab')).metadata).toMatchObject({ error: 'Cannot close tab 1.', tabCount: 2 });

  await act('switch_tab', { tab: 'tab1' });
  // Tab 2 already shows the guest book, so the address alone would prove little. That the agent
  // has moved from tab 1 to tab 2 shows that the new window was taken.
  const held = await act('click_at', { label: 'Guest book in a new tab', modifiers: ['Shift'] });
  expect(held).toMatchObject({ url: `${url}/obstacles/guest-book`, metadata: { activeTab: 'tab2' } });

  // Opened from tab 2, the window takes that tab's place and the guest book page is closed: two
  // addresses remain, not three.
  const third = await act('run_js', { code: "window.open('/about'); 0" });
  expect(third.metadata?.tabUrls).toEqual([`${url}/obstacles/tabs`, `${url}/about`]);

  // An ordinary session navigates in the tab that the agent is on, so tab 1 keeps its address.
  const navigated = await act('navigate', { url: '/obstacles/toast' });
  expect(navigated.metadata).toMatchObject({
    activeTab: 'tab2',
    tabUrls: [`${url}/obstacles/tabs`, `${url}/obstacles/toast`],
  });

  const closed = await act('close_tab');
  expect(closed.url).toBe(`${url}/obstacles/tabs`);
  expect(closed.metadata).not.toHaveProperty('activeTab');
  const missing = await act('switch_tab', { tab: 'tab2' });
  expect(missing).toMatchObject({ url: `${url}/obstacles/tabs`, metadata: { error: /no tab2/ } });
});

test('what was read in one tab means nothing in another', async () => {
  const { act } = stand.openSession();
  const first = await act('navigate', { url: '/obstacles/tabs' });
  const refs = [...first.aiSnapshot!.matchAll(/\[ref=(\w+)\]/g)].map(([, ref]) => ref!);
  const second = await act('click_at', { ref: refOf(first, 'link "Guest book in a new tab"') });
  // A ref that came back on the second page could make the agent press something there that it had
  // chosen on the first.
  for (const ref of refs) expect(second.aiSnapshot).not.toContain(`[ref=${ref}]`);
  const { metadata } = await act('click_at', { ref: refs.at(-1) });
  expect(metadata?.error).toContain('is not on the current page');
  // A ref from a fresh snapshot has to work, or the refusal above could simply mean that no ref
  // works in this tab.
  const own = refOf(await act('snapshot'), 'textbox');
  expect((await act('type_text_at', { ref: own, text: 'Ada' })).metadata?.error).toBeUndefined();
});

test('the agent acts on what it has seen, also when a tab opens while it thinks', async () => {
  const { sessionId, act } = stand.openSession();
  const seen = await act('navigate', { url: '/obstacles/tabs' });
  const { context, page } = liveSession(sessionId);
  // The wait is set up before the window opens, or its event could be missed. No action runs in
  // between, so the window is queued while the agent is still on the first page.
  await Promise.all([context.waitForEvent('page'), page.evaluate("void open('/obstacles/dialogs')")]);
  // The click must land on the page seen before. It opens a second window, and the queue is
  // emptied oldest first: the dialogs page enters tab 2, then the guest book replaces it.
  const clicked = await act('click_at', { ref: refOf(seen, 'button "Guest book by script"') });
  expect(clicked.metadata?.clickTarget?.accessibleName).toBe('Guest book by script');
  expect(clicked.url).toMatch(/guest-book$/);
});

test('when a window closes in which people allow something, the page behind it is told as it is then', async () => {
  const { sessionId, act } = stand.openSession();
  await act('navigate', { url: '/obstacles/tabs' });
  await liveSession(sessionId).page.evaluate(() => {
    document.body.innerHTML = '<button>Connect</button>';
    document.querySelector('button')!.onclick = () => {
      const allowing = '<button onclick="opener.postMessage(1); window.close()">Allow</button>';
      open('', '', 'popup')!.document.body.innerHTML = allowing;
    };
    // The page changes 300 ms after the message, so a snapshot taken as soon as the window closes
    // would still show the old button.
    addEventListener('message', () => setTimeout(() => document.body.replaceChildren('Connected'), 300));
  });
  await act('click_at', { label: 'Connect' });
  expect((await act('click_at', { label: 'Allow' })).aiSnapshot).toContain('Connected');
});

test('who comes back to a tab finds what the page asks for then', async () => {
  const { sessionId, act } = stand.openSession();
  await act('navigate', { url: '/obstacles/tabs' });
  await liveSession(sessionId).page.evaluate(() => {
    document.body.innerHTML = '<a href="/obstacles/toast" target="_blank">Elsewhere</a><p>Old</p>';
    document.addEventListener('visibilitychange', async () => {
      if (document.hidden) return;
      // The new text comes only after a request that is slow to answer. Reading the page right
      // after the switch would still find "Old".
      await fetch('/obstacles/slow?seconds=0.4');
      document.querySelector('p')!.textContent = 'New';
    });
  });
  expect((await act('click_at', { label: 'Elsewhere' })).metadata?.activeTab).toBe('tab2');
  expect((await act('switch_tab', { tab: 'tab1' })).aiSnapshot).toContain('New');
});

test('behind a small window people go on seeing the page', async () => {
  const { sessionId, act } = stand.openSession();
  await act('navigate', { url: '/obstacles/tabs' });
  await liveSession(sessionId).page.evaluate(() => {
    // At 400 by 300 the window has a smaller area than the page, which therefore counts as behind
    // it and not as hidden.
    document.body.innerHTML = `<button onclick="open('/obstacles/toast', '', 'width=400,height=300')">Sign in</button>`;
    const tell = ({ type }: Event) => document.body.append(` ${type}`);
    for (const type of ['blur', 'focus', 'visibilitychange']) addEventListener(type, tell);
  });
  await act('click_at', { label: 'Sign in' });
  // Losing and regaining the focus must follow each other directly. A visibility event between the
  // two, or right after them, fails the match.
  expect((await act('close_tab')).aiSnapshot).toMatch(/blur focus(?! visibility)/);
});

test('a session outlives the pages that close or crash', async () => {
  const { sessionId, act } = stand.openSession();
  // Looked up anew at every use, because the page in front changes as pages close and crash.
  const livePage = () => liveSession(sessionId).page;
  const page = await act('navigate', { url: '/obstacles/tabs' });
  await act('click_at', { ref: refOf(page, 'button "A tab that closes itself"') });
  await new Promise(resolve => setTimeout(resolve, 1500));
  const back = await act('screenshot');
  expect(back.url).toMatch(/\/obstacles\/tabs$/);
  expect(back.metadata).not.toHaveProperty('activeTab');

  expect((await act('click_at', { label: 'Guest book by script' })).metadata?.activeTab).toBe('tab2');
  await livePage().close();
  // The page was closed from outside, so the next action finds tab 2 empty, falls back to tab 1
  // and says so.
  expect(await act('screenshot')).toMatchObject({
    url: back.url,
    metadata: { note: 'The tab that was open is gone. This is the one that is left.' },
  });

  await Promise.all([
    livePage().waitForEvent('crash'),
    livePage()
      .goto('chrome://crash')
      .catch(() => {}),
  ]);
  expect((await act('screenshot')).metadata?.note).toMatch(/crashed/);

  await livePage().close();
  // No page is left to fall back on, so an empty one is opened as tab 1.
  expect((await act('screenshot')).url).toBe('about:blank');
  expect((await act('navigate', { url: '/obstacles/toast' })).aiSnapshot).toContain('Save settings');
});

test('a link opened beside the page is told at once, also where the machine takes its time for a tab', async () => {
  const { sessionId, act } = stand.openSession();
  await act('navigate', { url: '/obstacles/tabs' });
  const { context, page } = liveSession(sessionId);
  const events = context as unknown as EventEmitter;
  // Kept before the spy takes its place, since calling the replaced method from inside the spy
  // would never end.
  const emit = events.emit.bind(events);
  vi.spyOn(events, 'emit').mockImplementation((event, ...values) => {
    if (event !== 'page') return emit(event, ...values);
    // Only the news of a page is held back by two seconds. Other events, requests among them, pass
    // at once.
    setTimeout(() => emit(event, ...values), 2000);
    return true;
  });
  await page.evaluate(() => {
    document.body.innerHTML = '<a href="/about" id="kept">Select</a> <a href="/about">About</a>';
    // This link opens nothing when clicked, so the first click checks that waiting for a window
    // that never comes stays short.
    document.querySelector('#kept')!.addEventListener('click', event => event.preventDefault());
  });
  const started = performance.now();
  const selected = await act('click_at', { label: 'Select', modifiers: ['Shift'] });
  expect(performance.now() - started).toBeLessThan(5000);
  expect(selected.url).toMatch(/tabs$/);
  const opened = await act('click_at', { label: 'About', modifiers: ['Shift'] });
  expect(opened).toMatchObject({ url: expect.stringMatching(/about$/), metadata: { activeTab: 'tab2' } });
});

test('a window whose server is slow does not hold the agent up, and comes when it is ready', async () => {
  const { act } = stand.openSession();
  await act('navigate', { url: '/obstacles/tabs' });
  const opening = await act('run_js', { code: "window.open('/obstacles/slow?seconds=12'); 0" });
  // No page exists until the server answers. The note is built from the address of the request,
  // and the agent stays where it was.
  expect(opening.metadata?.note).toMatch(/new tab is opening/);
  expect(opening.url).toMatch(/tabs$/);
  await act('wait', { seconds: 3 });
  expect((await act('screenshot')).url).toMatch(/slow/);
});

test('windows that open without end are closed again', async () => {
  const { sessionId, act } = stand.openSession();
  await act('navigate', { url: '/obstacles/tabs' });
  await act('run_js', { code: "setInterval(() => window.open('about:blank'), 20); 0" });
  await new Promise(resolve => setTimeout(resolve, 3000));
  const { context } = liveSession(sessionId);
  // In three seconds a 20 ms timer can ask for about 150 windows. At most three wait in the queue,
  // and the rest of the margin is for pages in use or still closing, as nobody waits for a close
  // to finish.
  expect(context.pages().length).toBeLessThan(10);
  // The last window may open while the page is being left.
  await act('navigate', { url: '/obstacles/tabs' });
  expect((await act('navigate', { url: '/obstacles/toast' })).aiSnapshot).toContain('Save settings');
});
