/*
 * Checks fetchAnalytics against a real HTTP server on the loopback address, so that headers,
 * status codes and redirects are those of a real exchange. The server starts anew for each test
 * and notes what it receives in a shared list. The tests compare the result of the call with that
 * list, to see what was sent or that nothing was. The auth store is reduced to the two methods
 * that fetchAnalytics calls.
 */
import { createServer, type IncomingMessage, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { fetchAnalytics } from './analyticsBridge.ts';

type Received = Pick<IncomingMessage, 'method' | 'url' | 'headers'> & { body: string };

let service: Server;
let address: string;
let received: Received[];
beforeEach(async () => {
  received = [];
  service = createServer(async (request, response) => {
    const { method, url, headers } = request;
    // The entry is added once the body is read and before the answer goes out, so a test that has
    // its answer also finds its request in the list.
    received.push({ method, url, headers, body: await text(request) });
    if (url === '/json') {
      response.setHeader('Content-Type', 'application/json; charset=utf-8').end('{"stored":2}');
    } else if (url === '/moved') {
      // A 307 asks the client to repeat the same method and body, so a followed redirect would
      // carry the POST on to /elsewhere.
      response.writeHead(307, { Location: '/elsewhere' }).end();
    } else {
      response.writeHead(url === '/broken' ? 500 : 204).end();
    }
  });
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await new Promise<void>(resolve => service.listen(0, '127.0.0.1', resolve));
  address = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
});
afterEach(() => {
  service.close();
});

function account(webApiUrl: string, accessToken?: string) {
  const user = { id: '1', email: 'a@b.c', role: 'user' };
  return {
    getWebApiUrl: () => webApiUrl,
    getAuthData: async () => (accessToken ? { accessToken, refreshToken: '', user, expiresAt: 0 } : null),
  };
}

it("carries the request with the user's token, and without one when nobody is signed in", async () => {
  const request = { path: '/json', method: 'POST', body: '[1]' };
  expect(await fetchAnalytics(request, account(address, 'token'))).toEqual({ stored: 2 });
  // Without a method fetch sends a GET, and a 204 without a content type gives undefined.
  expect(await fetchAnalytics({ path: '/nothing' }, account(address))).toBe(undefined);

  const [signedIn, signedOut] = received;
  expect(signedIn).toMatchObject({ method: 'POST', url: '/json', body: '[1]' });
  expect(signedIn!.headers).toMatchObject({
    'content-type': 'application/json',
    authorization: 'Bearer token',
  });
  expect(signedOut).toMatchObject({ method: 'GET', url: '/nothing' });
  expect(signedOut!.headers).not.toHaveProperty('authorization');
});

it('fails with the status, and follows no redirect', async () => {
  const send = (path: string) => fetchAnalytics({ path, method: 'POST', body: '1' }, account(address));
  await expect(send('/broken')).rejects.toThrow('Analytics request failed: 500');
  await expect(send('/moved')).rejects.toThrow('Analytics request failed: 307');
  expect(received.map(({ url }) => url)).toEqual(['/broken', '/moved']);
});

it.each([
  ['no web service', '', '/json'],
  ['a longer host name', 'http://127.0.0', '.1/json'],
  ['another port', 'http://127.0.0.1', ':PORT/json'],
  ['user information', 'http://service.test', '@127.0.0.1:PORT/json'],
  ['no path', 'ADDRESS', undefined],
])('sends nothing to %s', async (_name, webApiUrl, path) => {
  // With the real port filled in, the joined address of two rows would reach this very server and
  // show up in the list. Both paths lack the leading slash, so they are refused before fetch is
  // called.
  const { port } = service.address() as AddressInfo;
  const request = { path: path?.replace('PORT', String(port)) as string };
  await expect(
    fetchAnalytics(request, account(webApiUrl.replace('ADDRESS', address), 'token')),
  ).rejects.toThrow(/no web service|requires a path/);
  expect(received).toEqual([]);
});
