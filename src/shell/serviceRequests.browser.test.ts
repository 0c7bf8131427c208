/*
 * Opens a real window whose page makes requests to a small HTTP server, which plays the web
 * service. The server notes what it hears, and the page reports what came back, so both ends of
 * the way through the shell can be compared. The window and the server are shared by the tests;
 * the list of heard requests starts empty for each.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { connect, pageOf } from '../../tests/e2e/openedWindow.ts';
import { startShell } from './app.ts';
import type { Shell } from './shell.ts';

interface Heard {
  method: string;
  headers: IncomingHttpHeaders;
  body: Buffer;
}

let folder: string;
let shell: Shell;
let page: Page;
let heard: Heard[] = [];
const server = createServer(async (request, response) => {
  const { method = '', url, headers } = request;
  // The body is read to its end before any answer, so the last branch can send back exactly what
  // arrived.
  heard.push({ method, headers, body: await buffer(request) });
  if (url === '/broken') response.destroy();
  else if (url === '/moved') response.writeHead(302, { location: '/echo' }).end();
  else if (url === '/refused') response.writeHead(409, { 'x-reason': 'taken' }).end('{"error":"ü"}');
  else response.writeHead(200, { 'content-type': 'application/octet-stream' }).end(heard.at(-1)?.body);
});
const listen = () => new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));

beforeAll(async () => {
  await listen();
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  folder = await mkdtemp(join(tmpdir(), 'zorvanta-service-'));
  // The port is known only once the server listens, so the page carries the service's address in
  // an attribute, where the functions evaluated in it find it.
  await writeFile(join(folder, 'index.html'), `<title>Zorvanta</title><body data-service="${origin}">`);
  shell = startShell({ userData: folder, headless: true, debuggingPort: '0' });
  await shell.openWindow({
    page: folder,
    earlyScript: '',
    webService: { origin, fetch },
    answer: async () => undefined,
    openOutside() {},
  });
  page = await pageOf(await connect(folder));
});
afterAll(async () => {
  await shell?.end();
  // Connections kept alive would otherwise hold the server open after the window is gone.
  server.closeAllConnections();
  server.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});
beforeEach(() => {
  heard = [];
});

const ask = (path: string) =>
  page.evaluate(async path => {
    const response = await fetch(document.body.dataset.service + path);
    const { status, redirected, headers } = response;
    // For a request to another origin, a browser normally hides a header such as x-reason unless
    // the server exposes it. Here the page must see it although the server does nothing for that.
    return { status, redirected, reason: headers.get('x-reason'), text: await response.text() };
  }, path);

test.each(['same-origin', 'include'] as const)(
  'a request reaches the service as the page has made it, and the answer the page (credentials: %s)',
  async credentials => {
    const isUnharmed = await page.evaluate(async credentials => {
      // The values run from 0 to 250 and repeat after 251 bytes, so place 36 holds 252 % 251 = 1.
      // Bytes above 127 would be damaged if the body were treated as text, and a lost or shifted
      // piece would break the pattern.
      const sent = Uint8Array.from({ length: 6_000_000 }, (_, place) => (place * 7) % 251);
      const headers = { authorization: 'Bearer a.b.c', 'content-type': 'application/json', 'x-own': '1' };
      const response = await fetch(`${document.body.dataset.service}/echo`, {
        method: 'PUT',
        headers,
        credentials,
        body: sent,
      });
      const back = new Uint8Array(await response.arrayBuffer());
      // Compared inside the page, so that just the verdict has to travel to the test and not six
      // million bytes.
      return back.length === sent.length && back.every((byte, place) => byte === sent[place]);
    }, credentials);
    expect(isUnharmed).toBe(true);
    // What the browser would have asked first is nobody's business.
    expect(heard.map(({ method }) => method)).toEqual(['PUT']);
    const { headers } = heard[0]!;
    expect(headers).toMatchObject({
      authorization: 'Bearer a.b.c',
      'content-type': 'application/json',
      'x-own': '1',
    });
    expect(headers).not.toHaveProperty('origin');
  },
);

test('refusals and broken connections are told as they are, and nobody is sent elsewhere', async () => {
  expect(await ask('/refused')).toEqual({
    status: 409,
    redirected: false,
    reason: 'taken',
    text: '{"error":"ü"}',
  });
  expect(await ask('/moved')).toMatchObject({ status: 302, redirected: false });
  // One for the refusal and one for the redirect: a third would mean that "/echo" was asked too.
  expect(heard).toHaveLength(2);
  await expect(ask('/broken')).rejects.toThrow('Failed to fetch');
});

test('no other address can be asked', async () => {
  const other = createServer((_, response) => response.end());
  await new Promise<void>(resolve => other.listen(0, '127.0.0.1', resolve));
  const { port } = other.address() as AddressInfo;
  // The address differs from the service's in its port alone, which makes it another origin, and
  // the page's content-security-policy names only the service's.
  const asked = page.evaluate(url => fetch(url).then(() => true), `http://127.0.0.1:${port}/`);
  await expect(asked).rejects.toThrow('Failed to fetch');
  other.close();
});
