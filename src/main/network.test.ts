import { createServer, type Server } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { afterEach, expect, it } from 'vitest';
import { followSystemProxy, patientFetch } from './network.ts';

const servers: Server[] = [];
afterEach(() => {
  for (const server of servers.splice(0)) {
    server.closeAllConnections();
    server.close();
  }
});

async function listen(server: Server): Promise<number> {
  servers.push(server);
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  return (server.address() as AddressInfo).port;
}

it('waits for an answer that begins later than other requests may take', async () => {
  const port = await listen(
    createServer((_request, response) => setTimeout(() => response.end('late'), 2500)),
  );
  const url = `http://127.0.0.1:${port}`;
  await fetch(url, { signal: AbortSignal.timeout(1) }).catch(() => {});
  // Five minutes are too long for a test, so the usual limit becomes a second.
  const DISPATCHER = Symbol.for('undici.globalDispatcher.1');
  const place = globalThis as unknown as Record<
    symbol,
    { dispatch(options: object, handler: unknown): boolean }
  >;
  const usual = place[DISPATCHER]!;
  place[DISPATCHER] = {
    dispatch: (options, handler) => usual.dispatch({ headersTimeout: 1000, ...options }, handler),
  };
  const [hurried, patient] = await Promise.allSettled([fetch(url), patientFetch(url)]);
  place[DISPATCHER] = usual;
  expect([hurried.status, patient.status]).toEqual(['rejected', 'fulfilled']);
}, 20_000);

it("goes through the system's proxy, but not to this machine's own servers", async () => {
  const port = await listen(createServer((request, response) => response.end(`for ${request.headers.host}`)));
  const asked: string[] = [];
  const proxy = createServer();
  proxy.on('connect', (request, client) => {
    asked.push(request.url!);
    const target = connect(port, '127.0.0.1', () => {
      client.write('HTTP/1.1 200 OK\r\n\r\n');
      client.pipe(target).pipe(client);
    });
  });
  await followSystemProxy({ http_proxy: `http://127.0.0.1:${await listen(proxy)}` });
  expect(await (await patientFetch('http://model.test/v1')).text()).toBe('for model.test');
  expect(await (await patientFetch(`http://127.0.0.1:${port}/v1`)).text()).toBe(`for 127.0.0.1:${port}`);
  expect(asked).toEqual(['model.test:80']);
});
