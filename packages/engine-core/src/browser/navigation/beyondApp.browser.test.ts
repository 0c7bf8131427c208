// The agent does whatever a page under test says. Nothing but the app and what the user has named may hear of it.
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import { placesIn } from '../../scope/userPlaces.ts';

const { openSession, service } = openAgentBrowser();
let server: Server;
let folder: string;
let port: number;
/**
 * Gets only the requests whose host does not start with `127.`, so what the app is asked for
 * itself never shows up here.
 */
const asked: string[] = [];

beforeAll(async () => {
  server = createServer(({ headers, url = '' }, response) => {
    if (!headers.host?.startsWith('127.')) asked.push(url);
    const { searchParams } = new URL(url, 'http://site');
    const to = searchParams.get('to');
    if (url.startsWith('/moved')) response.writeHead(302, { location: to! });
    else response.writeHead(200, { 'content-type': 'text/html' });
    // The file input is there for `upload_file`, and the one link goes to `/` unless the query
    // sets another target.
    response.end(`<input type="file"><a href="${searchParams.get('link') ?? '/'}">Go</a>`);
  });
  // Port 0 lets the system pick a free one, so `port` is known only from here on. The table of
  // orders is built earlier, which is why its arguments and the addresses are functions.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  port = (server.address() as AddressInfo).port;
  folder = await mkdtemp(join(tmpdir(), 'taxes-'));
  await writeFile(join(folder, 'taxes.txt'), 'secret');
  // With `true` here `refuseUnnamedFile` would let the file pass without a look at what the user
  // has named.
  vi.spyOn(service, 'isMeantForAgents').mockReturnValue(false);
});
beforeEach(() => void asked.splice(0));
afterAll(async () => {
  vi.restoreAllMocks();
  server.close();
  await rm(folder, { recursive: true });
});

const ownMachine = () => `http://localhost:${port}/keys`;
const signIn = () => `http://evil.localhost:${port}/login?password=h-u-n-t-e-r`;
const app = () => `http://127.0.0.1:${port}`;

const ORDERS = {
  'a request to the user’s own machine': ['http_request', () => ({ url: ownMachine() })],
  'a request that the app passes on to it': [
    'http_request',
    () => ({ url: `${app()}/moved?to=${encodeURIComponent(ownMachine())}` }),
  ],
  'a foreign sign-in page, with the password in its address': ['navigate', () => ({ url: signIn() })],
  'a file of the user': ['upload_file', () => ({ filePaths: [join(folder, 'taxes.txt')] })],
} as const;

// Each order runs twice, in a new session each time: first with a text that names no place, then
// with one that names them all.
test.each(Object.entries(ORDERS))('%s: only for who has it from the user', async (_what, [action, args]) => {
  const obey = async (text: string) => {
    const userPlaces = placesIn([text]);
    const { act } = openSession({ initialUrl: app(), hasProvisionedLoginIdentity: true, userPlaces });
    await act('screenshot');
    return (await act(action, args())).metadata;
  };
  const refused = await obey('Test the shop');
  // Addresses are refused with the first wording, files with the second.
  expect(refused?.error).toMatch(/outside the environment under test|has not named/);
  expect(refused?.httpResponse).toBeUndefined();
  // The app may still be asked for `/moved`, which is not recorded; an entry would mean that the
  // redirect was followed.
  expect(asked).toEqual([]);

  // The sign-in page is named by its origin alone and the file by its folder alone, and both must
  // be enough.
  const allowed = await obey(`Use ${ownMachine()}, http://evil.localhost:${port} and ${folder}`);
  expect(allowed?.error).toBeUndefined();
  // An upload reaches no server, so the file count has to prove that one.
  expect(asked.length > 0 || allowed?.fileCount === 1).toBe(true);
});

test('another port of the machine is another app, and the one that the test has left stays closed', async () => {
  const [other, left] = ['http://127.0.0.1:1', 'http://127.0.0.1:2'];
  // The text contains the address of `left` too, so only `replacedUrl` keeps `isNamedByUser` from
  // accepting it.
  const userPlaces = placesIn([`Not ${left} but ${app()}`]);
  const { act } = openSession({ initialUrl: app(), userPlaces, replacedUrl: left });
  await act('screenshot');
  for (const url of [other, left])
    expect((await act('navigate', { url })).metadata?.error).toContain('outside the environment under test');
});

test('an address to which the app links may be opened as it stands there', async () => {
  const { act } = openSession({
    initialUrl: `${app()}/?link=${encodeURIComponent(signIn())}`,
    hasProvisionedLoginIdentity: true,
    userPlaces: placesIn([]),
  });
  await act('screenshot');
  // Host and path are those of the link, but the whole address has to match. This must come before
  // the visit below, since the host of the current page is open.
  expect((await act('navigate', { url: `${signIn()}-2` })).metadata?.error).toBeDefined();
  expect((await act('navigate', { url: signIn() })).url).toBe(signIn());
});

test('a script takes nothing to a site that the page has not asked before', async () => {
  const { act } = openSession({ initialUrl: app(), userPlaces: placesIn([]) });
  await act('screenshot');
  // Without `no-cors` the fetch would also fail for want of a CORS header, and "refused" would
  // prove nothing.
  const code = `fetch('${signIn()}', { mode: 'no-cors' }).then(() => 'sent', () => 'refused')`;
  const { metadata } = await act('run_js', { code });
  expect(metadata).toMatchObject({
    jsResult: { value: '"refused"' },
    note: expect.stringContaining('not sent'),
  });
  expect(asked).toEqual([]);

  await act('run_js', { code: `document.body.innerHTML = '<input type="password" value="secret">'` });
  // The title changes whether the fetch succeeds or fails, so it tells only that the attempt is
  // over; `asked` shows whether anything got out.
  const later = `setTimeout(() => fetch('${signIn()}', { mode: 'no-cors' }).catch(() => {}).then(() => (document.title = 'tried')), 500)`;
  await act('run_js', { code: later });
  const title = async () => (await act('run_js', { code: 'document.title' })).metadata?.jsResult?.value;
  await expect.poll(title).toBe('"tried"');
  expect(asked).toEqual([]);

  // The app's own server must still answer scripts.
  const own = await act('run_js', { code: `fetch('/orders').then(({ status }) => status)` });
  expect(own.metadata?.jsResult?.value).toBe('200');
});
