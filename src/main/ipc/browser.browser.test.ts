/*
 * Tests the browser channels from the dispatcher down to real pages, which come from a demo site
 * or from small servers that the tests start themselves. All tests share one browser service, one
 * secrets store and one temporary data folder, so they keep apart by using session ids of their
 * own. The secrets store is filled along the way, and project "shop" serves several tests. Emitted
 * events pile up in one mock for the whole run, so a check on them takes the last call, starts at
 * a remembered index or searches everything for a secret.
 */
import { generateKeyPairSync } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { BrowserActionName, EnvState } from '@zorvanta/engine-core';
import type { Handlers } from '@zorvanta/shared/channels';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { refOf } from '../../../tests/stand/browserService.ts';
import { DEMO_ACCOUNT, type RunningSite, startSite } from '../../../tests/stand/site/index.ts';
import { TestKeychain } from '../../shell/testKeychain.fixture.ts';
import { AttachmentStorageService } from '../attachmentStorage/attachmentStorageService.ts';
import { fetchRemoteCopy } from '../attachmentStorage/remoteCopies.ts';
import { DesktopPlaywrightService } from '../computerUse/desktopPlaywrightService.ts';
import { SecretsStore } from '../secretsStore.ts';
import { createBrowserHandlers } from './browser.ts';
import { createDispatcher, type Dispatch } from './register.ts';

let site: RunningSite;
let folder: string;
let userData: string;
let browser: DesktopPlaywrightService;
let secrets: SecretsStore;
let dispatch: Dispatch;
/**
 * Receives whatever the service sends to its sink, in all tests. The sign-in test searches it for
 * passwords.
 */
const log: unknown[] = [];
const events = vi.fn();

beforeAll(async () => {
  site = await startSite();
  folder = await mkdtemp(join(tmpdir(), 'desktop-browser-'));
  userData = join(folder, 'user-data');
  const encryption = new TestKeychain();
  secrets = new SecretsStore({ folder: userData, encryption });
  // The sign-in test depends on this entry: it is the real password of the demo account, stored
  // under the name "Ada".
  await secrets.upsertProjectCredential({ projectId: 'shop', name: 'Ada', secret: DEMO_ACCOUNT.password });
  const auth = { getWebApiUrl: () => '', getAuthData: async () => null };
  browser = new DesktopPlaywrightService({
    sink: { emit: event => log.push(event), async flush() {}, destroy() {} },
    secrets,
    encryption,
    attachments: new AttachmentStorageService({ folder: userData, auth }),
    fileAccess: { userData, openStores: [join(userData, 'attachments')] },
    // Goes into the same mock as the events of the handlers, so install messages also count in its
    // list of calls.
    emitBrowserInstallStatus: installing => events('computer-use:browser-install-status', installing),
  });
  dispatch = createDispatcher(createBrowserHandlers(async () => browser, events) as Handlers);
});
afterAll(async () => {
  // When the setup fails halfway, the browser or the site may not exist yet, and the rest must
  // still be tidied up. The folder goes last, because the browser service keeps its data in it.
  await browser?.cleanup();
  await site?.close();
  await rm(folder, { recursive: true, force: true });
});

/**
 * Gives a function that acts in one session, sending the same configuration with each action. Two
 * functions made with the same session id therefore act in the same session. The spread comes
 * after the model, so a test can replace that too.
 */
function agentOf(sessionId: string, config: object = {}) {
  return async (action: BrowserActionName, args: object = {}): Promise<EnvState> => {
    const request = { sessionId, action, args, config: { model: 'test:model', ...config } };
    return (await dispatch('computer-use:invoke', [request])) as EnvState;
  };
}

test('a request gets the key that it names, for the address that the user has given it, and the page never sees it', async () => {
  // Sends back the authorization header that it received. The answer thus shows whether the key
  // arrived, and is also the place where it could leak to the agent.
  const server = createServer((request, response) => response.end(`Sent: ${request.headers.authorization}`));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/orders`;
  await secrets.upsertProjectCredential({ projectId: 'shop', name: 'Orders', secret: 'Bearer 4711-0815' });
  const config = { projectId: 'shop', authorizationCredential: 'Orders', initialUrl: 'about:blank' };
  // The host of an address includes its port, so the permission is for this one server and not for
  // the whole machine.
  const userPlaces = { hosts: [], files: [], secretHosts: [new URL(url).host] };
  const { metadata } = await agentOf('chat:endpoints', { ...config, userPlaces })('http_request', { url });
  // This reaches the same port under another name. The refusal must come from comparing the
  // address with the permitted one, not from a server that cannot be reached.
  const elsewhere = { url: url.replace('127.0.0.1', 'localhost') };
  await expect(agentOf('other', { ...config, userPlaces })('http_request', elsewhere)).rejects.toThrow(
    'not for',
  );
  // Naming the credential is not enough: without a list of permitted hosts, the address that
  // worked above is refused too.
  await expect(agentOf('other', config)('http_request', { url })).rejects.toThrow('not for');
  server.close();
  // Both halves matter. The answer must start as the server wrote it and contain the mark of a
  // hidden key; had no key been sent, it would read "Sent: undefined".
  expect(metadata?.httpResponse?.body).toMatch(/^Sent: .*REDACTED/);
  expect(JSON.stringify(metadata)).not.toContain('4711');
});

test('a site that asks for a password before its first page gets it, and no other site does', async () => {
  // One entry for each request in the order of arrival, with an empty string where no sign-in was
  // sent.
  const asked: string[] = [];
  const server = createServer(({ headers }, response) => {
    asked.push(headers.authorization ?? '');
    const isSignedIn = headers.authorization === `Basic ${btoa('admin:Kettle-71')}`;
    response.writeHead(isSignedIn ? 200 : 401, { 'www-authenticate': 'Basic', 'content-type': 'text/html' });
    // As the error pages of many test servers do.
    const report = `<h1>Error</h1><p>PHP_AUTH_PW: Kettle-71</p><p>HTTP_AUTHORIZATION: ${headers.authorization}</p>`;
    // The page after the sign-in prints the password as it is and once more inside the header, so
    // there are two forms in which it could reach the agent.
    response.end(isSignedIn ? report : '');
  }).listen(0);
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const origin = `http://127.0.0.1:${port}`;
  await secrets.setSiteSignIn('staging', { origin, username: 'admin', password: 'Kettle-71' });
  // Another server of the project, which asks for others
  await secrets.setSiteSignIn('staging', {
    origin: 'http://127.0.0.1:1',
    username: 'ann',
    password: 'other',
  });

  const config = { projectId: 'staging', initialUrl: origin, allowExternalNavigation: true };
  const state = await agentOf('staging', config)('screenshot');
  expect(state).toMatchObject({ url: `${origin}/` });
  expect(asked.at(-1)).toBe(`Basic ${btoa('admin:Kettle-71')}`);
  // Proves that the text of the page was read at all. Otherwise the next check would also pass on
  // an empty snapshot.
  expect(state.aiSnapshot).toContain('PHP_AUTH_PW');
  expect(JSON.stringify(state)).not.toMatch(/Kettle|S2V0dGxl/);
  // Forgets the requests so far, so that the last check sees only those sent to the other name of
  // the same server.
  asked.length = 0;
  // The server answers this with 401, and whether the navigation then counts as failed does not
  // matter here. Only the headers that it received do.
  await agentOf('staging', config)('navigate', { url: `http://localhost:${port}` }).catch(() => {});
  // An empty list would fail as well, so this demands at least one request and no sign-in in any
  // of them.
  expect(new Set(asked)).toEqual(new Set(['']));
  server.close();
});

test('an agent signs in with a stored credential that nobody gets to see, and the next session is signed in', async () => {
  const act = agentOf('signing in');
  // Both lists are held by reference, so whatever is added to them later in the test is searched
  // too when everything is turned into text at the end.
  const seen: unknown[] = [log, events.mock.calls];
  const signIn = async (credentialName: string) => {
    // Starts at the form each time, so a failed attempt leaves nothing behind for the next one.
    // The states from before and after typing are both kept for the search.
    const form = await act('navigate', { url: `${site.url}/sign-in` });
    await act('type_text_at', { ref: refOf(form, 'textbox "E-mail"'), text: DEMO_ACCOUNT.email });
    const args = { projectId: 'shop', credentialName, pressEnter: true };
    const state = await act('type_project_credential_at', args);
    seen.push(form, state);
    return state;
  };

  const unknown = act('type_project_credential_at', { projectId: 'shop', credentialName: 'Bob' });
  await expect(unknown).rejects.toThrow(new Error('Error: Credential not found: Bob'));
  // A seeded credential wins over the stored one of the same name. The first attempt therefore
  // types the outdated secret and stays on the form, and after clearing, the stored password leads
  // to the account page.
  await dispatch('computer-use:seed-credentials', [
    'signing in',
    [{ name: 'Ada', secret: 'outdated-secret' }],
  ]);
  expect((await signIn('Ada')).url).toBe(`${site.url}/sign-in`);
  await dispatch('computer-use:clear-credentials', ['signing in']);
  expect((await signIn('Ada')).url).toBe(`${site.url}/account`);
  expect(JSON.stringify(seen)).not.toMatch(new RegExp(`${DEMO_ACCOUNT.password}|outdated-secret`));

  const storageState = await dispatch('computer-use:get-storage-state', ['signing in']);
  await dispatch('browser-profile:save', [{ projectId: 'shop', storageState }]);
  const stored = await readFile(join(userData, 'browser-profiles', 'shop.json'), 'utf8');
  // The word would be there if the profile lay on disk as plain JSON. Reading it back through the
  // channel must still give exactly what was saved.
  expect(stored).not.toContain('cookies');
  const profile = (await dispatch('browser-profile:get', [{ projectId: 'shop' }])) as { cookies: unknown[] };
  expect(profile).toEqual(storageState);
  // This session never types a password. It reaches the account page only if the cookies from the
  // profile are in place before the navigation.
  const next = agentOf('next', { seedCookies: profile.cookies });
  expect((await next('navigate', { url: `${site.url}/account` })).url).toBe(`${site.url}/account`);
  await dispatch('browser-profile:clear', [{ projectId: 'shop' }]);
  expect(await dispatch('browser-profile:get', [{ projectId: 'shop' }])).toBe(null);
});

test('a page that shows a stored password is read without it, though nobody has typed it there', async () => {
  // Of these five secrets, only the one of Eva is expected to disappear from what the agent reads.
  // The others must stay readable in the text of the page.
  const accounts = {
    ...{ Eva: 'Kettle&7', tester: 'test123', PIN: '123456', 'demo-user': 'demo-user' },
    'User name': 'standard_user',
  };
  for (const [name, secret] of Object.entries(accounts))
    await secrets.upsertProjectCredential({ projectId: 'profile', name, secret });
  // The password appears in the title, in the text, in the address of a link with its "&" written
  // as %26, and in a console message after a click. Searching for its first letters alone covers
  // all these spellings.
  const page = `<title>Kettle&amp;7</title><p>demo-user, your password is Kettle&amp;7.</p><p>A test123 of order 123456 for standard_user</p>
    <input type="password"><a href="/login?pw=Kettle%267">Share</a><button onclick="console.error('Kettle&amp;7')">Log</button>`;
  const server = createServer((_, response) => response.setHeader('content-type', 'text/html').end(page));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const logins = { loginCredentialIdentities: ['standard_user'] };
  const act = agentOf('profile', { projectId: 'profile', initialUrl: url, ...logins });
  const shown = await act('navigate', { url });
  const logged = await act('click_at', { ref: refOf(shown, 'button "Log"') });
  // A second session opens the same page but lists Eva as spelled out. It must see the password in
  // the text, both before and after typing it into the field.
  const config = { projectId: 'profile', initialUrl: url, spelledOutCredentials: ['Eva'] };
  const runOf = agentOf('plan', config);
  const sought = await runOf('navigate', { url });
  await runOf('type_project_credential_at', { projectId: 'profile', credentialName: 'Eva' });
  const typed = await runOf('snapshot', { fullSnapshot: true });
  server.close();
  for (const { aiSnapshot } of [sought, typed])
    expect(aiSnapshot, 'the plan asks for it').toContain('your password is Kettle&7.');
  expect(shown.aiSnapshot).toMatch(
    /demo-user, your password is \(the app shows the project credential Eva here.*A test123 of order 123456 for standard_user/s,
  );
  expect(JSON.stringify([shown, logged])).not.toMatch(/Kettle/);
  // The note about the gray box belongs to the hidden password, so it is expected in the first
  // session and must be missing in the second.
  const box = /gray box in the picture .*credential Eva here/;
  expect(shown.metadata?.note).toMatch(box);
  expect(sought.metadata?.note ?? '', 'the plan asks for it').not.toMatch(box);
});

test('a typed password that is an everyday word is hidden in its field and in the address of its form, and no other "admin" is', async () => {
  await secrets.upsertProjectCredential({ projectId: 'words', name: 'dana', secret: 'admin' });
  // The password equals the user name, the role and later the name of a button, so hiding by value
  // alone would remove too much. In the script, form[1] is the password field, because labels do
  // not count among the controls of a form.
  const page = `<form><label>User <input name="user" value="admin"></label><label>Password <input type="password" name="user[pw]"></label>
    <button type="button" onclick="this.form[1].type = 'text'; console.error(JSON.stringify({ password: this.form[1].value, role: 'admin' }))">Show</button><button>Log in</button></form>
    <p>Role: admin</p><button onclick="this.textContent = 'admin'">Role</button>`;
  const server = createServer((_, response) => response.setHeader('content-type', 'text/html').end(page));
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const act = agentOf('words', { projectId: 'words', initialUrl: url });
  await act('navigate', { url });
  await act('type_project_credential_at', { projectId: 'words', credentialName: 'dana' });
  // The click renames the button to "admin" after the password has been typed. The new name must
  // show up unchanged, both in the snapshot and in the list of changes.
  const { aiSnapshot, changes } = await act('click_at', { label: 'Role', fullSnapshot: true });
  // The field is now an ordinary text field, so the browser no longer masks it with dots. The
  // snapshot must put words in place of the value.
  const readable = await act('click_at', { label: 'Show', fullSnapshot: true });
  // The form names no method, so the browser sends it with GET and the password ends up in the
  // address. The brackets of the field's name arrive there as %5B and %5D.
  const sent = await act('click_at', { label: 'Log in' });
  server.close();
  expect(aiSnapshot).toMatch(/"User" .*: admin\n.*"Password" .*: •+\n.*Role: admin\n.*button "admin"/s);
  expect(changes).toContainEqual(expect.objectContaining({ role: 'button', name: 'admin' }));
  expect(readable.aiSnapshot).toMatch(
    /"User" .*: admin\n.*"Password" .*: \(the stored password, readable\)\n/s,
  );
  expect(readable.metadata?.events?.consoleErrors?.[0]?.text).toMatch(
    /^\{"password":"\(the app shows the project credential dana .*","role":"admin"\}$/,
  );
  expect(sent.url).toMatch(/\?user=admin&user%5Bpw%5D=\(the app shows the project credential dana here/);
});

test('the window gets each frame of a session once, until it stops looking or the session ends', async () => {
  const act = agentOf('filmed');
  await act('navigate', { url: `${site.url}/obstacles/toast` });
  // Counts from an index into all calls, since the mock also holds the events of earlier tests and
  // of other channels.
  const framesSince = (start: number) =>
    events.mock.calls.slice(start).filter(([channel]) => channel === 'screencast:frame');

  await dispatch('screencast:start', ['filmed']);
  // Starting a second time must not make the frames come twice, which the check for distinct
  // frames below would notice.
  await dispatch('screencast:start', ['filmed']);
  expect(events).toHaveBeenLastCalledWith('screencast:started', { sessionId: 'filmed' });
  const start = events.mock.calls.length;
  await act('navigate', { url: `${site.url}/obstacles/table` });
  // Frames arrive on their own time after the navigation, so the test waits for the first one
  // instead of expecting it at once.
  await expect.poll(() => framesSince(start).length).toBeGreaterThan(0);
  const frames = framesSince(start).map(([, frame]) => frame);
  expect(frames[0]).toEqual({
    sessionId: 'filmed',
    data: expect.stringMatching(/^\/9j\//),
    timestamp: expect.any(Number),
  });
  expect(new Set(frames.map(frame => JSON.stringify(frame))).size).toBe(frames.length);

  await dispatch('screencast:stop', ['filmed']);
  expect(events).toHaveBeenLastCalledWith('screencast:stopped', { sessionId: 'filmed' });
  // Taken after the stop, so that neither the navigation nor the end of the session may add a
  // frame from here on.
  const end = events.mock.calls.length;
  await act('navigate', { url: `${site.url}/obstacles/toast` });
  await dispatch('computer-use:cleanup-session', ['filmed']);
  expect(framesSince(end)).toEqual([]);
  // Unlike an action, evaluating an expression opens no session, so the error shows that the
  // session is really gone.
  await expect(dispatch('computer-use:evaluate', ['filmed', '1'])).rejects.toThrow(
    'No session found: filmed',
  );
});

test('agents upload samples and the files of users, but no secrets', async () => {
  const act = agentOf('uploads');
  await act('navigate', { url: `${site.url}/about` });
  // Replaces the page with a single file field, so that the upload has exactly one place to go.
  await dispatch('computer-use:evaluate', ['uploads', `document.body.innerHTML = '<input type="file">'`]);
  const file = join(folder, 'letter.txt');
  await writeFile(file, 'Dear shop');
  // Lies in the same folder as the letter, so the place cannot be the reason why one is accepted
  // and the other refused.
  const secret = join(folder, '.env');
  await writeFile(secret, 'KEY=1');

  const uploaded = await act('upload_file', { filePaths: [file] });
  const [asset] = uploaded.metadata?.storedAssets ?? [];
  expect(asset?.originalName).toBe('letter.txt');
  expect(await readFile(asset!.storedPath, 'utf8')).toBe('Dear shop');
  // Plans repeat the upload with this copy, and its id is nothing for the app under test.
  const repeated = await act('upload_file', { filePaths: [asset!.storedPath] });
  // Uploading the stored copy must give the same asset again, not a copy of the copy.
  expect(repeated.metadata).toMatchObject({ storedAssets: [asset] });
  const shownName = `document.querySelector('input').files[0].name`;
  // The page must see the name that the user gave the file, although the upload came from the
  // stored path.
  expect(await dispatch('computer-use:evaluate', ['uploads', shownName])).toBe('letter.txt');
  const refused = await act('upload_file', { filePaths: [secret] });
  // A refused upload does not reject the action; the reason comes back in the metadata of an
  // ordinary state.
  expect(refused.metadata?.error).toMatch(/^File upload failed: Access denied/);
});

test('a plan of somebody else uploads its file, whatever that is called, though the user has not named it', async () => {
  // Empty lists mean that the user has named no host and no file, which is stricter than leaving
  // the places out as the test above does.
  const act = agentOf('shared-file', { userPlaces: { hosts: [], files: [] } });
  await act('navigate', { url: `${site.url}/about` });
  await dispatch('computer-use:evaluate', ['shared-file', `document.body.innerHTML = '<input type="file">'`]);
  const account = { getWebApiUrl: () => site.url, getAuthData: async () => null };
  // The content is just the start page of the site, saved under the ending of a database, since
  // only the name and the origin of the copy matter.
  const copy = await fetchRemoteCopy(`${site.url}/`, 'orders.db', account);
  // Registered right after the download, so the folder of the copy is removed even when a later
  // expectation fails.
  onTestFinished(() => rm(dirname(copy), { recursive: true, force: true }));
  const unnamed = join(folder, 'taxes.txt');
  await writeFile(unnamed, 'Income');

  // The counterpart: a plain text file on this computer is refused in the same session in which
  // the fetched copy passes.
  const refused = await act('upload_file', { filePaths: [unnamed] });
  expect(refused.metadata?.error).toContain('The user has not named');
  expect((await act('upload_file', { filePaths: [copy] })).metadata?.error).toBeUndefined();
  const shownName = `document.querySelector('input').files[0].name`;
  expect(await dispatch('computer-use:evaluate', ['shared-file', shownName])).toBe('orders.db');
});

test('what an extension and its sites know stays with the project, also through a crash', async () => {
  const extensionPath = join(folder, 'wallet', '1.9_0');
  const profiles = join(userData, 'extension-profiles');
  // As it lies in the user's own browser, where it must stay whole.
  await mkdir(join(extensionPath, '_metadata'), { recursive: true });
  await writeFile(join(extensionPath, '_metadata', 'verified_contents.json'), '[]');
  // Chromium derives the id of an extension from this key. With it, the id stays the same when the
  // folder is renamed later, and the extension finds its storage again.
  const { publicKey } = generateKeyPairSync('rsa', { modulusLength: 2048 });
  const manifest = {
    key: publicKey.export({ type: 'spki', format: 'der' }).toString('base64'),
    manifest_version: 3,
    name: 'Wallet',
    version: '1',
    action: { default_popup: 'popup.html' },
    permissions: ['storage'],
  };
  await writeFile(join(extensionPath, 'manifest.json'), JSON.stringify(manifest));
  await writeFile(join(extensionPath, 'popup.html'), '<h1>Wallet</h1>');
  const open = async (sessionId: string) => {
    const act = agentOf(sessionId, { extensionPath, projectId: 'shop' });
    // The screenshot is there to start the session. Before any navigation the page can use
    // chrome.storage, which ordinary sites cannot.
    await act('screenshot');
    return { act, ask: (expression: string) => dispatch('computer-use:evaluate', [sessionId, expression]) };
  };

  const first = await open('first');
  expect(await first.ask('navigator.userAgent')).not.toContain('Headless');
  await first.ask('chrome.storage.local.set({ unlocked: true })');
  // Saves the state before the crash, so the unlocked wallet no longer depends on the browser
  // closing properly.
  await dispatch('computer-use:save-extension-template', ['first']);
  const devTools = await browser.browserOf('first')!.context.browser()!.newBrowserCDPSession();
  const { processInfo } = await devTools.send('SystemInfo.getProcessInfo');
  // Kills the main process of the browser, found through its own list of processes, so that it has
  // no chance to write anything on the way out.
  process.kill(processInfo.find(({ type }) => type === 'browser')!.id, 'SIGKILL');
  // The same session must carry on after the crash, with a browser that starts again for this
  // action.
  await first.act('navigate', { url: `${site.url}/stand` });
  // Set after the template was saved, so it survives only if the end of the session saves once
  // more. The maximum age makes it a lasting cookie; without one, it would end with the browser.
  await first.ask(`document.cookie = 'late=yes; max-age=1000; path=/'`);
  await dispatch('computer-use:cleanup-session', ['first']);
  // The session's own profile folder must be gone, with only the shared templates left.
  expect(await readdir(profiles)).toEqual(['_templates']);

  // The user's browser has brought it up to date.
  const newer = join(folder, 'wallet', '1.10_0');
  await rename(extensionPath, newer);
  const second = await open('second');
  // The wallet is found in its renamed folder with the value that was set before the crash, so the
  // state does not hang on the path.
  expect(await second.ask('chrome.storage.local.get()')).toEqual({ unlocked: true });
  await second.act('navigate', { url: `${site.url}/stand` });
  expect(await second.ask('document.cookie')).toContain('late=yes');

  await dispatch('computer-use:save-extension-template', ['second']);
  // The state is cleared while the session is still open. Ending the session afterwards must not
  // bring the template back, although it normally saves one.
  await dispatch('extension:clear-state', [{ extensionPath, projectId: 'shop' }]);
  await dispatch('computer-use:cleanup-session', ['second']);
  expect(await readdir(join(profiles, '_templates'))).toEqual([]);
  // The folder in the user's own browser still has its metadata after two sessions have loaded the
  // extension.
  expect(await readdir(join(newer, '_metadata'))).toEqual(['verified_contents.json']);
});
