import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { connectivityMonitor } from './connectivityMonitor.ts';
import { drainSyncQueue, type SyncDrainState, startSyncDrain } from './syncDrain.ts';
import { clearSyncEntries, deleteSyncQueueDatabase, enqueueSyncEntry, listSyncEntries } from './syncQueue.ts';
import { FakeWebService, json, outOfReach } from './webService.fixture.ts';

let service: FakeWebService;
let states: SyncDrainState[];
let waits: number[];
const onDrained = vi.fn();
const emit = vi.fn();
let stopDrain = () => {};

beforeEach(async () => {
  await deleteSyncQueueDatabase();
  service = new FakeWebService();
  states = [];
  waits = [];
  vi.clearAllMocks();
  vi.spyOn(window, 'setTimeout').mockImplementation(((done: () => void, delay: number) => {
    waits.push(delay);
    queueMicrotask(done);
    return 0;
  }) as typeof setTimeout);
  stopDrain = startSyncDrain({
    apiClient: service,
    onQueueChange: () => {},
    onStateChange: state => states.push(state),
    onDrained,
    telemetry: { emit, flush: async () => {}, destroy: () => {} },
  });
  // The one that starts at once finds nothing.
  await drainSyncQueue();
});
afterEach(() => {
  stopDrain();
  vi.restoreAllMocks();
});

const queue = (id: string, operation: 'upsert' | 'delete' = 'upsert') =>
  enqueueSyncEntry('labels', operation, id, operation === 'upsert' ? { id } : null);
const entries = async () =>
  (await listSyncEntries()).map(entry => `${entry.entityId} ${entry.status} ${entry.retryCount}`);

const signInPage = () => new Response('<form>', { headers: { 'content-type': 'text/html; charset=utf-8' } });
const redirected = () => Object.defineProperty(json({}), 'redirected', { value: true });

test.each([
  { answer: () => json({}), left: [], drains: 1 },
  { answer: () => json({}, 404), left: [], drains: 1, operation: 'delete' as const },
  // Refused for good: sent three times over three drains, then left alone.
  { answer: () => json({ error: 'exists' }, 409), left: ['a failed 5'], drains: 4, sent: 3 },
  // Whatever may pass never uses up the tries.
  {
    answer: () => json({}, 503),
    left: ['a pending 7'],
    drains: 7,
    sent: 7,
    backOff: [1, 2, 4, 8, 16, 30, 30],
  },
  { answer: () => json({}, 429), left: ['a pending 1'], drains: 1, backOff: [1] },
  { answer: outOfReach, left: ['a pending 7'], drains: 7, sent: 7 },
  { answer: signInPage, left: ['a pending 1'], drains: 1 },
  { answer: redirected, left: ['a pending 1'], drains: 1 },
])(
  'a change is sent, kept or given up: $left',
  async ({ answer, left, drains, operation, sent = 1, backOff = [] }) => {
    service.answer = answer;
    await queue('a', operation);
    for (let i = 0; i < drains; i++) await drainSyncQueue();
    expect(await entries()).toEqual(left);
    expect(service.changes).toHaveLength(sent);
    expect(waits).toEqual(backOff.map(seconds => seconds * 1000));
  },
);

test('an expired sign-in is no try, however often it stops the drain', async () => {
  service.answer = () => json({}, 401);
  await queue('a');
  await queue('b');
  for (let i = 0; i < 7; i++) await drainSyncQueue();
  expect(service.changes).toHaveLength(7);
  expect(await entries()).toEqual(['a pending 0', 'b pending 0']);
  expect(states.at(-1)).toMatchObject({ status: 'syncing', pendingCount: 2, failedCount: 0 });
  expect(onDrained).not.toHaveBeenCalled();

  service.answer = () => json({});
  await drainSyncQueue();
  expect(await entries()).toEqual([]);
  expect(states.at(-1)).toMatchObject({ status: 'idle', pendingCount: 0 });
  expect(onDrained).toHaveBeenCalledOnce();
});

test('what waits in the name of somebody else is neither sent nor counted, nor lost by signing out', async () => {
  await enqueueSyncEntry('labels', 'upsert', 'a', { id: 'a' }, 'u-ben');
  await queue('a');
  await drainSyncQueue();
  expect(service.changes).toEqual(['PUT labels/a']);
  await queue('later');
  await clearSyncEntries(null);
  expect(await listSyncEntries()).toMatchObject([{ userId: 'u-ben', status: 'pending', retryCount: 0 }]);
  expect(states.at(-1)).toMatchObject({ status: 'idle', pendingCount: 0 });
});

test('a record whose project has not arrived yet is tried again; another refusal holds nobody up', async () => {
  service.answer = ({ path }) =>
    path.endsWith('/a')
      ? json({ code: 'PROJECT_OWNERSHIP_FORBIDDEN' }, 403)
      : json({ error: 'no' }, path.endsWith('/b') ? 403 : 200);
  for (const id of ['a', 'b', 'c']) await queue(id);
  await drainSyncQueue();
  expect(await entries()).toEqual(['a pending 1', 'b failed 1']);
  expect(emit.mock.calls.map(([event]) => event.msg)).toEqual(['project_ownership_403_retrying']);
});

test('a change that was replaced while it waited for its turn is not sent', async () => {
  await queue('a');
  await queue('b');
  service.answer = async ({ path }) => {
    if (path.endsWith('/a')) await enqueueSyncEntry('labels', 'upsert', 'b', { id: 'b' });
    return json({});
  };
  await drainSyncQueue();
  expect(service.changes).toEqual(['PUT labels/a']);
  expect(await entries()).toEqual(['b pending 0']);
});

test('the return of the network starts a drain', async () => {
  connectivityMonitor.start(service);
  window.dispatchEvent(new Event('offline'));
  await queue('a');
  await drainSyncQueue();
  expect(await entries()).toEqual(['a pending 0']);
  window.dispatchEvent(new Event('online'));
  await vi.waitUntil(async () => (await entries()).length === 0);
  connectivityMonitor.stop();
});
