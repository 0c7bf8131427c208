// A small application for the tests of this folder. It reacts to its buttons in the ways that applications do.
import { createHash } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';

/** What each button runs. `show` changes the page's text; `ask` takes as long to answer as it is told. */
const BUTTONS: Record<string, string> = {
  'At once': 'show()',
  Late: 'setTimeout(show, 300)',
  'After an answer': 'ask(150).then(show)',
  'After a while': `text.textContent = 'Signing in'; ask(900).then(() => ask(300, 'GET')).then(show)`,
  'After a refusal': `text.textContent = 'Saving'; ask(100, 'DELETE').then(answer => answer.text()).then(() => {
    text.className = 'failed'; setTimeout(show, 300) })`,
  'A part of its own': `text.textContent = ''; import('/part.js?ms=900')`,
  'In long steps': `text.textContent = 'No items'; setTimeout(() => {
    work(900); setTimeout(() => { work(900); ask(1500).then(show) }, 20) })`,
  'After a long time': 'ask(3000).then(show)',
  'Too late': 'ask(15000).then(show)',
  'Sign in': `ask(100).then(() => { location.href = '/next?ms=1500' })`,
  'Own address': `history.pushState(null, '', '/own'); setTimeout(show, 20)`,
  'New tab': `window.open('/next?ms=800')`,
  'Only a value': `document.querySelector('#amount').value++`,
  'In a frame': `setTimeout(() => { frames[0].document.body.textContent = 'Shown 1' }, 40)`,
  'Copy link': `navigator.clipboard.writeText('link')`,
  'File by frame': `document.body.append(Object.assign(document.createElement('iframe'), { src: '/prices.csv' }))`,
  'Three files': `['jan', 'feb', 'mar'].forEach((month, index) => setTimeout(() =>
    Object.assign(document.createElement('a'), { href: '/' + month + '.csv', download: '' }).click(), index * 100))`,
  'Late file': `setTimeout(() => { location.href = '/prices.csv' }, 1800)`,
  'Report errors': `for (let i = 0; i < 50; i++) console.error('Cart is broken'); reportError(new TypeError('No cart'));
    fetch('http://127.0.0.1:9/gone').catch(() => {}); fetch('/missing/favicon.ico'); ask(30, 'DELETE');
    ask(100, 'GET', AbortSignal.timeout(20)).catch(() => {})`,
  Dead: '',
};

/**
 * Every entry of BUTTONS is used twice: its name becomes a button's text, and its code a method of
 * the same name. A click looks up the method by the text of the element that was hit, so names
 * must be unique, and elements without an entry, such as the far button, do nothing.
 */
const PAGE = `<!doctype html><title>Reactions</title><style>
  button { transition: all 0.2s } button:hover { background: gold; transform: scale(1.05) }
  section:hover { transform: translateY(-2px); transition: transform 0.3s }
  nav:not(:hover) ul { visibility: hidden } .far { margin-top: 3000px }
</style>
<p id=text>Untouched</p><input id=amount aria-label=Amount value=1>
<section>${Object.keys(BUTTONS)
  .map(name => `<button>${name}</button>`)
  .join(' ')}</section>
<a href="/nothing">Nothing new</a> <a href="/export">Export</a> <a href="/next?ms=1500">Slow page</a>
<nav><span>Menu</span><ul><li>Entry</li></ul></nav><iframe srcdoc="Frame"></iframe>
<button class=far>Far and dead</button>
<script>
  let shown = 0;
  const show = () => { text.textContent = 'Shown ' + ++shown };
  const work = ms => { for (const start = performance.now(); performance.now() < start + ms; ); };
  const ask = (ms, method = 'POST', signal) => fetch('/api?ms=' + ms, { method, signal });
  const reactions = { ${Object.entries(BUTTONS)
    .map(([name, code]) => `${JSON.stringify(name)}() { ${code} }`)
    .join(', ')} };
  addEventListener('click', ({ target }) => reactions[target.textContent]?.());
</script>`;

/** `pages` are more of them, by their path. */
export async function startTestApp(
  pages: Record<string, string> = {},
): Promise<{ url: string; close: () => void }> {
  // Holds one sender for each open event stream and each socket, so a single call of /tell reaches
  // both kinds.
  const listeners = new Set<(news: string) => void>();
  const server = createServer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://app');
    // Applies to every path: "/next?ms=1500" is answered after 1.5 seconds. Without the parameter,
    // Number(null) is 0 and the answer comes practically at once.
    await pause(Number(searchParams.get('ms')));
    // As servers do with data. The browser then keeps back what the page does not read.
    if (pathname === '/api') response.setHeader('cache-control', 'no-store');
    // Headers set earlier are sent along by writeHead, so no-store has to be set before this
    // chain. The body follows further down; a 204 carries none, whatever is passed to end.
    if (pathname === '/nothing') response.writeHead(204);
    else if (pathname === '/export') response.writeHead(302, { location: '/prices.csv' });
    else if (pathname === '/api') response.writeHead(request.method === 'DELETE' ? 500 : 200);
    else if (pathname.endsWith('.ico')) response.writeHead(404);
    else if (pathname.endsWith('.csv')) response.setHeader('content-disposition', 'attachment');
    else if (pathname.endsWith('.js')) response.setHeader('content-type', 'text/javascript');
    else response.setHeader('content-type', 'text/html; charset=utf-8');
    // The response stays open. Flushing the headers lets the browser treat the stream as connected
    // before there is any news, and the blank line after the data ends each event.
    if (pathname === '/news') {
      listeners.add(news => response.write(`data: ${news}\n\n`));
      response.setHeader('content-type', 'text/event-stream').flushHeaders();
    } else if (pathname === '/tell') {
      // The request is finished first and the news follows 300 ms later over the other
      // connections, so it arrives apart from the answer.
      response.end();
      await pause(300);
      for (const listener of listeners) listener('Liked');
    } else if (pathname === '/written') {
      response.setHeader('content-type', 'text/event-stream').flushHeaders();
      // The split keeps the space in front of each word: "What", " people", " wait", " for". The
      // empty entry at the start sends nothing but costs one pause, so the first word comes after
      // a second and the end after two and a half.
      for (const word of ['', ...'What people wait for'.split(/(?= )/)]) {
        await pause(500);
        response.write(word);
      }
      response.end();
    } else if (pathname === '/part.js')
      response.end(`document.querySelector('#text').textContent = 'Shown 1'`);
    else response.end(pages[pathname] ?? (pathname === '/next' ? '<h1>The next page</h1>' : PAGE));
  });
  // Performs the WebSocket handshake by hand: the client's key plus the protocol's fixed GUID,
  // hashed with SHA-1 and encoded as base64, is what the browser expects back.
  server.on('upgrade', ({ headers }, stream) => {
    const key = `${headers['sec-websocket-key']}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`;
    const accepted = createHash('sha1').update(key).digest('base64');
    stream.write(
      `HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: ${accepted}\r\n\r\n`,
    );
    // Builds a final, unmasked text frame: "OK" becomes 0x81, 2 and the two letters. The length
    // takes a single byte and counts characters, so messages must be ASCII and shorter than 126.
    const say = (words: string) => stream.write(Buffer.from([0x81, words.length, ...Buffer.from(words)]));
    listeners.add(say);
    // Without a handler, a connection that is reset would raise an unhandled error event and end
    // the process.
    stream.on('error', () => {});
    // The second byte of a frame holds the mask bit and the length. For "typing" a browser sends
    // 0x86, and 0x86 & 127 is 6, so the test goes by length alone: any message of six bytes stays
    // unanswered.
    stream.on('data', async ([, length]: Buffer) => {
      // Nobody answers a chat that only says that somebody types.
      if ((length! & 127) === 'typing'.length) return;
      await pause(900);
      say('OK');
    });
  });
  await new Promise<void>(resolve => {
    // Port 0 makes the system pick a free one, which can be read only once the server is
    // listening.
    server.listen(0, '127.0.0.1', resolve);
  });
  const { port } = server.address() as AddressInfo;
  return {
    url: `http://127.0.0.1:${port}`,
    close() {
      // The first call only stops new connections; the second cuts those that would stay open,
      // such as event streams.
      server.close();
      server.closeAllConnections();
    },
  };
}
