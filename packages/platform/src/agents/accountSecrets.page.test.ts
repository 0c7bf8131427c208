// The passwords of test accounts where a web service keeps the accounts, and several machines use them.
import type { CredentialRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { answerPage } from '../../../../tests/stand/service/inPage.ts';
import { json, StandService } from '../../../../tests/stand/service/service.ts';
import { clientOf } from '../bridge/standClient.fixture.ts';
import { setWebClient } from '../bridge/webClient.ts';
import { credentialsAtom, deleteCredentialAction, saveCredentialAction } from '../projects/credentials.ts';
import { createEntityRepositories, deleteCloudCache } from '../records/index.ts';
import { createPlatform } from '../services/PlatformProvider.ts';
import { setPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { agentRepositories } from './agentRepositories.ts';

const { secretsService, testPlanV2RunRepo } = agentRepositories;
const projectId = 'p1';
const times = { createdAt: 1, updatedAt: 1 };
/**
 * The name is what ties a plan to this account: the step "Sign in as ADMIN" below contains it.
 */
const account = { ...times, id: 'c1', projectId, name: 'ADMIN', secret: 'old' };

let stand: StandService;
/** Of this machine's host. */
let secrets: Map<string, string>;

// The repositories are made for this stand's client, so the stand and the client have to exist
// before the platform is set. The state in `appStore` is not reset here.
beforeEach(async () => {
  await deleteCloudCache();
  stand = new StandService();
  answerPage(stand);
  const anna = stand.accounts.named('Anna');
  const client = clientOf(stand, 'Anna');
  setWebClient(client);
  setPlatform(createPlatform(createEntityRepositories(client, () => {})).service);
  stand.records.put(anna, 'projects', { ...times, id: projectId, name: 'Lamp shop' });
  secrets = new Map();
  vi.stubGlobal('desktopAPI', {
    secrets: {
      // Gives names without secrets, as tests look into `secrets` itself for those. The map is
      // keyed by name alone, which is enough for one project.
      listProjectCredentials: async () => [...secrets.keys()].map(name => ({ name })),
      upsertProjectCredential: async (given: CredentialRecord) => void secrets.set(given.name, given.secret),
      deleteProjectCredential: async (_projectId: string, name: string) => void secrets.delete(name),
    },
  });
});
// The check of the stand comes last, so that the client, the globals and the mocks are already put
// back if it throws.
afterEach(() => {
  setWebClient(undefined);
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  stand.demandRightUse();
});

/**
 * Puts the record straight into the service, past this page's store and host, as another machine's
 * change would arrive. Fields given in `record` replace those of `account`.
 */
const elsewhere = (record: object) =>
  stand.records.put(stand.accounts.named('Anna'), 'credentials', { ...account, ...record });
/**
 * Answers requests with 503 until `disturb` is set again. The next test starts with a stand of its
 * own.
 */
const goAway = () => {
  stand.disturb = () => json({ error: 'Down for maintenance' }, 503);
};

test('agents type the password that the account got last, on whichever machine', async () => {
  elsewhere({});
  // Asking for the list is also what brings the password to this host: nothing else in this test
  // has put "old" there before the next line looks.
  expect(await secretsService.listProjectCredentials(projectId)).toEqual([{ name: 'ADMIN' }]);
  expect([...secrets]).toEqual([['ADMIN', 'old']]);
  elsewhere({ secret: 'new', updatedAt: 2 });
  await secretsService.listProjectCredentials(projectId);
  expect([...secrets]).toEqual([['ADMIN', 'new']]);

  // One that the service does not take is no password either.
  stand.disturb = ({ method }) => (method === 'PUT' ? json({ error: 'Too short' }, 400) : undefined);
  // The refusal has to reach the caller, and "x" must not stay at the host, where agents would
  // type a password that the service does not hold.
  await expect(appStore.set(saveCredentialAction, { ...account, secret: 'x' })).rejects.toThrow('Too short');
  await secretsService.listProjectCredentials(projectId);
  expect([...secrets]).toEqual([['ADMIN', 'new']]);
});

test('a plan whose account has no password here does not run, and others do', async () => {
  const plan = {
    ...times,
    projectId,
    title: 'Orders',
    steps: [{ type: 'action', text: 'Sign in as ADMIN' }],
  };
  const run = { ...times, projectId, sessionId: 'chat', status: 'running' } as TestPlanV2Run;
  const begin = (testPlanId: string) =>
    testPlanV2RunRepo.upsert({ ...run, id: `run of ${testPlanId}`, testPlanId });
  const anna = stand.accounts.named('Anna');
  stand.records.put(anna, 'test-plans', { ...plan, id: 'admin' });
  stand.records.put(anna, 'test-plans', { ...plan, id: 'guest', steps: [] });
  elsewhere({ secret: '' });
  // Only the plan with a step that names ADMIN is held up. The guest plan has no steps, so its run
  // begins while the password is still missing.
  await expect(begin('admin')).rejects.toThrow('does not have the password of "ADMIN"');
  await begin('guest');
  // Without a `secret` of its own the record takes "old" from `account` again, and the later time
  // marks it as the newer one. The same run of the admin plan can then begin, because a refused
  // run is not remembered as admitted.
  elsewhere({ updatedAt: 2 });
  await testPlanV2RunRepo.upsert({ ...run, id: 'run of guest', testPlanId: 'guest', status: 'passed' });
  await begin('admin');
});

test('an account is deleted everywhere or nowhere, and added on two machines it is one', async () => {
  await appStore.set(saveCredentialAction, account);
  // The id is kept to show further down that a second save under the same name meets this record
  // and makes no new one.
  const [{ id: credentialId }] = appStore.get(credentialsAtom)[projectId]!;
  goAway();
  await expect(appStore.set(deleteCredentialAction, { projectId, credentialId })).rejects.toThrow();
  // The service could not delete the account, so the host must still have the password. Otherwise
  // this machine would list an account that it cannot sign in with.
  expect([...secrets]).toEqual([['ADMIN', 'old']]);

  // As on a machine that has read its list before the other one had the account.
  stand.disturb = ({ method }) => (method === 'GET' ? json({ items: [] }) : undefined);
  // Reading gives an empty list now, but writing works. The save therefore cannot learn from the
  // list that the account exists, and still has to end in one record with the first id and the new
  // secret.
  await appStore.set(saveCredentialAction, { ...account, secret: 'new' });
  expect(stand.records.all('credentials')).toMatchObject([{ id: credentialId, secret: 'new' }]);
  stand.disturb = () => undefined;
  await appStore.set(deleteCredentialAction, { projectId, credentialId });
  // Host and service are spread into one array, so it is empty only if both have let go of the
  // account.
  expect([...secrets, ...stand.records.all('credentials')]).toEqual([]);
});
