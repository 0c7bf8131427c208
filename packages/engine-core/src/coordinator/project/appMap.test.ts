/*
 * Checks what the app map learns from the model's tools, from scope cards and from tests of single
 * areas, and when it counts as a map of the whole app. Each test sets up a coordinator, sends
 * changes through a tool or a persist function, and then looks at `store.appMap`. Two tests also
 * call a stored endpoint, to see what its outcome does to the map and where its key turns up.
 */
import type { AppMap } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { listTestAccounts } from '../../accounts/testAccounts.ts';
import type { BrowserActionRequest } from '../../contracts/browserService.ts';
import { isAppDiscovered } from '../../memory/appMap.ts';
import { runModelLoop } from '../conversation/modelLoop.ts';
import { callTool, newCoordinator, say } from '../coordinator.fixture.ts';
import { persistFocusedTaskToAppMap, persistScopeCheckpointToAppMap } from './appMap.ts';

const page = (id: string) => ({ id, name: id, kind: 'page', auth_required: false });

test('two chats learn about the app at the same time', async () => {
  const one = newCoordinator();
  // Both coordinators write to one store. If each changed the map as it was at the start, the
  // later write would wipe out the other's page.
  const other = newCoordinator({ store: one.store });
  await Promise.all([
    one.answerTo('update_app_map', { add_surfaces: [page('cart')] }),
    other.answerTo('update_app_map', { add_surfaces: [page('login')] }),
  ]);
  expect(one.store.appMap?.surfaces.map(({ id }) => id)).toEqual(['cart', 'login']);
});

test('a test of one area makes no map of the app, and tells whether that lies behind its login', async () => {
  const { runtime, session, store } = newCoordinator();
  const tested = (name: string, isBehindLogin: boolean) =>
    persistFocusedTaskToAppMap(runtime, session, { name, description: 'It works.', isBehindLogin });
  await tested('Cart', false);
  expect(store.appMap?.surfaces).toHaveLength(1);
  // A page known from a focused test alone carries a description, here "It works.", which sets it
  // apart from a page found by looking around.
  expect(isAppDiscovered(store.appMap)).toBe(false);

  const area = { name: 'Account', url: '', risk: 'high', reason: '', requires_auth: true } as const;
  // This area has no `origin`, so the card does not count as one of the user's wishes alone. Its
  // page is stored without a description, and the app counts as discovered from then on.
  await persistScopeCheckpointToAppMap(runtime, session, { areas: [area] });
  // Needing a login is kept once it is known: Account stays behind it although this test got by
  // without one, and Cart moves there with the next test.
  await tested('Account', false);
  await tested('Cart', true);
  expect(store.appMap?.surfaces).toMatchObject([
    { name: 'Cart', auth_required: true },
    { name: 'Account', auth_required: true },
  ]);
  expect(isAppDiscovered(store.appMap)).toBe(true);
});

test('a scope of nothing but what the user has named makes no map of the app', async () => {
  const { runtime, session, store } = newCoordinator();
  const area = { name: 'Cart', url: '', risk: 'high', reason: '', requires_auth: false } as const;
  // With every area from the user, a new page gets its own name as its description, which marks it
  // as partial knowledge.
  const named = [{ ...area, origin: 'user_scope' as const }];
  await persistScopeCheckpointToAppMap(runtime, session, { areas: named });
  expect(store.appMap?.surfaces).toHaveLength(1);
  expect(isAppDiscovered(store.appMap)).toBe(false);

  const found = { ...area, name: 'Login', origin: 'discovered' as const };
  await persistScopeCheckpointToAppMap(runtime, session, { areas: [found] });
  // The same page comes back as the user's wish. It is in the map already, so it gets no
  // description, and the app stays discovered.
  await persistScopeCheckpointToAppMap(runtime, session, { areas: [{ ...found, origin: 'user_scope' }] });
  expect(isAppDiscovered(store.appMap)).toBe(true);
});

test('an area with a made-up address stays out of the map', async () => {
  const { runtime, session, store } = newCoordinator();
  // Only the cart's address was seen. The blog shares its host, but that is not enough to get it
  // into the map.
  runtime.chat.observedUrls.add('https://shop.test/cart');
  const areas = ['cart', 'blog'].map(name => ({
    name,
    url: `https://shop.test/${name}`,
    risk: 'low' as const,
    reason: '',
    requires_auth: false,
  }));
  await persistScopeCheckpointToAppMap(runtime, session, { areas });
  expect(store.appMap?.surfaces.map(({ name }) => name)).toEqual(['cart']);
});

/**
 * Starts with "refunded" out of reach, so that a successful call of the endpoint below, whose
 * `sets_state` names it, has something to change.
 */
const order: AppMap['entities'][number] = {
  id: 'order',
  name: 'Order',
  states: [{ name: 'refunded', reachable: false }],
};
const refund = { name: 'Refund', method: 'POST', url: 'https://api.test/refund', sets_state: 'refunded' };

test('the key of an endpoint is used by its name, and shown to nobody', async () => {
  const KEY = 'Bearer s3cr3t-t0ken';
  const requests: BrowserActionRequest[] = [];
  const chat = newCoordinator({
    deps: {
      computerUseService: {
        async invoke(request) {
          requests.push(request);
          // The reply repeats the key, so the answer to the model would contain it unless it is
          // taken out on the way.
          const httpResponse = { status: 201, headers: {}, body: `Done for ${KEY}`, truncated: false };
          return { screenshot: '', url: 'about:blank', metadata: { httpResponse } };
        },
        async cleanupSession() {},
      },
    },
  });
  const { runtime, store, answerTo } = chat;
  store.appMap = { surfaces: [], entities: [order], flows: [] };
  const end = await chat.beginTurn();
  const entry = { entityId: 'order', endpoints: [{ ...refund, auth: KEY }] };
  // Goes through the model loop and not through `answerTo`, so that the call with the key in its
  // arguments passes the conversation trace that is searched at the end.
  chat.script(callTool('update_app_map', { set_service_endpoints: [entry] }), say('Kept.'));
  await runModelLoop(runtime, chat.session, 'Keep the endpoint');
  // The model writes the list again and was never shown the key.
  await answerTo('update_app_map', { set_service_endpoints: [{ entityId: 'order', endpoints: [refund] }] });

  const call = { entity_id: 'order', endpoint_name: 'Refund', body_overrides: { id: 5 } };
  const answered = await answerTo('call_service_endpoint', call);
  expect(answered).toMatchObject({ status: 'done', httpStatus: 201 });
  // The key still arrives as the Authorization header although the second list came without
  // `auth`, so writing the list again must not lose it. `body_overrides` becomes the JSON body.
  expect(requests[0]?.args).toMatchObject({ headers: { Authorization: KEY }, body: '{"id":5}' });
  expect(store.appMap?.entities[0]?.states[0]).toMatchObject({ name: 'refunded', reachable: true });
  // Keeping the key must not make it appear among the project's test accounts.
  expect(await listTestAccounts(runtime.baseDeps, 'p1')).toEqual([]);

  // Shows that the trace did record the endpoint, so the search below does not pass merely because
  // the trace is empty.
  expect(JSON.stringify(runtime.conversationTrace)).toContain('Endpoint order: Refund');
  const shown = [answered, await answerTo('read_app_map'), store.appMap, runtime.conversationTrace];
  // Searches for the token without its "Bearer" prefix, which also finds it where the prefix was
  // cut off.
  expect(JSON.stringify([...shown, chat.sinkEvents])).not.toContain('s3cr3t-t0ken');
  await end();
});

test('an endpoint that refuses changes nothing in the map', async () => {
  const { store, answerTo } = newCoordinator();
  const entities = [{ ...order, service_endpoints: [{ ...refund, method: 'POST' as const }] }];
  store.appMap = { surfaces: [], entities, flows: [] };
  expect(
    await answerTo('call_service_endpoint', { entity_id: 'order', endpoint_name: 'Refund' }),
  ).toMatchObject({
    status: 'error',
    error: expect.stringContaining('https://api.test/refund'),
  });
  // A wrong name is answered with the names that do exist, from which the model can correct
  // itself.
  expect(
    await answerTo('call_service_endpoint', { entity_id: 'order', endpoint_name: 'Delete' }),
  ).toMatchObject({ error: expect.stringContaining('Available: Refund') });
  // After both failures "refunded" is still unreachable.
  expect(store.appMap.entities).toEqual(entities);
});
