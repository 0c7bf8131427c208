// Pages that refuse visitors, and pages that only sound like it. Each address is one case; the frames of captchas come
// from another origin, as they do elsewhere.
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

/**
 * Made afresh for each request and handed to one function of PAGES, whose Reply goes back to the
 * browser. The server remembers nothing between two requests, so a page that changes its answer
 * can go only by what this holds.
 */
interface Visit {
  /** What a form has sent; nothing for a page that is merely opened. */
  form?: URLSearchParams;
  /**
   * The raw header, or an empty string when none came, so that pages can search it unchecked.
   */
  cookie: string;
  /** The same server under another name. */
  elsewhere: string;
}
/**
 * A bare string is sent with status 200; a page that needs another status names it.
 */
type Reply = string | { status: number; body: string };

/**
 * The code goes in as it is, so it must not contain a closing script tag, which would end it
 * early.
 */
const script = (code: string): string => `<script>${code}</script>`;

/**
 * The title alone proves nothing: "/article" and "/loading" share it, but come with status 200 and
 * without this script. "/protected" loads a script from the same folder, yet shows its content.
 */
const CHALLENGE = `<title>Just a moment...</title><h1>shop.test</h1><p>Verifying you are human. This may take a few seconds.</p>
<script src="/cdn-cgi/challenge-platform/h/g/orchestrate/chl_page/v1?ray=8f1"></script>`;
const ESSAY = '<p>A site shows "Just a moment..." while it is verifying that you are human.</p>'.repeat(20);

/** The widget of reCAPTCHA: a box in a frame, the field for its proof, and the puzzle that waits out of sight. */
const recaptcha = ({ elsewhere }: Visit, size: 'normal' | 'invisible', tick: 'passes' | 'puzzle'): string => `
<div class="${size === 'normal' ? '' : 'grecaptcha-badge'}" style="width:304px;height:78px">
  <iframe title="reCAPTCHA" src="${elsewhere}/recaptcha/api2/anchor" width="304" height="78" style="border:0"></iframe>
  <textarea name="g-recaptcha-response" style="display:none"></textarea></div>
<div id="puzzle" style="visibility:hidden;position:absolute;top:-10000px"><iframe src="${elsewhere}/recaptcha/api2/bframe" width="400" height="580"></iframe></div>
${script(`const showPuzzle = () => { puzzle.style = 'position:absolute;top:10px'; };
onmessage = () => { ${tick === 'puzzle' ? 'showPuzzle()' : `document.querySelector('textarea').value = 'proof'`}; };`)}`;

/**
 * `onSubmit` is script text that runs 30 ms after a click on Send. The old message is cleared
 * first, so that the same words count as said anew on a second try. `proof` reads the first text
 * area of the page, which is the widget's, and gives undefined for a widget without one. The fixed
 * sentences speak of captchas and of something incorrect before anything was sent.
 */
const contact = (widget: string, onSubmit: string): string => `<title>Contact</title><h1>Contact</h1>
<p>This form is protected against robots. Please solve the captcha.</p>
<form onsubmit="event.preventDefault(); answer()"><label>Name <input></label>${widget}<button>Send</button></form>
<p id="said"></p><footer>Tell us when anything here is incorrect.</footer>
${script(`const proof = () => document.querySelector('textarea')?.value; const say = text => { said.textContent = text; };
const answer = () => { say(''); setTimeout(() => { ${onSubmit} }, 30); };`)}`;

/**
 * Both names are read on the server: "/sign-in" looks at `password`, "/answer/second-time" at
 * `user`.
 */
const SIGN_IN_FIELDS = `<label>User <input name="user"></label>
<label>Password <input type="password" name="password"></label><button>Sign in</button>`;
/**
 * Stands on the sign-in pages from the start, so "incorrect" in the text does not yet mean a
 * refusal.
 */
const HINT = '<footer>Accounts are locked after 5 incorrect passwords.</footer>';
/**
 * The form names no action, so it posts to the address it came from, and the same entry of PAGES
 * answers with `form` set.
 */
const signInPage = (message = ''): string =>
  `<title>Sign in</title>${message}<form method="post">${SIGN_IN_FIELDS}</form>${HINT}`;
/**
 * Shown after a successful sign-in, although it has password fields and speaks of failed attempts.
 */
const account = `<title>Account</title><h1>Your account</h1><p>2 failed sign-ins since your last visit.</p>
<form><label>New password <input type="password"></label><label>Again <input type="password"></label></form>`;

/** Signs in by script. The server's answer decides what happens, and an old message stays where it is. */
const signInByScript = (url: string, onSuccess = `document.body.textContent = 'Welcome'`): string => `
<title>Sign in</title><p id="said" role="alert"></p><form>${SIGN_IN_FIELDS}</form>${HINT}
${script(`document.forms[0].onsubmit = async event => {
  event.preventDefault();
  const { status } = await fetch('${url}', { method: 'POST', body: new URLSearchParams(new FormData(event.target)) });
  if (status === 200) ${onSuccess};
  else if (said.textContent === '') said.textContent = status === 401 ? 'Wrong user name or password.' : 'The login failed.';
};`)}`;

/**
 * Keys are paths without the ending "-after-" and a number, which `answer` takes off: any entry
 * can be asked for late without one of its own. The cookie that "/challenge/clears" sets stays in
 * the browser, so a later visit with it gets the shop at once.
 */
const PAGES: Record<string, (visit: Visit) => Reply> = {
  '/challenge/stays': () => ({
    status: 403,
    body: CHALLENGE + script('setTimeout(() => location.reload(), 4000)'),
  }),
  '/challenge/clears': ({ cookie }) =>
    cookie.includes('human')
      ? '<title>Shop</title><h1>Welcome to the shop</h1>'
      : {
          status: 403,
          body:
            CHALLENGE + script(`setTimeout(() => { document.cookie = 'human=1'; location.reload(); }, 2000)`),
        },
  '/challenge/other': () => `<title>Blocked</title><p>Press and hold</p><div id="px-captcha"></div>`,
  '/article': () =>
    `<title>Just a moment...</title><h1>How bot protections work</h1>${ESSAY}<button>Send</button>`,
  '/loading': () => `<title>Just a moment...</title><p>We are preparing your workspace.</p>`,
  '/protected': () =>
    `<title>Shop</title><h1>Shop</h1><script src="/cdn-cgi/challenge-platform/scripts/jsd/main.js"></script>`,

  '/captcha/puzzle': visit =>
    contact(
      recaptcha(visit, 'normal', 'puzzle'),
      `if (!proof()) say('Please confirm that you are not a robot.')`,
    ),
  '/captcha/passes': visit =>
    contact(
      recaptcha(visit, 'normal', 'passes'),
      `say(proof() ? 'Thank you!' : 'Please confirm that you are not a robot.')`,
    ),
  '/captcha/invisible': visit => contact(recaptcha(visit, 'invisible', 'puzzle'), 'showPuzzle()'),
  '/captcha/badge': visit => contact(recaptcha(visit, 'invisible', 'passes'), `say('Thank you!')`),
  '/captcha/unused': visit => contact(recaptcha(visit, 'normal', 'passes'), `say('Thank you, human!')`),
  '/captcha/other-faults': visit =>
    contact(
      recaptcha(visit, 'normal', 'passes'),
      `said.innerHTML = '<p>Please enter your name.</p><p>Please solve the captcha.</p>'`,
    ),
  '/captcha/turnstile': () =>
    contact(
      `<div id="widget" style="width:300px;height:65px"><input type="hidden" name="cf-turnstile-response"></div>`,
      `say('Verification failed: are you human?')`,
    ),
  '/captcha/letters': ({ form }) => `<title>Register</title>${form ? '<p>The captcha was wrong.</p>' : ''}
<form method="post"><img alt="Letters"><label>Letters <input name="captcha"></label><button>Send</button></form>`,
  '/captcha/in-frame': ({ elsewhere }) =>
    `<title>Contact</title><iframe src="${elsewhere}/captcha/puzzle-after-2500" width="800" height="500"></iframe>`,

  '/sign-in': ({ form }) => {
    const password = form?.get('password');
    if (password === 'right-secret') return account;
    // The message is spread over several elements with the typed password in its middle: "wrong"
    // gives `Error: the password wrong is "incorrect".`
    return signInPage(form ? `<p><b>Error:</b> the password <i>${password}</i> is "incorrect".</p>` : '');
  },
  '/sign-in/by-script': () => signInByScript('/answer/refuses'),
  '/sign-in/slow': () => signInByScript('/answer/refuses-after-1200'),
  '/sign-in/broken': () => signInByScript('/answer/breaks'),
  '/sign-in/second-time': () => signInByScript('/answer/second-time', `document.title = 'Welcome'`),
  '/sign-in/in-frame': ({ elsewhere }) =>
    `<title>Shop</title><iframe src="${elsewhere}/sign-in/by-script" width="800" height="300"></iframe>`,

  '/answer/refuses': () => ({ status: 401, body: '' }),
  '/answer/breaks': () => ({ status: 500, body: '' }),
  '/answer/second-time': ({ form }) => ({ status: form?.get('user') === 'ada' ? 200 : 401, body: '' }),

  '/recaptcha/api2/anchor': () =>
    `<button onclick="parent.postMessage('ticked', '*')">I am not a robot</button>`,
  '/recaptcha/api2/bframe': () => '<p>Select all pictures with boats</p>',
};

async function answer(request: IncomingMessage, response: ServerResponse, port: number): Promise<void> {
  const { pathname } = new URL(request.url!, 'http://site');
  // A form sent without fields still gives an object, so pages can tell it from a page merely
  // opened.
  const form = request.method === 'POST' ? new URLSearchParams(await text(request)) : undefined;
  // "/answer/refuses-after-1200" gives "1200" here and is looked up as "/answer/refuses"; without
  // the ending, nothing is waited for.
  const [, milliseconds] = /-after-(\d+)$/.exec(pathname) ?? [];
  if (milliseconds) await new Promise(resolve => setTimeout(resolve, Number(milliseconds)));
  const page = PAGES[pathname.replace(/-after-\d+$/, '')];
  const cookie = request.headers.cookie ?? '';
  // Another host name makes another origin, though the same server answers. A page already opened
  // under localhost gets frames of its own origin. Paths without an entry, such as the scripts of
  // the challenge, end as an empty 404.
  const reply = page?.({ form, cookie, elsewhere: `http://localhost:${port}` }) ?? { status: 404, body: '' };
  const { status, body } = typeof reply === 'string' ? { status: 200, body: reply } : reply;
  // An empty body stays empty, without even a doctype.
  response
    .writeHead(status, { 'content-type': 'text/html; charset=utf-8' })
    .end(body && `<!doctype html>${body}`);
}

/**
 * The caller has to call `close`, or the server goes on listening.
 */
export async function startTestPages(): Promise<{ url: string; close: () => void }> {
  const server = createServer((request, response) => {
    void answer(request, response, (server.address() as AddressInfo).port);
  });
  // Port 0 lets the system pick a free one, which can be read only once the server listens. No
  // host is given, as pages are fetched by address and by name.
  await new Promise<void>(resolve => server.listen(0, resolve));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    // Closing alone only refuses new connections; those that a browser keeps open would hold the
    // server up.
    close: () => void server.close().closeAllConnections(),
  };
}
