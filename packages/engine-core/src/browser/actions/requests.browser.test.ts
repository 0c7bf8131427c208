import { createServer, type Server, setGlobalProxyFromEnv } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';

const stand = openAgentBrowser();
let server: Server;
let url: string;
/** The same server under a name that makes it another site. */
const elsewhere = () => `${url.replace('127.0.0.1', 'localhost')}/echo`;

beforeAll(async () => {
  server = createServer((request, response) => {
    // The base only makes the bare path parseable, and its host is not used.
    const { pathname } = new URL(request.url!, 'http://host');
    // The table is built for each request because its entries close over that request and its
    // response. A path without an entry, such as /missing, goes on to the echo.
    const answer: Record<string, () => void> = {
      '/sign-in': () => response.setHeader('set-cookie', 'token=secret; HttpOnly').end('<p>Welcome'),
      '/moved': () => response.writeHead(302, { location: '/echo' }).end(),
      '/leads-away': () => response.writeHead(302, { location: elsewhere() }).end(),
      '/passes-on': () => response.writeHead(307, { location: elsewhere() }).end(),
      '/picture': () => response.setHeader('content-type', 'image/png').end(Buffer.from([137, 80, 0, 255])),
      '/long': () => response.setHeader('content-type', 'text/plain').end('é'.repeat(50_000)),
      '/broken': () => request.destroy(),
    };
    if (answer[pathname]) return answer[pathname]();
    const parts: Buffer[] = [];
    request.on('data', part => parts.push(part));
    // The echo waits for the whole body. Headers that did not arrive are undefined, and
    // JSON.stringify leaves them out, so a missing key is missing in the parsed answer too.
    request.on('end', () => {
      const { authorization, cookie, 'content-type': type, 'x-api-key': key } = request.headers;
      const body = Buffer.concat(parts).toString();
      response.statusCode = pathname === '/missing' ? 404 : 200;
      response.end(JSON.stringify({ method: request.method, authorization, key, cookie, type, body }));
    });
  });
  // Port 0 lets the system pick a free port, so the address can only be put together once the
  // server listens.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => server.close());

test('a request travels with the cookies of the session and tells what came back', async () => {
  const { act } = stand.openSession();
  await act('navigate', { url: `${url}/sign-in` });
  const request = async (args: Record<string, unknown>) => (await act('http_request', args)).metadata!;

  // No content type is given here, so the expected one is derived from the body, which parses as
  // JSON.
  const posted = await request({ url: `${url}/echo`, method: 'POST', body: '{"a":1}' });
  expect(JSON.parse(posted.httpResponse!.body)).toEqual({
    method: 'POST',
    cookie: 'token=secret',
    type: 'application/json',
    body: '{"a":1}',
  });
  // The header is written with capitals to show that it replaces the derived type, which would be
  // text/plain for a=1, and does not travel beside it.
  const own = await request({
    url: `${url}/echo`,
    method: 'PUT',
    body: 'a=1',
    headers: { 'Content-Type': 'x/y' },
  });
  expect(JSON.parse(own.httpResponse!.body)).toMatchObject({ type: 'x/y', body: 'a=1' });
  expect(await request({ url: `${url}/missing` })).toMatchObject({ httpResponse: { status: 404 } });
  expect(await request({ url: `${url}/moved` })).toMatchObject({
    httpResponse: { status: 200 },
    note: expect.stringContaining('/echo'),
  });
  // Byte 137 cannot begin a character in UTF-8, and the type declares no charset, so the body is
  // described and not decoded.
  expect((await request({ url: `${url}/picture` })).httpResponse!.body).toBe(
    '[4 bytes of image/png, not text]',
  );

  const { body, truncated } = (await request({ url: `${url}/long` })).httpResponse!;
  expect(truncated).toBe(true);
  // An é takes two bytes in UTF-8, so the answer has 100,000 bytes. The limit of 50 * 1024 =
  // 51,200 bytes holds 25,600 of them.
  expect(body).toBe('é'.repeat(25_600));
});

test('only reading leaves the environment under test', async () => {
  const { act } = stand.openSession({ initialUrl: `${url}/sign-in` });
  const request = async (address: string, method: 'GET' | 'POST' | 'DELETE') =>
    (await act('http_request', { url: address, method })).metadata!;
  expect((await request(elsewhere(), 'GET')).httpResponse?.status).toBe(200);
  // The other site is addressed once directly and once through a 307, which would repeat the
  // DELETE there. Both ways must end in a refusal without a response.
  for (const address of [elsewhere(), `${url}/passes-on`]) {
    const { httpResponse, error } = await request(address, 'DELETE');
    expect(httpResponse, address).toBeUndefined();
    expect(error, address).toContain('outside the environment under test');
  }
  // A 302 turns the POST into a GET, which the echo at the new address reports.
  const moved = await request(`${url}/moved`, 'POST');
  expect(JSON.parse(moved.httpResponse!.body)).toMatchObject({ method: 'GET' });
});

test('a key goes to the site that it is for, wherever that leads', async () => {
  const { act } = stand.openSession({ initialUrl: `${url}/sign-in` });
  const headers = { Authorization: 'Bearer secret', 'X-API-Key': 'secret' };
  const sentTo = async (path: string) => {
    const { metadata } = await act('http_request', { url: url + path, method: 'POST', headers });
    const { authorization, key } = JSON.parse(metadata!.httpResponse!.body);
    return [authorization, key];
  };
  // This redirect stays on the same origin, so both headers survive although the method changes.
  expect(await sentTo('/moved')).toEqual(['Bearer secret', 'secret']);
  expect(await sentTo('/leads-away')).toEqual([undefined, undefined]);
});

test('a request goes through the proxy of the host, but not to the inner network', async () => {
  const asked: string[] = [];
  const proxy = createServer((request, response) => {
    // A proxy for plain http is asked for the full address, not just for a path, which is how the
    // expected entry comes about.
    asked.push(`${request.method} ${request.url}`);
    response.writeHead(302, { location: `${url}/echo` }).end();
  });
  await new Promise<void>(resolve => proxy.listen(0, '127.0.0.1', resolve));
  const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  vi.stubEnv('http_proxy', address);
  const undo = setGlobalProxyFromEnv({ http_proxy: address });
  try {
    const { act } = stand.openSession({ initialUrl: `${url}/sign-in` });
    const request = async (method: 'GET' | 'DELETE') =>
      (await act('http_request', { url: 'http://api.test/v1', method })).metadata!;
    expect((await request('GET')).httpResponse?.status).toBe(200);
    expect((await request('DELETE')).error).toContain('outside the environment under test');
    // One entry proves two things: the redirect to the local server was followed without the
    // proxy, and the DELETE was refused before anything was sent.
    expect(asked).toEqual(['GET http://api.test/v1']);
  } finally {
    // The proxy settings hold for the whole process, so they are taken back even when an
    // expectation fails.
    undo();
    vi.unstubAllEnvs();
    proxy.close();
  }
});

test('a request that cannot be made tells why, and nothing that its headers hold', async () => {
  const { act } = stand.openSession();
  const headers = { authorization: 'Bearer secret' };
  // The file address has the wrong protocol, and echo, example.com and undefined are no complete
  // addresses, so these four fail the first check. Only /broken is really asked, and there the
  // server drops the connection.
  for (const address of ['file:///etc/hostname', 'echo', 'example.com', `${url}/broken`, undefined]) {
    const { metadata } = await act('http_request', { url: address, headers });
    expect(metadata?.httpResponse, String(address)).toBeUndefined();
    expect(metadata?.error, String(address)).toMatch(/request failed|must be complete/);
    expect(metadata?.error).not.toContain('secret');
  }
  // The app would refuse the name, and pass for broken.
  const body = JSON.stringify({ password: '[project credential "dana"]' });
  // JSON.stringify has escaped the quotes round the name, so it must be recognised in that form as
  // well.
  const { metadata } = await act('http_request', { url: `${url}/echo`, method: 'POST', body });
  expect(metadata?.error).toContain('name of a stored secret');
});
