/*
 * Puts a StandService behind a real HTTP server on the loopback address. Each request is read
 * whole, turned into a web Request, given to the service, and the Response is copied back. Upgrade
 * requests take another path: they become sockets and go to the engine. Closing drops the
 * connections first and only then reports misuse.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { StandService } from './service.ts';
import { acceptSocket } from './webSocket.ts';

export interface RunningService extends StandService {
  url: string;
  /** Fails when the application has misused the service. */
  close(): Promise<void>;
}

export async function startStandService(port = 0): Promise<RunningService> {
  const service = new StandService();
  const server = createServer((request, response) => {
    // Broken off, as by a network that is gone.
    answer(service, request, response).catch(() => response.destroy());
  });
  server.on('upgrade', (request, stream) => {
    const address = new URL(request.url ?? '', 'http://engine');
    service.engine.connect(address, request.headers['sec-websocket-protocol'], acceptSocket(request, stream));
  });
  // Port 0 lets the system choose, so the address can be read only after listening has begun. A
  // port already taken rejects here.
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  // Adds to the service object itself rather than a copy, so a test changes the same state that
  // the server answers from.
  return Object.assign(service, {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    async close() {
      service.engine.forgetAll();
      // server.close waits for open connections, and a kept-alive one would hold it up.
      server.closeAllConnections();
      await new Promise(resolve => server.close(resolve));
      // Last, because it may throw, and the port must be free by then.
      service.demandRightUse();
    },
  });
}

async function answer(
  service: StandService,
  incoming: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const { method = 'GET', url, headers } = incoming;
  const { origin } = headers;
  // A page in an ordinary browser comes from elsewhere.
  if (origin) {
    // Browsers don't accept "*" together with credentials, so the origin is repeated back.
    response.setHeader('Access-Control-Allow-Origin', origin);
    response.setHeader('Access-Control-Allow-Credentials', 'true');
    response.setHeader('Access-Control-Allow-Headers', 'authorization, content-type, x-session-token');
    response.setHeader('Access-Control-Allow-Methods', 'GET, POST, PUT, PATCH, DELETE');
  }
  // Preflights end here and never appear among the service's requests.
  if (method === 'OPTIONS') return void response.writeHead(204).end();
  const body = await buffer(incoming);
  // An empty body has to become undefined, since a GET Request with a body throws.
  const request = new Request(`http://${headers.host}${url}`, {
    method,
    headers: Object.entries(headers).map(([name, value]) => [name, String(value)] as [string, string]),
    body: body.length > 0 ? new Uint8Array(body) : undefined,
  });
  const reply = await service.answer(request);
  response.writeHead(reply.status, Object.fromEntries(reply.headers));
  response.end(Buffer.from(await reply.arrayBuffer()));
}
