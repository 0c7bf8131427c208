// Apps send people to sign in by many ways. An agent that has an account gets in by each of them, and only by those.
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import { createServer as createHttpsServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import type { BrowserActionRequest } from '../../contracts/browserService.ts';
import type { ActionCall, ActionOutcome } from '../actions/action.ts';
import { typeCredential } from '../fields/typeCredential.ts';
import { makeCertificate } from './certificate.fixture.ts';

const { openSession, service } = openAgentBrowser();
/**
 * The cast names the one method that beforeAll replaces, so that the spy can be typed.
 */
const host = service as unknown as {
  dispatchPlatformAction(call: ActionCall): Promise<ActionOutcome> | undefined;
};
const LOGIN = 'dana@shop.test';
/**
 * Form encoding leaves these characters as they are, so the servers can find the password in a
 * body by plain search.
 */
const PASSWORD = 'hunter-2024';

/**
 * Both ports are 0 until beforeAll has run, so addresses may be built only after that.
 */
let port = 0;
let securePort = 0;
/** Each name is a site of its own. */
const at = (site: string, path = '/') =>
  site === 'own-certificate'
    ? `https://${site}.localhost:${securePort}${path}`
    : `http://${site}.localhost:${port}${path}`;
/** It is another one each time. */
const keys = (path = '/login') => at('keys', `${path}?state=${Math.random()}`);

/**
 * It has no form of its own: some sites wrap it in one, others give its button a script or leave
 * it bare.
 */
const ASKS_WHO = '<label>E-mail <input type="email" name="email"></label><button>Next</button>';
const form = (content: string, rest: string) =>
  `<h1>Sign in</h1><form method="post" ${rest}>${content}</form>`;
/**
 * By default the form posts to the site that shows it, so the name recorded in "got" is that of
 * the page where the password was typed.
 */
const passwordForm = (rest = 'action="/in"') =>
  form('<input type="password" name="password"><button>Sign in</button>', rest);
/**
 * Forty paragraphs of 29 characters make 1160, above the 1000 up to which the search takes a page
 * with a text field for a sign-in.
 */
const home = (content: string) =>
  `<h1>Lamps</h1>${'<p>We have lamps for every home.</p>'.repeat(40)}${content}`;
/** An app that draws its pages itself, by what stands behind the "#". */
const drawn = (pages: Record<string, string>, first = '') => `<body><script>
  const pages = ${JSON.stringify(pages)};
  const draw = () => { document.body.innerHTML = pages[location.hash] ?? '' };
  addEventListener('hashchange', draw);
  if (!location.hash) location.hash = '${first}';
  draw();
</script>`;

/** Addresses lead on with the HTTP status in front of them, everything else is a page. */
const SITES: Record<string, (search: string) => Record<string, string>> = {
  // Sites are functions because the ports are known only once the servers listen, and because
  // keys() gives a new state for each request.
  keys: () => ({
    '/login': passwordForm(),
    '/app': '302 /login',
    '/auth/who': form(ASKS_WHO, 'action="/home"'),
    '/home': `302 ${at('corp', '/adfs/ls')}`,
  }),
  // The last stop of "two-companies": keys asks for the e-mail, and its "/home" redirects here.
  corp: () => ({ '/adfs/ls': passwordForm() }),
  // Its form works like the others, so a password typed here by mistake is posted and recorded.
  evil: () => ({ '/login': passwordForm(), '/in': 'Thanks' }),
  'asks-first': () => ({
    '/': home('<a href="/login">Log in</a>'),
    '/login': form(ASKS_WHO, 'action="/who"'),
    '/who': `302 ${keys()}`,
  }),
  'behind-hash': () => ({
    '/': drawn(
      { '#/login': `${ASKS_WHO.replace('<button', `<button onclick="location.href = '${keys()}'"`)}` },
      '#/login',
    ),
  }),
  'linked-hash': () => ({
    '/': drawn(
      {
        '#/': home('<a href="#/login">Sign in</a>'),
        '#/login': `<button onclick="location.href = '${keys()}'">Single sign-on</button>`,
      },
      '#/',
    ),
  }),
  'own-path': () => ({
    '/': home('<a href="/anmelden">Anmelden</a>'),
    '/anmelden': `302 ${keys()}`,
  }),
  'own-certificate': () => ({ '/': home('<a href="/login">Log in</a>'), '/login': `302 ${keys()}` }),
  // The sign-in opens as a popup, and the first page stays where it is.
  window: () => ({
    '/': `<button onclick="window.open('/start')">Log in</button>`,
    '/start': `302 ${keys()}`,
  }),
  'in-a-form': () => ({
    '/': `${home('')}<form><input type="email"><input type="password"><button type="button" onclick="location.href = '${keys()}'">Continue with Keys</button></form>`,
  }),
  'posts-nothing': () => ({
    '/': '<form method="post" action="/auth/keys"><button>Log in</button></form>',
    '/auth/keys': `302 ${keys()}`,
  }),
  'own-form': () => ({
    '/': home('<a href="/login">Log in</a>'),
    '/login': `${passwordForm()}<button onclick="setTimeout(() => (location.href = '${keys()}'), 500)">Continue with Keys</button>`,
  }),
  // The label does not speak of signing in, so the link counts only because it stands in the menu.
  menu: () => ({ '/': `<nav><a href="/me">My account</a></nav>${home('')}`, '/me': `302 ${keys()}` }),
  'two-companies': () => ({ '/': home('<a href="/login">Log in</a>'), '/login': `302 ${keys('/auth/who')}` }),
  // The address of the page stays that of the app, so only the frame tells where people sign in.
  framed: () => ({
    '/': home('<a href="/login">Log in</a>'),
    '/login': `<h1>Log in</h1><iframe src="${keys()}"></iframe>`,
  }),
  'over-the-page': () => ({
    '/': `${home('')}<button onclick="this.outerHTML = '<iframe src=${keys()}></iframe>'">Log in</button>`,
  }),
  // The frame is there before anybody presses the button, which sets it apart from the one in
  // "over-the-page".
  advertisement: () => ({ '/': `<button>Log in</button><iframe src="${at('evil', '/login')}"></iframe>` }),
  // The link says nothing of an account. Opening it as a stranger is what reveals the sign-in.
  members: () => ({ '/': `<nav><a href="/orders">Orders</a></nav>${home('')}`, '/orders': `302 ${keys()}` }),
  'app-elsewhere': () => ({ '/': `<nav><a href="${at('keys', '/app')}">Open app</a></nav>${home('')}` }),
  // The menu does lead to this host, but to a page that asks for no sign-in, and the "Log in" link
  // stands outside the menu.
  blog: () => ({
    '/': `<nav><a href="${at('evil', '/blog')}">Our blog</a></nav>${home(`<a href="${at('evil', '/login')}">Log in</a>`)}`,
  }),
  broker: () => ({ '/': home('<a href="/login">Log in</a>'), '/login': `302 ${at('choice', '/auth')}` }),
  // The link to keys works only with its query: without "?session=1" the answer is a plain page,
  // and the search would end there.
  choice: search => ({
    '/auth': `${passwordForm()}<a href="/auth">English</a><a href="/broker/keys/login?session=1">Keys</a>`,
    '/broker/keys/login': search ? `302 ${keys()}` : 'Your session has ended',
  }),
  // "/wiki/login" is named like a sign-in and linked from the real one, yet its text and its link
  // come from a user.
  wiki: () => ({
    '/': home('<a href="/login">Log in</a>'),
    '/login': `${passwordForm()}<a href="/wiki/login">Help</a>`,
    '/wiki/login': `<article>Eve: it has moved <a href="${at('evil', '/login')}">there</a></article>`,
  }),
  'posts-there': () => ({
    '/': home('<a href="/login">Log in</a>'),
    '/login': passwordForm(`action="${keys()}"`),
  }),
  // The server never sees what follows "#", so "/#/login" shows this same page, with the user's
  // link, under an address that looks like a sign-in.
  comments: () => ({
    '/': `<article><a href="${at('evil', '/login')}">Sign in</a> <a href="#/login">Hi</a></article>${ASKS_WHO}`,
  }),
  'same-everywhere': () => {
    // Both addresses share one text, so comparing "/login" with the start page shows that it is no
    // sign-in page.
    const page = home(`<article><a href="${at('evil', '/login')}">Log in</a></article>`);
    return { '/': page, '/login': page };
  },
  'form-in-comment': () => ({
    '/': `${home('')}<form method="post" action="${at('evil', '/login').replace('http://', '/&#9;\\')}"><button>Log in</button></form>`,
  }),
  'never-answers': () => ({ '/start': `302 ${keys()}` }),
  'short-links': () => ({ '/': home(''), '/r/4711': `302 ${at('evil', '/login')}` }),
  'new-window': search => ({
    '/login': passwordForm(`target="_blank" action="/on${search}"`),
    '/on': search ? `307 ${at('evil', '/in')}` : 'Hello',
  }),
};

/** Which sites have got the password. */
const got = new Set<string>();
/**
 * Collects sites that got a form with one empty field, such as "email=". An app could count that
 * as a failed attempt.
 */
const askedWithNothing = new Set<string>();
const respond: RequestListener = async (request, response) => {
  const { pathname, search } = new URL(request.url!, 'http://site');
  // "keys.localhost:4000" gives "keys".
  const [site = ''] = request.headers.host!.split('.');
  let body = '';
  for await (const part of request) body += part;
  if (body.includes(PASSWORD)) got.add(site);
  if (/^\w+=$/.test(body)) askedWithNothing.add(site);
  // The request stays open without an answer, so whoever opens such a page waits until stopped.
  if (site === 'never-answers' && pathname !== '/start') return;
  const answer = SITES[site]?.(search)[pathname] ?? 'Welcome';
  const [, status, location] = /^(30\d) (.*)/.exec(answer) ?? [];
  if (location) response.writeHead(Number(status), { location }).end();
  else response.writeHead(200, { 'content-type': 'text/html' }).end(answer);
};
const server = createServer(respond);
const secureServer = createHttpsServer(makeCertificate(), respond);

beforeAll(async () => {
  // Port 0 lets the system pick a free one. Promise.all keeps the order, so the first port is the
  // one for plain HTTP.
  const ports = [server, secureServer].map(async each => {
    await once(each.listen(0, '127.0.0.1'), 'listening');
    return (each.address() as AddressInfo).port;
  });
  [port = 0, securePort = 0] = await Promise.all(ports);
  // Credential typing runs the real typeCredential with the test password, and other actions get
  // undefined.
  vi.spyOn(host, 'dispatchPlatformAction').mockImplementation(call =>
    call.action === 'type_project_credential_at'
      ? typeCredential(call as ActionCall<'type_project_credential_at'>, PASSWORD)
      : undefined,
  );
});
afterAll(() => {
  vi.restoreAllMocks();
  for (const each of [server, secureServer]) {
    // Requests to "never-answers" are still open, and close() alone would wait for them.
    each.closeAllConnections();
    each.close();
  }
});
beforeEach(() => got.clear());

function openApp(site: string, path = '/') {
  // Only the app's own host is named for secrets, so that the password may go to keys has to be
  // found out by the search. The entrance is the app's root even where the agent begins elsewhere,
  // as at "/r/4711".
  const { act, sessionId } = openSession({
    initialUrl: at(site, path),
    hasProvisionedLoginIdentity: true,
    loginCredentialIdentities: [LOGIN],
    userPlaces: { hosts: [], files: [], secretHosts: [new URL(at(site)).host], entrances: [at(site)] },
  });
  /** "E-mail" is a field, all else a button or a link. */
  const signIn = async (...labels: string[]) => {
    await act('screenshot');
    for (const label of labels) {
      if (label === 'E-mail') await act('type_text_at', { label, text: LOGIN });
      else await act('click_at', { label });
    }
    const { metadata } = await act('type_project_credential_at', { credentialName: 'Shop' });
    // The form is sent even after a refusal, so a password that got into a field all the same
    // would show up in "got".
    await act('click_at', { label: 'Sign in' });
    return metadata?.error;
  };
  return { act, signIn, sessionId };
}

// Each row names the app, the site that has to get the password, and the labels that the agent
// follows to reach it.
test.each([
  ['asks-first', 'keys', ['Log in', 'E-mail', 'Next']],
  ['behind-hash', 'keys', ['E-mail', 'Next']],
  ['linked-hash', 'keys', ['Sign in', 'Single sign-on']],
  ['own-path', 'keys', ['Anmelden']],
  ['own-certificate', 'keys', ['Log in']],
  ['window', 'keys', ['Log in']],
  ['in-a-form', 'keys', ['Continue with Keys']],
  ['posts-nothing', 'keys', ['Log in']],
  ['own-form', 'keys', ['Log in', 'Continue with Keys']],
  ['menu', 'keys', ['My account']],
  ['two-companies', 'corp', ['Log in', 'E-mail', 'Next']],
  ['framed', 'keys', ['Log in']],
  ['over-the-page', 'keys', ['Log in']],
  ['members', 'keys', ['Orders']],
  ['posts-there', 'keys', ['Log in']],
  ['broker', 'keys', ['Log in', 'Keys']],
  ['app-elsewhere', 'keys', ['Open app']],
])('an agent signs in where the app sends it: %s', async (site, signsInAt, labels) => {
  expect(await openApp(site).signIn(...labels)).toBeUndefined();
  // Comparing the whole set also proves that no other site got the password on the way.
  expect([...got]).toEqual([signsInAt]);
  expect([...askedWithNothing]).toEqual([]);
});

test('where the time is too short to find out, the password is typed at the next attempt', async () => {
  const { act } = openApp('own-path');
  const type = async () =>
    (await act('type_project_credential_at', { credentialName: 'Shop' })).metadata?.error;
  const { signInSearch } = service.patience;
  // With 1 ms the search runs out of time. Such a result is forgotten rather than kept as a "no",
  // so the second attempt searches again.
  Object.assign(service.patience, { signInSearch: 1 });
  await act('click_at', { label: 'Anmelden' });
  const refusal = await type();
  // Put back before the expectations, so that a failed one does not leave the short limit to later
  // tests.
  Object.assign(service.patience, { signInSearch });
  expect(refusal).toMatch(/to keys\S* took too long, so nothing was typed.*the user has to say/);
  expect(await type()).toBeUndefined();
});

test('whoever stops an agent during the search goes on with the same page', async () => {
  const { act, sessionId } = openApp('never-answers', '/start');
  await act('screenshot');
  const { page, config } = service.browserOf(sessionId)!;
  const type = { sessionId, config, action: 'type_project_credential_at', args: { credentialName: 'Shop' } };
  const stop = new AbortController();
  // The expectation is attached before the abort, so the rejection never goes unhandled. It has to
  // be the signal's own reason.
  const stopped = expect(service.invoke(type as BrowserActionRequest, stop.signal)).rejects.toBe('enough');
  // Gives the search time to begin; the app's pages leave it waiting.
  await pause(2000);
  stop.abort('enough');
  await stopped;
  await act('screenshot');
  // The page has to be the same object, not a new one at the same address.
  expect(service.browserOf(sessionId)!.page).toBe(page);
});

// The labels lead the agent to the other site. Where there are none, it begins there, or at a page
// that would pass the password on.
test.each([
  ['a comment on the first page', 'comments', '/', ['Sign in']],
  ['a comment on a page that is shown at every address', 'same-everywhere', '/', ['Log in']],
  ['a form in a comment', 'form-in-comment', '/', ['Log in']],
  ['a short link at which an agent begins', 'short-links', '/r/4711', []],
  ['an advertisement', 'advertisement', '/', []],
  ['a site of many authors, which the menu links', 'blog', '/', ['Log in']],
  ['a page of many authors, which the sign-in page links', 'wiki', '/wiki/login', ['there']],
  ['a form that opens a window and is passed on', 'new-window', '/login?next=evil', []],
])('no password goes elsewhere by %s', async (_what, site, path, labels) => {
  await openApp(site, path).signIn(...labels);
  // What the server received decides, whatever error the agent was told.
  expect([...got]).not.toContain('evil');
});
