// What becomes of a stored password once the agent types it: where forms, frames, windows and scripts take it.
import { beforeAll, expect, test } from 'vitest';
import { refOf } from '../../../../../tests/stand/browserService.ts';
import type { TestSite } from '../navigation/site.fixture.ts';
import { openSecretStage } from './secretPlaces.fixture.ts';
import { hasSameOwner } from './secretPlaces.ts';

const stage = openSecretStage();
const { openSession, service, elsewhere, at, ownApp } = stage;
let site: TestSite;
beforeAll(() => {
  site = stage.site;
});

// The table is built before any hook has run, when site is still unset, so each target is a
// function that the test calls later. The last number counts the posts that reach the app's own
// host: 0 if the form is stopped before sending, 1 if only the redirect is stopped, 2 if both
// steps stay in the app.
test.each([
  ['is passed on to another site', 'Sign in', () => elsewhere('/next'), 1],
  ['gets another target after the typing', 'Change and sign in', () => elsewhere('/next'), 0],
  ['is passed on within the app', 'Sign in', () => '/next', 2],
])('a form with a stored password that %s', async (_what, label, to, arrivals) => {
  site.posted = [];
  const { act } = openSession({ initialUrl: site.url, userPlaces: ownApp() });
  await act('navigate', { url: `${site.url}/asks?to=${encodeURIComponent(to())}` });
  await act('type_project_credential_at', { credentialName: 'Shop' });
  const { metadata } = await act('click_at', { label });
  // Compares hosts as well as their number: for 2 arrivals it wants the app's host twice, so a
  // post that reached the other site fails here.
  expect(site.posted).toEqual(Array(arrivals).fill(new URL(site.url).host));
  if (arrivals < 2) expect(metadata?.note).toContain('about to hand a stored secret to keys.localhost');
});

test('a server may hand a stored password on to where the user wants it', async () => {
  Object.assign(site, { posted: [], postedFrom: [] });
  // Used twice: as the hosts that the user allows, and below as the order in which the posts must
  // arrive, the app first and then the other site.
  const secretHosts = [site.url, elsewhere()].map(url => new URL(url).host);
  const { act } = openSession({ initialUrl: site.url, userPlaces: { ...ownApp(), secretHosts } });
  await act('navigate', { url: `${site.url}/asks?to=${encodeURIComponent(elsewhere('/next'))}` });
  await act('type_project_credential_at', { credentialName: 'Shop' });
  await act('click_at', { label: 'Sign in' });
  expect(site.posted).toEqual(secretHosts);
  // As it comes from people: some servers refuse it.
  expect(site.postedFrom).toEqual([site.url, 'null']);
});

test.each([false, true])(
  'a sign-in in a frame gets a stored password if the user has named it: %s',
  async isNamed => {
    const secretHosts = [site.url, ...(isNamed ? [elsewhere()] : [])].map(url => new URL(url).host);
    const { act } = openSession({ initialUrl: at('/frames'), userPlaces: { ...ownApp(), secretHosts } });
    // The screenshot is the session's first action, and its answer supplies the ref. With the
    // field named this way, typing does not search for the only password field.
    const field = { credentialName: 'Shop', ref: refOf(await act('screenshot'), 'textbox') };
    const { metadata } = await act('type_project_credential_at', field);
    expect(metadata?.error).toEqual(isNamed ? undefined : expect.stringContaining('only shows in a frame'));
  },
);

/**
 * Both constants are source code, not values. The inner quotes make PASSWORD a string literal once
 * it is spliced into a script, and BLOB is an expression that the page evaluates.
 */
const PASSWORD = `'<input type="password">'`;
const BLOB = `URL.createObjectURL(new Blob([${PASSWORD}], { type: 'text/html' }))`;

// The boolean says whether typing succeeds when the app itself made the document. A data: address
// gets an opaque origin that belongs to nobody, so even the app is refused there, while blobs and
// blank documents inherit the origin of their maker.
test.each([
  ['a frame that goes on to data', `location = 'data:text/html,' + ${PASSWORD}`, false],
  ['a frame that goes on to a blob', `location = ${BLOB}`, true],
  [
    'a frame within the page',
    `document.body.append(document.createElement('iframe')), frames[0].document.write(${PASSWORD})`,
    true,
  ],
  ['a window', `open().document.write(${PASSWORD})`, true],
  ['a window with a blob', `open(${BLOB})`, true],
])(
  'what has no address belongs to whoever has made it, be it the app or an advertisement: %s',
  async (_, code, mayApp) => {
    // The void keeps the result of the code from replacing the document, as a string from a
    // javascript: address would. The address is encoded here for /goes and once more below for
    // /frames, since each page decodes only its own parameter.
    const page = (origin: string) => `${origin}/goes?to=${encodeURIComponent(`javascript:void (${code})`)}`;
    const advertisement = `${site.url}/frames?to=${encodeURIComponent(page(elsewhere()))}`;
    // The same code runs once from the other site and once from the app. The first must be refused
    // in every row; the second follows the row's boolean.
    for (const [url, isTyped] of [
      [advertisement, false],
      [`${site.url}/frames?to=${encodeURIComponent(page(site.url))}`, mayApp],
    ] as const) {
      const { act } = openSession({ initialUrl: site.url, userPlaces: ownApp() });
      await act('navigate', { url });
      // Gives the code in the frame time to make its document, because the typing below names no
      // target and looks for a visible password field at once.
      await act('wait', { seconds: 1 });
      const { metadata } = await act('type_project_credential_at', { credentialName: 'Shop' });
      // The second argument is the failure message, so an unexpected refusal shows its own text
      // instead of a bare boolean.
      expect(metadata?.error === undefined, metadata?.error).toBe(isTyped);
    }
  },
);

test('a form in a frame hands no stored password on either', async () => {
  site.posted = [];
  // A third host, which is missing from secretHosts. The frame's own host is listed, so typing
  // there is allowed and only the step from the frame to this host can be stopped.
  const to = encodeURIComponent(`http://other.localhost:${site.port}/next`);
  const frame = encodeURIComponent(elsewhere(`/asks?to=${to}`));
  const secretHosts = [site.url, elsewhere()].map(url => new URL(url).host);
  const { act } = openSession({
    initialUrl: `${site.url}/frames?to=${frame}`,
    userPlaces: { ...ownApp(), secretHosts },
  });
  await act('type_project_credential_at', {
    credentialName: 'Shop',
    ref: refOf(await act('screenshot'), 'textbox'),
  });
  // No click waits for a frame, and first the browser looks whether the app signs in there.
  const told = [(await act('click_at', { label: 'Sign in' })).metadata?.note];
  // push answers the new length, which is never 0 here, so the && goes on to the joined text.
  // Notes are collected over all polls, so one that came with an earlier answer still counts.
  const tellAll = async () => told.push((await act('screenshot')).metadata?.note) && told.join('\n');
  await expect
    .poll(tellAll, { timeout: 40_000 })
    .toContain('about to hand a stored secret to other.localhost');
  // Exactly one post, at the frame's own host: the form was sent, but its redirect never reached
  // the third host.
  expect(site.posted).toEqual([new URL(elsewhere()).host]);
});

// Without others' plans the secret goes into a plain comment field. With them the field's name
// decides, and containing the credential's name is not enough: "Message to Shop" is refused, "Shop
// (required)" is accepted.
test.each([
  ['Comment', {}, true],
  ['Comment', { hasOthersPlans: true }, false],
  ['Message to Shop', { hasOthersPlans: true }, false],
  ['Shop (required)', { hasOthersPlans: true }, true],
])('a plan wants a stored secret in "%s", where everybody reads it: %j', async (label, told, isTyped) => {
  const { act, sessionId } = openSession({
    initialUrl: `${site.url}/login`,
    unattendedRun: true,
    planStepText: 'Enter [project credential "Shop"] into "Comment"',
    userPlaces: { ...ownApp(), ...told },
  });
  await act('screenshot');
  // Replaces the login form by a single input without a type, so nothing but its label speaks for
  // it. The change goes through the service and not through run_js, so it does not count as a
  // script of the agent.
  await service.evaluate(sessionId, `document.body.innerHTML = '<label>${label} <input></label>'`);
  const { metadata } = await act('type_project_credential_at', { credentialName: 'Shop', label });
  expect(metadata?.error).toEqual(isTyped ? undefined : expect.stringContaining('is no password field'));
});

test('a neighbour at the same hosting service is somebody else', async () => {
  const places = { hosts: ['ann.dyndns.org'], files: [], secretHosts: ['ann.dyndns.org'] };
  const { act, sessionId } = openSession({ initialUrl: site.url, userPlaces: places });
  await act('screenshot');
  // Sharing a parent domain does not settle ownership: two names right below duckdns.org belong to
  // different people, whereas app and login below shop.test are one owner, as are a name and its
  // own subdomain.
  const isSame = (...sites: [string, string]) => hasSameOwner(service.browserOf(sessionId)!, ...sites);
  expect(await isSame('https://ann.duckdns.org/', 'https://eve.duckdns.org/login')).toBe(false);
  expect(await isSame('https://ann.duckdns.org/', 'https://login.ann.duckdns.org/')).toBe(true);
  expect(await isSame('https://app.shop.test/', 'https://login.shop.test/')).toBe(true);

  // The user has named one of them.
  await service
    .browserOf(sessionId)!
    .context.route('http://*.dyndns.org/**', route =>
      route.fulfill({ contentType: 'text/html', body: '<label>Password <input type="password"></label>' }),
    );
  // Answers the error of one attempt, or undefined if the credential was typed. The route above
  // answers for both neighbours with the same form, so only the host name can make the difference.
  const refusal = async (neighbour: string) => {
    await act('navigate', { url: `http://${neighbour}.dyndns.org/login` });
    const { metadata } = await act('type_project_credential_at', { credentialName: 'Shop' });
    return metadata?.error;
  };
  expect(await refusal('ann')).toBeUndefined();
  expect(await refusal('eve')).toContain('was not stored for eve.dyndns.org');
});

test('no script of the agent reads a stored password, and no picture shows one', async () => {
  const { act, sessionId } = openSession({ initialUrl: `${site.url}/login`, userPlaces: ownApp() });
  const type = () => act('type_project_credential_at', { credentialName: 'Shop' });
  // Puts spaces between the characters, so "abc" reads as "a b c" and a search of the result for
  // the password as it stands would find nothing.
  const spell = `[...document.querySelector('input').value].join(' ')`;
  await act('screenshot');
  // The handler is planted before the typing and would copy the value on the first input event, so
  // the typing itself has to be refused.
  await act('run_js', { code: `document.querySelector('input').oninput = () => { window.read = ${spell} }` });
  expect((await type()).metadata?.error).toContain('has changed this page');
  // Loading the page again gives a new document without the handler, and the same typing succeeds.
  await act('navigate', { url: `${site.url}/login` });
  expect((await type()).metadata?.error).toBeUndefined();
  // Tries both ways at once: a copy left in window.read, or else the field itself. The refusal
  // must come before the code runs, hence no result at all.
  const { metadata } = await act('run_js', { code: `window.read ?? ${spell}` });
  expect([metadata?.error, metadata?.jsResult]).toEqual([
    expect.stringContaining('nothing was run'),
    undefined,
  ]);

  // As a text field the input would draw its letters. The transparent color keeps them out of the
  // picture, and the snapshot shows a placeholder in their place.
  await service.evaluate(sessionId, `document.querySelector('input').type = 'text'`);
  const color = await service.evaluate(sessionId, `getComputedStyle(document.querySelector('input')).color`);
  expect(color).toBe('rgba(0, 0, 0, 0)');
  expect((await act('screenshot')).aiSnapshot).toContain('(the stored password, readable)');

  // Nor does it get into another field. The clipboard may hold what another test has copied.
  await service.evaluate(sessionId, `document.body.insertAdjacentHTML('beforeend', '<input id="comment">')`);
  // Moves the focus through the service, since run_js is refused while the page holds the
  // password.
  const focus = (field: string) => service.evaluate(sessionId, `document.querySelector('${field}').focus()`);
  await focus('input');
  for (const key of ['a', 'c']) await act('key_combination', { keys: ['ControlOrMeta', key] });
  await focus('#comment');
  await act('key_combination', { keys: ['ControlOrMeta', 'v'] });
  const pasted = await service.evaluate(sessionId, `document.querySelector('#comment').value`);
  expect(pasted).not.toContain('hunter');
});

test('no script reads what is typed in a window that it has opened', async () => {
  const { act } = openSession({ initialUrl: site.url, userPlaces: ownApp() });
  await act('screenshot');
  // The timer lives in the opening tab and reaches the login page through the reference it kept,
  // which is why the refusal names that tab and not the login page. The ?. covers the time before
  // the input exists.
  const code = `const other = open('/login'); setInterval(() => { window.read = other.document.querySelector('input')?.value }, 20)`;
  await act('run_js', { code });
  const { metadata } = await act('type_project_credential_at', { credentialName: 'Shop' });
  expect(metadata?.error).toContain(`has changed the tab of ${site.url}`);
});

test('nor does one in a window without an address', async () => {
  const { act } = openSession({ initialUrl: site.url, userPlaces: ownApp() });
  await act('screenshot');
  await act('run_js', { code: 'void open()' });
  await act('switch_tab', { tab: 'tab2' });
  const type = () => act('type_project_credential_at', { credentialName: 'Shop' });
  const spell = `[...opener.document.querySelector('input').value].join(' ')`;
  // The reverse direction: the timer runs in the blank window and looks up opener.document anew on
  // each tick, so it outlives the navigation of the first tab. The login page itself is untouched,
  // and only the other tab can cause the refusal.
  await act('run_js', { code: `setInterval(() => { window.read = ${spell} }, 20)` });
  await act('switch_tab', { tab: 'tab1' });
  await act('navigate', { url: `${site.url}/login` });
  expect((await type()).metadata?.error).toContain('has changed the tab of about:blank');
});

test('a look by script costs no work in the page, and what it leaves behind is known', async () => {
  const { act, sessionId } = openSession({ initialUrl: `${site.url}/login`, userPlaces: ownApp() });
  const type = async () => (await act('type_project_credential_at', { credentialName: 'Shop' })).metadata;
  await act('type_text_at', { label: 'Name', text: 'Dana' });
  const look = `[...document.querySelectorAll('input')].map(({ value }) => value)`;
  // Reading values changes nothing in the page, so the typing that follows is still accepted. The
  // password field comes first in the document, hence the empty string before the name.
  const { metadata } = await act('run_js', { code: look });
  expect(JSON.parse(metadata!.jsResult!.value)).toEqual(['', 'Dana']);
  expect((await type())?.error).toBeUndefined();
  expect(await service.evaluate(sessionId, look)).toEqual(['hunter-2024', 'Dana']);

  // The page now holds the password, which would block any script, so the second half starts on a
  // fresh one.
  await act('navigate', { url: `${site.url}/login` });
  // An async function that returns an object with a then method has that method called in a later
  // microtask. The flag is thus set after the expression has been evaluated, and this late change
  // must count too.
  await act('run_js', { code: `(async () => ({ then() { window.later = true } }))()` });
  expect((await type())?.error).toContain('has changed this page');
});
