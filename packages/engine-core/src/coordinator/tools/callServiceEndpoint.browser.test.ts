/*
 * Runs the endpoint tool through a real browser service against a small local server that records
 * what it receives. The app under test has another address, so the call has to cross origins and
 * still carry the stored key.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import { newCoordinator } from '../coordinator.fixture.ts';

const stand = openAgentBrowser();

test('an endpoint on another site than the app gets its call', async () => {
  const calls: unknown[] = [];
  // Only the exact key earns a 201, so the status alone shows whether it arrived. The recorded
  // calls also prove that there was one request and no retry.
  const server = createServer((request, response) => {
    calls.push([request.method, request.headers.authorization]);
    response.writeHead(request.headers.authorization === 'Bearer key' ? 201 : 403).end('{"order":5}');
  });
  // Port 0 lets the system pick a free one, so the address is known only after listening has
  // begun.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/orders`;

  const { store, answerTo, beginTurn } = newCoordinator({
    config: { initialUrl: 'https://shop.test/', browserNavigationScope: ['/cart'] },
    deps: { computerUseService: stand.service },
  });
  store.credentials.set('Key', { secret: 'Bearer key' });
  const endpoint = { name: 'Refund', method: 'POST', url, sets_state: 'refunded', auth: 'Key' } as const;
  store.appMap = {
    surfaces: [],
    entities: [{ id: 'order', name: 'Order', states: [], service_endpoints: [endpoint] }],
    flows: [],
  };
  const end = await beginTurn();
  const answered = await answerTo('call_service_endpoint', { entity_id: 'order', endpoint_name: 'Refund' });
  await end();
  server.close();
  expect(answered).toMatchObject({ status: 'done', httpStatus: 201, body: '{"order":5}' });
  expect(calls).toEqual([['POST', 'Bearer key']]);
});
