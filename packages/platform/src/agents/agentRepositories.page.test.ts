// Agents and screens work on the same records.
import type { IssueRecord } from '@zorvanta/shared-types';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { startPlatform } from '../lifeCycle/startPlatform.ts';
import { credentialsAtom, deleteCredentialAction, saveCredentialAction } from '../projects/credentials.ts';
import { issuesAtom, issuesErrorAtom, loadIssuesAction, updateIssueStatus } from '../projects/issues.ts';
import { addMemoryAction, memoryAtom } from '../projects/memory.ts';
import { projectByIdAtom, upsertProjectAction } from '../projects/projects.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { agentRepositories } from './agentRepositories.ts';

/**
 * Taken from the object that agents are given; the screens' side is reached through `appStore`.
 */
const { appMapRepo, issuesRepo, journalRepo, memoryRepo, secretsService } = agentRepositories;
const projectId = 'p1';

// Started once for the whole run of tests, so records stay from one test to the next. Tests
// therefore use project or issue ids of their own, or rely on what an earlier one has left: `i1`
// must be resolved before the list of p1 is expected to be empty again.
beforeAll(async () => {
  await startPlatform();
});
afterEach(() => void vi.restoreAllMocks());

const issue: IssueRecord = {
  ...{
    id: 'i1',
    projectId,
    status: 'pending',
    title: 'The total is wrong',
    description: '',
    severity: 'high',
  },
  ...{ category: 'logical', confidence: 1, reproSteps: [], hasScreenshot: false, url: '', detectedAt: 1 },
  ...{ detectedInSessionId: 'chat', createdAt: 1, updatedAt: 1 },
  evidence: { capturedAt: 1, actions: [] },
};
/**
 * Reads the list that the screens show, not the stored records, so it tells whether an agent's
 * write has arrived there.
 */
const confirmed = () => (appStore.get(issuesAtom)[projectId] ?? []).map(({ id }) => id);

test('a decision on an issue reaches the agent, and what the agent does to it reaches the lists', async () => {
  await issuesRepo.upsert(issue);
  // The issue is stored as pending, and the screens' list does not take it up until it is
  // confirmed.
  expect(confirmed()).toEqual([]);
  await appStore.set(updateIssueStatus, { issueId: 'i1', status: 'confirmed' });
  expect(confirmed()).toEqual(['i1']);
  // The status filter is a list here. The evidence is compared too, because a decision must change
  // the status and leave the rest of the record.
  const [known] = await issuesRepo.list(projectId, { status: ['confirmed', 'dismissed'] });
  expect(known).toMatchObject({ status: 'confirmed', evidence: issue.evidence });

  await issuesRepo.upsert({ ...known!, status: 'resolved' });
  expect(confirmed()).toEqual([]);
  // The first look shows that the list followed the write at once; loading again shows that the
  // stored record says the same.
  await appStore.set(loadIssuesAction, projectId);
  expect(confirmed()).toEqual([]);
});

test('a decision on an issue takes nothing back that an agent writes at the same moment', async () => {
  const { issues } = getPlatform().data;
  await issuesRepo.upsert({ ...issue, id: 'i3', projectId: 'p2' });
  // Both changes begin before either has ended. If one wrote back a whole record that it had read
  // earlier, either the status or the new title would be lost.
  await Promise.all([
    appStore.set(updateIssueStatus, { issueId: 'i3', status: 'confirmed' }),
    issues.change('i3', stored => ({ ...stored, title: 'The total is too low' })),
  ]);
  expect(await issues.get('i3')).toMatchObject({ status: 'confirmed', title: 'The total is too low' });
});

test('a word in a chat dismisses nothing that somebody else has confirmed unheard', async () => {
  const { issues } = getPlatform().data;
  // The two differ in nothing but their id, and a decision on `own` takes `theirs` along: at the
  // end one call has dismissed both.
  const [own, theirs] = ['own', 'theirs'].map(id => ({ ...issue, id, projectId: 'p4' }));
  await issues.bulkUpsert([own!, theirs!]);
  await appStore.set(loadIssuesAction, 'p4');
  const dismiss = () => issuesRepo.decide(own!, 'dismissed');
  const statuses = async () => (await issues.list({ projectId: 'p4' })).map(({ id, status }) => [id, status]);
  // First `theirs` is confirmed, then `own`, while `dismiss` decides on `own` both times. So the
  // first refusal comes from the other issue's confirmation, and the second from its own.
  for (const each of [theirs!, own!]) {
    // Written straight to the records and not through an action of the screens, like a decision
    // that was made elsewhere.
    await issues.upsert({ ...each, status: 'confirmed' });
    // As the agent does that looks whether it is gone, here in a chat in which a password was typed.
    await issuesRepo.change(each.id, stored => ({ ...stored }));
    await expect(dismiss()).rejects.toThrow('Somebody else');
    expect(await statuses()).toContainEqual([each.id, 'confirmed']);
  }
  // Nothing was confirmed since the last refusal, so the same decision now goes through.
  await dismiss();
  expect(Object.fromEntries(await statuses())).toEqual({ own: 'dismissed', theirs: 'dismissed' });
});

test('an issue that only the chat knows is stored with the decision, or the failure is told', async () => {
  const decision = { issueId: 'i2', status: 'confirmed', fallbackIssue: { ...issue, id: 'i2' } } as const;
  // Fails a single time, so the same decision can be tried again below and then reaches the real
  // records.
  vi.spyOn(getPlatform().data.issues, 'upsert').mockRejectedValueOnce(new Error('The disk is full'));
  await expect(appStore.set(updateIssueStatus, decision)).rejects.toThrow('disk');
  expect(appStore.get(issuesErrorAtom)).toBe('The disk is full');
  expect(confirmed()).toEqual([]);

  await appStore.set(updateIssueStatus, decision);
  // A decision that succeeds also has to take away the message that the failed one left.
  expect(appStore.get(issuesErrorAtom)).toBeNull();
  expect(confirmed()).toEqual(['i2']);
  // Without a `fallbackIssue` there is nothing to store for an unknown id. The answer is null, and
  // nothing is thrown.
  expect(await appStore.set(updateIssueStatus, { issueId: 'unknown', status: 'confirmed' })).toBeNull();
});

test('a password goes to the host alone, and a new one keeps the login', async () => {
  const secrets = new Map<string, string>();
  vi.stubGlobal('desktopAPI', {
    secrets: {
      upsertProjectCredential: async ({ name, secret }: { name: string; secret: string }) =>
        void secrets.set(name, secret),
      deleteProjectCredential: async (_projectId: string, name: string) => void secrets.delete(name),
    },
  });
  // The space after the name is deliberate: the host must receive "admin", or the same account
  // would exist under two names.
  await appStore.set(saveCredentialAction, {
    projectId,
    name: 'admin ',
    secret: 'old-one',
    login: 'a@shop.test',
  });
  // The agent gives the login where a name is expected. It has to be matched to the existing
  // account, so the host ends with one entry, "admin", with the new password.
  await secretsService.upsertProjectCredential(projectId, 'a@shop.test', 'new-one');
  expect([...secrets]).toEqual([['admin', 'new-one']]);
  expect(await secretsService.listProjectCredentials(projectId)).toEqual([
    { name: 'admin', login: 'a@shop.test' },
  ]);
  const stored = await getPlatform().data.credentials.list({ projectId });
  // Looks for both passwords in the stored records and in the whole local storage of the page; the
  // replaced one must not be left there either.
  expect(JSON.stringify([stored, { ...localStorage }])).not.toMatch(/old-one|new-one/);

  const [{ id: credentialId }] = appStore.get(credentialsAtom)[projectId]!;
  await appStore.set(deleteCredentialAction, { projectId, credentialId });
  expect([...secrets, ...(await secretsService.listProjectCredentials(projectId))]).toEqual([]);
  vi.unstubAllGlobals();
});

test('an account that two agents open under one name is one account', async () => {
  // Both saves start before either is done, so neither can count on finding the other's account.
  // Which of the two passwords stays is left open.
  await Promise.all(
    ['one', 'two'].map(secret => secretsService.upsertProjectCredential('p2', 'BUYER', secret)),
  );
  expect(await secretsService.listProjectCredentials('p2')).toEqual([{ name: 'BUYER' }]);
  expect(appStore.get(credentialsAtom).p2).toHaveLength(1);
});

test('what the user changes of a project while an agent corrects its address stays changed', async () => {
  const project = { id: 'p3', name: 'Old', defaultUrl: 'http://shop.test', createdAt: 1, updatedAt: 1 };
  await appStore.set(upsertProjectAction, project);
  // Not awaited yet, so that `shown` is read while the correction is under way and may still hold
  // the http address. Saving it with the new name must not bring that address back.
  const correcting = agentRepositories.projectsRepo.updateDefaultUrl('p3', 'https://shop.test');
  const shown = appStore.get(projectByIdAtom)('p3')!;
  await Promise.all([appStore.set(upsertProjectAction, { ...shown, name: 'New' }), correcting]);
  const stored = await getPlatform().data.projects.get('p3');
  expect(stored).toMatchObject({ name: 'New', defaultUrl: 'https://shop.test' });
});

test('what the user and two agents learn at once is remembered once', async () => {
  // One text ends in a space, and it still has to count as the same note as the other two.
  await Promise.all([
    memoryRepo.upsertUnique(projectId, 'Dates are German', 'agent'),
    memoryRepo.upsertUnique(projectId, 'Dates are German ', 'agent'),
    appStore.set(addMemoryAction, { projectId, text: 'Dates are German' }),
  ]);
  expect(await memoryRepo.list(projectId)).toHaveLength(1);
  expect(appStore.get(memoryAtom)[projectId]).toHaveLength(1);

  // The user corrects a note while an agent finds out the old one again.
  const [note] = await memoryRepo.list(projectId);
  const corrected = { ...note!, text: 'Dates are Swiss', source: 'user' as const };
  const { memory } = getPlatform().data;
  const list = vi.spyOn(memory, 'list').mockImplementationOnce(async () => {
    await memory.upsert(corrected);
    return [note!];
  });
  await memoryRepo.upsertUnique(projectId, 'Dates are German', 'agent');
  list.mockRestore();
  expect(await memoryRepo.list(projectId)).toMatchObject([{ text: 'Dates are Swiss', source: 'user' }]);
});

test('a map that cannot be read is no empty one, and the journal comes newest first', async () => {
  vi.spyOn(getPlatform().data.appMap, 'list').mockRejectedValueOnce(new Error('damaged'));
  // The first read fails and must say so. The second one reaches the real records, where null
  // means that there is no map yet.
  await expect(appMapRepo.get(projectId)).rejects.toThrow('damaged');
  expect(await appMapRepo.get(projectId)).toBeNull();

  const entry = { projectId, sessionId: 'chat', turnIndex: 1, goal: '', lane: '' as const };
  const lists = { coverage: [], entityStatesReached: [], skipped: [], proposals: [] };
  const appMapDelta = { surfacesAdded: 0, entitiesAdded: 0, flowsAdded: 0, statesUpdated: 0 };
  // Stored in the order b, c, a, which is not their order in time. With a limit of 2 the newest, c
  // at 3 and b at 2, must come back, and a at 1 is left out.
  for (const [id, timestamp] of Object.entries({ b: 2, c: 3, a: 1 })) {
    await journalRepo.append(projectId, { ...entry, ...lists, appMapDelta, id, timestamp });
  }
  expect((await journalRepo.list(projectId, 2)).map(({ id }) => id)).toEqual(['c', 'b']);
});
