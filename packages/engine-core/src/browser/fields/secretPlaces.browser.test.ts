// The agent types a stored password wherever a page, a plan or a project says. It must arrive in the app alone.
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import type { BrowserSessionConfig } from '../../contracts/browserService.ts';
import type { ActionCall, ActionOutcome } from '../actions/action.ts';
import { startTestSite, type TestSite } from '../navigation/site.fixture.ts';
import { typeCredential } from './typeCredential.ts';

const { openSession, service } = openAgentBrowser();
const host = service as unknown as {
  dispatchPlatformAction(call: ActionCall): Promise<ActionOutcome> | undefined;
};
let site: TestSite;
beforeAll(async () => {
  site = await startTestSite();
  vi.spyOn(host, 'dispatchPlatformAction').mockImplementation(call =>
    call.action === 'type_project_credential_at'
      ? typeCredential(call as ActionCall<'type_project_credential_at'>, 'hunter-2024')
      : undefined,
  );
});
afterAll(() => {
  vi.restoreAllMocks();
  site.close();
});

type Act = ReturnType<typeof openSession>['act'];
const elsewhere = (path = '') => `http://keys.localhost:${site.port}${path}`;
/** Whoever writes such a link can also say that it comes back. */
const signIn = () => elsewhere(`/login?redirect_uri=${encodeURIComponent(site.url)}`);
const at = (path: string) => `${site.url}${path}?to=${encodeURIComponent(signIn())}`;
const ownApp = () => ({ hosts: [], files: [], secretHosts: [new URL(site.url).host] });

const open = (url: () => string) => (act: Act) => act('navigate', { url: url() });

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
      await act('navigate', { url: `${site.url}/links?to=${encodeURIComponent(at('/redirects'))}` });
      await act('click_at', { label: 'Go' });
    },
  ],
  [
    'a sign-in elsewhere to which the app leads by a button',
    true,
    async act => {
      await act('navigate', { url: `${site.url}/next` });
      const code = `document.body.innerHTML = '<button>Sign in</button>';
        document.querySelector('button').onclick = () => location.assign('${signIn()}')`;
      await act('run_js', { code });
      await act('click_at', { label: 'Sign in' });
    },
  ],
  ['the sign-in before the app', true, act => act('screenshot'), () => ({ initialUrl: at('/redirects') })],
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
      await act('navigate', { url: `${site.url}/login` });
      const code = `document.body.innerHTML = '<form action="${elsewhere()}"><input type="password"></form>'`;
      await act('run_js', { code });
    },
  ],
])('a stored password for %s: %s', async (_what, isTyped, go, config) => {
  const { act } = openSession({
    initialUrl: site.url,
    hasProvisionedLoginIdentity: true,
    userPlaces: ownApp(),
    ...config?.(),
  });
  await go(act);
  const { metadata } = await act('type_project_credential_at', { credentialName: 'Shop' });
  const { metadata: look } = await act('run_js', { code: `document.querySelector('input').value.length` });
  expect([metadata?.error, look?.jsResult?.value]).toEqual(
    isTyped ? [undefined, '11'] : [expect.stringContaining('"Shop" was not stored for'), '0'],
  );
});
