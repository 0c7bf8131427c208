/*
 * Drives a browser through `act` against small local pages and checks two things: that a result
 * shows the page after it has come to rest, and that nobody waits for what will bring nothing. The
 * constants above the tests are page sources, each with its own way of reacting, and `beforeAll`
 * serves them under the paths that the tests open. A test goes to a path, presses a control and
 * looks at the snapshot, the metadata, the screenshot or the time that passed. Most tests share
 * one session and one app, so they have to run one after the other, and each begins by navigating.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { openAgentBrowser, refOf } from '../../../../../tests/stand/browserService.ts';
import { startTestApp } from './app.fixture.ts';

/** It shows at once that it has noticed an input, and does the rest when the user pauses. */
const DELAYING_PAGE = `<!doctype html><nav><button onmouseenter="react(this, () => entry.hidden = false)">Music</button>
  <p id=entry hidden>Jazz</p></nav><label>Search <input oninput="react(this, search)"></label><p id=found>All 20 songs</p>
<script>
  let timer;
  const react = (control, later) => {
    control.className = 'noticed';
    clearTimeout(timer);
    timer = setTimeout(later, 300);
  };
  const search = () => fetch('/api?ms=100').then(() => { found.textContent = '2 songs' });
</script>`;

/** How pages get from a first reaction to what they show in the end. */
const WAYS: Record<string, string> = {
  'by a timer': 'setTimeout(done, 300)',
  'after a second in an empty place': `say(''); setTimeout(done, 900)`,
  'in several steps': `setTimeout(() => { say('Half'); setTimeout(() => fetch('/api?ms=100').then(() => setTimeout(done, 150)), 200) }, 200)`,
  'from one answer of an imitated server to the next': `wait(600).then(() => say('Deleted')).then(() => wait(600)).then(done)`,
  'after an answer that only says so': `fetch('/api?ms=900').then(() => { say('Deleted'); setTimeout(done, 600) })`,
  'by looking again and again': `{ const start = performance.now();
    const timer = setInterval(() => { if (performance.now() > start + 500) { clearInterval(timer); done() } }, 50) }`,
  'from frame to frame': `{ const start = performance.now();
    const step = () => requestAnimationFrame(() => { if (performance.now() > start + 600) done(); else step() });
    step() }`,
  'by drawing in slices, after a pause in the typing': `setTimeout(() => {
    const { port1, port2 } = new MessageChannel();
    const end = performance.now() + 300;
    port1.onmessage = () => {
      for (const start = performance.now(); performance.now() < start + 5; );
      if (performance.now() < end) port2.postMessage(0); else done();
    };
    port2.postMessage(0);
  }, 490)`,
  'letter by letter': `{ const write = length => {
    say('What people wait for'.slice(0, length)); if (length < 20) setTimeout(write, 150, length + 1) };
    setTimeout(write, 150, 1) }`,
  'word by word from its server': `fetch('/written?ms=100').then(async ({ body }) => { say('');
    for await (const words of body.pipeThrough(new TextDecoderStream())) shown.textContent += words })`,
  'by a message to its server, and the answer to that': `socket.send('Go'); socket.onmessage = done`,
  'while it asks people to wait': `say('Loading orders…'); setTimeout(() => say('Mira is typing…'), 700);
    setTimeout(() => say('Wird geprüft …'), 1400); setTimeout(() => say('Creating your account…'), 2100);
    setTimeout(done, 2800)`,
};
/**
 * The fragment of the address picks the way: `react` decodes it and calls the method of that name
 * in `ways`, whose body is the snippet from `WAYS`. `JSON.stringify` quotes the names, since they
 * hold spaces and commas. The snippets rely on `say`, `done`, `wait`, `socket` and `shown`, so
 * these names must stay. Each reaction first writes 'No items found', which makes a snapshot that
 * was taken too early easy to tell from one that waited for `done`.
 */
const REACTING_PAGE = `<!doctype html><p id=shown>Old</p><button onclick="react()">Go</button>
  <label>Search <input oninput="react()"></label>
  <label>Sort <select onchange="react()"><option>Name</option><option>Date</option></select></label>
<script>
  const socket = new WebSocket('ws://' + location.host);
  const say = text => { shown.textContent = text };
  const done = () => say('What people wait for');
  const wait = ms => new Promise(resolve => setTimeout(resolve, ms));
  const ways = { ${Object.entries(WAYS)
    .map(([way, code]) => `${JSON.stringify(way)}() { ${code} }`)
    .join(', ')} };
  const react = () => { say('No items found'); ways[decodeURIComponent(location.hash.slice(1))]() };
  onkeydown = ({ key }) => { if (key === 'F2') react() };
</script>`;

/** Its buttons only change their colour at first. */
const SILENT_PAGE = `<!doctype html><button onclick="later(() => { shown.textContent = 'Result' }, 900)">Ask</button>
  <button onclick="later(() => {}, 1200)">Count</button><p id=shown>Old</p>
<script>const later = (work, ms) => { document.body.className += ' on'; setTimeout(work, ms) }</script>`;

/** Its button says for a moment what it has done. */
const COPYING_PAGE = `<!doctype html><p>4711</p><button onclick="
  this.textContent = 'In your clipboard'; setTimeout(() => { this.textContent = 'Take it' }, 1000)">Take it</button>`;

/** Reports every click to others, and asks for messages that nobody has written. */
const LISTENING_PAGE = `<!doctype html><button onclick="show(); count()">Like</button>
  <button onclick="show(); listen(4000)">Reply</button>
  <button onclick="show(); fetch('/api', { method: 'POST' })">Save</button>
  <button onclick="show(); guard()">Menu</button><p id=shown>0</p><p id=news></p>
<script>
  const show = () => { shown.textContent++; news.innerHTML = '<b>Creating a blog with Rails…</b>' };
  const listen = ms => fetch('/messages?ms=' + ms);
  const count = () => {
    navigator.sendBeacon('/visits?ms=4000');
    fetch(location.origin.replace('127.0.0.1', 'localhost') + '/visits?ms=4000', { mode: 'no-cors', method: 'POST' });
  };
  listen(2200);
  setInterval(() => { document.title = new Date().toISOString() }, 200);
  const look = () => setTimeout(look, 100);
  look();
  const draw = () => requestAnimationFrame(draw);
  draw();
  // Dialogs of some libraries look again and again whether they still have the focus.
  const guard = () => setInterval(new Function('/* ' + Math.random() + ' */'), 50);
  let caret;
  addEventListener('click', () => { clearInterval(caret); caret = setInterval(() => {}, 500) });
</script>`;

/** Tells others that somebody types, and sends what was typed. */
const CHATTING_PAGE = `<!doctype html><button onclick="socket.send('typing')">Type</button>
  <button onclick="socket.send('Hello')">Send</button><p id=shown></p>
  <a href="/chatting" onclick="socket.send('typing')">Other chat</a>
<script>
  const socket = new WebSocket('ws://' + location.host);
  socket.onmessage = () => { shown.textContent += 'Hello' };
</script>`;

/** Its server answers with nothing, and tells everybody a little later. */
const hearingPage = (source: string): string =>
  `<!doctype html><button onclick="fetch('/tell', { method: 'POST' }).then(answer => answer.text())">Like</button><p id=shown></p>
<script>${source}.onmessage = ({ data }) => { shown.textContent += data }</script>`;

/** The preview of an e-mail. In it, nobody calls a timer or an observer back. */
const MAIL_PAGE = `<!doctype html><iframe sandbox="allow-same-origin"
  srcdoc="<p style='margin-bottom: 900px'>Dear Ann</p><details><summary>Terms</summary>Fine print</details>"></iframe>`;

/** Shows at once that it works, and the result when its worker has it. */
const WORKING_PAGE = `<!doctype html><button onclick="shown.textContent = 'Working'; worker.postMessage(700)">Add up</button>
  <button onclick="shown.textContent = 'Asking'; shared.postMessage(700)">Ask</button>
  <button onclick="shown.textContent = ''; addRow()">Add row</button>
  <button onclick="shown.textContent = ''; listAll()">List all</button>
  <button onclick="shown.textContent = 'Told'; mute.postMessage(1)">Tell</button><p id=shown></p>
<script>
  const worker = new Worker('/worker.js');
  const mute = new Worker('/mute.js');
  const shared = new SharedWorker('/shared.js').port;
  const calls = new Worker('/calls.js');
  const call = (name, id = Math.random()) => new Promise(resolve => {
    calls.addEventListener('message', ({ data }) => { if (data.id === id) resolve(data.answer) });
    calls.postMessage({ id, name });
  });
  const addRow = async () => {
    await call('add');
    // Frameworks draw when they have the time.
    setTimeout(async () => { shown.textContent = await call('list') }, 20);
  };
  let times = 0;
  const listAll = async () => {
    for (let page = 1; page < 5; page += 1) await call('list');
    shown.textContent = 'Listed ' + ++times;
  };
  worker.onmessage = shared.onmessage = ({ data }) => { requestAnimationFrame(() => { shown.textContent = data }) };
</script>`;

/** Asks its worker for news, and again as soon as there are some. */
const FOLLOWING_PAGE = `<!doctype html>
<button onclick="fetch('/api?ms=600', { method: 'POST' }).then(() => { shown.textContent++ })">Like</button><p id=shown>0</p>
<script>
  const news = new Worker('/calls.js');
  const ask = () => news.postMessage({ id: Math.random(), name: 'news' });
  news.onmessage = ({ data }) => { if (data.id) ask() };
  ask();
</script>`;

/** What opens and closes takes its time, and cards rise under the pointer. */
const MOVING_PAGE = `<!doctype html><style>
  #list { height: 0; overflow: hidden; transition: height 0.8s }
  #list.open { height: 100px } aside { width: 200px; transition: translate 0.4s } aside.gone { translate: -300px }
  section:hover { translate: 0 -4px; transition: translate 0.4s }
</style>
<button onclick="list.className = 'open'">Types</button><div id=list><p>Array</p></div>
<aside id=drawer ontransitionend="this.remove()"><p>Filters</p><button onclick="drawer.className = 'gone'">Done</button></aside>
<section><button>Dead</button></section>`;

/** Its buttons say at once where they lead, and what is there glides in. */
const GLIDING_PAGE = `<!doctype html><div id=slides></div><button onclick="say('Top'); window.scrollTo({ top: 0, behavior: 'smooth' })" style="margin-top:2000px">Up</button>
<script>
  const tree = slides.attachShadow({ mode: 'open' });
  tree.innerHTML = '<div style="display:flex;width:900px;overflow:hidden"><p style="flex:0 0 900px">One</p><p style="flex:0 0 900px">Two</p></div><button>Next</button><p id=shown></p>';
  const say = text => { tree.querySelector('#shown').textContent = text };
  tree.querySelector('button').onclick = () => {
    say('2 of 2');
    tree.querySelector('div').scrollTo({ left: 900, behavior: 'smooth' });
  };
</script>`;

/** Its message can be taken back while a bar runs out. */
const UNDOING_PAGE = `<!doctype html><style>@keyframes out { to { width: 0 } } hr { height: 4px; animation: out 3s linear }</style>
  <button onclick="message.hidden = false; setTimeout(() => { message.hidden = true }, 3000)">Delete</button>
  <div id=message hidden><p role=alert>Deleted</p><button>Undo</button><hr role=progressbar></div>`;

/** Nobody knows how long the search takes, so its bar creeps on more and more slowly. */
const CREEPING_PAGE = `<!doctype html><style>@keyframes creep { from { width: 0 } to { width: 90% } } hr { height: 4px; animation: creep 9s ease-out forwards }</style>
  <button onclick="found.innerHTML = '<hr role=progressbar>'; setTimeout(() => { found.textContent = '3 lamps' }, 1500)">Search</button><p id=found></p>`;

/** Its bar goes on by itself. */
const PROGRESSING_PAGE = `<!doctype html><progress id=bar max=999></progress><button>Dead</button>
  <script>setInterval(() => { bar.value += 1 }, 200)</script>`;

const stand = openAgentBrowser();
/**
 * The session behind `open`, `press` and every test that opens none of its own. Its page, and
 * whatever it remembers of earlier inputs, passes from one test to the next.
 */
const { act } = stand.openSession();
/**
 * Set in `beforeAll`, so `app.url` can be read inside tests and in helpers that they call, but not
 * while the file is being loaded, for instance in a table for `test.each`.
 */
let app: Awaited<ReturnType<typeof startTestApp>>;
beforeAll(async () => {
  // The keys are paths, and those that end in `.js` are worker scripts for the pages above.
  // `/calls.js` sends a message without an `id` at once and its answer 500 ms later, so the first
  // message after a question is not yet the answer. In `/worker.js` and `/shared.js` the number
  // sent is the delay: 700 brings the result after 700 ms.
  app = await startTestApp({
    '/delays': DELAYING_PAGE,
    '/listening': LISTENING_PAGE,
    '/reacting': REACTING_PAGE,
    '/chatting': CHATTING_PAGE,
    '/hearing': hearingPage(`new EventSource('/news')`),
    '/connected': hearingPage(`new WebSocket('ws://' + location.host)`),
    '/mail': MAIL_PAGE,
    '/silent': SILENT_PAGE,
    '/copying': COPYING_PAGE,
    '/undoing': UNDOING_PAGE,
    '/creeping': CREEPING_PAGE,
    '/progressing': PROGRESSING_PAGE,
    '/working': WORKING_PAGE,
    '/following': FOLLOWING_PAGE,
    '/moving': MOVING_PAGE,
    '/gliding': GLIDING_PAGE,
    '/worker.js': `onmessage = ({ data }) => setTimeout(() => postMessage('Sum 42'), data)`,
    '/shared.js': `onconnect = ({ ports: [port] }) => {
      port.onmessage = ({ data }) => setTimeout(() => port.postMessage('Shared 7'), data);
    }`,
    '/calls.js': `onmessage = ({ data: { id, name } }) => {
      postMessage({ type: 'progress' });
      setTimeout(() => postMessage({ id, answer: name === 'list' ? 'The new row' : '' }), 500);
    }`,
    '/mute.js': 'onmessage = () => {}',
  });
});
afterAll(() => app.close());

const open = () => act('navigate', { url: app.url });
/**
 * The promise settles when the action has finished waiting for its effect, so a time measured
 * around `press` includes that wait.
 */
const press = (label: string) => act('click_at', { label });

describe('the agent sees the page after its input, and not half-way', () => {
  test.each([
    ['At once', 'Shown 1'],
    ['Late', 'Shown 1'],
    ['After an answer', 'Shown 1'],
    ['After a while', 'Shown 1'],
    ['After a refusal', 'Shown 1'],
    ['A part of its own', 'Shown 1'],
    ['In long steps', 'Shown 1'],
    ['Sign in', 'The next page'],
    ['Slow page', 'The next page'],
    ['Own address', 'Shown 1'],
    ['In a frame', 'Shown 1'],
  ])('%s', async (label, text) => {
    // The rows share a session and most expect the same 'Shown 1', which a page left over from the
    // row before might already show.
    await open();
    const { aiSnapshot, metadata } = await press(label);
    expect(aiSnapshot).toContain(text);
    // The text proves that the wait was long enough, and this that the change was put down to the
    // press.
    expect(metadata?.effectObserved).toBe(true);
  });
});

type Act = typeof act;
/**
 * Every entry takes `act` as a parameter, because each input runs in a session of its own. An
 * entry returns the result of the action that makes the page react, as that is the snapshot to be
 * checked.
 */
const INPUTS: Record<string, (act: Act) => ReturnType<Act>> = {
  click: act => act('click_at', { label: 'Go' }),
  key: act => act('key_combination', { keys: ['F2'] }),
  type: act => act('type_text_at', { label: 'Search', text: 'a' }),
  // The click only brings the focus to the list. Setting the value is what sets off `onchange`, so
  // the second result counts.
  select: async act => {
    await act('click_at', { label: 'Sort' });
    return act('set_focused_input_value', { value: 'Date' });
  },
};
/** Hardly anything happens in them but waiting, so they wait side by side. */
const sessions = Object.entries(INPUTS).map(([name, input]) => ({ name, input, ...stand.openSession() }));

// Twelve ways times four inputs. The longest quiet stretch differs from way to way: 'letter by
// letter' changes the text every 150 ms and needs 20 × 150 = 3000 ms for its 20 letters, while
// 'after a second in an empty place' shows an empty paragraph for 900 ms. The expected text is
// complete only after the last step, so stopping anywhere before it fails.
test.each(Object.keys(WAYS))('a page that gets there %s is told as it is in the end', async way => {
  // This `act` belongs to the session of the entry and hides the shared one of the same name. With
  // the shared one, four inputs would meet in one page.
  const told = sessions.map(async ({ name, input, act }) => {
    // Another fragment alone would leave the old page there, with all that it has shown.
    const code = encodeURIComponent(way);
    // The page reads the fragment alone. The query is there for the browser, to which another
    // query means another document.
    await act('navigate', { url: `${app.url}/reacting?${code}#${code}` });
    // Four inputs run within one test, and `name` tells which of them failed.
    expect((await input(act)).aiSnapshot, name).toContain('What people wait for');
  });
  await Promise.all(told);
});

/** Draws itself in many small steps, as frameworks do, and only then asks for its data. */
const SLOW_APP = `<h1>Shop</h1><script src="/start.js?ms=1100"></script><script>
  const { port1, port2 } = new MessageChannel();
  const end = performance.now() + 150;
  port1.onmessage = () => {
    for (const start = performance.now(); performance.now() < start + 5; );
    if (performance.now() < end) port2.postMessage(0);
    else fetch('/api?ms=300').then(() => { document.querySelector('h1').textContent = 'Orders' });
  };
  port2.postMessage(0);
</script>`;

// The heading says 'Shop' until the script has loaded, 150 ms of drawing in slices of 5 ms are
// over and the data is there. The four visits share one session, so anything it remembers of the
// earlier ones is in play at the later ones. The capital in 'Orders' matters: the address
// `/orders` alone cannot fulfil the check.
test('an application is told with its data, however often it is opened', async () => {
  const { url, close } = await startTestApp({ '/orders': SLOW_APP, '/start.js': '' });
  const slow = stand.openSession();
  // Collected and not checked in the loop, so that `close` is called before the expectation can
  // throw, and a failure shows which of the four visits went wrong.
  const told = [];
  for (let time = 1; time <= 4; time += 1)
    told.push((await slow.act('navigate', { url: `${url}/orders` })).aiSnapshot?.includes('Orders'));
  close();
  expect(told).toEqual([true, true, true, true]);
});

test('nobody waits for clocks, for titles that were cut off, for reports about visitors, for a server without news, or for answers that the page does not read', async () => {
  await act('navigate', { url: `${app.url}/listening` });
  // Three seconds outlast the question that the page asks on loading, `listen(2200)`, and let its
  // clocks run while nobody acts, so that they can be told from an effect.
  await act('wait', { seconds: 3 });
  for (const label of ['Like', 'Reply', 'Save', 'Menu']) {
    const times: number[] = [];
    for (let attempt = 0; attempt < 3; attempt += 1) {
      const start = performance.now();
      // `show` counts up at once, so the effect is there from the start and a longer wait would
      // add nothing.
      expect((await press(label)).metadata?.effectObserved).toBe(true);
      times.push(performance.now() - start);
    }
    // The fastest of three counts: with 1900, 700 and 650 ms it is 650, and the test passes. One
    // slow attempt may be due to a busy machine, or to a session that does not know the control
    // yet; three slow ones mean that something is waited for. The limit is well below the 4000 ms
    // that `Like` and `Reply` ask their servers for.
    expect(Math.min(...times), label).toBeLessThan(1500);
  }
});

test('a chat holds up nobody who types in it, though it answers what is sent', async () => {
  await act('navigate', { url: `${app.url}/chatting` });
  const times: number[] = [];
  for (let time = 1; time <= 5; time += 1) {
    const start = performance.now();
    // `Type` alone is measured. `Send` goes through the same socket between the measurements, so
    // that the waits for both kinds of message are mixed as in a real chat.
    await press('Type');
    times.push(performance.now() - start);
    await press('Send');
  }
  expect(Math.min(...times)).toBeLessThan(1500);
});

test('nobody waits for the answer to a page that is gone', async () => {
  // A session of its own, which does not know the chat from the test before.
  const visitor = stand.openSession();
  await visitor.act('navigate', { url: `${app.url}/chatting` });
  // The link sends a message and then loads the page anew. The socket goes with the old document,
  // so an answer to that message can no longer arrive and must not be listed as pending.
  const { metadata } = await visitor.act('click_at', { label: 'Other chat' });
  expect(metadata?.events?.pendingRequests).toBeUndefined();
});

test('a frame without scripts can be used, and tells of no errors', async () => {
  await act('navigate', { url: `${app.url}/mail` });
  const { aiSnapshot, metadata } = await press('Terms');
  // Closed `details` hide this text, so it can be in the snapshot only once the press has opened
  // them inside the frame.
  expect(aiSnapshot).toContain('Fine print');
  expect(metadata).toMatchObject({ effectObserved: true, events: {} });
});

test('an answer is seen that comes after a second without a word, and a timer that brings none is waited for once', async () => {
  await act('navigate', { url: `${app.url}/silent` });
  // At first only a class name changes, and the result follows after 900 ms. A wait that ended
  // with the first change would return 'Old'.
  expect((await press('Ask')).aiSnapshot).toContain('Result');
  // The timer of `Count` runs for 1200 ms and does nothing. This first press may wait for it and
  // is not measured. The second has to return in less than 1000 ms, which it could not do if it
  // waited for that timer again.
  await press('Count');
  const start = performance.now();
  await press('Count');
  expect(performance.now() - start).toBeLessThan(1000);
});

test('what a page takes back while the agent waits is told, and not waited for again', async () => {
  await act('navigate', { url: `${app.url}/copying` });
  const first = await press('Take it');
  // Either place will do: the snapshot if it was taken while the button still said so, or
  // `domChanges` if the button had already gone back to 'Take it'.
  expect(first.aiSnapshot + (first.domChanges ?? '')).toContain('In your clipboard');
  // The number stands in the page all the time, so it is no change.
  expect(first.domChanges ?? '').not.toContain('4711');
  // Gives the button time to carry its old label again, without which the next `press` would not
  // find it.
  await act('wait', { seconds: 1 });
  const start = performance.now();
  // The button goes back after 1000 ms and the press has to be over before that, so this time the
  // snapshot itself must hold the text.
  expect((await press('Take it')).aiSnapshot).toContain('In your clipboard');
  expect(performance.now() - start).toBeLessThan(1000);
});

// Both paths serve the same page and differ only in the channel, an `EventSource` or a
// `WebSocket`. The answer to the click is empty and the change arrives separately, which is the
// case that `NEWS_LIMIT_MS` in `settle` leaves time for.
test.each(['hearing', 'connected'])(
  'what the server tells everybody after its answer is seen: %s',
  async path => {
    await act('navigate', { url: `${app.url}/${path}` });
    // Each message adds one 'Liked' to the text. A message that came too late would leave the
    // snapshot one word short, so every round checks its own press and not an earlier one.
    for (const shown of ['Liked', 'LikedLiked', 'LikedLikedLiked'])
      expect((await press('Like')).aiSnapshot).toContain(`: ${shown}`);
  },
);

test('a message that shows how long it stays can still be used', async () => {
  await act('navigate', { url: `${app.url}/undoing` });
  // The message hides itself after 3000 ms, together with its bar. Whoever waited for the bar to
  // run out would find no button any more.
  expect((await press('Delete')).aiSnapshot).toContain('button "Undo"');
});

test('a bar that creeps on is waited for', async () => {
  await act('navigate', { url: `${app.url}/creeping` });
  // The opposite case: this bar runs for nine seconds, but the result replaces it after 1500 ms.
  // The snapshot has to come after the result, even though a bar in motion is all there is to see
  // until then.
  expect((await press('Search')).aiSnapshot).toContain('3 lamps');
});

test('the answer of a worker is seen, and one that says nothing is not waited for again', async () => {
  const opened = await act('navigate', { url: `${app.url}/working` });
  // Loading the page starts its workers but asks them nothing, and a worker without a question
  // owes no answer.
  expect(opened.metadata?.events?.pendingRequests).toBeUndefined();
  expect((await press('Add up')).aiSnapshot).toContain('Sum 42');
  expect((await press('Ask')).aiSnapshot).toContain('Shared 7');
  // `addRow` needs two answers of 500 ms with a timer of 20 ms between them, so the paragraph
  // stays empty for about 1020 ms. A wait that ended with the first answer would miss the row.
  // `List all` below asks four times in a row, about 2000 ms in all.
  expect((await press('Add row')).aiSnapshot).toContain('The new row');
  // One question after the other is no habit of the page, however often it comes.
  for (let time = 1; time <= 3; time += 1)
    expect((await press('List all')).aiSnapshot, `${time}`).toContain(`Listed ${time}`);
  // `/mute.js` takes the message and never answers. This press may wait in vain and is not
  // measured; the next one must have learned from it.
  await press('Tell');
  const start = performance.now();
  await press('Tell');
  // The first time it takes six seconds.
  expect(performance.now() - start).toBeLessThan(5000);
});

// Each answer with an `id` makes the page ask again, and the next answer takes 500 ms, so a
// question is open nearly all the time. Here even the first press is measured, as the habit of the
// page can be known before anybody presses.
test('a page that always waits for its worker holds up nobody', async () => {
  await act('navigate', { url: `${app.url}/following` });
  for (let time = 1; time <= 3; time += 1) {
    const start = performance.now();
    await press('Like');
    // What is waited for in vain takes six seconds.
    expect(performance.now() - start).toBeLessThan(5000);
  }
});

test('what opens or closes is seen when it has come to its end', async () => {
  await act('navigate', { url: `${app.url}/moving` });
  for (const label of ['Types', 'Done']) {
    const { screenshot } = await press(label);
    const later = await act('wait', { seconds: 1 });
    // If nothing differs a second later, the motion was over in the first picture: `Types` takes
    // 0.8 s to unfold, and the drawer 0.4 s to leave before it is removed. Comparing first and
    // expecting `true` keeps whole pictures out of the failure message, where `label` says enough.
    expect(later.screenshot === screenshot, label).toBe(true);
  }
  // The card rises because the pointer is over it, not because of the click, so this movement must
  // not count as an effect.
  expect((await press('Dead')).metadata?.effectObserved).toBe(false);
});

test('what glides to another place has arrived there', async () => {
  await act('navigate', { url: `${app.url}/gliding` });
  // `Next` moves a box inside a shadow root, `Up` the whole window. Both write their text at once,
  // so a change in the text does not show that the gliding is over.
  for (const label of ['Next', 'Up']) {
    const { screenshot } = await press(label);
    const later = await act('wait', { seconds: 1 });
    expect(later.screenshot === screenshot, label).toBe(true);
  }
});

test('what waits for a pause of the user is seen, too', async () => {
  const opened = await act('navigate', { url: `${app.url}/delays` });
  // `Music` reacts at once with a class name and shows its entry 300 ms later, so the first change
  // is not the one to stop at.
  const menu = await act('hover_at', { ref: refOf(opened, 'button "Music"') });
  expect(menu.aiSnapshot).toContain('Jazz');
  // Each input event starts the 300 ms anew, so the search begins after the last one and its
  // request follows after that. The old text, 'All 20 songs', does not contain '2 songs' and
  // cannot pass for the result.
  const search = await act('type_text_at', { label: 'Search', text: 'blue' });
  expect(search.aiSnapshot).toContain('2 songs');
});

test('an effect may leave no trace in the document, and what browsers do to dead controls is none', async () => {
  await open();
  // Gathered first and compared as a whole, so a failure shows the outcome for all five labels.
  // The presses follow one another in the same document, as it is opened once.
  const observed: Record<string, unknown> = {};
  for (const label of ['Only a value', 'Copy link', 'Nothing new', 'Dead', 'Far and dead']) {
    observed[label] = (await press(label)).metadata?.effectObserved;
  }
  expect(observed).toEqual({
    'Only a value': true,
    'Copy link': true,
    'Nothing new': true,
    Dead: false,
    'Far and dead': false,
  });
});

test('a page that never rests hides neither an effect nor a dead control', async () => {
  const restless = stand.openSession();
  // This path is not one of those given to `startTestApp`, hence no `app.url` in front of it.
  await restless.act('navigate', { url: '/obstacles/restless' });
  // What a page does all the time shows only while nobody acts, as when an agent thinks.
  await restless.act('wait', { seconds: 3 });
  const counted = await restless.act('click_at', { label: 'Count me: 0' });
  expect(counted.aiSnapshot).toContain('Count me: 1');
  expect(counted.metadata?.effectObserved).toBe(true);
  // A click on a point instead of a control. The page goes on changing by itself meanwhile, and
  // the result must still say outright that the click did nothing.
  const heading = await restless.act('click_at', { x: 500, y: 900 });
  expect(heading.metadata?.noObservedEffect).toBe(true);
});

test('a bar that goes on anyway is no effect of a click', async () => {
  await act('navigate', { url: `${app.url}/progressing` });
  // The bar moves every 200 ms, about 15 times in this pause, which shows it to be the page's own
  // doing. At five steps a second it needs about 200 seconds to reach 999, so it does not stop
  // during the test.
  await act('wait', { seconds: 3 });
  expect((await press('Dead')).metadata?.effectObserved).toBe(false);
});

test('downloads are reported, also those that the page prepares for a while', async () => {
  await open();
  const atOnce = await press('File by frame');
  expect(atOnce.metadata).toMatchObject({ elementType: 'download', downloadFilename: 'prices.csv' });
  const several = await press('Three files');
  // With several files the metadata names the first and the note lists them all. `settle` gives
  // each further file 200 ms to follow the one before, which is how the three end up in one
  // result.
  expect(several.metadata).toMatchObject({ elementType: 'download', downloadFilename: 'jan.csv' });
  expect(several.metadata?.note).toContain('3 downloads: "jan.csv", "feb.csv", "mar.csv"');
  const late = await press('Late file');
  // The press is over before the file exists, so its result cannot tell of a download. The next
  // action reports it in its note.
  expect(late.metadata?.elementType).toBeUndefined();
  expect((await act('wait', { seconds: 2 })).metadata?.note).toContain('prices.csv');
});

test('a link that the server passes on to a file leads to no page, and none is waited for', async () => {
  await open();
  const start = performance.now();
  expect((await press('Export')).metadata).toMatchObject({ downloadFilename: 'prices.csv' });
  // The click starts a navigation that ends in a download, so no new document arrives. `settle`
  // has to stop at the download and not hold out for a page.
  expect(performance.now() - start).toBeLessThan(8000);
});

test('a new tab is seen when it is ready', async () => {
  await open();
  const { aiSnapshot, metadata } = await press('New tab');
  expect(aiSnapshot).toContain('The next page');
  // The snapshot and the active tab both belong to the new page, as `settle` goes on with
  // `signs.newTab` once there is one. The session stays in that tab afterwards, which disturbs
  // nobody while this test is the last.
  expect(metadata).toMatchObject({ effectObserved: true, activeTab: 'tab2' });
});
