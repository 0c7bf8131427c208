import { once } from 'node:events';
import { chmod, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { fetchRemoteCopy, isRemoteCopy, nameOfCopy } from './remoteCopies.ts';

const requests: string[] = [];
const server = createServer(({ url = '' }, response) => {
  requests.push(url);
  if (url.startsWith('/gone')) response.writeHead(404);
  if (!url.startsWith('/cut')) return response.end(`content of ${url}`);
  response.writeHead(200, { 'content-length': 100 });
  response.write('half', () => response.destroy());
});
const folders = new Set<string>();
let site: string;
const account = { getWebApiUrl: () => site, getAuthData: async () => null };
beforeAll(async () => {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(async () => {
  server.close();
  for (const folder of folders) await rm(folder, { recursive: true });
});

async function fetchCopy(address: string, name: string): Promise<string> {
  const path = await fetchRemoteCopy(site + address, name, account);
  folders.add(dirname(path));
  return path;
}

it('downloads a file once and keeps its name, which cannot lead out of the folder', async () => {
  const copies = await Promise.all([
    fetchCopy('/a', '../Übersicht.pdf'),
    fetchCopy('/a', '../Übersicht.pdf'),
  ]);
  const path = await fetchCopy('/a', '../Übersicht.pdf');
  expect(copies).toEqual([path, path]);
  expect(requests.length).toBeLessThan(3);
  expect(basename(path)).toBe('.._Übersicht.pdf');
  expect(await readFile(path, 'utf8')).toBe('content of /a');
  expect(basename(await fetchCopy('/a', '..'))).toBe('_');
  expect(basename(dirname(await fetchCopy('/b', 'b.pdf')))).not.toBe(basename(dirname(path)));
});

it('tells its copies from the files around them', async () => {
  const path = await fetchCopy('/a', 'a.pdf');
  const others = [
    dirname(path),
    join(dirname(path), '..', 'a.pdf'),
    join(dirname(path), '..', '..', 'a.pdf'),
  ];
  expect([path, ...others, '/etc/passwd'].map(isRemoteCopy)).toEqual([true, false, false, false, false]);
});

it.each([
  ['Plan 12:30 "final"?.pdf', 'Plan 12_30 _final__.pdf'],
  ['report.pdf. ', 'report.pdf'],
  ['nul.txt', '_nul.txt'],
  ['console.log', 'console.log'],
  ['.env', '.env'],
  [' ', '_'],
])('keeps %j as it is, and on Windows as %j', (name, onWindows) => {
  expect(['darwin', 'linux', 'win32'].map(platform => nameOfCopy(name, platform))).toEqual([
    name,
    name,
    onWindows,
  ]);
});

it('leaves nothing of a download that fails, and does not tell the key in the address', async () => {
  await expect(fetchCopy('/gone?key=secret', 'a.pdf')).rejects.toThrow(/^The file was refused: 404$/);
  const before = await readdir(dirname([...folders][0]));
  await expect(fetchCopy('/cut', 'a.pdf')).rejects.toThrow();
  expect(await readdir(dirname([...folders][0]))).toEqual(before);
});

// On Windows each user has a temporary folder of their own.
it.skipIf(process.platform === 'win32')('takes no file that another user could have laid there', async () => {
  const temporary = await mkdtemp(join(tmpdir(), 'copies-'));
  onTestFinished(() => rm(temporary, { recursive: true }));
  vi.stubEnv('TMPDIR', temporary);
  const fetchText = async () => readFile(await fetchRemoteCopy(`${site}/a`, 'a.pdf', account), 'utf8');
  const path = await fetchRemoteCopy(`${site}/a`, 'a.pdf', account);
  await writeFile(path, 'laid there');
  expect(await fetchText()).toBe('laid there');

  const folder = dirname(dirname(path));
  await chmod(folder, 0o777);
  expect(await fetchText()).toBe('content of /a');

  await chmod(folder, 0o700);
  const nextUser = process.getuid!() + 1;
  await rename(folder, folder.replace(/\d+$/, String(nextUser)));
  vi.spyOn(process, 'getuid').mockReturnValue(nextUser);
  expect(await fetchText()).toBe('content of /a');
});
