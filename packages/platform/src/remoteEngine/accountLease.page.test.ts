/*
 * Plans and chats run against a test service, `stand`, to show that borrowed team accounts go back
 * and that a changed password reaches the engine. Tests set `stand.disturb` to delay, refuse or
 * swallow chosen requests; `undefined` leaves a request to its usual answer. Each test ends by
 * polling until `leased` is empty, as returns go on in the background.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { json, silence } from '../../../../tests/stand/service/service.ts';
import { runPlan } from '../runs/planRuns.ts';
import { giveBackLeftAccounts } from './accountLease.ts';
import { endEngineStage, newPlan, openChat, stand, startEngineStage, times } from './engineStage.fixture.ts';

beforeEach(startEngineStage);
afterEach(endEngineStage);

test('a plan runs again at once, although its test account is still on its way back', async () => {
  const plan = newPlan(1);
  // One second is well below `RELEASE_PATIENCE_MS`, so the second run waits for the return instead
  // of giving up on it.
  stand.disturb = async ({ method, path }) => {
    const isReturn = method === 'DELETE' && path.endsWith('/credential-pool/lease');
    if (isReturn) await new Promise(resolve => setTimeout(resolve, 1000));
    return undefined;
  };
  expect(await runPlan(plan.id)).toMatchObject({ status: 'passed' });
  // Proves that the first return is still under way; otherwise the second run would have nothing
  // to wait for.
  expect(stand.sharedAccounts.leased).not.toEqual([]);
  expect(await runPlan(plan.id)).toMatchObject({ status: 'passed' });
  await expect.poll(() => stand.sharedAccounts.leased).toEqual([]);
});

// With `POST`, `release` already knows the lease but waits for `#asking`: a `DELETE` that overtook
// the grant would leave the account borrowed.
test.each([
  ['POST', '/lease'],
  // Nothing is borrowed yet when the stop comes.
  ['GET', '/credentials'],
])(
  'an account that is granted only after the user has stopped the agent is given back: %s %s',
  async (...late) => {
    const { session, agent } = await openChat();
    const granted = Promise.withResolvers<void>();
    let isAsked = false;
    stand.disturb = async ({ method, path }) => {
      if (method !== late[0] || !path.endsWith(late[1])) return undefined;
      isAsked = true;
      await granted.promise;
      return undefined;
    };
    const sending = agent.sendMessage(session, 'Look at the search');
    await expect.poll(() => isAsked).toBe(true);
    // Not awaited yet, since the return may wait for the very request that is held until `granted`
    // resolves.
    const stopping = agent.stop();
    // A return that does not wait has reached the service by then.
    await new Promise(resolve => setTimeout(resolve, 300));
    granted.resolve();
    await Promise.all([sending, stopping]);
    const leases = () => stand.requests.filter(request => request.endsWith('/lease'));
    await expect.poll(() => leases().at(-1)).toMatch(/^DELETE/);
    await expect.poll(() => stand.sharedAccounts.leased).toEqual([]);
  },
);

test.each([
  ['refuses', () => json({}, 503)],
  ['cannot be reached', () => Promise.reject(new TypeError('Failed to fetch'))],
])('a new password reaches an engine with the next message when it %s the first time', async (_, fail) => {
  const { session, agent } = await openChat();
  const store = (secret: string) => {
    const account = { ...times, id: 'own', projectId: session.projectId, name: 'Customer', secret };
    stand.records.put(stand.accounts.named('Anna'), 'credentials', account);
  };
  store('lamp-0815');
  await agent.sendMessage(session, 'Look at the search');
  store('lamp-4712');
  let brought = 0;
  stand.disturb = ({ path }) => {
    const isBringing = path.includes('/engine/') && path.endsWith('/credentials');
    return isBringing && ++brought === 1 ? fail() : undefined;
  };
  for (let message = 1; message <= 3; message++) await agent.sendMessage(session, 'Look at the search');
  // The first message's attempt fails, the second message brings the password again, and the third
  // finds nothing changed since then.
  expect(brought).toBe(2);
  await expect.poll(() => stand.sharedAccounts.leased).toEqual([]);
});

test('an account that could not be given back before the page went away is given back by the next one', async () => {
  const plan = newPlan(1);
  stand.disturb = ({ method }) => (method === 'DELETE' ? silence() : undefined);
  expect(await runPlan(plan.id)).toMatchObject({ status: 'passed' });
  // One `POST` and one unanswered `DELETE`, so the lease still stands in `returningAtom`.
  await expect.poll(() => stand.requests.filter(request => request.endsWith('/lease')).length).toBe(2);
  stand.disturb = () => undefined;
  // Takes the lock as `shared`, so the first return, which still holds it, does not block this
  // one.
  giveBackLeftAccounts();
  await expect.poll(() => stand.sharedAccounts.leased).toEqual([]);
});
