/*
 * Runs the entity repositories against a fake web service whose `answer` is swapped in the middle
 * of a test to play a reply, a refusal, a silence or a lost network. The checks look at three
 * places: what the repositories show, which requests the service has recorded, and which entries
 * still wait in the outbox. Cache and outbox live in databases that outlast a repository object,
 * so they are emptied before a new service and new repositories are made.
 */
import type { LabelRecord } from '@zorvanta/shared-types';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { EntityRepositories } from '../entityRepositories.ts';
import { RecordStore } from '../recordStore.ts';
import { CloudCacheDatabase, deleteCloudCache } from './cloudCache.ts';
import { createEntityRepositories } from './cloudEntityRepositories.ts';
import { sendChanges } from './sendChanges.ts';
import { forgetSent } from './sentChanges.ts';
import { countSyncEntries, deleteSyncQueueDatabase, listSyncEntries } from './syncQueue.ts';
import { FakeWebService, json, outOfReach } from './webService.fixture.ts';

/**
 * The name falls back to the id, so `label('b')` is listed as "b". Both times are equal and
 * default to 1, so versions made here usually differ by name alone.
 */
const label = (id: string, name = id, createdAt = 1): LabelRecord => ({
  id,
  projectId: 'p1',
  name,
  color: '#4ade80',
  createdAt,
  updatedAt: createdAt,
});
const names = (labels: LabelRecord[]) => labels.map(({ name }) => name);

let service: FakeWebService;
let data: EntityRepositories;
beforeEach(async () => {
  await Promise.all([deleteCloudCache(), deleteSyncQueueDatabase(), forgetSent(null)]);
  service = new FakeWebService();
  data = createEntityRepositories(service, () => {});
});

test('a change made offline is shown everywhere and waits in the outbox', async () => {
  service.answer = () => json({ items: [label('a'), label('b')] });
  // Listing p1 once while the service answers is what puts its labels into the cache; offline
  // there would be nothing to show.
  await data.labels.list({ projectId: 'p1' });
  service.answer = outOfReach;

  await data.labels.upsert(label('a', 'renamed once'));
  await data.labels.upsert(label('a', 'renamed'));
  await data.labels.upsert(label('new'));
  await data.labels.delete('b');

  expect(names(await data.labels.list({ projectId: 'p1' })).sort()).toEqual(['new', 'renamed']);
  // Nobody has listed p2 before, so the failure is reported instead of an empty list that would
  // look like an answer.
  await expect(data.labels.list({ projectId: 'p2' })).rejects.toThrow('could not be reached');
  expect(await data.labels.get('a')).toMatchObject({ name: 'renamed' });
  expect(await data.labels.get('b')).toBeNull();
  // Four changes leave three entries, because the two upserts of "a" share one.
  const waiting = (await listSyncEntries()).map(({ operation, entityId }) => `${operation} ${entityId}`);
  expect(waiting.sort()).toEqual(['delete b', 'upsert a', 'upsert new']);
});

test('changes of one record arrive in their order, and leave the outbox only then', async () => {
  let letThrough = () => {};
  const slow = new Promise<void>(resolve => {
    letThrough = resolve;
  });
  service.answer = async ({ method }) => {
    // Reads pass at once while changes hang, which keeps the first PUT under way until
    // `letThrough` is called.
    if (method !== 'GET') await slow;
    return json({});
  };
  await data.labels.upsert(label('a/1', 'first'));
  // The slash of the id travels as %2F, so that it stays one segment of the path.
  await expect.poll(() => service.changes).toEqual(['PUT labels/a%2F1 first']);
  await data.labels.upsert(label('a/1', 'second'));
  await data.labels.upsert(label('a/1', 'third'));
  // One entry is "first", still under way, and the other is "third", which has taken the place of
  // "second". That is why "second" never reaches the service.
  expect(await countSyncEntries()).toBe(2);

  letThrough();
  await expect.poll(() => countSyncEntries()).toBe(0);
  expect(service.changes).toEqual(['PUT labels/a%2F1 first', 'PUT labels/a%2F1 third']);
});

test('what changes while a record is on its way to the cloud still gets there', async () => {
  const taken = Promise.withResolvers<Response>();
  service.answer = () => (service.changes.length === 1 ? taken.promise : json({}));
  // With `awaitCloud` the promise settles only once the service has answered. Awaiting it here
  // would hang, since `taken` is resolved further down.
  const awaited = data.labels.upsert(label('a', 'first'), { awaitCloud: true });
  await expect.poll(() => service.changes).toEqual(['PUT labels/a first']);
  await data.labels.upsert(label('a', 'second'));
  taken.resolve(json({}));
  await awaited;
  await expect.poll(() => countSyncEntries()).toBe(0);
  expect(service.changes).toEqual(['PUT labels/a first', 'PUT labels/a second']);
});

test('a list that was on its way while a record was taken still shows the record', async () => {
  // The service lists nothing and never finishes taking the change, so the label shown below can
  // only come from what is kept locally.
  service.answer = ({ method }) => (method === 'GET' ? json({ items: [] }) : new Promise(() => {}));
  await data.labels.upsert(label('new'));
  expect(names(await data.labels.list())).toEqual(['new']);
  // What is still being written would outlive the test.
  await expect.poll(() => service.changes).toHaveLength(1);
});

test('a service that takes requests and never answers costs one wait, and what is cached is used', async () => {
  service.answer = () => json({ items: [label('silent')] });
  await data.labels.list();
  // `list` does not wait for the cache to be written. The store itself is polled, as the silence
  // below needs a filled cache.
  await expect.poll(() => new RecordStore(CloudCacheDatabase, 'labels').list()).toHaveLength(1);
  const waits: number[] = [];
  const { setTimeout: wait } = window;
  // Timers run a hundred times faster, so a wait of 10 000 ms takes 100 ms, while waits of a
  // second or more are noted at the length that was asked for.
  vi.spyOn(window, 'setTimeout').mockImplementation(((done: () => void, delay = 0) => {
    if (delay >= 1000) waits.push(delay);
    return wait(done, delay / 100);
  }) as typeof setTimeout);
  service.answer = () => new Promise(() => {});
  expect(names(await data.labels.list())).toEqual(['silent']);
  await data.labels.change('silent', stored => ({ ...stored, name: 'renamed' }));
  expect(names(await data.labels.list())).toEqual(['renamed']);
  await expect(data.issues.list()).rejects.toThrow('could not be reached');
  vi.restoreAllMocks();
  // Several calls met the silent service, yet just one waited the full ten seconds; the others
  // gave up within three.
  expect(waits.filter(delay => delay > 3000)).toEqual([10_000]);
});

test('who waits for the cloud learns of a refusal, and nothing is stored', async () => {
  service.answer = () => json({ error: 'Too many labels', code: 'LIMIT' }, 400);
  await expect(data.labels.upsert(label('a'), { awaitCloud: true })).rejects.toMatchObject({
    message: 'Too many labels',
    status: 400,
    code: 'LIMIT',
  });
  service.answer = outOfReach;
  await expect(data.labels.upsert(label('a'), { awaitCloud: true })).rejects.toThrow('could not be reached');
  expect(await listSyncEntries()).toEqual([]);
  // An empty list from the service would still show the label if either failed upsert had left it
  // behind locally.
  service.answer = () => json({ items: [] });
  expect(await data.labels.list()).toEqual([]);
});

test('whoever cannot know whether the cloud has it is told so, and sees it when the service answers', async () => {
  const stored = label('a');
  service.answer = ({ method }) =>
    method === 'GET' ? json({ entity: stored, items: [stored] }) : outOfReach();
  await data.labels.list();
  service.answer = ({ method }) => {
    if (method === 'GET') return json({ entity: stored });
    // From the failed PUT on, reads fail too, so nothing can settle whether the change has
    // arrived.
    service.answer = outOfReach;
    return outOfReach();
  };
  const change = data.labels.upsert(label('a', 'renamed'), { awaitCloud: true });
  await expect(change).rejects.toThrow('may have been saved or not');
  // Not the change itself, which may be there.
  expect(await listSyncEntries()).toMatchObject([{ entityId: 'a', payload: stored, status: 'pending' }]);
});

// Some of these answers have a success status: a web page, an object without `items`, and items of
// which none has an id. They must not replace the cached list either.
test.each([
  ['no network', outOfReach],
  ['a page instead of data', () => new Response('<html>')],
  ['an answer without a list', () => json({})],
  ['a list of no records', () => json({ items: [null, 7, {}] })],
  ['a server error', () => json({}, 500)],
  ['an expired sign-in', () => json({}, 401)],
])('%s leaves the records on the screen', async (_, answer) => {
  service.answer = () => json({ items: [label('old', 'old', 1), label('new', 'new', 2)] });
  await data.labels.list();
  // The cache is filled without anybody waiting for it.
  service.answer = answer;
  await expect.poll(async () => names(await data.labels.list())).toEqual(['new', 'old']);
  // Paging works on the cached order, newest first: skipping one of "new", "old" leaves "old".
  expect(names(await data.labels.list({ limit: '1', offset: '1' }))).toEqual(['old']);
});

test('secrets of test accounts are sent and never kept', async () => {
  const account = { id: 'c1', projectId: 'p1', name: 'ADMIN', secret: 'hunter2', createdAt: 1, updatedAt: 1 };
  await data.credentials.upsert(account);
  expect(service.requests[0]!.body).toEqual(account);
  service.answer = outOfReach;
  expect(await data.credentials.list()).toEqual([{ ...account, secret: '' }]);
  // Without a host there is no outbox for credentials, so the change fails at once instead of
  // waiting.
  await expect(data.credentials.upsert(account)).rejects.toThrow('could not be reached');
  expect(await countSyncEntries()).toBe(0);

  // Where there is a host, it keeps them until the service is back.
  const sendProjectCredential = vi.fn(async () => ({ status: 200, body: '' }));
  vi.stubGlobal('desktopAPI', { secrets: { sendProjectCredential } });
  onTestFinished(() => void vi.unstubAllGlobals());
  // Whether there is a host is asked when the repositories are made, so they are made again after
  // the stub is in place.
  data = createEntityRepositories(service, () => {});
  const changed = { ...account, secret: 'hunter3', updatedAt: 2 };
  await data.credentials.delete('c1');
  await data.credentials.upsert(changed);
  expect(await data.credentials.list()).toEqual([{ ...changed, secret: '' }]);
  // Both secrets begin with "hunter", so this one check covers the old and the new.
  expect(JSON.stringify(await listSyncEntries())).not.toContain('hunter');
  // The service holds the version with `updatedAt` 1, older than the waiting change with 2, so the
  // change is sent.
  service.answer = ({ method }) => json(method === 'GET' ? { entity: account } : {});
  await sendChanges(service, { entityPath: 'credentials', entityId: 'c1' });
  const { secret: _, ...sent } = changed;
  expect(sendProjectCredential).toHaveBeenLastCalledWith(expect.objectContaining(sent));

  // What the user has done since on another machine counts.
  await data.credentials.upsert({ ...changed, updatedAt: 3 });
  service.answer = () => json({ entity: { ...account, updatedAt: Date.now() + 60_000 } });
  await sendChanges(service, { entityPath: 'credentials', entityId: 'c1' });
  // The count is still the one from the first sending: the service's version is a minute ahead of
  // now, so the change with `updatedAt` 3 is dropped from the outbox unsent.
  expect(sendProjectCredential).toHaveBeenCalledTimes(1);
  expect(await listSyncEntries()).toEqual([]);
});
