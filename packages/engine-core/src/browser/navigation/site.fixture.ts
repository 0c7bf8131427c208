// A server for the tests of this folder. Each address behaves in its own way, and the same port answers HTTP and HTTPS.
import {
  createServer,
  type Server as HttpServer,
  type IncomingMessage,
  type ServerResponse,
} from 'node:http';
import { createServer as createHttpsServer } from 'node:https';
import { type AddressInfo, createServer as createPort, type Socket } from 'node:net';
import { makeCertificate } from './certificate.fixture.ts';

/**
 * Every field may be left out: respond fills in status 200, type text/html and an empty body. So
 * '/fails-silently' sends a 500 with nothing in it.
 */
interface Answer {
  status?: number;
  headers?: Record<string, string>;
  body?: string;
}

// Home and sign-in have text fields: who looks for a way to sign in waits for seconds until a page draws any control.
const PAGES: Record<string, Answer> = {
  '/': { body: '<title>Home</title><h1>Home</h1><input aria-label="Search">' },
  '/next': { body: '<h1>Next</h1>' },
  '/loop': { status: 302, headers: { location: '/loop' } },
  '/moved': { status: 302, headers: { location: '/moved-again' } },
  '/moved-again': { status: 301, headers: { location: '/next' } },
  '/gone': { status: 404, body: '<h1>Nothing here</h1>' },
  '/fails-silently': { status: 500 },
  '/nothing': { status: 204 },
  '/file': { headers: { 'content-type': 'text/csv', 'content-disposition': 'attachment; filename="a.csv"' } },
  '/picture-hangs': { body: '<h1>Text</h1><img src="/hangs">' },
  '/fetches': {
    body: `<h1>Loading</h1><script>fetch('/late').then(() => { document.querySelector('h1').textContent = 'Orders' })</script>`,
  },
  '/draws-late': { body: `<script>setTimeout(() => { document.body.textContent = 'Orders' }, 900)</script>` },
  '/pretends-to-fetch': {
    body: `<script type="module">
      for (const end = performance.now() + 1200; performance.now() < end; );
      document.body.innerHTML = '<h1>Shop</h1>';
      const timer = setInterval(() => { clearInterval(timer); document.body.innerHTML = '<h1>Orders</h1>' }, 800);
    </script>`,
  },
  '/asks-to-wait': {
    body: `<h1>Shop</h1><p>Loading...</p><script>fetch('/very-late').then(() => { document.querySelector('p').textContent = 'Orders' })</script>`,
  },
  '/starts': {
    body: `<h1>Shop</h1><button>Menu</button><div id="app-loading" style="position:fixed;inset:40px 0 0;background:#eee">Adding 3 parts</div>
      <script>setTimeout(() => { document.querySelector('div').outerHTML = '<p>Orders</p>' }, 2500)</script>`,
  },
  '/comes-to-life': {
    body: `<h1>Shop</h1><script>import('/code')</script>`,
  },
  '/asks-its-api': {
    body: `<h1>Shop</h1><script>fetch('https://' + location.host + '/next', { mode: 'no-cors' }).then(() => document.body.append('Loaded'))</script>`,
  },
  '/reloads': { body: '<h1>Again</h1><script>setTimeout(() => location.reload(), 300)</script>' },
  '/moves-on': { body: '<script>location.replace("/next")</script>' },
  '/begins': { body: '<a href="/en/login?next=/begins">Log in</a> <a href="/en/login">Sign in</a>' },
  '/posts': { body: '<a href="/r/4711">Sign in</a> <form action="/r/4711"><button>Log in</button></form>' },
  '/offer': {
    body: `<button onclick="this.textContent = '2 rows'; throw new Error('No price')">1 row</button> <a href="/back">On</a>`,
  },
  '/framed': { body: '<iframe src="/next"></iframe> <a href="/back">On</a>' },
  '/back': { body: '<button onclick="history.back()">Back</button>' },
  '/orders': {
    body: ['thinks', 'hangs']
      .map(path => `<form method=post action=${path}><button>${path}</button></form>`)
      .join(''),
  },
  '/login/next-step': { body: '<h1>Enter the code</h1>' },
};

/**
 * The first byte of a TLS handshake record. A plain HTTP request begins with a letter of its
 * method, such as "G" (0x47), so one byte tells the two apart.
 */
const TLS_HANDSHAKE = 0x16;

/**
 * The object stays live: requests read `shortened` and `signsInAt` when they come in, so a test
 * can change them while the server runs. `posted` and `postedFrom` grow together, and the same
 * index means the same request.
 */
export interface TestSite {
  port: number;
  /** `/links?to=...` has links to an address, `/buttons?to=...` a button, and `/goes?to=...` a script that goes there. */
  url: string;
  /** Where `/r/4711` and `/users/eve/website` lead, and `/account` with a new state each time. */
  shortened: string;
  /** What the app's own sign-in pages offer beside their form. */
  signsInAt: string;
  /** The hosts to which forms were posted. */
  posted: string[];
  /** From where they say that they come. */
  postedFrom: (string | undefined)[];
  close(): void;
}

export async function startTestSite(): Promise<TestSite> {
  // Counts by address including the query, so '/hangs-once?a' and '/hangs-once?b' each have a
  // first visit of their own.
  const visits = new Map<string, number>();
  const answer = ({ url = '', method, headers }: IncomingMessage, response: ServerResponse) => {
    if (method === 'POST') {
      started.posted.push(headers.host!);
      started.postedFrom.push(headers.origin);
    }
    const count = (visits.get(url) ?? 0) + 1;
    visits.set(url, count);
    // The request holds only a path and query; the base is there to make it parse, and its host is
    // not used.
    const address = new URL(url, 'http://site');
    if (address.pathname === '/account') {
      // The state is appended with "&", so `shortened` needs a query of its own for it to become a
      // parameter. The first visit sends state=1, the second state=2.
      response.writeHead(302, { location: `${started.shortened}&state=${count}` }).end();
    } else if (['/r/4711', '/users/eve/website'].includes(address.pathname)) {
      response.writeHead(302, { location: started.shortened }).end();
    } else {
      // Matches '/login' and '/en/login' but not '/login/next-step'. An address given in the
      // request wins over `signsInAt`.
      if (address.pathname.endsWith('/login') && !address.searchParams.has('to'))
        address.searchParams.set('to', started.signsInAt);
      respond(address, response, count);
    }
  };
  // Neither of these two servers listens. They get their connections from the entrance, which owns
  // the port.
  const plain = createServer(answer);
  const secure = createHttpsServer(makeCertificate(), answer);
  const open = new Set<Socket>();
  const entrance = createPort(socket => {
    // Without an error listener, a connection that the browser resets would end the test process.
    open.add(socket.on('error', () => {}).on('close', () => open.delete(socket)));
    socket.once('data', start => {
      const server: HttpServer = start[0] === TLS_HANDSHAKE ? secure : plain;
      // The chunk already read goes back into the paused socket, so that the chosen server sees
      // the request or handshake from its first byte. Reading resumes one tick later, when that
      // server has attached its listeners.
      socket.pause().unshift(start);
      server.emit('connection', socket);
      process.nextTick(() => socket.resume());
    });
  });
  // Port 0 lets the system pick a free one, so several sites can run side by side.
  await new Promise<void>(resolve => entrance.listen(0, '127.0.0.1', resolve));
  const { port } = entrance.address() as AddressInfo;
  const started: TestSite = {
    port,
    url: `http://127.0.0.1:${port}`,
    shortened: '/next',
    signsInAt: '',
    posted: [],
    postedFrom: [],
    close() {
      // Closing the entrance only refuses new connections. Those left open by addresses such as
      // '/hangs' have to be destroyed, or they would stay.
      entrance.close();
      for (const socket of open) socket.destroy();
    },
  };
  return started;
}

function respond({ pathname, searchParams }: URL, response: ServerResponse, count: number): void {
  const to = searchParams.get('to') ?? '';
  // Headers of the answer come after the default and replace it: '/file' goes out as text/csv.
  const html = (body = '', { status = 200, headers }: Answer = {}) =>
    response.writeHead(status, { 'content-type': 'text/html', ...headers }).end(body);
  switch (pathname) {
    case '/hangs':
      // Returning without an answer keeps the request pending until the browser gives up or the
      // site closes.
      return;
    case '/hangs-once':
      // The first request for an address stays pending for good; the second, with count 2, is
      // answered.
      if (count > 1) html('<h1>At last</h1>');
      return;
    case '/late':
      setTimeout(html, 700);
      return;
    case '/very-late':
      setTimeout(html, 2300);
      return;
    case '/thinks':
      // The timer hands its third argument to html as the body. '/late' and '/very-late' pass none
      // and send an empty page.
      setTimeout(html, 6000, '<h1>Ordered</h1>');
      return;
    case '/code':
      setTimeout(() => {
        const code = "document.querySelector('h1').textContent = 'Orders'";
        // '/comes-to-life' imports this as a module, which browsers refuse to run under the type
        // text/html.
        response.writeHead(200, { 'content-type': 'text/javascript' }).end(code);
      }, 2300);
      return;
    case '/breaks-off':
      response.socket?.destroy();
      return;
    case '/half':
      // Written but never ended: the browser gets the heading while the document goes on loading.
      response.writeHead(200, { 'content-type': 'text/html' }).write(`<h1>Half</h1>${' '.repeat(2000)}`);
      return;
    case '/redirects':
    case '/sign-in':
      html('', { status: 302, headers: { location: to } });
      return;
    case '/links':
    case '/en/login':
      html(
        `<a href="${to}">Go</a> <a href="${to}" target="_blank">Open</a> <a href="${to}"><button>Sign in</button></a>`,
      );
      return;
    case '/login':
      html(
        `<h1>Sign in</h1><input type="password"><input aria-label="Name">${to && `<button onclick="location.href = '${to}'">Continue with Keys</button>`}`,
      );
      return;
    case '/buttons':
      html(`<button onclick="top.location.href = '${to}'">Sign in</button>`);
      return;
    case '/frames':
      html(`<iframe src="${to}"></iframe>`);
      return;
    case '/forms':
      // Submitting a GET form replaces the query of its action, so only the part before "?" is
      // kept: '/links?to=/next' becomes '/links'.
      html(
        `<form action="${to.split('?')[0]}"><input name="q" aria-label="Search"><button>Go</button></form>`,
      );
      return;
    case '/sends':
      html(`<form action="${to}"><input type="password"></form>`);
      return;
    case '/passes-on':
      // Unlike a 302, a 307 makes the browser repeat the method and body, so a posted form is
      // posted again to `to`.
      html('', { status: 307, headers: { location: to } });
      return;
    case '/asks':
      // Encoding keeps a `to` with its own "&" in one parameter. The second button changes the
      // action in its click handler, which runs before the form is submitted, so that post goes to
      // `to` directly.
      html(
        `<form method="post" action="/passes-on?to=${encodeURIComponent(to)}"><input type="password" name="password"><button>Sign in</button>
          <button onclick="this.form.action = '${to}'">Change and sign in</button></form>`,
      );
      return;
    case '/goes':
      // The script leaves after 30 ms unless `after` says otherwise; '/goes?to=/next&after=500'
      // shows "Before" for half a second.
      html(
        `<h1>Before</h1><script>setTimeout(() => { location.href = ${JSON.stringify(to)} }, ${searchParams.get('after') ?? 30})</script>`,
      );
      return;
  }
  // A path that neither the switch nor PAGES knows gets an empty page with status 200; only
  // '/gone' answers 404.
  const page = PAGES[pathname];
  html(page?.body, page);
}
