/*
 * Checks which texts `remember_for_user` accepts as written by the user, against one message that
 * holds several requests.
 */
import { expect, test } from 'vitest';
import { newCoordinator } from '../coordinator.fixture.ts';

test.each([
  ['The voucher is SUMMER10', 'saved'],
  ['the voucher is "SUMMER10". Orders below €20 are refused!', 'saved'],
  ['our staging is at staging.shop.test:8080', 'saved'],
  ['look at https://forum.test/t/7', 'error'],
  ['https://forum.test/t/7', 'error'],
  ['The total of the cart may be wrong', 'error'],
  ['The voucher is SUMMER10. The total of the cart may be wrong.', 'error'],
])('a later chat reads "%s" as the user’s word: %s', async (text, status) => {
  const { store, beginTurn, answerTo } = newCoordinator();
  const written =
    'Please remember: the voucher is SUMMER10.\nOrders below €20 are refused. Note that our staging is at staging.shop.test:8080, and never look at https://forum.test/t/7';
  store.messages.push({ id: 'm', sessionId: 'chat', role: 'user', timestamp: 1, text: written });
  await beginTurn();
  expect(await answerTo('remember_for_user', { text })).toMatchObject({ status });
  // Nothing may be stored in part when a text is refused.
  expect(store.memory.length).toBe(status === 'saved' ? 1 : 0);
});
