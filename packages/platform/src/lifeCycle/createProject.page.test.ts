/*
 * Checks how createWhole ends when the web service refuses a project and when it gives no answer.
 * The HTTP status of the error separates the two: with a status the creation fails and the list
 * stays empty, without one the project is stored a second time and waits in the sync queue
 * together with its memory entry. The store and the queue database outlive a single test, so the
 * project list and the queue are emptied before each.
 */
import type { ProjectRecord } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import { addMemoryAction } from '../projects/memory.ts';
import { projectsAtom } from '../projects/projects.ts';
import { deleteSyncQueueDatabase, listSyncEntries } from '../records/cloud/syncQueue.ts';
import { FakeWebService, json, outOfReach } from '../records/cloud/webService.fixture.ts';
import { createEntityRepositories, deleteCloudCache } from '../records/index.ts';
import { createPlatform } from '../services/PlatformProvider.ts';
import { setPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { createWhole } from './createProject.ts';

const project: ProjectRecord = {
  ...{ id: 'p1', name: 'Lamp shop', defaultUrl: null },
  ...{ createdAt: 1, updatedAt: 1 },
};
const create = () =>
  createWhole(project, undefined, async () => {
    await appStore.set(addMemoryAction, { projectId: project.id, text: 'The shop sells lamps' });
  });

let service: FakeWebService;
beforeEach(async () => {
  await Promise.all([deleteCloudCache(), deleteSyncQueueDatabase()]);
  service = new FakeWebService();
  setPlatform(createPlatform(createEntityRepositories(service, () => {})).service);
  appStore.set(projectsAtom, []);
});

const shown = () => appStore.get(projectsAtom).map(({ name }) => name);

test('a project that the service refuses is none', async () => {
  // A look for the project finds nothing, and a write gets 403. Since that error carries a status,
  // store() throws it on instead of storing the project a second time.
  service.answer = ({ method }) => (method === 'GET' ? json({}, 404) : json({ error: 'One too many' }, 403));
  await expect(create()).rejects.toThrow('One too many');
  expect(shown()).toEqual([]);
});

test.each([
  ['is out of reach', outOfReach],
  ['says nothing', () => new Promise<Response>(() => {})],
])(
  'while the service %s, a project is made all the same and waits with what belongs to it',
  async (_, answer) => {
    service.answer = answer;
    // Only timeouts are faked, so that the 5000 ms for which store() waits pass in five turns of
    // the loop. requestAnimationFrame stays real and gives the database time to finish its work
    // between the turns.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    let isMade = false;
    const making = create().finally(() => {
      isMade = true;
    });
    while (!isMade) {
      await vi.advanceTimersByTimeAsync(1000);
      await new Promise(requestAnimationFrame);
    }
    vi.useRealTimers();
    await making;
    expect(shown()).toEqual(['Lamp shop']);
    const waiting = (await listSyncEntries()).map(({ entityPath }) => entityPath);
    expect(waiting).toEqual(['projects', 'memory']);
  },
);
