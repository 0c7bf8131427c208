/*
 * Runs the sink against real HTTP servers on this machine and counts its requests through a spy on
 * `fetch` that still sends them. The tests follow an event from `emit` to the server, then the two
 * cases in which the sink drops events: the pause after a failure and too many requests in flight.
 * Each server puts its `close` into `cleanups`, which is worked off after every test.
 */
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test, vi } from 'vitest';
import type { SinkEvent } from '../contracts/sink.ts';
import { LocalCollectorSink } from './localCollectorSink.ts';

const cleanups: (() => void)[] = [];
afterEach(() => {
  // The last step of one test freezes `performance.now`, and the next test needs the real clock.
  vi.restoreAllMocks();
  // `splice(0)` empties the list, so no later test closes these servers again.
  for (const cleanUp of cleanups.splice(0)) cleanUp();
});

async function listen(answer: RequestListener): Promise<{ url: string; close(): void }> {
  const server = createServer(answer);
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await new Promise<void>(resolve => server.listen(0, 'localhost', resolve));
  const close = () => {
    server.close();
    // Ends requests that are still open, such as those that never get an answer.
    server.closeAllConnections();
  };
  cleanups.push(close);
  return { url: `http://localhost:${(server.address() as AddressInfo).port}`, close };
}

const log = (message: string, data?: unknown): SinkEvent =>
  ({ kind: 'log', ts: 1, sessionId: 's', level: 'info', source: 'test', msg: message, data }) as SinkEvent;

test('a collector gets every event as JSON, and one that JSON cannot hold stops no other', async () => {
  const received: unknown[] = [];
  const { url } = await listen(async (request, response) => {
    const body = (await request.toArray()).join('');
    received.push([request.method, request.url, request.headers['content-type'], JSON.parse(body)]);
    response.end('thanks');
  });
  const sink = new LocalCollectorSink(url);
  const endless: Record<string, unknown> = {};
  endless.self = endless;

  // `JSON.stringify` throws before any request starts, so this neither counts as a failure nor
  // begins a pause that would swallow the next event.
  sink.emit(log('broken', endless));
  sink.emit(log('whole', { a: 1 }));

  await expect
    .poll(() => received)
    .toEqual([['POST', '/ingest', 'application/json', log('whole', { a: 1 })]]);
});

const notCollecting: [string, RequestListener | undefined][] = [
  ['nobody listens', undefined],
  ['another program has the port', (_, response) => response.writeHead(404).end()],
  ['the port leads elsewhere', (_, response) => response.writeHead(307, { location: '/elsewhere' }).end()],
];

test.each(notCollecting)('when %s, events cost no request until a later try', async (_, answer) => {
  const server = await listen(answer ?? (() => {}));
  // The address stays valid but its port is closed, so the connection is refused.
  if (!answer) server.close();
  const requests = vi.spyOn(globalThis, 'fetch');
  const sink = new LocalCollectorSink(server.url);

  sink.emit(log('first'));
  await requests.mock.results[0]?.value.catch(() => {});
  // A timer runs after all pending promise callbacks, so the sink has handled the result and begun
  // its pause before the loop emits.
  await new Promise(resolve => setTimeout(resolve));
  for (let i = 0; i < 20; i++) sink.emit(log('dropped'));
  expect(requests).toHaveBeenCalledTimes(1);

  // Ten seconds on is past the pause of five.
  const later = performance.now() + 10_000;
  vi.spyOn(performance, 'now').mockReturnValue(later);
  sink.emit(log('second'));
  expect(requests).toHaveBeenCalledTimes(2);
});

test('a collector that never answers does not make events pile up', async () => {
  const { url } = await listen(() => {});
  const requests = vi.spyOn(globalThis, 'fetch');
  const sink = new LocalCollectorSink(url);
  // The loop never yields, so no request can finish in between and make room for another.
  for (let i = 0; i < 1_000; i++) sink.emit(log('waiting'));
  expect(requests.mock.calls.length).toBeLessThan(200);
});
