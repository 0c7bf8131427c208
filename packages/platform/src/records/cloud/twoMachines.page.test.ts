/*
 * Checks how the records of this machine and those of the service come together when somebody else
 * writes at the same time, when the service is away, or when an answer is slow or lost. This
 * machine, Ben's, is the real thing: repositories, cache and outbox in the browser's databases,
 * and the drain that sends what waits. The service runs inside the page, and the other machine is
 * just Anna's writes into it. A test mostly reads a list to fill the cache, bends `disturb` or
 * `afterAnswer`, writes on both sides, lets the outbox empty and compares what the service has
 * with what was refused. The service, the repositories and `shown` are module-wide and begin anew
 * before a test, while clean-up has to wait until nothing is being sent.
 */
import { pause } from '@zorvanta/engine-core';
import type { IssueRecord, PlanStep, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { answerPage, SERVICE_URL } from '../../../../../tests/stand/service/inPage.ts';
import { json, StandService, silence } from '../../../../../tests/stand/service/service.ts';
import { createApiClient } from '../../bridge/webClient.ts';
import type { EntityRepositories } from '../entityRepositories.ts';
import { readRecords } from '../recordStore.ts';
import { CACHE_STORES, CloudCacheDatabase, deleteCloudCache, mergeIntoCache } from './cloudCache.ts';
import { createEntityRepositories } from './cloudEntityRepositories.ts';
import type { ShownRecord } from './offlineEntityAdapter.ts';
import { type OvertakenChange, onOvertakenChange } from './overtakenChanges.ts';
import { namedChanges } from './peoplesFields.ts';
import { ALL_HAVE_LOOKED_MS, forgetSent } from './sentChanges.ts';
import { drainSyncQueue, startSyncDrain } from './syncDrain.ts';
import {
  countSyncEntries,
  deleteSyncQueueDatabase,
  listSyncEntries,
  sendSyncEntryAgain,
} from './syncQueue.ts';

/**
 * The lowest times in use here, so that a version dated 5, 9 or `Date.now()` is later than
 * whatever was made from these.
 */
const times = { createdAt: 1, updatedAt: 1 };
const step = (text: string): PlanStep => ({ type: 'action', text });
/**
 * The version from which both sides set out. Since a put replaces the whole record, Anna's `{
 * ...PLAN, labels }` also undoes whatever this machine has stored in the meantime, which is how
 * the tests play a machine that has not seen it.
 */
const PLAN: TestPlanRecord = {
  ...times,
  id: 'plan',
  projectId: 'p1',
  title: 'Buy a lamp',
  steps: [step('Open the shop'), step('Put a lamp into the cart')],
};

/**
 * Two hooks steer it. `disturb` runs before a request is handled, and what it returns is the
 * answer, while undefined lets the request through. `afterAnswer` runs when the service has
 * already stored the change, so throwing there loses only the answer.
 */
let stand: StandService;
/** Of this machine. The other one is whatever Anna puts into the service. */
let data: EntityRepositories;
/** On the screen. */
let shown: object | undefined;
/**
 * Made once for all tests, so whoever counts its calls has to clear it first.
 */
const onNews = vi.fn();
/**
 * Does nothing until a drain has been started, and from then on stops the one that was started
 * last.
 */
let stopDrain = () => {};
/** As another window does. */
let startDrain = () => {};

// The databases go first, so that neither cache nor outbox carries anything over. The project and
// the plan are put into the service alone: this machine knows nothing of them until a test reads
// them, and a test that goes away at once has no cache to fall back on.
beforeEach(async () => {
  await Promise.all([deleteCloudCache(), deleteSyncQueueDatabase()]);
  stand = new StandService();
  answerPage(stand);
  const { accessToken } = stand.accounts.issue(stand.accounts.named('Ben'));
  const apiClient = createApiClient(SERVICE_URL, {
    userId: () => 'u-ben',
    getToken: async () => accessToken,
    replaceToken: async () => null,
  });
  shown = undefined;
  // Reads the variable when it is asked, not now, so a test can set `shown` at any point and the
  // repositories see the new value with the next change.
  const shownRecord = () => shown as ReturnType<ShownRecord>;
  data = createEntityRepositories(apiClient, () => {}, shownRecord, onNews);
  // A function of its own, so that a test can stop the drain and start a second one over the same
  // outbox, as when a window is closed and another one opens.
  startDrain = () => {
    const nothing = () => {};
    const hooks = { onQueueChange: nothing, onStateChange: nothing, onDrained: nothing };
    stopDrain = startSyncDrain({ apiClient, ...hooks });
  };
  startDrain();
  await drainSyncQueue();
  annaPuts('projects', { ...times, id: 'p1', name: 'Lamp shop', orgShared: true });
  annaPuts('test-plans', PLAN);
});
// The order matters. With the drain still running, new sending could begin behind the wait, and
// what has been sent may be forgotten only when nobody is adding to it any longer. The stubbed
// clock and timers are given back after that.
afterEach(async () => {
  stopDrain();
  await nothingIsSent();
  // What was sent last would be looked at during the next test.
  await forgetSent('u-ben');
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  stand.demandRightUse();
});

/**
 * Taken from the service's own signature, so that a kind which it does not know fails to compile.
 */
type Kind = Parameters<StandService['records']['put']>[1];
/**
 * Goes straight into the store and not through a request. That is why it works during an outage,
 * and why it does not turn up in `stand.requests`.
 */
const annaPuts = <T extends { id: string }>(kind: Kind, record: T) =>
  stand.records.put(stand.accounts.named('Anna'), kind, record);
/**
 * Unlike `annaPuts` this is a real request in her name, so `disturb` can turn it down. During an
 * outage use `annaDeletesDuringOutage`, or the check for `ok` fails.
 */
async function annaDeletes(path: string): Promise<void> {
  const { accessToken } = stand.accounts.issue(stand.accounts.named('Anna'));
  const headers = { authorization: `Bearer ${accessToken}` };
  const address = `${SERVICE_URL}/api/sync/entities/${path}`;
  expect((await stand.answer(new Request(address, { method: 'DELETE', headers }))).ok).toBe(true);
}
/** Of what this machine had given up: the service stores it right after the next thing that it hears of the same record. */
function comesLate(kind: Kind, record: { id: string }): void {
  // Whatever hook was there is kept, called for requests that do not matter here, and put back
  // afterwards.
  const { afterAnswer } = stand;
  stand.afterAnswer = asked => {
    // Reading does not set it off, nor does a write to another record. Only a PUT or DELETE of
    // this one does, and the hook is taken out before the late version is stored, so that it
    // happens once.
    if (asked.method === 'GET' || !asked.path.endsWith(`${kind}/${record.id}`)) return afterAnswer(asked);
    stand.afterAnswer = afterAnswer;
    annaPuts(kind, record);
  };
}
/**
 * The first plan that the service holds, whichever that is. Once "plan" is deleted it may be
 * another one, and with none left it is undefined.
 */
const storedPlan = () => stand.records.all<TestPlanRecord>('test-plans')[0];
const textsOf = (plan: TestPlanRecord | null | undefined) => plan?.steps.map(({ text }) => text);

/**
 * Turns down reading as well as writing. The word "maintenance" later shows up in `lastError`, by
 * which the tests see that a change has been tried at least once.
 */
const goAway = () => {
  stand.disturb = () => json({ error: 'Down for maintenance' }, 503);
};
/**
 * Looks at the browser's locks and not at the outbox, because a change that was sent in vain stays
 * queued after its attempt is over. Waiting for an empty outbox would never end during an outage.
 */
const nothingIsSent = () =>
  expect.poll(() => navigator.locks.query().then(({ held, pending }) => [held, pending])).toEqual([[], []]);
/**
 * After this only refused changes may be left. It says nothing about the later looks at what has
 * been sent: whoever waits for a change to be restored has to poll for that.
 */
async function comeBack(): Promise<void> {
  // What was sent in vain is over before the service is there again.
  await nothingIsSent();
  stand.disturb = () => undefined;
  await drainSyncQueue();
  expect((await listSyncEntries()).filter(({ status }) => status !== 'failed')).toEqual([]);
}
/** What only the user can decide now. */
const refused = async () =>
  (await listSyncEntries()).map(change => `${change.entityId}: ${namedChanges(change)}, ${change.lastError}`);
/**
 * Counts refused changes too, and those of every user. It therefore also proves that nothing was
 * refused, and it times out where a refusal is expected; such tests poll `refused` instead.
 */
const settled = () => expect.poll(() => countSyncEntries()).toBe(0);

// The begin fails while its end already waits. Back in the outbox it is pending like the end, so
// the two become one entry, which keeps the id of the begin and the status "completed" of the end.
// Whoever waits for the end must be answered even though the entry with its id is gone.
test('a batch that ends while its begin is still on the way in vain leaves the outbox moving', async () => {
  const batch = { ...times, id: 'batch', projectId: 'p1', mode: 'sequential' } as const;
  const slow = Promise.withResolvers<Response>();
  stand.disturb = ({ method }) => (method === 'PUT' ? slow.promise : undefined);
  await data.batchRuns!.upsert({ ...batch, status: 'running' });
  // Only now is the begin known to be on its way. Ended earlier, the batch would merge with a
  // begin that still waits, and there would be nothing to get stuck on.
  await expect.poll(() => stand.requests.at(-1)).toContain('PUT');
  const ending = data.batchRuns!.upsert({ ...batch, status: 'completed' }, { awaitCloud: true });
  // Nobody waits for the answer any longer.
  await data.batchRuns!.upsert({ ...batch, status: 'completed' });
  stand.disturb = () => undefined;
  slow.resolve(json({ error: 'Down for maintenance' }, 503));
  await ending;
  await settled();
  expect(stand.records.all('batch-runs')).toMatchObject([{ status: 'completed' }]);
});

// Both PUTs get a 413, so the two failed runs exist on this machine alone and have to be sorted in
// among those of the service. By `createdAt` that gives 20, 10, 7, 5, hence failed, passed,
// between, oldest.
test('a run that the service does not have yet is the newest all the same', async () => {
  const run = (id: string, createdAt: number, status: TestPlanV2Run['status']): TestPlanV2Run => ({
    ...{ id, createdAt, updatedAt: createdAt, status },
    ...{ projectId: 'p1', testPlanId: 'plan', sessionId: 'chat' },
  });
  annaPuts('test-plan-runs', run('passed', 10, 'passed'));
  annaPuts('test-plan-runs', run('oldest', 5, 'passed'));
  stand.disturb = ({ method }) => (method === 'PUT' ? json({ error: 'Too large' }, 413) : undefined);
  await data.testPlanRuns.upsert(run('failed', 20, 'failed'));
  await data.testPlanRuns.upsert(run('between', 7, 'failed'));
  const listed = await data.testPlanRuns.list({ testPlanId: 'plan', limit: '10' });
  expect(listed.map(({ id }) => id)).toEqual(['failed', 'passed', 'between', 'oldest']);
});

// Two edits made offline wait as one change with a title and a chat. Anna's third step and her
// label are in neither, so sending the plan as this machine knows it would wipe them out.
test('of an old change only the fields that were changed are sent', async () => {
  await data.testPlans.list({ projectId: 'p1' });
  goAway();
  await data.testPlans.change('plan', plan => ({ ...plan, title: 'Buy two lamps', updatedAt: 5 }));
  await data.testPlans.change('plan', plan => ({ ...plan, chatSessionId: 'chat' }));
  // Hers is dated 9, the user's edit only 5. The merged version must be later than both and
  // therefore gets 10, one more than hers.
  annaPuts('test-plans', { ...PLAN, steps: [...PLAN.steps, step('Pay')], labels: ['l1'], updatedAt: 9 });
  await comeBack();
  // No two versions have the same time, though the clock of the other machine may be ahead.
  expect(storedPlan()).toMatchObject({
    ...{ title: 'Buy two lamps', chatSessionId: 'chat', labels: ['l1'], updatedAt: 10 },
    steps: [...PLAN.steps, step('Pay')],
  });
});

// The screen hands over the whole label with its old green, though the user has only typed a name.
// Compared with what was shown the colour has not changed, so the red of the service must stay.
test('a window that still shows an old record changes only what its user changes, also the second time', async () => {
  const label = { ...times, id: 'l1', projectId: 'p1', name: 'Nightly', color: '#00ff00' };
  annaPuts('labels', label);
  expect(await data.labels.get('l1')).toEqual(label);
  annaPuts('labels', { ...label, color: '#ff0000' });
  for (const name of ['Daily', 'Weekly']) {
    await data.labels.upsert({ ...label, name });
    // The screen takes over the new name but still shows green. The second round thus starts from
    // a picture that is half right, and has to leave the colour alone once more.
    shown = { ...label, name };
    await settled();
    expect(stand.records.all('labels')).toMatchObject([{ name, color: '#ff0000' }]);
  }
});

// With `['Put two lamps into the cart']` the second step is rewritten, with `[]` only the first
// one is left. Either way Anna has rewritten that same second step, and hers wins, while the title
// that only the user has touched still goes through.
test.each([
  ['rewritten', ['Put two lamps into the cart']],
  ['taken out', []],
])(
  'a step that one has %s in vain and others have rewritten stays as the service has it, once, and the user hears of theirs',
  async (_, own) => {
    const overtaken: OvertakenChange[] = [];
    const stopListening = onOvertakenChange(change => void overtaken.push(change));
    await data.testPlans.list({ projectId: 'p1' });
    goAway();
    const [first, second] = PLAN.steps as [PlanStep, PlanStep];
    const steps = [first, ...own.map(step)];
    await data.testPlans.change('plan', plan => ({ ...plan, title: 'Mine', steps }));
    // Nobody knows whether an attempt has arrived.
    await expect.poll(async () => (await listSyncEntries())[0]?.lastError).toContain('maintenance');
    annaPuts('test-plans', { ...PLAN, steps: [first, step('Put a lamp and a bulb into the cart')] });
    await comeBack();
    stopListening();
    expect(storedPlan()?.title).toBe('Mine');
    expect(textsOf(storedPlan())).toEqual(['Open the shop', 'Put a lamp and a bulb into the cart']);
    // An array is compared with its length, so this also says that the user was told exactly once.
    // They get both the steps they started from and the ones they wanted, enough to do it again by
    // hand.
    expect(overtaken).toMatchObject([{ base: { steps: [first, second] }, changed: { steps } }]);
  },
);

// The same steps in another order are a change as well. Anna has only added a label to the old
// order, so the reversed steps and her label can both stand.
test('steps that were put in another order while the service was away stand in that order', async () => {
  await data.testPlans.list({ projectId: 'p1' });
  goAway();
  await data.testPlans.change('plan', plan => ({ ...plan, steps: plan.steps.toReversed() }));
  await expect.poll(async () => (await listSyncEntries())[0]?.lastError).toContain('maintenance');
  annaPuts('test-plans', { ...PLAN, labels: ['hers'] });
  await comeBack();
  expect(storedPlan()).toMatchObject({ steps: PLAN.steps.toReversed(), labels: ['hers'] });
});

// The removal of "smoke" does arrive, but its answer is thrown away and the service is gone from
// then on. Putting the label back leads to the very list that this machine began with, which must
// not be mistaken for no change at all.
test('a label that is put back while nobody knows whether its removal has arrived stays', async () => {
  annaPuts('test-plans', { ...PLAN, labels: ['nightly', 'smoke'] });
  await data.testPlans.list({ projectId: 'p1' });
  const { afterAnswer } = stand;
  stand.afterAnswer = ({ method }) => {
    if (method === 'GET') return;
    goAway();
    throw new TypeError('Failed to fetch');
  };
  await data.testPlans.change('plan', plan => ({ ...plan, labels: ['nightly'] }));
  await expect.poll(async () => (await listSyncEntries())[0]?.lastError).toBeTruthy();
  // Later answers are no longer cut off. The service itself stays away until `comeBack`.
  stand.afterAnswer = afterAnswer;
  await data.testPlans.change('plan', plan => ({ ...plan, labels: ['nightly', 'smoke'] }));
  // She empties the list. "smoke" is what the user has put back on purpose and therefore returns;
  // "nightly" they have not touched, so her removal of it holds.
  annaPuts('test-plans', { ...storedPlan()!, labels: [] });
  await comeBack();
  expect(storedPlan()?.labels).toEqual(['smoke']);
});

// The list is answered from before the change, but arrives after it. Shown as it came it would
// lack the label "mine", which by then is neither in that answer nor in the outbox.
test('a list that is on its way while the service takes a change shows what became of it', async () => {
  await data.testPlans.list({ projectId: 'p1' });
  annaPuts('test-plans', { ...PLAN, steps: [step('Search a lamp')] });
  const [looked, listed] = [Promise.withResolvers<undefined>(), Promise.withResolvers<undefined>()];
  stand.disturb = ({ path }) => {
    if (path.endsWith('/plan')) return looked.promise;
    // Read when the list is asked for, not when it is answered. This is what makes the answer out
    // of date.
    const items = stand.records.all('test-plans');
    return listed.promise.then(() => json({ items }));
  };
  const own = { steps: [step('Open the market')], labels: ['mine'] };
  await data.testPlans.change('plan', plan => ({ ...plan, ...own }));
  const reading = data.testPlans.list({ projectId: 'p1' });
  // The list has to be on its way before the change is let through. The other way round it would
  // simply contain the change.
  await expect.poll(() => stand.requests.at(-1)).toMatch(/test-plans$/);
  looked.resolve(undefined);
  await settled();
  stand.disturb = () => undefined;
  listed.resolve(undefined);
  // The steps were rewritten on both sides, so those of the service stay. The label was added here
  // alone and has to be there.
  expect(await reading).toMatchObject([{ steps: [step('Search a lamp')], labels: ['mine'] }]);
});

// What a run writes into a criterion alters the `steps` field, but nobody has written a step. Were
// it treated like an edit, it would compete with Anna's new wording. Hers stays, and the value
// learned under the old wording is left out.
test('what a run has learned meanwhile is no change of the steps', async () => {
  const check = { check: 'The total is right' };
  const grounding = { value: '3', evidence: '', envKey: '', observedAt: '', runId: 'r', greens: 1 };
  const verify = (criterion: object): PlanStep => ({
    type: 'verify',
    text: 'Look',
    criteria: [{ ...check, ...criterion }],
  });
  const learned = verify({ grounding: { ...grounding, status: 'candidate' } });
  annaPuts('test-plans', { ...PLAN, steps: [verify({})] });
  await data.testPlans.list({ projectId: 'p1' });
  goAway();
  await data.testPlans.change('plan', plan => ({ ...plan, steps: [learned] }));
  annaPuts('test-plans', { ...PLAN, steps: [verify({ check: 'The sum is right' })] });
  await comeBack();
  expect(storedPlan()?.steps).toEqual([verify({ check: 'The sum is right' })]);
});

// Without anything written by the user, a deleted plan has no reason to come back and nobody needs
// to decide about it. The outbox has to run empty, which a refused entry would prevent.
test('what a run has learned of a plan that was deleted meanwhile is told to nobody', async () => {
  const verify = (grounding?: object) =>
    ({ type: 'verify', text: 'Look', criteria: [{ check: 'It is there', ...grounding }] }) as PlanStep;
  annaPuts('test-plans', { ...PLAN, steps: [verify()] });
  await data.testPlans.list({ projectId: 'p1' });
  await annaDeletes('test-plans/plan');
  const steps = [verify({ grounding: { value: '3', status: 'candidate' } })];
  await data.testPlans.change('plan', plan => ({ ...plan, steps }));
  await expect.poll(() => countSyncEntries()).toBe(0);
  expect(storedPlan()).toBeUndefined();
});

// Both plans are deleted during the outage. "other" has a new step, which is work that would be
// lost, so it comes back by itself. "plan" has only a new title and a chat, which is not enough:
// it waits as refused until the user decides.
test('what was deleted meanwhile comes back only with what the user has written', async () => {
  const other = { ...PLAN, id: 'other' };
  annaPuts('test-plans', other);
  await data.testPlans.list({ projectId: 'p1' });
  goAway();
  await data.testPlans.change('plan', plan => ({ ...plan, title: 'Renamed', chatSessionId: 'chat' }));
  await data.testPlans.change('other', plan => ({ ...plan, steps: [...plan.steps, step('Pay')] }));
  await annaDeletesDuringOutage('test-plans/plan', 'test-plans/other');
  await comeBack();
  expect(stand.records.all<TestPlanRecord>('test-plans').map(({ id }) => id)).toEqual(['other']);
  expect(textsOf(storedPlan())?.at(-1)).toBe('Pay');

  await expect.poll(refused).toEqual([expect.stringMatching(/^plan: .*deleted elsewhere/)]);
  // Until then this machine goes on showing the plan with its new title, although the service no
  // longer has it.
  expect(await data.testPlans.get('plan')).toMatchObject({ title: 'Renamed' });
  await sendSyncEntryAgain((await listSyncEntries())[0]!.id);
  await drainSyncQueue();
  expect(await countSyncEntries()).toBe(0);
  // Sent again by the user, it is created anew with everything it had, not just the changed title.
  // It stands second because "other" was stored before it.
  expect(stand.records.all<TestPlanRecord>('test-plans')[1]).toMatchObject({ ...PLAN, title: 'Renamed' });
});

/**
 * A deletion is a request and would get the 503, too. The outage is lifted for just these and put
 * back afterwards, so that this machine's changes still cannot get through.
 */
async function annaDeletesDuringOutage(...paths: string[]): Promise<void> {
  const { disturb } = stand;
  stand.disturb = () => undefined;
  for (const path of paths) await annaDeletes(path);
  stand.disturb = disturb;
}

// The second text is written while the first is unanswered. When it is sent, the service already
// has "Berlin" where this machine had read the plan of the beginning. That difference is the
// user's own doing and must not be reported as somebody else's.
test('whoever saves again while the service is slow has not been overtaken by themselves', async () => {
  const overtaken = vi.fn();
  const stopListening = onOvertakenChange(overtaken);
  expect(textsOf(await data.testPlans.get('plan'))).toHaveLength(2);
  const slow = Promise.withResolvers<undefined>();
  stand.disturb = ({ method }) => (method === 'PUT' ? slow.promise : undefined);
  const write = (text: string) => data.testPlans.change('plan', plan => ({ ...plan, steps: [step(text)] }));
  await write('Open the shop in Berlin');
  await expect.poll(() => stand.requests.at(-1)).toContain('PUT');
  await write('Open the shop in Bonn');
  slow.resolve(undefined);
  await expect.poll(() => countSyncEntries()).toBe(0);
  stopListening();
  expect(textsOf(storedPlan())).toEqual(['Open the shop in Bonn']);
  expect(overtaken).not.toHaveBeenCalled();
});

// Both plans were changed after the user last saw them, but not alike. A new step is work that the
// deletion did not know of, so that plan stays. A chat that was attached is not, so the other one
// goes.
test('a plan that was deleted offline stays when somebody has gone on with it, and goes otherwise', async () => {
  annaPuts('test-plans', { ...PLAN, id: 'other' });
  await data.testPlans.list({ projectId: 'p1' });
  expect(textsOf(await data.testPlans.get('plan'))).toHaveLength(2);
  expect(textsOf(await data.testPlans.get('other'))).toHaveLength(2);
  goAway();
  await data.testPlans.delete('plan');
  await data.testPlans.delete('other');
  annaPuts('test-plans', { ...PLAN, steps: [...PLAN.steps, step('Pay')] });
  annaPuts('test-plans', { ...PLAN, id: 'other', chatSessionId: 'chat' });
  await comeBack();
  expect(stand.records.all<TestPlanRecord>('test-plans').map(({ id }) => id)).toEqual(['plan']);
});

test('a note that was deleted offline stays when somebody has written it anew, and goes otherwise', async () => {
  const note = (id: string) => ({ ...times, id, projectId: 'p1', text: 'Closed on Sundays' });
  for (const id of ['kept', 'gone']) annaPuts('memory', note(id));
  await data.memory.list({ projectId: 'p1' });
  // The list does not wait for the cache to be written. Offline the cache is all that tells which
  // text the user had before them when deleting, and so whether "Open on Sundays" is new.
  await expect.poll(() => readRecords(CloudCacheDatabase, 'memory')).toHaveLength(2);
  goAway();
  for (const id of ['kept', 'gone']) await data.memory.delete(id);
  annaPuts('memory', { ...note('kept'), text: 'Open on Sundays' });
  await comeBack();
  expect(stand.records.all('memory')).toMatchObject([{ id: 'kept', text: 'Open on Sundays' }]);
});

// A list that is read again also has to drop from the cache what it no longer contains, or the
// deleted issue would reappear offline. It may do so only within its own project: "elsewhere" is
// not in the list of p1 either, and must stay.
test('an issue that was deleted elsewhere does not return when the service is away', async () => {
  const issue = (id: string, projectId = 'p1') =>
    ({ ...times, id, projectId, title: id, status: 'confirmed' }) as IssueRecord;
  annaPuts('projects', { ...times, id: 'p2', name: 'Another shop', orgShared: true });
  for (const each of [issue('deleted'), issue('kept'), issue('elsewhere', 'p2')]) annaPuts('issues', each);
  const confirmed = async (projectId: string) =>
    (await data.issues.list({ projectId, status: 'confirmed' })).map(({ id }) => id);
  // Puts the other project's issue into the cache before p1 is read twice.
  await confirmed('p2');
  expect(await confirmed('p1')).toHaveLength(2);
  await annaDeletes('issues/deleted');
  expect(await confirmed('p1')).toEqual(['kept']);
  // The cache is filled without anybody waiting for it.
  const cached = async () =>
    (await readRecords<IssueRecord>(CloudCacheDatabase, 'issues')).map(({ id }) => id).sort();
  await expect.poll(cached).toEqual(['elsewhere', 'kept']);
  goAway();
  expect(await confirmed('p1')).toEqual(['kept']);
  expect(await confirmed('p2')).toEqual(['elsewhere']);
});

// An empty cache can mean two things. Plans were not read before, so the error is passed on.
// Issues were read once and there were none, and that answer may be given again while the service
// is away.
test('a service that fails is no empty list, unless the list was empty when it was last read', async () => {
  goAway();
  await expect(data.testPlans.list({ projectId: 'p1' })).rejects.toThrow('Down for maintenance');
  await expect(data.testPlans.get('plan')).rejects.toThrow('Down for maintenance');
  stand.disturb = () => undefined;
  expect(await data.issues.list({ projectId: 'p1' })).toEqual([]);
  goAway();
  expect(await data.issues.list({ projectId: 'p1' })).toEqual([]);
});

// The cache still has the plan, so the change is made and queued as usual. Only on sending does it
// turn out that the plan is gone, and a chat alone neither brings it back nor leaves anything to
// decide.
test('a plan that was deleted elsewhere is not saved anew by a change', async () => {
  await data.testPlans.list({ projectId: 'p1' });
  await annaDeletes('test-plans/plan');
  await data.testPlans.change('plan', plan => ({ ...plan, chatSessionId: 'chat' }));
  await settled();
  expect(storedPlan()).toBeUndefined();
});

/**
 * Gives just the fields that it changes, worked out from the plan it is handed. That shows whether
 * it was handed the latest one.
 */
type EditPlan = (plan: TestPlanRecord) => Partial<TestPlanRecord>;

// Every request hangs, reading included. That `change` returns all the same shows that it waits
// for the outbox and not for the service, and the count of 1 that the change is stored by then.
test('a change is safe before the service is asked, and goes onto what others have done', async () => {
  await data.testPlans.list({ projectId: 'p1' });
  await expect.poll(() => readRecords(CloudCacheDatabase, 'testPlans')).toHaveLength(1);
  const isBack = Promise.withResolvers<undefined>();
  stand.disturb = () => isBack.promise;
  annaPuts('test-plans', { ...PLAN, labels: ['hers'] });
  await data.testPlans.change('plan', plan => ({ ...plan, title: 'Mine' }));
  expect(await countSyncEntries()).toBe(1);
  isBack.resolve(undefined);
  await settled();
  expect(storedPlan()).toMatchObject({ title: 'Mine', labels: ['hers'] });
});

// All five edits start at the same moment, and two add to the same list. Each has to be given the
// plan with the earlier ones in it, or "l2" would be laid onto a list without "l1". Anna's "l3",
// of which this machine has not read yet, comes first in the merged list.
test('changes that come before the service has answered keep each other', async () => {
  const { promise: isBack, resolve: answerAll } = Promise.withResolvers<undefined>();
  await data.testPlans.list({ projectId: 'p1' });
  annaPuts('test-plans', { ...PLAN, labels: ['l3'] });
  stand.disturb = ({ method }) => (method === 'PUT' ? isBack : undefined);
  const label =
    (id: string): EditPlan =>
    ({ labels = [] }) => ({ labels: [...labels, id] });
  const edits: EditPlan[] = [
    () => ({ title: 'Buy two lamps' }),
    ({ steps }) => ({ steps: [...steps, step('Pay')] }),
    label('l1'),
    label('l2'),
    ({ steps }) => ({ steps: steps.with(0, step('Open the other shop')) }),
  ];
  await Promise.all(edits.map(edit => data.testPlans.change('plan', plan => ({ ...plan, ...edit(plan) }))));
  answerAll(undefined);
  await settled();
  expect(storedPlan()).toMatchObject({ title: 'Buy two lamps', labels: ['l3', 'l1', 'l2'] });
  expect(textsOf(storedPlan())).toEqual(['Open the other shop', 'Put a lamp into the cart', 'Pay']);
});

// "Pay" waits behind the step that Anna rewords, and the user then changes only the labels. The
// new change is made on top of her wording and joins the one that waits. "Pay" must come out of
// that as the user's addition, not as something that the service already has.
test('a step that still waits is not lost when others reword the one before and the user goes on', async () => {
  await data.testPlans.list({ projectId: 'p1' });
  stand.disturb = ({ method }) => (method === 'PUT' ? json({ error: 'Too busy' }, 503) : undefined);
  await data.testPlans.change('plan', plan => ({ ...plan, steps: [...plan.steps, step('Pay')] }));
  await nothingIsSent();
  annaPuts('test-plans', { ...PLAN, steps: [PLAN.steps[0]!, step('Put two lamps into the cart')] });
  await data.testPlans.list({ projectId: 'p1' });
  const cached = () => readRecords<TestPlanRecord>(CloudCacheDatabase, CACHE_STORES['test-plans']);
  // The cache holds the service's version without the waiting step, which is why its last step is
  // the reworded one. Only from here on does the next change start from her text.
  await expect.poll(async () => textsOf((await cached())[0])?.at(-1)).toBe('Put two lamps into the cart');
  await data.testPlans.change('plan', plan => ({ ...plan, labels: ['l1'] }));
  await comeBack();
  expect(textsOf(storedPlan())).toEqual(['Open the shop', 'Put two lamps into the cart', 'Pay']);
  expect(storedPlan()?.labels).toEqual(['l1']);
});

// Anna's version knows none of the three fields and is put twice, for two machines. Additions to a
// list and a field that she leaves out are restored both times. The title is different: she has
// one of her own, so it stays and the user is asked, once and not per machine.
test('what machines that looked too early take back returns as often as it takes, or its author is told', async () => {
  await data.testPlans.list({ projectId: 'p1' });
  await data.testPlans.change('plan', plan => ({
    ...plan,
    title: 'Mine',
    labels: ['mine'],
    authMode: 'under_test',
  }));
  await settled();
  const hers = { ...PLAN, title: 'Hers', labels: ['hers'] };
  const both = { title: 'Hers', labels: expect.arrayContaining(['mine', 'hers']), authMode: 'under_test' };
  for (const _machine of ['second', 'third']) {
    annaPuts('test-plans', hers);
    await expect.poll(storedPlan, { timeout: 10_000 }).toMatchObject(both);
  }
  await expect.poll(refused).toEqual(['plan: title,Mine, Somebody else has changed it meanwhile.']);
});

// Two deletions right after the same kind of change. Anna cannot have known of the new step, so
// the plan is restored with it. The user who deletes "own" knows what they wrote, so their own
// earlier change must not bring it back.
test('a plan that is deleted while somebody writes in it comes back, unless they delete it themselves', async () => {
  annaPuts('test-plans', { ...PLAN, id: 'own' });
  await data.testPlans.list({ projectId: 'p1' });
  const pay = (plan: TestPlanRecord) => ({ ...plan, steps: [...plan.steps, step('Pay')] });
  await Promise.all(['plan', 'own'].map(id => data.testPlans.change(id, pay)));
  await settled();
  await Promise.all([annaDeletes('test-plans/plan'), data.testPlans.delete('own')]);
  await expect
    .poll(() => stand.records.all('test-plans'), { timeout: 10_000 })
    .toMatchObject([{ id: 'plan', steps: pay(PLAN).steps }]);
});

// The first change is looked at again while the removal hangs. Seeing the label in the service
// then says nothing, and finding it gone later is the user's own wish. Both pauses last long
// enough for a wrong repair to show.
test('what the user takes back themselves while the service is slow does not return', async () => {
  await data.testPlans.list({ projectId: 'p1' });
  await data.testPlans.change('plan', plan => ({ ...plan, labels: ['l1'] }));
  await settled();
  const slow = Promise.withResolvers<undefined>();
  stand.disturb = ({ method }) => (method === 'PUT' ? slow.promise : undefined);
  await data.testPlans.change('plan', plan => ({ ...plan, labels: [] }));
  await pause(4100);
  slow.resolve(undefined);
  await settled();
  await pause(4500);
  expect(storedPlan()?.labels).toEqual([]);
});

// She overwrites the plan twice from a version without "Pay". In between the user saves a whole
// plan in which the step is already lacking, because it is taken from the service as it stands.
// That is not the user removing it, so step and label both return, and her `authMode` stays.
test('what another machine takes back does not go lost with the next change', async () => {
  await data.testPlans.list({ projectId: 'p1' });
  await data.testPlans.change('plan', plan => ({ ...plan, steps: [...plan.steps, step('Pay')] }));
  await settled();
  annaPuts('test-plans', { ...PLAN, authMode: 'under_test' });
  await data.testPlans.upsert({ ...storedPlan()!, labels: ['l1'] }, { awaitCloud: true });
  annaPuts('test-plans', { ...PLAN, authMode: 'under_test' });
  await expect.poll(() => textsOf(storedPlan())?.at(-1), { timeout: 5000 }).toBe('Pay');
  expect(storedPlan()).toMatchObject({ labels: ['l1'], authMode: 'under_test' });
});

// Anna goes on from the stored plan, so "Pay" is in it, but the step before it reads differently.
// A restore that looked for its place by that neighbour alone could insert the step a second time.
test('a new step stands there once, though others have gone on from it and reworded the one before', async () => {
  const { setTimeout: wait } = window;
  // Timers set from here on run at an eighth of their delay, so 4000 ms are over after 500.
  // `Date.now()` is not sped up: times written into records remain real ones.
  vi.stubGlobal('setTimeout', (work: () => void, delay = 0) => wait(work, delay / 8));
  await data.testPlans.list({ projectId: 'p1' });
  await data.testPlans.change('plan', plan => ({ ...plan, steps: [...plan.steps, step('Pay')] }));
  await settled();
  const steps = [PLAN.steps[0]!, step('Put two lamps into the cart'), step('Pay')];
  annaPuts('test-plans', { ...storedPlan()!, steps });
  await pause(4500);
  await settled();
  expect(storedPlan()?.steps).toEqual(steps);
});

// The late answer carries the plan as it was before Anna's label. Merging onto it and storing the
// result would remove the label, so an answer that old is no ground for writing.
test('what others write while an answer is long on its way stays', async () => {
  await data.testPlans.list({ projectId: 'p1' });
  const entity = storedPlan();
  const late = Promise.withResolvers<Response>();
  stand.disturb = ({ path }) => (path.endsWith('/plan') ? late.promise : undefined);
  await data.testPlans.change('plan', plan => ({ ...plan, title: 'Mine' }));
  await expect.poll(() => stand.requests.at(-1)).toMatch(/plan$/);
  annaPuts('test-plans', { ...PLAN, labels: ['hers'] });
  // Only the request that already hangs stays unanswered. Whatever is asked after it gets the
  // present state.
  stand.disturb = () => undefined;
  await pause(2100);
  late.resolve(json({ entity }));
  await settled();
  expect(storedPlan()).toMatchObject({ title: 'Mine', labels: ['hers'] });
});

// What decides is the time of Anna's version. With 0 it is dated to the moment of sending, so she
// cannot have seen the label, and it returns. With 300 000 ms, five minutes later, she is taken to
// have known it and to have removed it on purpose.
test.each([
  { what: 'in the same moment returns', later: 0, labels: ['mine'] },
  { what: 'minutes later stays away, and nobody is told', later: 300_000, labels: undefined },
])(
  'what another machine takes back $what, though this one was closed right after it',
  async ({ later, labels }) => {
    const { setTimeout: wait } = window;
    vi.stubGlobal('setTimeout', (work: () => void, delay = 0) => wait(work, delay / 8));
    await data.testPlans.list({ projectId: 'p1' });
    await data.testPlans.change('plan', plan => ({ ...plan, labels: ['mine'] }));
    await settled();
    // Nothing can be looked at from here on, which amounts to the window having been closed right
    // after sending.
    goAway();
    const sentAt = Date.now();
    annaPuts('test-plans', { ...PLAN, steps: [], updatedAt: sentAt + later });
    await pause(4500);
    // Ten minutes after sending, and standing still there: every `Date.now()` gives this same
    // value until the mocks are restored.
    vi.spyOn(Date, 'now').mockReturnValue(sentAt + 600_000);
    await comeBack();
    await pause(30_000);
    await data.testPlans.change('plan', plan => ({ ...plan, title: 'Mine' }));
    await pause(9000);
    // `toEqual` passes over keys that are undefined, so `labels: undefined` stands for a plan
    // without labels. The new title shows that the next change does get through without dragging
    // the old label along.
    expect(storedPlan()).toEqual({ ...PLAN, steps: [], title: 'Mine', labels, updatedAt: expect.anything() });
    expect(await refused()).toEqual([]);
  },
);

// Her version is dated five minutes after "Pay" was sent, so the new wording is a deliberate one.
// The next change has to add "Log out" behind "Pay by card" and must not put the old "Pay" beside
// it.
test('a new step that others reword long after its window was closed does not return with the next change', async () => {
  const { setTimeout: wait } = window;
  vi.stubGlobal('setTimeout', (work: () => void, delay = 0) => wait(work, delay / 8));
  const add = (text: string) =>
    data.testPlans.change('plan', plan => ({
      ...plan,
      steps: [...plan.steps, step(text)],
      updatedAt: Date.now(),
    }));
  await data.testPlans.list({ projectId: 'p1' });
  await add('Pay');
  await settled();
  goAway();
  const sentAt = Date.now();
  const steps = [...PLAN.steps, step('Pay by card')];
  annaPuts('test-plans', { ...PLAN, steps, updatedAt: sentAt + 300_000 });
  vi.spyOn(Date, 'now').mockReturnValue(sentAt + 600_000);
  await add('Log out');
  await expect.poll(async () => (await listSyncEntries())[0]?.lastError).toContain('maintenance');
  await comeBack();
  await pause(9000);
  expect(storedPlan()?.steps).toEqual([...steps, step('Log out')]);
});

// The label "second" was in the version onto which the user's second title went, so it passed
// through this machine without being its change. When Anna removes it again, there is nothing to
// restore.
test('what others have changed on purpose stays as they have left it', async () => {
  annaPuts('test-plans', { ...PLAN, labels: ['hers'] });
  await data.testPlans.list({ projectId: 'p1' });
  await data.testPlans.change('plan', plan => ({ ...plan, title: 'Mine' }));
  await settled();
  annaPuts('test-plans', { ...storedPlan()!, labels: ['hers', 'second'] });
  await data.testPlans.change('plan', plan => ({ ...plan, title: 'Mine, too' }));
  await settled();
  annaPuts('test-plans', { ...storedPlan()!, labels: ['hers'] });
  await pause(4500);
  await settled();
  expect(storedPlan()).toMatchObject({ labels: ['hers'], title: 'Mine, too' });
});

// Here the field is taken out of the record, and the service writes null for it. Were null and
// absent held to be different, this machine would see a change by others and send again. The
// single PUT shows that it does not.
test('a field that the service empties with null has not been changed by anybody else', async () => {
  annaPuts('test-plans', { ...PLAN, teamAccess: false });
  await data.testPlans.list({ projectId: 'p1' });
  await data.testPlans.change('plan', ({ teamAccess: _, ...rest }) => rest);
  await settled();
  annaPuts('test-plans', { ...PLAN, teamAccess: null });
  await pause(4500);
  await settled();
  expect(stand.requests.filter(asked => asked.startsWith('PUT'))).toHaveLength(1);
});

// A title cannot hold both versions. The user's is split off and waits as refused, while
// `teamAccess` from the same change goes through. The list shows hers in the meantime.
test('of two titles the one that the service has stays, and the other waits for its author', async () => {
  await data.testPlans.list({ projectId: 'p1' });
  goAway();
  await data.testPlans.change('plan', plan => ({ ...plan, title: 'Mine', teamAccess: false }));
  annaPuts('test-plans', { ...PLAN, title: 'Hers' });
  await comeBack();
  expect(storedPlan()).toMatchObject({ title: 'Hers', teamAccess: false });
  await expect.poll(refused).toEqual(['plan: title,Mine, Somebody else has changed it meanwhile.']);
  expect((await data.testPlans.list())[0]).toMatchObject({ title: 'Hers' });

  // The user insists, and now theirs goes over hers without a further question. That leaves
  // nothing in the outbox.
  await sendSyncEntryAgain((await listSyncEntries())[0]!.id);
  await drainSyncQueue();
  expect(storedPlan()?.title).toBe('Mine');
  expect(await countSyncEntries()).toBe(0);

  // The same with a service that is there, and a screen that has not heard of her yet.
  shown = storedPlan();
  annaPuts('test-plans', { ...PLAN, title: 'Hers again' });
  await data.testPlans.change('plan', plan => ({ ...plan, title: 'Mine again' }));
  await expect.poll(refused).toEqual(['plan: title,Mine again, Somebody else has changed it meanwhile.']);
  expect(storedPlan()?.title).toBe('Hers again');
});

type Decision = Pick<IssueRecord, 'status' | 'resolvedAt' | 'dismissedAt'>;
const dismissed: Decision = { status: 'dismissed', dismissedAt: 5 };

// Each decision in `own` is tried in vain before the next, so the entry that waits has more behind
// it than its last value. In the second case the user ends at "confirmed", where the issue began.
// Compared with the beginning that is nothing, yet Anna has resolved it, and the user has to hear
// that their "confirmed" did not count.
test.each<{ what: string; own: Decision[]; hers: Decision }>([
  {
    what: 'she has dismissed and confirmed it again since',
    own: [dismissed],
    hers: { status: 'confirmed', dismissedAt: 7 },
  },
  {
    what: 'the user comes back to what it was',
    own: [dismissed, { status: 'confirmed' }],
    hers: { status: 'resolved', resolvedAt: 7 },
  },
  {
    what: 'she has dismissed it, too, before the user has resolved it',
    own: [dismissed, { status: 'resolved', resolvedAt: 8 }],
    hers: { status: 'dismissed', dismissedAt: 7 },
  },
])('of two decisions on an issue the user hears when $what', async ({ own, hers }) => {
  const issue = {
    ...times,
    id: 'issue',
    projectId: 'p1',
    title: 'No total',
    status: 'confirmed',
  } as IssueRecord;
  annaPuts('issues', issue);
  await data.issues.list({ projectId: 'p1' });
  goAway();
  for (const decision of own) {
    await data.issues.change('issue', stored => ({ ...stored, ...decision }));
    await nothingIsSent();
  }
  annaPuts('issues', { ...issue, ...hers });
  await comeBack();
  // Compared exactly, so that not even a `dismissedAt` or `resolvedAt` of the user gets into her
  // decision.
  expect(stand.records.all('issues')).toEqual([{ ...issue, ...hers }]);
  await expect
    .poll(refused)
    .toEqual([`issue: status,${own.at(-1)!.status}, Somebody else has changed it meanwhile.`]);
});

test.each([
  { what: 'list', read: () => data.issues.list({ projectId: 'p1' }) },
  { what: 'issue', read: () => data.issues.get('issue', { bypassCache: true }) },
])('a late answer about the $what hides nothing that was done since', async ({ read }) => {
  const issue = { ...times, id: 'issue', projectId: 'p1', status: 'confirmed' } as IssueRecord;
  annaPuts('issues', issue);
  await data.issues.list({ projectId: 'p1' });
  const asked = Promise.withResolvers<void>();
  const answer = Promise.withResolvers<Response>();
  // Catches one request only. It takes itself out at once, so that the writes that follow are
  // answered while the first reading still hangs.
  stand.disturb = () => {
    stand.disturb = () => undefined;
    asked.resolve();
    return answer.promise;
  };
  const reading = read();
  await asked.promise;
  await data.issues.upsert({ ...issue, id: 'new' });
  await data.issues.change('issue', stored => ({ ...stored, ...dismissed }));
  await settled();
  // Fits both cases: a list reads `items`, a single issue reads `entity`. Either way it is the
  // issue as it was before being dismissed.
  answer.resolve(json({ items: [issue], entity: issue }));
  await reading;
  await pause(100);
  // "new" is not in the late answer, yet must stay in the cache: it was made after the list had
  // been asked for.
  const ids = (await readRecords<IssueRecord>(CloudCacheDatabase, 'issues')).map(({ id }) => id);
  expect(ids).toEqual(['issue', 'new']);
  // Whoever takes it back would seem to change nothing.
  await data.issues.change('issue', stored => ({ ...stored, status: 'confirmed' }));
  await settled();
  expect(stand.records.all('issues')).toMatchObject([{ status: 'confirmed' }, { id: 'new' }]);
});

// The user sees Anna's version with their own waiting change on top, then restores the title and
// removes her step. Against the plan of the beginning both would look like no change. The joined
// entry therefore has to take up what she had done, so that "Buy a lamp" differs from "Hers" and
// is sent.
test('whoever takes back what another machine has done is heard, though an earlier change of theirs still waits', async () => {
  await data.testPlans.list({ projectId: 'p1' });
  stand.disturb = ({ method }) => (method === 'PUT' ? json({ error: 'Too busy' }, 503) : undefined);
  const change = (edit: (plan: TestPlanRecord) => Partial<TestPlanRecord>) =>
    data.testPlans.change('plan', plan => ({ ...plan, ...edit(plan) }));
  await change(({ steps }) => ({
    steps: [step('Open the shop in Bonn'), ...steps.slice(1)],
    labels: ['mine'],
  }));
  annaPuts('test-plans', { ...PLAN, title: 'Hers', steps: [...PLAN.steps, step('Pay')], labels: ['hers'] });
  await data.testPlans.get('plan', { bypassCache: true });
  await change(({ steps }) => ({ title: PLAN.title, steps: steps.filter(({ text }) => text !== 'Pay') }));
  await comeBack();
  expect(storedPlan()).toMatchObject({ title: PLAN.title, labels: ['hers', 'mine'] });
  expect(textsOf(storedPlan())).toEqual(['Open the shop in Bonn', 'Put a lamp into the cart']);
});

// The older list is merged into the cache after the decision was sent. If it replaced the
// dismissed issue there, "confirmed" would meet "confirmed", nothing would be sent and the service
// would keep "dismissed". The lower `updatedAt` tells that it is the older one.
test('whoever takes a decision back is heard, though another window has kept a list from before it', async () => {
  const updatedAt = Date.now();
  const issue = { ...times, id: 'issue', projectId: 'p1', status: 'confirmed' as const, updatedAt };
  annaPuts('issues', issue);
  await data.issues.list({ projectId: 'p1' });
  const decide = (facts: Partial<IssueRecord>) =>
    data.issues.change('issue', stored => ({ ...stored, ...facts }));
  await decide({ status: 'dismissed', dismissedAt: updatedAt + 1, updatedAt: updatedAt + 1 });
  await settled();
  await mergeIntoCache(CACHE_STORES.issues, [issue]);
  await decide({ status: 'confirmed', updatedAt: updatedAt + 2 });
  await settled();
  expect(stand.records.all('issues')).toMatchObject([{ status: 'confirmed', updatedAt: updatedAt + 2 }]);
});

test('a list that was on its way while another window has sent a change is read again', async () => {
  const answer = Promise.withResolvers<Response>();
  stand.disturb = () => answer.promise;
  const listing = data.testPlans.list({ projectId: 'p1' });
  await expect.poll(() => stand.requests.at(-1)).toContain('test-plans');
  stand.disturb = () => undefined;
  annaPuts('test-plans', { ...PLAN, title: 'Mine' });
  // Plays the other window. A message on a channel reaches the other channel objects of that name,
  // also those in the same page, but not the one that posts it.
  const otherWindow = new BroadcastChannel('zorvanta-sent');
  otherWindow.postMessage('test-plans');
  await pause(100);
  // The answer from before the change, with the old title. "Mine" can only come from asking a
  // second time.
  answer.resolve(json({ items: [PLAN] }));
  expect(await listing).toMatchObject([{ title: 'Mine' }]);
  otherWindow.close();
});

// The service has stored the dismissal, but this machine saw only an error. Sending it again must
// leave "dismissed" in the cache, or taking it back would compare equal with what is there and not
// be sent.
test('whoever takes a decision back is heard, though the answer to it got lost', async () => {
  annaPuts('issues', { ...times, id: 'issue', projectId: 'p1', status: 'confirmed' });
  await data.issues.list({ projectId: 'p1' });
  stand.afterAnswer = ({ method }) => {
    if (method === 'PUT') throw new TypeError('Failed to fetch');
  };
  await data.issues.change('issue', stored => ({ ...stored, ...dismissed }));
  await expect.poll(() => stand.records.all('issues')).toMatchObject([{ status: 'dismissed' }]);
  stand.afterAnswer = () => {};
  await comeBack();
  await data.issues.change('issue', stored => ({ ...stored, status: 'confirmed' }));
  await settled();
  expect(stand.records.all('issues')).toMatchObject([{ status: 'confirmed' }]);
});

// The second attempt finds the title already in the service. It still counts as something that
// this machine has sent, to be looked after like any other when Anna's older version wipes it out.
test('a change whose answer got lost returns as well when another machine takes it back', async () => {
  const { setTimeout: wait } = window;
  vi.stubGlobal('setTimeout', (work: () => void, delay = 0) => wait(work, delay / 8));
  await data.testPlans.list({ projectId: 'p1' });
  stand.afterAnswer = ({ method }) => {
    if (method === 'PUT') throw new TypeError('Failed to fetch');
  };
  await data.testPlans.change('plan', plan => ({ ...plan, title: 'Mine' }));
  await expect.poll(() => storedPlan()?.title).toBe('Mine');
  stand.afterAnswer = () => {};
  await comeBack();
  annaPuts('test-plans', { ...PLAN, labels: ['hers'] });
  await expect.poll(storedPlan, { timeout: 5000 }).toMatchObject({ title: 'Mine', labels: ['hers'] });
});

// With 600 000 the plan is dated ten minutes ahead, and the user's own time lies below it. Anna's
// late version is just 1 ms later than the one that the user changed. Compared with this machine's
// clock it would seem far newer than the title and made on purpose, which it is not.
test.each([
  { clock: 'is right', ahead: 0 },
  { clock: 'is ahead', ahead: 600_000 },
])(
  'a change that was there at the first look returns when what a machine whose clock $clock had sent before arrives late',
  async ({ ahead }) => {
    const { setTimeout: wait } = window;
    vi.stubGlobal('setTimeout', (work: () => void, delay = 0) => wait(work, delay / 8));
    const updatedAt = Date.now() + ahead;
    annaPuts('test-plans', { ...PLAN, updatedAt });
    await data.testPlans.list({ projectId: 'p1' });
    await data.testPlans.change('plan', plan => ({ ...plan, title: 'Mine', updatedAt: Date.now() }));
    await settled();
    // Lets a first look pass that finds everything in place. That must not be the end of it.
    await pause(4500);
    annaPuts('test-plans', { ...PLAN, labels: ['hers'], updatedAt: updatedAt + 1 });
    await expect.poll(storedPlan, { timeout: 5000 }).toMatchObject({ title: 'Mine', labels: ['hers'] });
  },
);

// The user's second change ends where Anna's put has already led. Nothing may differ from the
// service by then, but it still has to cancel the dismissal sent before, or the next look would
// restore it.
test('a decision that another machine takes back does not return when the user takes it back, too', async () => {
  const { setTimeout: wait } = window;
  vi.stubGlobal('setTimeout', (work: () => void, delay = 0) => wait(work, delay / 8));
  const issue = { ...times, id: 'issue', projectId: 'p1', status: 'confirmed' };
  annaPuts('issues', issue);
  await data.issues.list({ projectId: 'p1' });
  await data.issues.change('issue', stored => ({ ...stored, ...dismissed }));
  await settled();
  annaPuts('issues', issue);
  await data.issues.change('issue', stored => ({ ...stored, status: 'confirmed', updatedAt: 6 }));
  await settled();
  await pause(4500);
  await settled();
  expect(stand.records.all('issues')).toMatchObject([{ status: 'confirmed' }]);
});

// A run that has ended cannot be running again, whoever says so and when. The late beginning and
// then an error set by others are both replaced by the result of this machine.
test('a run stays ended when the service still handles its beginning, on which this machine had given up', async () => {
  const { setTimeout: wait } = window;
  vi.stubGlobal('setTimeout', (work: () => void, delay = 0) => wait(work, delay / 8));
  const run = { ...times, id: 'run', projectId: 'p1', testPlanId: 'plan', sessionId: 'chat' };
  const batch = { ...times, id: 'batch', projectId: 'p1', mode: 'sequential' } as const;
  const begun = { test: { ...run, status: 'running' }, batch: { ...batch, status: 'running' } };
  const runs = () => stand.records.all('test-plan-runs');
  comesLate('test-plan-runs', begun.test);
  await data.testPlanRuns.upsert({ ...run, status: 'passed' });
  // Waiting for the overwritten state first proves that the late version did arrive. Without it
  // the next line could pass on the state before.
  await expect.poll(runs).toEqual([begun.test]);
  await expect.poll(runs).toMatchObject([{ status: 'passed' }]);
  // By the clock of somebody who wants to use the project, the run was lost.
  annaPuts('test-plan-runs', { ...begun.test, status: 'error', errorMessage: 'Its machine was closed' });
  await expect.poll(runs).toMatchObject([{ status: 'passed' }]);
  // The result replaces the run as a whole. Merged field by field, the message would be left
  // standing beside "passed".
  expect(runs()[0]).not.toHaveProperty('errorMessage');
  comesLate('batch-runs', begun.batch);
  await data.batchRuns!.upsert({ ...batch, status: 'completed' });
  await expect.poll(() => stand.records.all('batch-runs')).toEqual([begun.batch]);
  await expect.poll(() => stand.records.all('batch-runs')).toMatchObject([{ status: 'completed' }]);
});

// The plan looks as if it existed only here, but its first attempt may be under way. A deletion
// must therefore still be sent and remembered, and cannot simply drop the waiting plan from the
// outbox.
test.each([
  { what: 'keeps what was changed since', isDeleted: false },
  { what: 'stays deleted', isDeleted: true },
])('a new plan whose first version arrives after all that followed $what', async ({ isDeleted }) => {
  const { setTimeout: wait } = window;
  vi.stubGlobal('setTimeout', (work: () => void, delay = 0) => wait(work, delay / 8));
  const plan = { ...PLAN, id: 'new' };
  const changed = { ...plan, title: 'Mine', steps: [...PLAN.steps, step('Pay')] };
  stand.disturb = ({ method }) => (method === 'PUT' ? Promise.reject(new TypeError('Cut off')) : undefined);
  await data.testPlans.upsert(plan);
  // The count goes up when an entry is returned with an error. At 1 the first attempt is over, so
  // what follows meets a change that has been sent and not a fresh one.
  await expect.poll(async () => (await listSyncEntries())[0]?.retryCount).toBe(1);
  if (isDeleted) await data.testPlans.delete(plan.id);
  else await data.testPlans.change(plan.id, () => changed);
  comesLate('test-plans', plan);
  await comeBack();
  const stored = () => stand.records.all<TestPlanRecord>('test-plans').filter(({ id }) => id === plan.id);
  await expect.poll(stored).toEqual(isDeleted ? [] : [changed]);
});

// The user has read Anna's version, in which "Pay" is lacking, and rewrites the first step in it.
// Their list has no "Pay" because hers had none, so that is no removal by the user. The new first
// step and the lost one both have to end up in the plan.
test('a step that another machine takes back returns, though its author goes on with the steps of that one', async () => {
  const [first, second] = PLAN.steps as [PlanStep, PlanStep];
  await data.testPlans.list({ projectId: 'p1' });
  await data.testPlans.change('plan', plan => ({ ...plan, steps: [first, second, step('Pay')] }));
  await settled();
  annaPuts('test-plans', { ...PLAN, steps: [step('Open the market'), second], updatedAt: 6 });
  await data.testPlans.list({ projectId: 'p1' });
  await data.testPlans.change('plan', plan => ({ ...plan, steps: [step('Open the fair'), second] }));
  const wanted = ['Open the fair', second.text, 'Pay'];
  await expect.poll(() => textsOf(storedPlan()), { timeout: ALL_HAVE_LOOKED_MS }).toEqual(wanted);
});

// The deletion is done and the outbox empty when the old version turns up. Only what was noted
// about sent changes can tell the next drain that the label should be gone.
test('a label stays deleted when the window is closed right then and the service stores it late', async () => {
  const label = { ...times, id: 'new', projectId: 'p1', name: 'Nightly', color: '#00ff00', updatedAt: 7 };
  stand.disturb = ({ method }) => (method === 'PUT' ? Promise.reject(new TypeError('Cut off')) : undefined);
  await data.labels.upsert(label);
  await expect.poll(async () => (await listSyncEntries())[0]?.retryCount).toBe(1);
  await data.labels.delete(label.id);
  stand.disturb = () => undefined;
  await drainSyncQueue();
  await settled();
  annaPuts('labels', label);
  // Restarted right after the late version was stored. The new drain has to take over the looks of
  // the stopped one, and early: it gets half the time after which all have looked.
  stopDrain();
  startDrain();
  // Long before the closed one would have looked.
  await expect.poll(() => stand.records.all('labels'), { timeout: ALL_HAVE_LOOKED_MS / 2 }).toEqual([]);
});

// Anna has the new step and moves it to the end. Found in another place, it must count as arrived.
// In the first case the change is even sent a second time, because its answer was lost, and must
// not insert the step again.
test.each(['while its answer gets lost', 'after it has arrived'])(
  'a new step that others move %s stands there once',
  async when => {
    const [first, second, added] = [...PLAN.steps, step('Pay')] as [PlanStep, PlanStep, PlanStep];
    await data.testPlans.list({ projectId: 'p1' });
    if (when.startsWith('while')) {
      stand.afterAnswer = ({ method }) => {
        if (method === 'PUT') throw new TypeError('Cut off');
      };
    }
    await data.testPlans.change('plan', plan => ({ ...plan, steps: [first, added, second], updatedAt: 5 }));
    await expect.poll(() => textsOf(storedPlan())).toContain('Pay');
    annaPuts('test-plans', { ...PLAN, steps: [second, first, added], updatedAt: 6 });
    stand.afterAnswer = () => {};
    await nothingIsSent();
    await drainSyncQueue();
    await settled();
    await pause(ALL_HAVE_LOOKED_MS / 2);
    expect(textsOf(storedPlan())).toEqual([second, first, added].map(({ text }) => text));
  },
);

// Each attempt is cut off, so nobody knows whether the project was made. The deletion has to hold
// against a version that is stored after it.
test('a project that is deleted right after it was made does not come back when the service stores it late', async () => {
  const { setTimeout: wait } = window;
  vi.stubGlobal('setTimeout', (work: () => void, delay = 0) => wait(work, delay / 50));
  const project = {
    id: 'new',
    name: 'Bulb shop',
    defaultUrl: null,
    createdAt: Date.now(),
    updatedAt: Date.now(),
  };
  stand.disturb = () => Promise.reject(new TypeError('Cut off'));
  await expect(data.projects.upsert(project, { awaitCloud: true })).rejects.toThrow();
  await data.projects.upsert(project);
  await data.projects.delete(project.id, { awaitCloud: true }).catch(() => {});
  await comeBack();
  // Deletes once more now that the service answers, and waits for it. From here on the project is
  // known to be gone.
  await data.projects.delete(project.id, { awaitCloud: true });
  const stored = () => stand.records.all<{ id: string }>('projects').map(({ id }) => id);
  // Stored in the user's own name, as their first attempt would be if the service got to it only
  // now. Nothing but the deletion before it tells that it is unwanted.
  stand.records.put(stand.accounts.named('Ben'), 'projects', project);
  expect(stored()).toContain(project.id);
  await expect.poll(stored).not.toContain(project.id);
  // Whoever wants it again gets it.
  await data.projects.upsert(project, { awaitCloud: true });
  // The repeated deletion has to stop as soon as the user makes the project anew. The pause gives
  // one that is still due the time to do harm.
  await pause(ALL_HAVE_LOOKED_MS / 10);
  expect(stored()).toContain(project.id);
});

// The plan was deleted by Anna and returns because the user has written steps. The cut-off first
// attempt held "Berlin" and is stored after "Bonn". Seeing first the one and then the other shows
// that the older text did land and was replaced.
test('a plan that comes back with what the user has written keeps it when an earlier version arrives last', async () => {
  const { setTimeout: wait } = window;
  vi.stubGlobal('setTimeout', (work: () => void, delay = 0) => wait(work, delay / 8));
  await data.testPlans.list({ projectId: 'p1' });
  await annaDeletes('test-plans/plan');
  stand.disturb = ({ method }) => (method === 'PUT' ? Promise.reject(new TypeError('Cut off')) : undefined);
  const write = (text: string, updatedAt: number) =>
    data.testPlans.change('plan', plan => ({ ...plan, steps: [step(text)], updatedAt }));
  await write('Open the shop in Berlin', 5);
  await expect.poll(async () => (await listSyncEntries())[0]?.retryCount).toBe(1);
  await write('Open the shop in Bonn', 6);
  const earlier = { ...PLAN, steps: [step('Open the shop in Berlin')], updatedAt: 5 };
  comesLate('test-plans', earlier);
  await comeBack();
  await expect.poll(() => textsOf(storedPlan())).toEqual(['Open the shop in Berlin']);
  await expect.poll(() => textsOf(storedPlan())).toEqual(['Open the shop in Bonn']);
});

// The late version is the user's own and contains their title, so looking only for "Mine" would
// find all in order. It takes back Anna's label, though, and this machine has seen that, so it has
// to restore hers as well.
test('what the service stores long after newer versions takes nothing back', async () => {
  const { setTimeout: wait } = window;
  vi.stubGlobal('setTimeout', (work: () => void, delay = 0) => wait(work, delay / 50));
  await data.testPlans.list({ projectId: 'p1' });
  stand.disturb = ({ method }) => (method === 'PUT' ? silence() : undefined);
  await data.testPlans.change('plan', plan => ({ ...plan, title: 'Mine', updatedAt: 5 }));
  await expect
    .poll(async () => (await listSyncEntries())[0]?.lastError, { timeout: 5000 })
    .toContain('not be reached');
  stand.disturb = () => undefined;
  await drainSyncQueue();
  const late = storedPlan()!;
  annaPuts('test-plans', { ...late, labels: ['hers'], updatedAt: 9 });
  // Counts the requests for this one plan. Two more than before mean that this machine has looked
  // again since Anna's change and can know her label.
  const looks = () => stand.requests.filter(asked => asked.endsWith('test-plans/plan')).length;
  const before = looks();
  await expect.poll(looks, { timeout: 5000 }).toBeGreaterThan(before + 1);
  annaPuts('test-plans', late);
  await expect.poll(storedPlan, { timeout: 10_000 }).toMatchObject({ title: 'Mine', labels: ['hers'] });
});

// A step that goes through as written changes nothing that the screen does not show already. Only
// the second one meets a step by Anna, and the screens have to be told once that there is more to
// see.
test('the screens hear when a change has met what others have done, and only then', async () => {
  await data.testPlans.list({ projectId: 'p1' });
  const addStep = async (text: string) => {
    const change = (plan: TestPlanRecord) => ({ ...plan, steps: [...plan.steps, step(text)] });
    shown = (await data.testPlans.change('plan', change)) ?? undefined;
    await settled();
    await nothingIsSent();
  };
  onNews.mockClear();
  await addStep('Pay');
  expect(onNews).not.toHaveBeenCalled();
  annaPuts('test-plans', { ...storedPlan()!, steps: [step('Log in'), ...storedPlan()!.steps] });
  await addStep('Log out');
  await expect.poll(() => onNews.mock.calls).toHaveLength(1);
});

// All writing is refused, reading is not. The refused change and the deletion of the plan become
// one entry, the new plan is the other, hence two. The plan is shown as the service has it,
// neither changed nor deleted, while the new one can be seen only here and so must not vanish.
test('what the service refuses is shown as the service has it, and new records stay', async () => {
  await data.testPlans.list({ projectId: 'p1' });
  stand.disturb = ({ method }) => (method === 'GET' ? undefined : json({ error: 'Not allowed' }, 403));
  await data.testPlans.change('plan', plan => ({ ...plan, teamAccess: false }));
  await data.testPlans.delete('plan');
  await data.testPlans.upsert({ ...PLAN, id: 'new' });
  await expect.poll(refused).toHaveLength(2);
  await expect
    .poll(async () => (await data.testPlans.list()).map(({ id }) => id).sort())
    .toEqual(['new', 'plan']);
  expect((await data.testPlans.get('plan', { bypassCache: true }))?.teamAccess).toBeUndefined();
});

// The title is stored but still counts as unsent. Sending it again must not carry the old steps
// over Anna's. For the new record that is harder, as there is no earlier version to compare with:
// all its fields went out as the user's own.
test.each([
  { what: 'a change', prepare: async () => void (await data.testPlans.list({ projectId: 'p1' })) },
  { what: 'a new record', prepare: async () => void (await annaDeletes('test-plans/plan')) },
])('$what whose answer got lost takes nothing back from whoever went on with it', async ({ prepare }) => {
  await prepare();
  stand.afterAnswer = ({ method }) => {
    if (method === 'PUT') throw new TypeError('Failed to fetch');
  };
  await data.testPlans.upsert({ ...PLAN, title: 'Buy two lamps' });
  await expect.poll(() => storedPlan()?.title).toBe('Buy two lamps');
  annaPuts('test-plans', { ...storedPlan()!, steps: [step('Search a lamp')], labels: ['l1'] });
  stand.afterAnswer = () => {};
  await comeBack();
  // Steps that differ are not reported either. The user had not changed them after the attempt, so
  // there is nothing to decide.
  expect(await refused()).toEqual([]);
  expect(storedPlan()).toMatchObject({ title: 'Buy two lamps', labels: ['l1'] });
  expect(textsOf(storedPlan())).toEqual(['Search a lamp']);
});

test('what the user takes back is gone at once, though the answer to it got lost', async () => {
  await data.testPlans.list({ projectId: 'p1' });
  const { afterAnswer } = stand;
  // Only the first PUT is stored and loses its answer. Those after it get a 503 while reading goes
  // on, so the service shows the label and the outbox still holds the change that added it.
  stand.afterAnswer = ({ method }) => {
    if (method !== 'PUT') return;
    stand.afterAnswer = afterAnswer;
    stand.disturb = asked => (asked.method === 'PUT' ? json({ error: 'Too busy' }, 503) : undefined);
    throw new Error('The answer got lost');
  };
  await data.testPlans.change('plan', plan => ({ ...plan, labels: ['l1'] }));
  await nothingIsSent();
  await data.testPlans.list({ projectId: 'p1' });
  await pause(200);
  await data.testPlans.change('plan', plan => ({ ...plan, labels: [] }));
  // Read while the service still has "l1". The removal in the outbox has to be laid over that,
  // although the label's own addition has not been confirmed yet.
  const list = await data.testPlans.list({ projectId: 'p1' });
  // A third change joins the two before it. The removal must survive that, or "l1" would stay in
  // the service for good.
  await data.testPlans.change('plan', plan => ({ ...plan, title: 'Buy two lamps' }));
  await comeBack();
  expect(list[0]?.labels).toEqual([]);
  expect(storedPlan()).toMatchObject({ title: 'Buy two lamps', labels: [] });
});
