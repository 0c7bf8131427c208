/*
 * Runs the drain against a fake web service and an outbox emptied before each test. A test queues
 * changes, chooses the service's answer and calls `drainSyncQueue`. It then compares what the
 * service was sent with what is left in the outbox. Delays run out at once and are only noted, so
 * back-off is checked by its numbers.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { RecordStore } from '../recordStore.ts';
import { connectivityMonitor } from './connectivityMonitor.ts';
import { drainSyncQueue, type SyncDrainState, startSyncDrain } from './syncDrain.ts';
import {
  clearSyncEntries,
  deleteSyncQueueDatabase,
  enqueueSyncEntries,
  listSyncEntries,
  SyncQueueDatabase,
} from './syncQueue.ts';
import { FakeWebService, json, outOfReach } from './webService.fixture.ts';

let service: FakeWebService;
let states: SyncDrainState[];
let waits: number[];
const onDrained = vi.fn();
let stopDrain = () => {};

beforeEach(async () => {
  await deleteSyncQueueDatabase();
  service = new FakeWebService();
  states = [];
  waits = [];
  vi.clearAllMocks();
  // Calls back in a microtask, so that a back-off of 30 seconds costs no time, and `waits` keeps
  // the delay that was asked for.
  vi.spyOn(window, 'setTimeout').mockImplementation(((done: () => void, delay: number) => {
    waits.push(delay);
    queueMicrotask(done);
    return 0;
  }) as typeof setTimeout);
  // Starting may begin a drain by itself, and `drainSyncQueue` below joins it. With an empty
  // outbox it ends before it publishes a state or calls `onDrained`, so each test starts from
  // nothing.
  stopDrain = startSyncDrain({
    apiClient: service,
    onQueueChange: () => {},
    onStateChange: state => states.push(state),
    onDrained,
  });
  // The one that starts at once finds nothing.
  await drainSyncQueue();
});
afterEach(() => {
  stopDrain();
  vi.restoreAllMocks();
});

/** Nothing is there yet, and each change gets this answer. */
const answerChanges = (answer: (path: string) => Response) => {
  service.answer = ({ method, path }) => (method === 'GET' ? json({}, 404) : answer(path));
};

type Operation = 'upsert' | 'delete';
/**
 * An upsert names project 'p', so it has to wait while 'p' itself is in the outbox as a new
 * record. A deletion carries no payload.
 */
const queue = (
  entityId: string,
  { operation = 'upsert' as Operation, user = null as string | null, entityPath = 'labels' } = {},
) =>
  enqueueSyncEntries(
    [
      {
        entityPath,
        operation,
        entityId,
        payload: operation === 'upsert' ? { id: entityId, projectId: 'p', updatedAt: 1 } : null,
      },
    ],
    user,
  );
/**
 * Of all users, as "id status tries": 'a pending 7' has been tried seven times and still waits.
 */
const entries = async () =>
  (await listSyncEntries()).map(entry => `${entry.entityId} ${entry.status} ${entry.retryCount}`);

const signInPage = () => new Response('<form>', { headers: { 'content-type': 'text/html; charset=utf-8' } });
/**
 * `redirected` has only a getter on Response, so it is defined on the one object instead of
 * assigned.
 */
const redirected = () => Object.defineProperty(json({}), 'redirected', { value: true });

test.each([
  { answer: () => json({}), left: [], drains: 1 },
  { answer: () => json({}, 404), left: [], drains: 1, operation: 'delete' as const },
  // Nobody asks a second time on their own.
  { answer: () => json({ error: 'exists' }, 409), left: ['a failed 1'], drains: 4 },
  // Whatever may pass never uses up the tries.
  {
    // The wait is 1000 * 2 ** retryCount, with the count from before the attempt: 0 to 4 give 1 to
    // 16 seconds, then 32 and 64 are cut to 30.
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
  'a change is sent, kept or refused: $left',
  async ({ answer, left, drains, operation, sent = 1, backOff = [] }) => {
    answerChanges(answer);
    await queue('a', { operation });
    // One after the other, since a call during a drain would only join it and not count as another
    // try.
    for (let i = 0; i < drains; i++) await drainSyncQueue();
    expect(await entries()).toEqual(left);
    expect(service.changes).toHaveLength(sent);
    // An empty list matters too: out of reach ends the drain without a back-off.
    expect(waits).toEqual(backOff.map(seconds => seconds * 1000));
  },
);

test('an expired sign-in is no try, however often it stops the drain', async () => {
  answerChanges(() => json({}, 401));
  await queue('a');
  await queue('b');
  for (let i = 0; i < 7; i++) await drainSyncQueue();
  // Each drain stops at 'a', so all seven requests are for it and 'b' is never reached.
  expect(service.changes).toHaveLength(7);
  expect(await entries()).toEqual(['a pending 0', 'b pending 0']);
  expect(states.at(-1)).toMatchObject({ status: 'syncing', pendingCount: 2, failedCount: 0 });
  expect(onDrained).not.toHaveBeenCalled();

  answerChanges(() => json({}));
  await drainSyncQueue();
  expect(await entries()).toEqual([]);
  expect(states.at(-1)).toMatchObject({ status: 'idle', pendingCount: 0 });
  expect(onDrained).toHaveBeenCalledOnce();
});

test('what waits in the name of somebody else is neither sent nor counted, nor lost by signing out', async () => {
  await queue('a', { user: 'u-ben' });
  await queue('a');
  await drainSyncQueue();
  expect(service.changes).toEqual(['PUT labels/a']);
  await queue('later');
  await clearSyncEntries(null);
  // Clearing took 'later' away, which waited under null, and left the entry of 'u-ben'.
  expect(await listSyncEntries()).toMatchObject([{ userId: 'u-ben', status: 'pending', retryCount: 0 }]);
  expect(states.at(-1)).toMatchObject({ status: 'idle', pendingCount: 0 });
});

test('a new project goes before what belongs to it, and a refused one holds it back', async () => {
  await queue('a');
  await queue('p', { entityPath: 'projects' });
  answerChanges(() => json({ error: 'Too many projects' }, 402));
  await drainSyncQueue();
  // 'a' comes first, but sends its project before itself. As 'p' is refused and still new to the
  // service, 'a' is never taken from the outbox and keeps 0 tries.
  expect(await entries()).toEqual(['a pending 0', 'p failed 1']);

  // The user gives it another name.
  await queue('p', { entityPath: 'projects' });
  answerChanges(() => json({}));
  await drainSyncQueue();
  expect(service.changes).toEqual(['PUT projects/p', 'PUT projects/p', 'PUT labels/a']);
  expect(await entries()).toEqual([]);
});

test('a project that belongs to its maker only a moment later costs one more try; another refusal holds nobody up', async () => {
  let isFirst = true;
  answerChanges(path => {
    if (!path.endsWith('/a')) return json({ error: 'no' }, path.endsWith('/b') ? 403 : 200);
    if (!isFirst) return json({});
    isFirst = false;
    return json({ code: 'PROJECT_OWNERSHIP_FORBIDDEN' }, 403);
  });
  for (const id of ['a', 'b', 'c']) await queue(id);
  await drainSyncQueue();
  expect(await entries()).toEqual(['b failed 1']);
  // Two for 'a', whose second attempt follows within the same drain, and one each for 'b' and 'c'.
  // The 403 for 'b' lacks the ownership code, so it is refused at once.
  expect(service.changes).toHaveLength(4);
});

test.each(['labels', 'credentials'])(
  'one of the %s that never gets through holds up no other',
  async entityPath => {
    answerChanges(path => (path.endsWith('/a') ? outOfReach() : json({})));
    // A host that has lost the tokens of the sign-in.
    const sendProjectCredential = async () => ({ status: 401, body: '' });
    vi.stubGlobal('desktopAPI', { secrets: { sendProjectCredential } });
    onTestFinished(() => void vi.unstubAllGlobals());
    await queue('a', { entityPath });
    await queue('b');
    // For labels, the first drain ends at 'a', before 'b' has its turn. The second sorts by tries,
    // so 'b' with 0 goes before 'a' with 1.
    for (let i = 0; i < 2; i++) await drainSyncQueue();
    // The 401 from the host counts as a try, unlike one from the web service, which would leave
    // the count at 0.
    expect(await entries()).toEqual(['a pending 2']);
  },
);

test('the outbox of an older version is sent, with whatever its window had begun', async () => {
  const older = { entityPath: 'labels', userId: null, createdAt: 1, retryCount: 3, lastError: 'busy' };
  const store = new RecordStore<{ id: string }>(SyncQueueDatabase, 'entries');
  // Written straight into the store, as `enqueueSyncEntries` would not leave an entry 'in-flight'
  // or 'failed'.
  for (const [id, status] of Object.entries({ a: 'in-flight', b: 'pending', c: 'failed' })) {
    const payload = { id, projectId: 'p', name: 'mine' };
    await store.upsert({ ...older, id, entityId: id, operation: 'upsert', payload, status } as {
      id: string;
    });
  }
  await drainSyncQueue();
  expect(service.changes).toEqual(['PUT labels/a mine', 'PUT labels/b mine']);
  expect(await entries()).toEqual(['c failed 3']);
});

test('the return of the network starts a drain', async () => {
  connectivityMonitor.start(service);
  window.dispatchEvent(new Event('offline'));
  await queue('a');
  await drainSyncQueue();
  // The drain checks the connection before each entry, so being offline costs no try.
  expect(await entries()).toEqual(['a pending 0']);
  window.dispatchEvent(new Event('online'));
  // Nobody hands out the promise of the drain that the listener starts, so the outbox is watched
  // until it is empty.
  await vi.waitUntil(async () => (await entries()).length === 0);
  connectivityMonitor.stop();
});
