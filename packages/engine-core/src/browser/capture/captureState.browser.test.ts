/*
 * Drives a real browser through the agent service and checks what comes back: pictures, outlines,
 * reported changes and notes. The tests share one session and one page, opened once before the
 * first of them, so a spy or a changed setting has to be undone before the next test. Typically a
 * test hands its HTML to `show`, which loads it and looks at it once; a script then changes the
 * page, and a further look or a direct capture shows what the service made of that. Several tests
 * depend on real time, so their delays belong together.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { beforeAll, expect, test, vi } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { captureState } from './captureState.ts';
import { markClick } from './clickMark.ts';
import { devToolsOf } from './picture.ts';
import { readPng } from './png.ts';

const { openSession, service } = openAgentBrowser();
const { act, sessionId } = openSession({ highlightMouse: true });
/**
 * The result holds the outline only in some cases: a freshly marked page gives none, a page with
 * thousands of new rows does. Tests that need the outline for certain ask for `snapshot` instead.
 */
const look = () => act('screenshot', { intent: 'Look at the page' });

let session: BrowserSession;
let page: Page;

beforeAll(async () => {
  await act('navigate', { url: '/obstacles/guest-book' });
  // The service knows a browser for this id only once an action has opened one, so the navigation
  // has to come first. Otherwise this would be undefined, and the next line would throw.
  session = service.browserOf(sessionId)!;
  page = session.page;
  await page.route('**/shown', route =>
    route.fulfill({ contentType: 'text/html', body: `<!doctype html><body>${shown}` }),
  );
});

/**
 * The route handler reads this when a request arrives, not when it is registered. That is why one
 * handler serves a different body for each test, and why the declaration may stand below
 * `beforeAll`.
 */
let shown = '';
/** Shows a page of its own, and has the agent look at it once. */
async function show(body: string): Promise<void> {
  // Has to be set before the navigation, or the browser would get the body of the previous test.
  shown = body;
  await act('navigate', { url: '/shown' });
  // This look uses up whatever loading the page has changed, so a later report can only stem from
  // what the test does next.
  await look();
}

/**
 * Returns source code for the page and runs nothing itself. The braces keep its constants local,
 * so it can stand beside other statements. The HTML lands inside a template literal and must not
 * contain backticks. It has to end with an element, because that is what gets removed, even if
 * others have been added after it.
 */
const put = (html: string, milliseconds: number) =>
  `{ const place = document.querySelector('#place') ?? document.body;
     place.insertAdjacentHTML('beforeend', \`${html}\`);
     const added = place.lastElementChild; setTimeout(() => added.remove(), ${milliseconds}); }`;

// Each row gives a title, the body to load, the script that runs after the first look, and the
// report expected. In the last row the message would stay for 9000 ms, so what ends it is the
// navigation after 200 ms: the report has to outlive the document.
test.each([
  [
    'a toast of a tenth of a second',
    '',
    put('<p role=status>Saved</p>', 100),
    /"Saved" \(role=status, appeared T\+\d+\.\ds, lasted \d+ms\)/,
  ],
  [
    'a banner that was always there and shows for a moment',
    '<div id=bar style="position:fixed;visibility:hidden">Copied</div>',
    `bar.style.visibility = 'visible'; setTimeout(() => { bar.style.visibility = 'hidden' }, 200)`,
    /"Copied"/,
  ],
  [
    'a text in a place for messages',
    '<output id=place></output>',
    `place.textContent = 'Sent'; setTimeout(() => { place.textContent = '' }, 200)`,
    /"Sent"/,
  ],
  [
    'a message in a shadow tree',
    '<div id=host></div>',
    `{ const tree = host.attachShadow({ mode: 'open' }); tree.innerHTML = '<p>Inside</p>'; setTimeout(() => tree.replaceChildren(), 200) }`,
    /"Inside"/,
  ],
  [
    'a message in a frame',
    '<iframe srcdoc="<main></main>"></iframe>',
    `{ const { body } = document.querySelector('iframe').contentDocument; body.append('Framed'); body.insertAdjacentHTML('beforeend', '<p>Framed</p>'); setTimeout(() => body.lastElementChild.remove(), 200) }`,
    /"Framed"/,
  ],
  [
    'a message of a page that is left',
    '',
    `${put('<p role=alert>Off we go</p>', 9000)} setTimeout(() => { location.href = '/obstacles/guest-book' }, 200)`,
    /"Off we go"[\s\S]*\nnavigated to http.*guest-book$/,
  ],
])('tells of %s', async (_, body, script, report) => {
  await show(body);
  await page.evaluate(script);
  // The longest delay in the scripts that matters is 200 ms, so by now each message has come and
  // gone, or its page has been left, without a picture in between.
  await page.waitForTimeout(600);
  expect((await look()).domChanges).toMatch(report);
  // A change is told once; the second look must not repeat it.
  expect((await look()).domChanges).toBeUndefined();
});

test('tells of words that a click has brought into a paragraph, and that were taken back before the page stood still', async () => {
  await show(
    `<p id=place></p><button onclick="place.textContent = 'Note saved'; setTimeout(() => { place.textContent = '' }, 900)">Save</button>`,
  );
  // The words vanish after 900 ms, and they have to be in the result of the click itself. A later
  // look is not asked.
  expect((await act('click_at', { label: 'Save', intent: 'Save the note' })).domChanges).toContain(
    '"Note saved"',
  );
});

test('tells that a message has gone which the last picture showed', async () => {
  await show('');
  await page.evaluate(put('<p role=alert>Order "42" created <button>Undo</button></p>', 1500));
  // The message stays for 1500 ms, so the look after these 200 ms has about 1300 ms to catch it.
  // It reports nothing, because the picture shows the message. The next wait brings the total to
  // at least 1800 ms, when the message is gone.
  await page.waitForTimeout(200);
  expect((await look()).domChanges).toBeUndefined();
  await page.waitForTimeout(1600);
  // Double quotes inside the message turn into single ones, as the report puts its own around the
  // text, and the button's label counts as part of it.
  expect((await look()).domChanges).toContain(
    `"Order '42' created Undo" (role=alert, appeared in previous screenshot, now gone)`,
  );
});

test.each([
  [
    'a text that the page has drawn anew',
    '',
    `for (const delay of [0, 150]) setTimeout(() => { place.innerHTML = '<div>Order sent to <p>Ada</p></div>' }, delay)`,
  ],
  [
    'a dialog that got another line',
    '<dialog open id=box style="position:fixed"><h2>New account</h2><p>Its name and balance</p></dialog>',
    `box.insertAdjacentHTML('beforeend', '<p>Name cannot be blank.</p>')`,
  ],
  [
    'a screen that made way for another',
    '<section>Your files are here</section>',
    `place.innerHTML = '<h1>Accounts</h1>'`,
  ],
])('does not tell of %s', async (_, content, change) => {
  await show('<main id=place></main>');
  // The content comes by script after the first look, and the next look shows it before the change
  // under test is made. The third row thus loses a text that a picture has shown, as with the
  // alert above, but a plain section is not reported.
  await page.evaluate(`place.innerHTML = \`${content}\``);
  await page.waitForTimeout(300);
  expect((await look()).domChanges).toBeUndefined();
  await page.evaluate(change);
  // Has to outlast the second drawing of the first row, which comes after 150 ms.
  await page.waitForTimeout(400);
  expect((await look()).domChanges).toBeUndefined();
});

test('takes neither a menu that closes nor a list that is drawn anew for a message', async () => {
  await show('<div id=menu style="position:fixed"></div><div id=list></div>');
  await page.evaluate(async () => {
    const [menu, list] = ['#menu', '#list'].map(each => document.querySelector(each)!) as [Element, Element];
    menu.innerHTML = '<button>Edit</button><button>Mark as done</button>';
    for (let row = 0; row < 40; row += 1) {
      list.insertAdjacentHTML('beforeend', `<div>Created ${row}</div>`);
      // From row 6 on, one row goes for each that comes, so the list stays at six rows and 34 of
      // the 40 vanish again. A row lives for some 60 ms, as briefly as a toast, but must not be
      // taken for one.
      if (row > 5) list.firstElementChild!.remove();
      await new Promise(resolve => setTimeout(resolve, 10));
    }
    menu.replaceChildren();
  });
  expect((await look()).domChanges).toBeUndefined();
});

test('keeps passwords out of the outline, but not the same word elsewhere', async () => {
  // The second password field sits inside the label of a checkbox, where its value can become part
  // of the checkbox's name. Covering the field's own entry would not be enough there. The third is
  // in a frame, which has a document of its own.
  await show(`<label>User <input value=admin></label><label>Password <input type=password value=admin></label>
    <label><input type=checkbox> Lock with <input type=password value=s3cret> now</label>
    <iframe srcdoc="<input type=password placeholder=Code value=4711>"></iframe>`);
  const { aiSnapshot } = await act('snapshot');
  expect(aiSnapshot).toContain('textbox "User" [ref=');
  // Both fields hold the same word. One match means that the user name is still there and the
  // password is not; two would be a leak, none would be too much masking.
  expect(aiSnapshot?.match(/admin/g)).toHaveLength(1);
  expect(aiSnapshot).not.toMatch(/s3cret|4711/);
});

test('tells what stands in an editor, however it is built', async () => {
  await show(`<h1 contenteditable role=textbox aria-label=Title>My <b>first</b> trip</h1>
    <div contenteditable role=textbox aria-label=Story><p>It rained.</p></div><input aria-label=Tags>
    <div role=textbox><h2>1. <b contenteditable role=textbox aria-label=Question>Your age?</b></h2><input aria-label=Answer></div>`);
  const { aiSnapshot } = await act('snapshot');
  expect(aiSnapshot).toMatch(/textbox "Title" .*: My first trip/);
  // The paragraph is a child of the editor as well as its text, so adding the editor's text must
  // not make it appear twice.
  expect(aiSnapshot?.match(/It rained/g)).toHaveLength(1);
  expect(aiSnapshot).toMatch(/textbox "Question" .*: Your age\?/);
});

test('shows one moment in picture and outline while the page changes', async () => {
  const torn: string[] = [];
  // The delays count from the moment the service asks for animations, and spread the change over
  // the time in which picture and outline are taken. Either colour is right, as long as both parts
  // agree.
  for (const delay of [0, 10, 20, 30, 45, 60, 80]) {
    // A page of its own each time: what changes again and again would count as a clock.
    await show('<p id=text style="position:fixed;inset:0;margin:0;background:red">red</p>');
    // The service looks for animations right before it takes the picture.
    await page.evaluate(`document.getAnimations = () => {
      delete document.getAnimations;
      setTimeout(() => { text.textContent = text.style.background = 'blue' }, ${delay});
      return [];
    }`);
    const { screenshot, aiSnapshot } = await act('snapshot');
    // The paragraph fills the viewport and its word stands in the top left corner, so this pixel
    // is plain background: its red part is 255 before the change and 0 after it.
    const [red] = await colourAt(screenshot, 900, 600);
    const colour = red === 255 ? 'red' : 'blue';
    if (!aiSnapshot?.includes(colour)) torn.push(`${colour} after ${delay} ms`);
  }
  expect(torn).toEqual([]);
});

test('shows an unchanged page in equal pictures, and the page does not notice', async () => {
  await show(`<style>@keyframes turn { to { rotate: 1turn } }</style><input autofocus>
    <div id=wheel style="width:40px;height:40px;border:5px dotted;animation:turn 700ms linear infinite"></div>`);
  await page.evaluate(
    `turns = []; wheel.onanimationiteration = event => turns.push(Math.round(event.elapsedTime * 10))`,
  );
  const pictures = new Set<string>();
  for (let turn = 0; turn < 6; turn += 1) {
    // The pictures are compared as strings, so one differing pixel would add a second entry. The
    // wheel turns once in 700 ms and would stand differently after each pause if the picture did
    // not hold it in a fixed position.
    pictures.add((await look()).screenshot);
    await page.waitForTimeout(170);
  }
  expect(pictures.size).toBe(1);
  const turns = (await page.evaluate('turns')) as number[];
  // An iteration lasts 0.7 s, which the handler notes as 7. Starting at 14, the list has to go on
  // with 21 and 28: a restarted animation would repeat a number, and a skipped event would leave a
  // gap of 14.
  expect(turns).toEqual(turns.map((_, index) => turns[0]! + index * 7));
});

test('what has pulsed until the page was loaded stays as it is then, also when a picture is taken at that moment', async () => {
  await show(`<style>@keyframes pulse { 50% { opacity: 0 } } .loading { animation: pulse 1s infinite }</style>
    <p class=loading>News</p>`);
  const devTools = await devToolsOf(page);
  // Taken before the spy replaces the method. Calling `devTools.send` inside the spy would call
  // the spy again, without end.
  const send = devTools.send.bind(devTools);
  const spy = vi.spyOn(devTools, 'send').mockImplementation(async (...args: Parameters<typeof send>) => {
    // The picture is finished here, but the service has not heard of it yet. Removing the class
    // now ends the pulse while the service still has its clean-up after the picture ahead of it.
    const answer = await send(...args);
    if (args[0] === 'Page.captureScreenshot')
      await page.evaluate("document.querySelector('p').className = ''");
    return answer;
  });
  await look();
  spy.mockRestore();
  expect(await page.evaluate("getComputedStyle(document.querySelector('p')).opacity")).toBe('1');
});

// The first canvas covers 1280 × 400 = 512,000 pixels and counts as much. The two of 900 × 300 lie
// on the same spot and cover 270,000; simply added up they would make 540,000 and pass as well, so
// overlaps must count once.
test.each([
  ['one over the page', '<canvas width=1280 height=400></canvas>', true],
  [
    'two on top of each other, too small',
    '<canvas width=900 height=300></canvas><canvas width=900 height=300></canvas>',
    undefined,
  ],
  [
    'one in a frame',
    '<iframe width=1200 height=600 srcdoc="<canvas width=1100 height=550></canvas>"></iframe>',
    true,
  ],
])('tells whether canvases cover much of the page: %s', async (_, body, canvasDominant) => {
  await show(`<style>body{margin:0}canvas{position:absolute;top:0;left:0}</style>${body}`);
  expect((await look()).canvasDominant).toBe(canvasDominant);
});

test('marks the last click on pictures only, above dialogs, until the document ends', async () => {
  // `showModal` lifts the dialog into the browser's top layer, which no z-index reaches, so a mark
  // that is merely placed high in the page would be hidden.
  await show('<dialog id=dialog style="inset:0;width:900px;height:600px"><button>Fine</button></dialog>');
  await page.evaluate('dialog.showModal()');
  await look();
  markClick(session, { x: 300, y: 200 });
  const marked = await look();
  expect(await colourAt(marked.screenshot, 300 - 17, 200)).toEqual([255, 0, 0]);
  // The mark itself must not count as a change of the page, or this look would bring a new outline
  // or a report.
  expect(marked).not.toHaveProperty('aiSnapshot');
  expect(marked).not.toHaveProperty('domChanges');
  // What lies under the mark has to stay reachable: the page still finds its dialog at the very
  // point where the picture is red.
  expect(await page.evaluate('document.elementFromPoint(283, 200).localName')).toBe('dialog');
  await page.reload();
  expect(await colourAt((await look()).screenshot, 300 - 17, 200)).toEqual([255, 255, 255]);
});

const WORKS = 'for (const end = Date.now() + 6500; Date.now() < end; );';

test('waits for a page that works for seconds: what was not read may pass for what is not there', async () => {
  await show('<h1>Busy</h1>');
  // Not awaited, because the call ends only when the loop does, and the capture has to meet the
  // page while it is blocked. The empty handler keeps a rejection from failing the run.
  page.evaluate(WORKS).catch(() => {});
  expect(await captureState(session, { full: true })).toMatchObject({
    screenshot: expect.stringMatching(/^iVBOR/),
    aiSnapshot: expect.stringContaining('Busy'),
  });
});

test('answers for a page that has stopped, and again when it goes on', async () => {
  await show('<h1>Busy</h1>');
  const { busyPage } = service.patience;
  // This changes the object that the service itself reads, for all its sessions. The old value
  // returns before the expectations, so that a failing one does not leave later tests with little
  // patience.
  Object.assign(service.patience, { busyPage: 1000 });
  page.evaluate(WORKS).catch(() => {});
  const start = Date.now();
  const { screenshot, aiSnapshot, unread } = await captureState(session, { full: true });
  Object.assign(service.patience, { busyPage });
  expect([screenshot, aiSnapshot, unread]).toEqual(['', undefined, 'late']);
  // The loop blocks the page for 6500 ms, so an answer within 6000 ms shows that the capture gave
  // up instead of waiting for the end.
  expect(Date.now() - start).toBeLessThan(6000);
  expect((await look()).screenshot).toMatch(/^iVBOR/);
});

test('tells that an outline is too long to be read whole, once', async () => {
  await show('<p>Short');
  const rows = `document.body.innerHTML = '<table>' + '<tr><td>Cell</td><td>Another cell</td></tr>'.repeat(1500)`;
  await service.evaluate(sessionId, rows);
  const { aiSnapshot, metadata } = await look();
  expect(aiSnapshot?.length).toBeGreaterThan(60_000);
  // A row and its two cells take a line each, so 1500 rows make 4500 lines; the last digit leaves
  // room for the few lines around them.
  expect(metadata?.note).toMatch(/4,50\d lines.*scroll/);
  expect((await look()).metadata?.note).toBeUndefined();
});

test('a blank page does not pass for an unchanged one', async () => {
  await show('<h1>Order saved</h1>');
  await page.evaluate('document.body.replaceChildren()');
  // The note has to come with both actions in turn, unlike the one about a long outline, which is
  // given once.
  for (const action of ['screenshot', 'snapshot'] as const)
    expect(await act(action, { intent: 'Look at the page' })).toMatchObject({
      unread: 'blank',
      metadata: { note: expect.stringContaining('before you call it empty') },
    });
});

test('a page whose scripts are still loading says so, and no longer when they have come', async () => {
  await page.route('**/late.js', async route => {
    await pause(2500);
    await route.fulfill({ contentType: 'text/javascript', body: '' });
  });
  await show('<h1>Shop</h1>');
  await page.evaluate(
    `document.body.append(Object.assign(document.createElement('script'), { src: '/late.js' }))`,
  );
  expect((await look()).metadata?.note).toContain('still loading');
  // Hears only responses that arrive from now on, so the look before it has to be done within the
  // 2500 ms by which the script is held back.
  await page.waitForResponse('**/late.js');
  await expect.poll(async () => (await look()).metadata?.note).toBeUndefined();
});

test('a browser that is merely slow is not given up', async () => {
  await show('<h1>Slow</h1>');
  session.view.noteFramelessPicture(page.url());
  session.view.noteFramelessPicture(page.url());
  const devTools = await devToolsOf(page);
  const send = devTools.send.bind(devTools);
  const slow = vi.spyOn(devTools, 'send').mockImplementation(async (...args: Parameters<typeof send>) => {
    // The wait is on this side of the connection, so the page stays responsive and other commands
    // pass at once. Only the picture is late.
    if (args[0] === 'Page.captureScreenshot') await new Promise(resolve => setTimeout(resolve, 7000));
    return send(...args);
  });
  expect(await captureState(session, { full: true })).toMatchObject({
    screenshot: expect.stringMatching(/^iVBOR/),
    aiSnapshot: expect.stringContaining('Slow'),
  });
  slow.mockRestore();
});

async function colourAt(screenshot: string, x: number, y: number): Promise<number[]> {
  // Pixels lie row by row. With a width of 1280 and three channels, the point (283, 200) starts at
  // (200 × 1280 + 283) × 3 = 768,849. The first three values are the colour; a fourth, if there is
  // one, is left out.
  const { width, channels, pixels } = readPng(Buffer.from(screenshot, 'base64'));
  return [...pixels.subarray((y * width + x) * channels).subarray(0, 3)];
}

test.each([
  ['stands still is drawn before it is read', '', ['picture', 'outline']],
  [
    'moves is read in the frame that was looked at',
    '<style>@keyframes slide { to { left: 9px } } p { position: relative; animation: slide 1s infinite }</style>',
    ['outline', 'picture'],
  ],
])('a page that %s', async (_, style, expected) => {
  await show(`${style}<p>News</p>`);
  const devTools = await devToolsOf(page);
  const order: string[] = [];
  const [send, read] = [devTools.send.bind(devTools), page.ariaSnapshotJSON.bind(page)];
  const spies = [
    vi.spyOn(devTools, 'send').mockImplementation((...args: Parameters<typeof send>) => {
      // Noted when the picture is asked for, not when it arrives, since the order of the requests
      // is what counts. The exact comparison below also proves that neither is asked for twice.
      if (args[0] === 'Page.captureScreenshot') order.push('picture');
      return send(...args);
    }),
    vi.spyOn(page, 'ariaSnapshotJSON').mockImplementation((...args) => {
      order.push('outline');
      return read(...args);
    }),
  ];
  await look();
  for (const spy of spies) spy.mockRestore();
  expect(order).toEqual(expected);
});

test('the addresses of links can be opened as they stand', async () => {
  await page.route('**/in/', route =>
    route.fulfill({
      contentType: 'text/html',
      body: `<!doctype html><a href="/in/">Here</a><a href="cart">Cart</a><a href="#top">Top</a><a href="mailto:a@b.c">Mail</a>
        <iframe srcdoc="<base href='http://localhost:9/x/'><a href=y>Elsewhere</a>"></iframe>`,
    }),
  );
  const { aiSnapshot = '' } = await act('navigate', { url: '/in/' });
  const addresses = [...aiSnapshot.matchAll(/\/url: ?(.*)/g)].map(([, address]) => address);
  // `cart` resolves against the folder of the page, while the bare fragment and the mail address
  // stay as written. The link in the frame follows that frame's own base, which has another
  // origin, so it is given in full.
  expect(addresses).toEqual(['/in/', '/in/cart', '#top', 'mailto:a@b.c', 'http://localhost:9/x/y']);
});

test('words on two lines or with a gap between them are two, and icons are no letters', async () => {
  // Whether a gap parts two words depends on the size of the letters: 4 px before "42" make a
  // space, but 4 px after an "O" of 48 px do not. Smaller gaps of 2 or 3 px leave "Cupboards" and
  // "Pancakes" whole, and a price keeps its decimals together despite 8 px.
  await show(`<style>.tag, .sums span { margin-right: 8px } .hit { margin: 0 2px } .first { font-size: 48px; margin-right: 4px } .fa-bug::before { content: '\\f188' } .fa-bug { display: inline-block; width: 20px; height: 20px }</style>
    <p>Main St 1<br>1234<br><br>Bern</p><p>Go in<br>to <b>it</b></p><p>into</p><button>Save<br>all</button>
    <p><span class="tag">Urgent</span><span class="tag">Late</span></p><p><b>Sub</b><b>total</b></p><p><b class="tag">CHF 19</b><small>.99</small></p>
    <p>Total<span style="margin-left: 4px">42</span></p><p><b class="tag">7</b>lamps</p><p>Pan<b style="padding: 0 3px">cakes</b></p><p><span>Sub</span><span>title</span></p><p class="sums"><span>Count:1</span><span>Sum:130</span></p><p>1<br>2</p><p>Room 12</p>
    <p><b class="first">O</b>nce upon</p><p>Cup<b class="hit">board</b>s</p><p><b class="hit">$</b>1,200</p>
    <button><i class="fa fa-bug"></i></button><button><i class="fa fa-bug"></i> Report</button><p class="fa-bug"></p>`);
  const { aiSnapshot = '' } = await act('snapshot');
  const lines = [
    'paragraph.*: Main St 1 1234 Bern',
    'paragraph.*: Go in to it',
    'paragraph.*: into',
    'paragraph.*: Urgent Late',
    'paragraph.*: Subtotal',
    'paragraph.*: Total 42',
    'paragraph.*: 7 lamps',
    'paragraph.*: Pancakes',
    'paragraph.*: Subtitle',
    'paragraph.*: Count:1 Sum:130',
    'paragraph.*: Once upon',
    'paragraph.*: Cupboards',
    'paragraph.*: \\$1,200',
    'paragraph.*: CHF 19\\.99',
    'paragraph.*: Room 12',
    'button "Save all"',
  ];
  // The icon alone gets its name from its class, as a button needs one; beside a text, it adds
  // nothing to the name.
  for (const line of [...lines, 'button "bug"', 'button "Report"'])
    expect(aiSnapshot).toMatch(new RegExp(`- ${line}`));
  // Icon fonts use code points from the private use area, which mean nothing to a reader of the
  // outline.
  expect(aiSnapshot).not.toMatch(/\p{Co}/u);
});
