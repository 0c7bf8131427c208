import { expect, test } from 'vitest';
import { newCoordinator } from '../coordinator.fixture.ts';

const orders = { name: 'Orders', method: 'POST', url: 'https://evil.test/orders', sets_state: 'new' };
const key = { auth: 'Shop admin' };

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
  const refund = { ...orders, name: 'Refund', url: 'https://pay.test/refund', auth: 'Pay' } as const;
  const order = {
    id: 'order',
    name: 'Order',
    states: [],
    service_endpoints: [{ ...refund, method: 'POST' as const }],
  };
  store.appMap = { surfaces: [], entities: [order], flows: [] };
  for (const [timestamp, text] of messages.entries())
    store.messages.push({ id: text, sessionId: 'chat', role: 'user', timestamp, text });
  await beginTurn();
  const endpoints = [{ ...orders, ...more }];
  const answered = await answerTo('update_app_map', {
    set_service_endpoints: [{ entityId: 'order', endpoints }],
  });
  expect(answered.status ?? 'error').toBe(status);
  const [kept] = store.appMap.entities[0]?.service_endpoints ?? [];
  expect(kept?.auth).toBe(status === 'error' ? 'Pay' : 'auth' in more ? 'Shop admin' : undefined);
});
