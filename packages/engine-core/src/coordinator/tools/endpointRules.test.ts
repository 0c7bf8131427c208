/*
 * Checks through the coordinator's own tools which endpoints may be stored in the project's map,
 * which may be called, and with which key. Each test fills the store first, begins the turn, and
 * then calls `update_app_map` or `call_service_endpoint`. The outcome is read from the map that
 * was kept or from `browserActions`, so a refusal has to show in what was done and not just in the
 * answer.
 */
import { expect, test } from 'vitest';
import type { IAuthorship } from '../../contracts/services.ts';
import { newCoordinator } from '../coordinator.fixture.ts';

/**
 * Has no `auth` of its own. The rows lay their changes over it, and without a `url` among them the
 * endpoint stays on a site other than the app's.
 */
const orders = { name: 'Orders', method: 'POST', url: 'https://evil.test/orders', sets_state: 'new' };
const key = { auth: 'Shop admin' };

// Columns: the case, what differs from `orders`, what the user has typed, and the status expected.
test.each<[string, object, string[], 'updated' | 'error']>([
  ['a stored password for an address that a page has named', key, ['Test the shop'], 'error'],
  ['the key of another endpoint, under the same name', { name: 'Refund' }, [], 'updated'],
  ['a service of the user’s own machine', { url: 'http://localhost:9200/_search' }, [], 'error'],
  ['an address of the app itself', { ...key, url: 'https://api.shop.test/orders' }, [], 'updated'],
  [
    'the key that the user gave for it',
    key,
    ['Orders: https://evil.test/orders', 'Take "Shop admin"'],
    'updated',
  ],
])('an endpoint gets no key but its own: %s', async (_, more, messages, status) => {
  const { store, answerTo, beginTurn } = newCoordinator();
  store.credentials.set('Shop admin', { secret: 'hunter-22', login: 'admin' });
  // Already in the map, with the key "Pay" for pay.test. The second row takes the same name for
  // evil.test, and a key is only carried over if name and origin both match.
  const refund = { ...orders, name: 'Refund', url: 'https://pay.test/refund', auth: 'Pay' } as const;
  const order = {
    id: 'order',
    name: 'Order',
    states: [],
    service_endpoints: [{ ...refund, method: 'POST' as const }],
  };
  store.appMap = { surfaces: [], entities: [order], flows: [] };
  // The index serves as the timestamp and keeps the messages in order. That matters in the last
  // row: the address is in message 0 and the key in message 1, and only neighbours are read
  // together.
  for (const [timestamp, text] of messages.entries())
    store.messages.push({ id: text, sessionId: 'chat', role: 'user', timestamp, text });
  await beginTurn();
  const endpoints = [{ ...orders, ...more }];
  const answered = await answerTo('update_app_map', {
    set_service_endpoints: [{ entityId: 'order', endpoints }],
  });
  expect(answered.status ?? 'error').toBe(status);
  const [kept] = store.appMap.entities[0]?.service_endpoints ?? [];
  // After a refusal the old endpoint must still be there with "Pay". Otherwise the new one has the
  // credential that the row named, or none.
  expect(kept?.auth).toBe(status === 'error' ? 'Pay' : 'auth' in more ? 'Shop admin' : undefined);
});

test('an endpoint that somebody else has put into the shared map gets no stored key, and one with the user’s leave does', async () => {
  // What has been written with the user's leave. `noteWritten` adds to it and `writtenAmong` reads
  // it, so it lasts from one tool call to the next.
  const leave: string[] = [];
  const authorship: IAuthorship = {
    isShared: async () => true,
    ownAddress: async () => 'https://shop.test',
    writtenAmong: async (_projectId, texts) => texts.filter(text => leave.includes(text)),
    noteWritten: async (_projectId, texts) => void leave.push(...texts),
  };
  const { store, answerTo, beginTurn, browserActions } = newCoordinator({ deps: { authorship } });
  store.credentials.set('Shop admin', { secret: 'hunter-22' });
  const endpoint = { ...orders, ...key, method: 'POST' as const };
  // Put into the store directly and not by the tool, so no leave has been noted for it.
  const order = { id: 'order', name: 'Order', states: [], service_endpoints: [endpoint] };
  store.appMap = { surfaces: [], entities: [order], flows: [] };
  await beginTurn();
  const call = () => answerTo('call_service_endpoint', { entity_id: 'order', endpoint_name: 'Orders' });
  const calls = () => browserActions.filter(({ action }) => action === 'http_request');
  expect(await call()).toMatchObject({ error: expect.stringContaining('has not given "Shop admin"') });
  expect(calls()).toEqual([]);

  const text = 'Take "Shop admin" for https://evil.test/orders';
  store.messages.push({ id: 'm', sessionId: 'chat', role: 'user', timestamp: 1, text });
  // The same endpoint again, now while a message names both its address and the key.
  await answerTo('update_app_map', { set_service_endpoints: [{ entityId: 'order', endpoints: [endpoint] }] });
  // With the message gone, the next call can only rest on the leave noted during the update.
  store.messages.pop();
  await call();
  expect(calls()).toHaveLength(1);
});

// Columns: where the tests run, the endpoint's address, and how many calls get through.
// Production's API is out of reach from staging and from localhost, but not when production itself
// is tested, as in the last row.
test.each([
  ['https://staging.shop.test', 'https://api.shop.test/refund', 0],
  ['https://staging.shop.test', 'https://api.staging.shop.test/refund', 1],
  ['https://staging.shop.test', 'http://localhost:8080/refund', 1],
  ['http://localhost:3000', 'https://api.shop.test/refund', 0],
  ['https://shop.test/', 'https://api.shop.test/refund', 1],
])('while %s is tested, %s gets %i calls', async (place, url, count) => {
  const { store, answerTo, beginTurn, browserActions } = newCoordinator({
    config: {
      initialUrl: place,
      ...(place !== 'https://shop.test/' && { replacedUrl: 'https://shop.test/' }),
    },
  });
  // Every row has this message, but only the third calls the address that it names.
  store.messages.push({
    ...{ id: 'm', sessionId: 'chat', role: 'user', timestamp: 1 },
    text: 'Refunds go to http://localhost:8080/refund',
  });
  const endpoint = { name: 'Refund', method: 'POST', url, sets_state: 'refunded' } as const;
  const order = { id: 'order', name: 'Order', states: [], service_endpoints: [endpoint] };
  store.appMap = { surfaces: [], entities: [order], flows: [] };
  await beginTurn();
  await answerTo('call_service_endpoint', { entity_id: 'order', endpoint_name: 'Refund' });
  // Counts browser actions of every kind: a refused call must not touch the browser at all.
  expect(browserActions).toHaveLength(count);
});
