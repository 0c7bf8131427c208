// The agent types a stored password wherever a page, a plan or a project says. It must arrive in the app alone.
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { BrowserSessionConfig } from '../../contracts/browserService.ts';
import type { TestSite } from '../navigation/site.fixture.ts';
import { openSecretStage } from './secretPlaces.fixture.ts';

/**
 * The stage registers its own hooks here, so its `beforeAll` starts the site before the one below
 * copies it.
 */
const stage = openSecretStage();
const { openSession, service, elsewhere, signIn, at, ownApp } = stage;
let site: TestSite;
beforeAll(() => {
  site = stage.site;
});

beforeEach(() => {
  // A leftover would carry the sign-in of one case into the next. `shortened` is not cleared here,
  // so a case that needs it sets it.
  site.signsInAt = '';
});

type Act = ReturnType<typeof openSession>['act'];

/**
 * Takes a function because the table is built before any hook runs, when `site` has no value yet.
 */
const open = (url: () => string) => (act: Act) => act('navigate', { url: url() });

// Each row holds a name, whether the password must arrive, the way to the field, and perhaps a
// config. That is a function too, as it needs the running site and may prepare it before the
// session opens.
test.each<[string, boolean, (act: Act) => Promise<unknown>, (() => Partial<BrowserSessionConfig>)?]>([
  ['the app’s own sign-in', true, open(() => `${site.url}/login`)],
  [
    'a sign-in elsewhere, behind a link of a page',
    false,
    async act => {
      await act('navigate', { url: at('/links') });
      await act('click_at', { label: 'Go' });
    },
  ],
  [
    'the same behind a link that the app passes on',
    false,
    async act => {
      // The link's own target is an address of the app, and only the `to` inside that one names
      // the other host. Each layer is encoded once more, so that the inner query stays one value.
      await act('navigate', { url: `${site.url}/links?to=${encodeURIComponent(at('/redirects'))}` });
      await act('click_at', { label: 'Go' });
    },
  ],
  [
    'a sign-in elsewhere, to which a link sends the app’s own sign-in page',
    false,
    async act => {
      await act('navigate', { url: `${site.url}/links?to=${encodeURIComponent(at('/sign-in'))}` });
      await act('click_at', { label: 'Go' });
    },
  ],
  [
    'a sign-in elsewhere, behind a link that the app has shortened',
    false,
    async act => {
      site.shortened = signIn();
      await act('navigate', { url: `${site.url}/links?to=/r/4711` });
      await act('click_at', { label: 'Go' });
    },
  ],
  [
    'what a user of the app calls their website',
    false,
    async act => {
      site.shortened = signIn();
      await act('navigate', { url: `${site.url}/users/eve/website` });
    },
  ],
  [
    'the sign-in before a page of the app that is linked',
    true,
    async act => {
      // The short link and the app's own sign-in get the same address, so the address alone cannot
      // decide the case. The second question mark needs no encoding: `to` is `/account?tab=2`.
      site.shortened = site.signsInAt = signIn();
      await act('navigate', { url: `${site.url}/links?to=/account?tab=2` });
      await act('click_at', { label: 'Go' });
    },
  ],
  [
    'a sign-in elsewhere to which the app leads by a button',
    true,
    async act => {
      site.signsInAt = signIn();
      await act('navigate', { url: `${site.url}/login` });
      await act('click_at', { label: 'Continue with Keys' });
    },
  ],
  [
    'a sign-in elsewhere to which a button leads because the page’s address says so',
    false,
    async act => {
      // Unlike in the case above, `signsInAt` is not set: the sign-in stands only in the query,
      // which whoever writes a link can choose. So the same click must end in a refusal.
      await act('navigate', { url: at('/login') });
      await act('click_at', { label: 'Continue with Keys' });
    },
  ],
  [
    'a sign-in behind a button of another site, which somebody’s plan names',
    false,
    async act => {
      // The config below adds the site with the button to `hosts`, while `secretHosts` still names
      // the app alone. Being in `hosts` must not be enough for a password, neither there nor where
      // the button leads.
      const other = `http://login.localhost:${site.port}/login?redirect_uri=${encodeURIComponent(site.url)}`;
      await act('navigate', { url: elsewhere(`/buttons?to=${encodeURIComponent(other)}`) });
      await act('click_at', { label: 'Sign in' });
    },
    () => ({ userPlaces: { ...ownApp(), hosts: [new URL(elsewhere()).host] } }),
  ],
  [
    'a second sign-in, to which the first one leads',
    true,
    async act => {
      site.signsInAt = `http://login.localhost:${site.port}/buttons?to=${encodeURIComponent(signIn())}`;
      await act('navigate', { url: `${site.url}/login` });
      await act('click_at', { label: 'Continue with Keys' });
      await act('click_at', { label: 'Sign in' });
    },
  ],
  [
    'a sign-in elsewhere that is linked on the app’s own sign-in page',
    true,
    async act => {
      site.signsInAt = signIn();
      await act('click_at', { label: 'Log in' });
      await act('click_at', { label: 'Go' });
    },
    () => ({ initialUrl: `${site.url}/begins` }),
  ],
  [
    'a sign-in elsewhere, behind what users have written on the app’s first page',
    false,
    async act => {
      site.shortened = signIn();
      await act('click_at', { label: 'Sign in' });
    },
    () => ({ initialUrl: `${site.url}/posts` }),
  ],
  [
    'a link that the agent opens by the keyboard',
    false,
    async act => {
      // Tab has to reach the link first, so that Enter follows it without a click.
      await act('navigate', { url: at('/links') });
      await act('key_combination', { keys: ['Tab'] });
      await act('key_combination', { keys: ['Enter'] });
    },
  ],
  [
    'a button in a link',
    false,
    async act => {
      await act('navigate', { url: at('/links') });
      await act('click_at', { label: 'Sign in' });
    },
  ],
  [
    'a form that anybody may have written',
    false,
    async act => {
      await act('navigate', { url: at('/forms') });
      await act('click_at', { label: 'Go' });
    },
  ],
  [
    'the same, sent by Enter',
    false,
    async act => {
      await act('navigate', { url: at('/forms') });
      await act('type_text_at', { label: 'Search', text: 'lamp', pressEnter: true });
    },
  ],
  [
    'a button in an advertisement',
    false,
    async act => {
      // The button stands in a frame of the app's page but comes from the other host, so the page
      // around it must not vouch for where it leads.
      const advertisement = elsewhere(`/buttons?to=${encodeURIComponent(signIn())}`);
      await act('navigate', { url: `${site.url}/frames?to=${encodeURIComponent(advertisement)}` });
      await act('click_at', { label: 'Sign in' });
    },
  ],
  [
    'a link that the agent follows once more through the history',
    false,
    async act => {
      await act('navigate', { url: at('/links') });
      await act('click_at', { label: 'Go' });
      await act('go_back');
      await act('go_forward');
    },
  ],
  [
    'a window that the agent opens by a script',
    false,
    async act => {
      await act('navigate', { url: at('/links') });
      await act('run_js', { code: `window.open('${signIn()}')` });
    },
  ],
  [
    'the app’s own sign-in, after somebody’s link to the same place',
    true,
    async act => {
      // The link comes first and must not spoil the address for good: the app then leads to the
      // same place from `/account`, and that counts.
      site.shortened = site.signsInAt = signIn();
      await act('navigate', { url: at('/links') });
      await act('click_at', { label: 'Go' });
      await act('navigate', { url: `${site.url}/account` });
    },
  ],
  [
    'the sign-in before the app',
    true,
    act => act('screenshot'),
    () => {
      site.shortened = signIn();
      return { initialUrl: `${site.url}/account` };
    },
  ],
  [
    'the app’s own sign-in, at which a plan begins',
    true,
    act => act('screenshot'),
    () => {
      // The session begins on the other host, so it is `entrances` that names the app which leads
      // to this sign-in.
      site.signsInAt = signIn();
      return { initialUrl: signIn(), userPlaces: { ...ownApp(), entrances: [site.url] } };
    },
  ],
  [
    'a sign-in elsewhere that somebody else has added to the project’s address',
    false,
    act => act('screenshot'),
    () => ({ initialUrl: at('/redirects') }),
  ],
  [
    'what somebody else has made the project’s address',
    false,
    act => act('screenshot'),
    () => ({ initialUrl: elsewhere('/login') }),
  ],
  [
    'another site that the user has named',
    true,
    act => act('screenshot'),
    () => ({
      initialUrl: elsewhere('/login'),
      userPlaces: { ...ownApp(), secretHosts: [new URL(elsewhere()).host] },
    }),
  ],
  [
    'a form of the app that goes elsewhere',
    false,
    async act => {
      // The page is the app's own. What must stop the password is the form's target, which
      // `refuseSecret` checks through the field's `sendsTo`.
      await act('navigate', { url: `${site.url}/sends?to=${elsewhere()}` });
    },
  ],
])('a stored password for %s: %s', async (_what, isTyped, go, config) => {
  // The spread replaces whole values: a row that gives `userPlaces` must repeat `ownApp()`, or the
  // app's host is no longer in `secretHosts`.
  const { act, sessionId } = openSession({
    initialUrl: site.url,
    hasProvisionedLoginIdentity: true,
    userPlaces: ownApp(),
    ...config?.(),
  });
  await go(act);
  const { metadata } = await act('type_project_credential_at', { credentialName: 'Shop' });
  // Read from the page itself, so that a refusal after a few typed characters would show.
  // `hunter-2024` has 11 characters.
  const length = await service.evaluate(sessionId, `document.querySelector('input').value.length`);
  expect([metadata?.error, length]).toEqual(
    isTyped ? [undefined, 11] : [expect.stringContaining('"Shop" was not stored for'), 0],
  );
});

test.each([
  ['a page of the app', () => `${site.url}/r/4711`],
  ['another site', () => `http://login.localhost:${site.port}/r/4711`],
])(
  'a sign-in that was reached from what others have written, before that was known: %s',
  async (_what, begin) => {
    site.shortened = signIn();
    const config = {
      ...{ model: 'test:model', screenWidth: 1280, screenHeight: 720 },
      ...{ initialUrl: begin(), hasProvisionedLoginIdentity: true },
    };
    // Called for the id alone: the config goes with each `invoke`, so it can differ between the
    // two calls.
    const { sessionId } = openSession();
    await service.invoke({ sessionId, action: 'screenshot', args: {}, config });
    // Only now does the config name the app, when the page is already open. The way taken before
    // must still count against the sign-in.
    const { metadata } = await service.invoke({
      ...{ sessionId, action: 'type_project_credential_at', args: { credentialName: 'Shop' } },
      config: { ...config, userPlaces: { ...ownApp(), entrances: [site.url] } },
    });
    expect(metadata?.error).toContain('"Shop" was not stored for');
  },
);

test('whoever listens to the diagnostics hears no password, not even of a form that puts it into the address', async () => {
  const told = vi.spyOn(service.sink, 'emit');
  const { act, sessionId } = openSession({ initialUrl: site.url, userPlaces: ownApp() });
  await act('navigate', { url: `${site.url}/next` });
  const form = '<form><input type="password" name="pw"><button>Send</button></form>';
  // A form without `method` and `action` sends its fields by GET to its own page, so the password
  // ends up in the query as `pw=hunter-2024`.
  await service.evaluate(sessionId, `document.body.innerHTML = '${form}'`);
  await act('type_project_credential_at', { credentialName: 'Shop' });
  await act('click_at', { label: 'Send' });
  await act('run_js', { code: '"hunter-2024".length' });
  // Proves that the password did reach the address; otherwise the last check could pass with
  // nothing to hide.
  expect(service.browserOf(sessionId)!.page.url()).toContain('hunter-2024');
  const log = JSON.stringify(told.mock.calls);
  // The script above holds the password too, so its call must be reported, but without that text.
  expect(log).toContain('"run_js"');
  expect(log).not.toContain('hunter-2024');
  told.mockRestore();
});
