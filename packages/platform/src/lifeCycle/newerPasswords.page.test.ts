/*
 * Runs the real repositories, sync queue and drain against a service that lives in the page, to
 * check which password ends up on this machine when several places change one account. Three
 * places matter: the records of the stand, the queue of waiting changes, and the map that plays
 * the host's password store. Most tests make the stand fail or stall through its disturb hook,
 * change something here, write the other machine's version straight into the records, and then let
 * the queue drain. Listing the credentials afterwards brings the host in line with the service,
 * which the tests read from the map.
 */
import type { CredentialRecord } from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { answerPage, SERVICE_URL } from '../../../../tests/stand/service/inPage.ts';
import { json, StandService, silence } from '../../../../tests/stand/service/service.ts';
import { clientOf } from '../bridge/standClient.fixture.ts';
import { setWebClient } from '../bridge/webClient.ts';
import {
  deleteCredentialAction,
  listCredentials,
  loadCredentialsAction,
  saveCredentialAction,
} from '../projects/credentials.ts';
import { addMemoryAction, listMemory } from '../projects/memory.ts';
import { deleteSyncQueueDatabase, listSyncEntries } from '../records/cloud/syncQueue.ts';
import {
  createEntityRepositories,
  deleteCloudCache,
  drainSyncQueue,
  startSyncDrain,
} from '../records/index.ts';
import { type PlatformServices, setPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { toastsAtom } from '../state/toasts.ts';
import { followNewerPasswords } from './outbox.ts';

const projectId = 'p1';
const times = { createdAt: 1, updatedAt: 1 };
let stand: StandService;
/** Of this machine's host. */
let held: Map<string, string>;
/**
 * Does nothing until a drain has started, so afterEach can call it even if the setup fails
 * halfway.
 */
let stopDrain = () => {};

beforeEach(async () => {
  // Both databases outlast a test. Entries left in the queue would be sent to the next test's
  // stand.
  await Promise.all([deleteCloudCache(), deleteSyncQueueDatabase()]);
  stand = new StandService();
  answerPage(stand);
  held = new Map();
  vi.stubGlobal('desktopAPI', {
    secrets: {
      listProjectCredentials: async () => Array.from(held.keys(), name => ({ name })),
      upsertProjectCredential: async ({ name, secret }: CredentialRecord) => void held.set(name, secret),
      deleteProjectCredential: async (_: string, name: string) => void held.delete(name),
      // The password comes from the map at the moment of sending, whatever the given account says.
      // So a wrong password in the map would also reach the service.
      sendProjectCredential: async (account: CredentialRecord) => {
        const secret = held.get(account.name);
        stand.records.put(stand.accounts.named('Anna'), 'credentials', { ...account, secret });
        return { status: 200, body: '{}' };
      },
      findProjectSecrets: async (_: string, text: string) =>
        Array.from(held, ([name, secret]) => ({ name, secret })).filter(({ secret }) =>
          text.includes(secret),
        ),
    },
  });
  const apiClient = clientOf(stand, 'Anna');
  setWebClient(apiClient);
  // Only the data is there, which is why the cast is needed: code that asks for another platform
  // service gets undefined.
  setPlatform({ data: createEntityRepositories(apiClient, () => {}) } as PlatformServices);
  const nothing = () => {};
  stopDrain = startSyncDrain({
    apiClient,
    onQueueChange: nothing,
    onStateChange: nothing,
    onDrained: nothing,
  });
});
afterEach(() => {
  stopDrain();
  setWebClient(undefined);
  vi.unstubAllGlobals();
});

test('of two passwords agents type the one that the service has, and whoever entered the other one hears of it', async () => {
  followNewerPasswords();
  stand.records.put(stand.accounts.named('Anna'), 'projects', { ...times, id: projectId, name: 'Lamp shop' });
  const account = { ...times, id: 'c1', projectId, name: 'shopper' };
  // Writes to the records directly, as if another machine had saved the account: neither the queue
  // nor the cache of this page hears of it.
  const passwordOnOther = (secret: string, updatedAt: number) =>
    stand.records.put(stand.accounts.named('Anna'), 'credentials', { ...account, secret, updatedAt });
  passwordOnOther('old', 1);
  await listCredentials(projectId);
  // The third value serves twice: as the milliseconds by which the other password is dated ahead,
  // and as the number of messages expected in the end. With 'new' on both sides nothing differs
  // and nobody is told. 'newest' is dated 1 ms ahead of the clock after 'mine' was saved, so it
  // wins and one message appears.
  for (const [mine, theirs, told] of [
    ['new', 'new', 0],
    ['mine', 'newest', 1],
  ] as const) {
    // The 503 keeps the change in the queue, yet the host must already hold the new password.
    stand.disturb = () => json({ error: 'Down for maintenance' }, 503);
    await appStore.set(saveCredentialAction, { projectId, name: 'shopper', secret: mine });
    expect(held.get('shopper')).toBe(mine);
    passwordOnOther(theirs, Date.now() + told);
    stand.disturb = () => undefined;
    await drainSyncQueue();
    // The list is asked for only when the queue is empty, or it could still meet the change that
    // is under way.
    await expect.poll(() => listSyncEntries()).toEqual([]);
    await listCredentials(projectId);
    expect(held.get('shopper')).toBe(theirs);
    expect(appStore.get(toastsAtom)).toHaveLength(told);
  }
  expect(appStore.get(toastsAtom)[0]!.message).toContain('“shopper” has got another password');
});

test('a list that comes while a new password is being saved does not put the old one in its place', async () => {
  const anna = stand.accounts.named('Anna');
  stand.records.put(anna, 'projects', { ...times, id: projectId, name: 'Lamp shop' });
  stand.records.put(anna, 'credentials', { ...times, id: 'c1', projectId, name: 'shopper', secret: 'old' });
  // Holds back every request for c1 until it is resolved. The value undefined lets the stand
  // answer as usual.
  const slow = Promise.withResolvers<undefined>();
  stand.disturb = ({ path }) => (path.endsWith('/c1') ? slow.promise : undefined);
  const saving = appStore.set(saveCredentialAction, { projectId, name: 'shopper', secret: 'new' });
  await expect.poll(() => held.get('shopper')).toBe('new');
  // This path doesn't end in /c1, so the list comes through while the saving hangs, and the
  // stand's record still says 'old'.
  await listCredentials(projectId);
  slow.resolve(undefined);
  await saving;
  await expect.poll(() => listSyncEntries()).toEqual([]);
  // The host adds the password when the account is sent. Had the list put 'old' back into the map
  // before that, 'old' would stand here.
  expect(stand.records.all<CredentialRecord>('credentials')[0]!.secret).toBe('new');
  await listCredentials(projectId);
  expect(held.get('shopper')).toBe('new');
});

test('of two accounts that people have given one name the newer counts, whichever the service hears of last', async () => {
  const anna = stand.accounts.named('Anna');
  stand.records.put(anna, 'projects', { ...times, id: projectId, name: 'Lamp shop' });
  // The newer account comes first: c2 with 'new', then c1 with 'old'. If the last one heard of
  // counted, the second turn would leave 'old' on the host.
  for (const updatedAt of [2, 1]) {
    const account = { ...times, id: `c${updatedAt}`, projectId, name: 'shopper', updatedAt };
    stand.records.put(anna, 'credentials', { ...account, secret: updatedAt === 2 ? 'new' : 'old' });
    await listCredentials(projectId);
    expect(held.get('shopper')).toBe('new');
  }
});

test('what is entered while nobody answers is on the disk before anybody is asked', async () => {
  const anna = stand.accounts.named('Anna');
  stand.records.put(anna, 'projects', { ...times, id: projectId, name: 'Lamp shop' });
  const account = { ...times, projectId, secret: 'old' };
  stand.records.put(anna, 'credentials', { ...account, id: 'c1', name: 'shopper' });
  stand.records.put(anna, 'credentials', { ...account, id: 'c2', name: 'clerk' });
  // Loaded while the stand still answers, so that 'shopper' and 'clerk' are known here before it
  // falls silent.
  await Promise.all([appStore.set(loadCredentialsAction, projectId), listMemory(projectId)]);
  stand.disturb = silence;
  // None of the four is awaited, since they may not settle while the service is silent. What
  // counts is that their entries reach the queue regardless.
  void appStore.set(saveCredentialAction, { projectId, name: 'guest', secret: 'new' });
  void appStore.set(saveCredentialAction, { projectId, name: 'shopper', secret: 'new' });
  void appStore.set(deleteCredentialAction, { projectId, credentialId: 'c2' });
  void appStore.set(addMemoryAction, { projectId, text: 'Guests pay by invoice' });
  // A waiting deletion has neither a name nor a text to show, so it gets a label of its own.
  const waiting = async () =>
    (await listSyncEntries()).map(({ payload }) => payload?.name ?? payload?.text ?? 'a deletion');
  // The four run side by side, so their order in the queue isn't fixed and the entries are sorted.
  // Capitals sort before small letters, which puts 'Guests' first.
  await expect
    .poll(async () => (await waiting()).toSorted())
    .toEqual(['Guests pay by invoice', 'a deletion', 'guest', 'shopper']);
  // A map keeps the place of a key that is set again: 'shopper' has been there since the loading
  // and stays ahead of 'guest', though 'guest' was saved first. 'clerk' is gone.
  expect([...held]).toEqual([
    ['shopper', 'new'],
    ['guest', 'new'],
  ]);
});

test('an account that was deleted on another machine is typed on none', async () => {
  const anna = stand.accounts.named('Anna');
  stand.records.put(anna, 'projects', { ...times, id: projectId, name: 'Lamp shop' });
  await appStore.set(saveCredentialAction, { projectId, name: 'shopper', secret: 'mine' });
  await expect.poll(() => listSyncEntries()).toEqual([]);
  const [{ id }] = stand.records.all('credentials') as [CredentialRecord];
  stand.disturb = () => json({ error: 'Down for maintenance' }, 503);
  await listCredentials(projectId);
  // A list that fails says nothing about deletions. If it were taken for an empty one, every
  // outage would cost this machine its passwords.
  expect([...held.keys()]).toEqual(['shopper']);
  stand.disturb = () => undefined;
  const { accessToken } = stand.accounts.issue(anna);
  // Sent to the stand directly with a token of its own, as another machine would do it, so this
  // page learns of the deletion only from its next list.
  await stand.answer(
    new Request(`${SERVICE_URL}/api/sync/entities/credentials/${id}`, {
      method: 'DELETE',
      headers: { authorization: `Bearer ${accessToken}` },
    }),
  );
  await listCredentials(projectId);
  expect([...held.keys()]).toEqual([]);
});

test('an account that was deleted without the service stays when it has got a new password elsewhere since', async () => {
  const anna = stand.accounts.named('Anna');
  stand.records.put(anna, 'projects', { ...times, id: projectId, name: 'Lamp shop' });
  const account = (name: string) => ({ ...times, id: name, projectId, name, secret: 'old' });
  for (const name of ['renewed', 'left']) stand.records.put(anna, 'credentials', account(name));
  await appStore.set(loadCredentialsAction, projectId);
  stand.disturb = () => json({ error: 'Down for maintenance' }, 503);
  for (const credentialId of ['renewed', 'left']) {
    await appStore.set(deleteCredentialAction, { projectId, credentialId });
  }
  // The deletions wait in the queue, but the host has dropped both passwords already.
  expect([...held.keys()]).toEqual([]);
  // Both accounts were deleted as they stood at time 1. 'renewed' now stands at 2, so its deletion
  // is out of date and the new password comes back; 'left' is still at 1 and goes.
  stand.records.put(anna, 'credentials', { ...account('renewed'), secret: 'new', updatedAt: 2 });
  stand.disturb = () => undefined;
  await drainSyncQueue();
  await expect.poll(() => listSyncEntries()).toEqual([]);
  await listCredentials(projectId);
  expect([...held]).toEqual([['renewed', 'new']]);
});

test('what two machines note by themselves about one account stands there once', async () => {
  stand.records.put(stand.accounts.named('Anna'), 'projects', { ...times, id: projectId, name: 'Lamp shop' });
  // One page plays both machines in turn: the cache is emptied before each note, and the queue is
  // drained before the next turn.
  for (const _machine of ['first', 'second']) {
    // It has heard of nothing yet.
    await deleteCloudCache();
    stand.disturb = () => json({ error: 'Down for maintenance' }, 503);
    await appStore.set(addMemoryAction, { projectId, text: 'There is a shopper', source: 'system' });
    stand.disturb = () => undefined;
    await drainSyncQueue();
    await expect.poll(() => listSyncEntries()).toEqual([]);
  }
  // This holds only if the second note lands on the record of the first, though the second machine
  // couldn't know of it when it wrote.
  expect(stand.records.all('memory')).toHaveLength(1);
});
