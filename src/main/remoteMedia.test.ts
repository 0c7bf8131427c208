/*
 * Fetches pictures, plan files and recordings through the real handlers and storage, with two
 * local servers: the stand service, which the account belongs to, and a foreign store. What each
 * server was asked is recorded, so a refusal can be told from a request that was sent and then
 * failed. Both records are emptied and a new folder is made before each test, while the servers
 * and the picture "a" last for the whole run.
 */
import { once } from 'node:events';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from 'vitest';
import { type RunningService, startStandService } from '../../tests/stand/service/index.ts';
import { fetchRemoteCopy } from './attachmentStorage/remoteCopies.ts';
import { ImageStorageService } from './imageStorage/imageStorageService.ts';
import { createImageStorageHandlers } from './ipc/imageStorage.ts';
import { createVideoHandlers } from './ipc/video.ts';
import type { ServiceAccount } from './remoteMedia.ts';
import { VideoStorageService } from './videoStorage/videoStorageService.ts';

/**
 * Written as latin1 so that \x89 stays one byte; as UTF-8 it would become two, and the check of
 * the file's beginning would fail.
 */
const PICTURE = Buffer.from('\x89PNG\r\n\x1a\nthe page', 'latin1');
const IMAGE = { type: 'message' as const, projectId: 'p1', sessionId: 's1', messageId: 'm1' };

let folder: string;
let service: RunningService;
let account: ServiceAccount;
let fetchPicture: (url: string, place?: { sessionId?: string; messageId?: string }) => Promise<string | null>;

/** A store of pictures that belongs to somebody else. */
const askedElsewhere: IncomingHttpHeaders[] = [];
/**
 * Besides plain pictures, the store leads back to the service, leads to itself, labels HTML as a
 * PNG, or sends without end.
 */
const elsewhere = createServer(({ url, headers }, response) => {
  askedElsewhere.push(headers);
  if (url === '/endless') return void pipeline(endless, response).catch(() => {});
  if (url === '/back') return response.writeHead(302, { location: `${service.url}/pictures/a` }).end();
  if (url === '/circle') return response.writeHead(302, { location: '/circle' }).end();
  if (url === '/page') return response.writeHead(200, { 'content-type': 'image/png' }).end('<html>');
  response.end(PICTURE);
});
let store: string;
/**
 * Pieces of 1 MiB, so the limit of 25 MiB for pictures is passed soon. The reader then hangs up,
 * and the catch above takes the error that this causes in the pipeline.
 */
async function* endless() {
  for (;;) yield Buffer.alloc(2 ** 20);
}

beforeAll(async () => {
  await once(elsewhere.listen(0, '127.0.0.1'), 'listening');
  store = `http://127.0.0.1:${(elsewhere.address() as AddressInfo).port}`;
  service = await startStandService();
  service.reports.pictures.set('a', new Uint8Array(PICTURE));
});
afterAll(async () => {
  elsewhere.closeAllConnections();
  elsewhere.close();
  await service.close();
});
beforeEach(async () => {
  askedElsewhere.length = 0;
  service.requests.length = 0;
  folder = await mkdtemp(join(tmpdir(), 'pictures-'));
  const member = service.accounts.named('Anna');
  const tokens = service.accounts.issue(member);
  account = {
    getWebApiUrl: () => service.url,
    getAuthData: async () => ({ ...tokens, user: member, expiresAt: 0 }),
  };
  const handlers = createImageStorageHandlers(new ImageStorageService({ folder }), account);
  fetchPicture = async (url, place) => handlers['image-storage:get']({ ...IMAGE, ...place, url });
});
afterEach(() => rm(folder, { recursive: true }));

it('gets a picture from the service with the user’s token, and only once', async () => {
  // The second address resolves against the service's URL to the first, and the single request
  // shows that it is answered without the network.
  for (const address of [`${service.url}/pictures/a`, '/pictures/a']) {
    expect(await fetchPicture(address)).toBe(PICTURE.toString('base64'));
  }
  expect(service.requests).toEqual(['GET /pictures/a']);
});

/** The service keeps its pictures in that store. */
const moved = (path: string) => `${service.url}/moved${path}`;
const leadOn = () => {
  // For example, /moved/b leads to /b in the store. Only such a lead from the service opens the
  // store, whose plain http address on this machine is otherwise refused.
  service.disturb = ({ path }) =>
    path.startsWith('/moved')
      ? new Response(null, { status: 302, headers: { location: path.replace('/moved', store) } })
      : undefined;
};

it('shows the token to nobody else, also where the service leads elsewhere', async () => {
  leadOn();
  expect(await fetchPicture(moved('/b'), { messageId: 'moved' })).toBe(PICTURE.toString('base64'));
  // The way goes from the service to the store and back to /pictures/a, so the store is asked once
  // here and once for /b above.
  await fetchPicture(moved('/back'), { messageId: 'back' });
  expect(askedElsewhere).toHaveLength(2);
  for (const headers of askedElsewhere) expect(headers).not.toHaveProperty('authorization');
});

// Each address fails before any name is looked up: by its protocol, by its port, or because the
// host does not end in a label that starts with a letter.
it.each([
  ['a server of this machine', () => `${store}/a`],
  ['the same by a name', () => `${store.replace('127.0.0.1', 'localhost').replace('http:', 'https:')}/a`],
  ['the same in other letters', () => `${store.replace('http://127.0.0.1', 'https://[::ffff:7f00:1]')}/a`],
  ['an administrator’s page that lets in this machine alone', () => 'https://files.example.com:8443/'],
  ['a server without a name', () => 'https://192.0.2.7/'],
  ['the keys of a machine in a cloud', () => 'https://169.254.169.254/latest/meta-data'],
])('a shared record cannot make this machine ask %s', async (_what, address) => {
  await expect(fetchPicture(address())).rejects.toThrow('cannot be used');
  expect(askedElsewhere).toEqual([]);
});

// The path is judged after decoding: %61pi reads as api, and ..%2f, which URL parsing leaves
// alone, turns into a step upwards. A plain ../ is already resolved by then, to /api/users/me.
it.each([
  '/api/sync/entities/projects',
  '/%61pi//sync/entities/projects',
  '/api/attachments/../users/me',
  '/api/attachments/..%2fusers/me',
])('no plan of somebody else gets the user’s own records for a file: %s', async path => {
  await expect(fetchRemoteCopy(service.url + path, 'rooms.json', account)).rejects.toThrow('cannot be used');
  expect(service.requests).toEqual([]);
});

// The circle ends before the limit on redirects: the service may lead to the store, but the store
// may not lead on to an address that is not public, not even its own.
it.each([
  ['/page', 'The answer is no picture'],
  ['/endless', 'The picture is too large'],
  ['/circle', 'The address of the picture cannot be used'],
])('keeps nothing of %s', async (path, failure) => {
  leadOn();
  await expect(fetchPicture(moved(path))).rejects.toThrow(failure);
  expect(await readdir(folder)).toEqual([]);
});

it('asks for nothing that is no web address, or has no place here', async () => {
  await expect(fetchPicture('file:///etc/passwd')).rejects.toThrow('cannot be used');
  // This address alone would fail with "cannot be used", so the other message shows that the
  // identifiers are checked before the address.
  await expect(fetchPicture(`${store}/a`, { sessionId: '../..' })).rejects.toThrow('identifier');
  expect(askedElsewhere).toEqual([]);
});

it.each([
  ['webm', '\x1aE\xdf\xa3a run'],
  ['mp4', '\0\0\0 ftypisom a run'],
])('keeps a recording as the %s that it is, and plays no picture', async (format, text) => {
  // An MP4 has "ftyp" after its first four bytes, here three zeros and a space; WebM is known by
  // its first four.
  const data = Buffer.from(text, 'latin1');
  service.reports.pictures.set('film', new Uint8Array(data));
  const storage = new VideoStorageService({ folder });
  const handlers = createVideoHandlers(storage, { chooseSavePath: async () => undefined }, account);
  const turn = { projectId: 'p1', sessionId: 's1', turnId: 'm1' };
  const play = (name: string) => handlers['video-storage:get']({ ...turn, url: `/pictures/${name}` });
  // Asked for first, while the turn has no recording yet: "a" is the PNG, which the service does
  // deliver.
  await expect(play('a')).rejects.toThrow('The answer is no recording');
  expect(await play('film')).toEqual({ format, base64: data.toString('base64') });
  expect(await storage.getVideoPath(turn)).toMatch(new RegExp(`m1\\.${format}$`));
});
