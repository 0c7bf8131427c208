import { afterEach, expect, test, vi } from 'vitest';
import { setWebClient } from '../bridge/webClient.ts';
import { FakeWebService, json, outOfReach } from '../records/cloud/webService.fixture.ts';
import { requestCliQuickstartKey } from './serviceKeys.ts';

afterEach(() => setWebClient(undefined));

test.each([
  [[json({}, 502), json({ key: 'k' })], 'k', 1500],
  [[json({}, 404), json({}, 404), json({}, 404), json({ key: 'k' })], 'k', 13_500],
  [[json({ error: 'Not yours' }, 403)], 'Not yours', 0],
  [[], 'Failed to fetch', 13_500],
])('a key is asked for until it is there or refused', async (answers, outcome, waited) => {
  vi.useFakeTimers();
  const service = new FakeWebService();
  service.answer = () => answers.shift() ?? outOfReach();
  setWebClient(service);
  const start = Date.now();
  let end = 0;
  const asked = requestCliQuickstartKey('p1')
    .catch((error: Error) => error.message)
    .finally(() => {
      end = Date.now();
    });
  await vi.runAllTimersAsync();
  expect(await asked).toBe(outcome);
  expect(end - start).toBe(waited);
  vi.useRealTimers();
});
