/*
 * Plays deletions against a stand service that refuses each DELETE with a 403, and looks at what
 * is left here. The setup empties the local cache and outbox, puts a project and a plan of Anna's
 * into the service, and loads the projects, so that screen and service agree before anything is
 * deleted. A test then lifts the refusal by setting `stand.disturb` anew and deletes once more,
 * which shows that a refused attempt does not stand in the way of a later one. The last test
 * covers a project that vanishes because its owner stops sharing it.
 */
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { answerPage } from '../../../../tests/stand/service/inPage.ts';
import { json, StandService } from '../../../../tests/stand/service/service.ts';
import { clientOf } from '../bridge/standClient.fixture.ts';
import { setWebClient } from '../bridge/webClient.ts';
import { loadProjectsAction, projectsAtom, projectsErrorAtom } from '../projects/projects.ts';
import { loadProjectTestPlansAction } from '../projects/testPlans.ts';
import { deleteSyncQueueDatabase } from '../records/cloud/syncQueue.ts';
import { chatRepo, createEntityRepositories, deleteCloudCache } from '../records/index.ts';
import { createPlatform } from '../services/PlatformProvider.ts';
import { getPlatform, setPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { deleteProjectAction } from './deleteProject.ts';
import { deleteTestPlan, releaseDeletedPlans } from './deleteTestPlan.ts';

const projectId = 'p1';
const times = { createdAt: 1, updatedAt: 1 };
const file = { storedPath: 'chat/cv.pdf', originalName: 'cv.pdf' };
const plan: TestPlanRecord = {
  ...{ ...times, id: 'plan', projectId, title: 'Apply' },
  steps: [{ type: 'action', text: 'Upload', fileAssets: [file] }],
};
let stand: StandService;

beforeEach(async () => {
  // Both databases outlive a test, so a change still queued by one would otherwise go out to the
  // next one's service.
  await Promise.all([deleteCloudCache(), deleteSyncQueueDatabase()]);
  stand = new StandService();
  answerPage(stand);
  const anna = stand.accounts.named('Anna');
  const client = clientOf(stand, 'Anna');
  setWebClient(client);
  setPlatform(createPlatform(createEntityRepositories(client, () => {})).service);
  stand.records.put(anna, 'projects', { ...times, id: projectId, name: 'Lamp shop' });
  stand.records.put(anna, 'test-plans', plan);
  await appStore.set(loadProjectsAction);
  // `undefined` lets a request go on to its ordinary answer, so reading and saving still work.
  stand.disturb = ({ method }) =>
    method === 'DELETE' ? json({ error: 'Only its owner can' }, 403) : undefined;
});
afterEach(() => {
  setWebClient(undefined);
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('a project that the service keeps stays here with its chats', async () => {
  await chatRepo.createSession(projectId, {} as never, { title: 'Mine' });
  await expect(appStore.set(deleteProjectAction, projectId)).rejects.toThrow('Only its owner can');
  expect(appStore.get(projectsErrorAtom)).toBe('Only its owner can');
  expect(appStore.get(projectsAtom)).toHaveLength(1);
  expect(await chatRepo.listSessions(projectId)).toHaveLength(1);

  // The same call now goes through. One list joins screen and service, so a project left in either
  // fails the check.
  stand.disturb = () => undefined;
  await appStore.set(deleteProjectAction, projectId);
  expect([...appStore.get(projectsAtom), ...stand.records.all('projects')]).toEqual([]);
  await expect.poll(() => chatRepo.listSessions(projectId)).toEqual([]);
});

test('a plan keeps its files for as long as the service may keep the plan', async () => {
  // Counts the file references that are given up; adding one does nothing here.
  const removeRef = vi.fn(async () => {});
  vi.stubGlobal('desktopAPI', { attachments: { removeRef, addRef: async () => {} } });
  const remove = () => appStore.set(deleteTestPlan, { projectId, testPlanId: plan.id });
  const isThere = async () => (await getPlatform().data.testPlans.get(plan.id)) !== null;
  // Unlike the deletion of a project, this one does not reject when refused: the plan is simply
  // there again.
  await remove();
  await expect.poll(isThere).toBe(true);
  await releaseDeletedPlans();
  expect(removeRef).not.toHaveBeenCalled();

  stand.disturb = () => undefined;
  await remove();
  await expect.poll(() => stand.records.all('test-plans')).toEqual([]);
  // Each poll releases anew, then reads the calls. One call is right, as the plan has a single
  // file, `chat/cv.pdf`.
  await expect.poll(() => releaseDeletedPlans().then(() => removeRef.mock.calls)).toHaveLength(1);
});

test('a project that its owner does not share any more is no empty one', async () => {
  const ben = stand.accounts.named('Ben');
  const shared = { ...times, id: 'bens', name: 'Bulb shop', orgShared: true };
  stand.records.put(ben, 'projects', shared);
  stand.records.put(ben, 'test-plans', { ...plan, id: 'his', projectId: shared.id });
  const known = () => appStore.get(projectsAtom).some(({ id }) => id === shared.id);
  await appStore.set(loadProjectsAction);
  await appStore.set(loadProjectTestPlansAction, shared.id);
  expect(known()).toBe(true);
  // Ben still has the project, but Anna may not see it now. Loading its plans, not the project
  // list, has to notice that.
  stand.records.put(ben, 'projects', { ...shared, orgShared: false });
  await appStore.set(loadProjectTestPlansAction, shared.id);
  await expect.poll(known).toBe(false);
});
