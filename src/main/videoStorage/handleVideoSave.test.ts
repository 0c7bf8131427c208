/*
 * Saves videos through the real file system and a small local HTTP server, which plays the service
 * that recordings are loaded from. The tests share one server, while the folder with an already
 * existing target file is made anew for each of them. That file shows whether a save replaced it
 * as a whole or left it alone.
 */
import { once } from 'node:events';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { VideoSaveRequest } from '@zorvanta/shared/records';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { handleVideoSave } from './handleVideoSave.ts';

const VIDEO = '....ftypmp42';
/**
 * The address is read when it is asked for, since the port is known only once the server listens.
 */
const account = { getWebApiUrl: () => address, getAuthData: async () => null };
let server: Server;
let address: string;
beforeAll(async () => {
  // Any other path announces 100 bytes, sends 4 and cuts the connection, like a download that
  // breaks off.
  server = createServer((request, response) => {
    if (request.url === '/none') response.writeHead(404).end('not here');
    else if (request.url === '/video') response.end(VIDEO);
    else response.writeHead(200, { 'Content-Length': 100 }).write('half', () => response.destroy());
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => server.close());

let folder: string;
let target: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'save-video-'));
  target = join(folder, 'chosen.webm');
  await writeFile(target, 'earlier');
});
afterEach(() => rm(folder, { recursive: true }));

const choose = (path?: string) => ({ chooseSavePath: vi.fn(async () => path) });

it('saves each kind of video where the user wants it', async () => {
  await writeFile(join(folder, 'source'), VIDEO);
  const sources: VideoSaveRequest[] = [
    { kind: 'buffer', buffer: Buffer.from(VIDEO), filename: 'run.webm' },
    { kind: 'localPath', localPath: join(folder, 'source'), filename: 'run.webm' },
    { kind: 'url', url: `${address}/video`, filename: 'run.webm' },
  ];
  for (const source of sources) {
    // Each kind has to replace an older file, not the equal result of the kind before it.
    await writeFile(target, 'earlier');
    const dialog = choose(target);
    expect(await handleVideoSave(source, dialog, account, {})).toEqual({ ok: true, savedPath: target });
    expect(dialog.chooseSavePath).toHaveBeenCalledWith('run.webm');
    expect(await readFile(target, 'utf8')).toBe(VIDEO);
  }
});

it.each<[path: string, error: unknown]>([
  ['/none', 'The recording was refused: 404'],
  ['/broken', expect.any(String)],
  // Shared records can name any address.
  ['http://127.0.0.1:1/video', 'The address of the recording cannot be used'],
])('leaves the file in that place whole when %s cannot be loaded', async (path, error) => {
  // Addresses without a host reach the test server through the account's web address.
  const source: VideoSaveRequest = { kind: 'url', url: path, filename: 'run.webm' };
  expect(await handleVideoSave(source, choose(target), account, {})).toEqual({ ok: false, error });
  expect(await readFile(target, 'utf8')).toBe('earlier');
  // The partial file is written in this same folder, so one that was left behind would show up
  // here.
  expect(await readdir(folder)).toEqual(['chosen.webm']);
});

it('writes nothing when the user cancels, and asks nobody in a test of the application', async () => {
  // Just the base name counts: with the folder from the environment the video lands at run.webm
  // inside it, not one level above.
  const source: VideoSaveRequest = { kind: 'buffer', buffer: Buffer.from('video'), filename: '../run.webm' };
  expect(await handleVideoSave(source, choose(), account, {})).toEqual({ ok: false, canceled: true });
  const dialog = choose();
  const savedPath = join(folder, 'run.webm');
  const environment = { ZORVANTA_TEST_VIDEO_PATH: folder };
  expect(await handleVideoSave(source, dialog, account, environment)).toEqual({ ok: true, savedPath });
  expect(dialog.chooseSavePath).not.toHaveBeenCalled();
});
