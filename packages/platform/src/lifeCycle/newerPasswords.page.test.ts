import type { CredentialRecord } from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { answerPage } from '../../../../tests/stand/service/inPage.ts';
import { json, StandService } from '../../../../tests/stand/service/service.ts';
import { clientOf } from '../bridge/standClient.fixture.ts';
import { setWebClient } from '../bridge/webClient.ts';
import { listCredentials, saveCredentialAction } from '../projects/credentials.ts';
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
let stopDrain = () => {};

beforeEach(async () => {
  await Promise.all([deleteCloudCache(), deleteSyncQueueDatabase()]);
  stand = new StandService();
  answerPage(stand);
  held = new Map();
  vi.stubGlobal('desktopAPI', {
    secrets: {
      listProjectCredentials: async () => Array.from(held.keys(), name => ({ name })),
      upsertProjectCredential: async ({ name, secret }: CredentialRecord) => void held.set(name, secret),
      deleteProjectCredential: async (_: string, name: string) => void held.delete(name),
      findProjectSecrets: async (_: string, text: string) =>
        Array.from(held, ([name, secret]) => ({ name, secret })).filter(({ secret }) =>
          text.includes(secret),
        ),
    },
  });
  const apiClient = clientOf(stand, 'Anna');
  setWebClient(apiClient);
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
  const passwordOnOther = (secret: string, updatedAt: number) =>
    stand.records.put(stand.accounts.named('Anna'), 'credentials', { ...account, secret, updatedAt });
  passwordOnOther('old', 1);
  await listCredentials(projectId);
  for (const [mine, theirs, told] of [
    ['new', 'new', 0],
    ['mine', 'newest', 1],
  ] as const) {
    stand.disturb = () => json({ error: 'Down for maintenance' }, 503);
    await appStore.set(saveCredentialAction, { projectId, name: 'shopper', secret: mine });
    expect(held.get('shopper')).toBe(mine);
    passwordOnOther(theirs, Date.now() + told);
    stand.disturb = () => undefined;
    await drainSyncQueue();
    await expect.poll(() => listSyncEntries()).toEqual([]);
    await listCredentials(projectId);
    expect(held.get('shopper')).toBe(theirs);
    expect(appStore.get(toastsAtom)).toHaveLength(told);
  }
  expect(appStore.get(toastsAtom)[0]!.message).toContain('“shopper” has got another password');
});
