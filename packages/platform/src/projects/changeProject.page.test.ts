/*
 * Drives changeProject and renewProjectAction with a project whose address changes while the app's
 * list still has the old one. The first test writes through a test service and reads what it has
 * stored; the second replaces the lookup of the project by a slow one. The second sets no platform
 * itself and goes on with the one from the first, so their order counts.
 */
import type { ProjectRecord } from '@zorvanta/shared-types';
import { afterEach, expect, test, vi } from 'vitest';
import { answerPage } from '../../../../tests/stand/service/inPage.ts';
import { StandService } from '../../../../tests/stand/service/service.ts';
import { clientOf } from '../bridge/standClient.fixture.ts';
import { shownRecord } from '../lifeCycle/shownRecords.ts';
import { countSyncEntries, createEntityRepositories } from '../records/index.ts';
import { createPlatform } from '../services/PlatformProvider.ts';
import { getPlatform, setPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { changeProject } from './changeProject.ts';
import { loadProjectsAction, projectByIdAtom, projectsAtom, renewProjectAction } from './projects.ts';

afterEach(() => vi.unstubAllGlobals());

test('one setting after the other leaves alone what another machine has changed meanwhile', async () => {
  const stand = new StandService();
  const ben = stand.accounts.named('Ben');
  answerPage(stand);
  const client = clientOf(stand, 'Ben');
  setPlatform(createPlatform(createEntityRepositories(client, () => {}, shownRecord)).service);
  const project: ProjectRecord = { id: 'p1', name: 'Shop', defaultUrl: null, createdAt: 1, updatedAt: 1 };
  stand.records.put(ben, 'projects', project);
  await appStore.set(loadProjectsAction);
  const defaultUrl = 'https://new.shop.test';
  // Goes straight to the service, so the app's list still has null as the address when
  // changeProject builds on it; that stale null must not overwrite the new address along with the
  // name.
  stand.records.put(ben, 'projects', { ...project, defaultUrl });

  for (const name of ['Lamps', 'Bulbs']) {
    await changeProject('p1', () => ({ name }));
    // The change reaches the service by way of a queue; records read before it is empty could
    // still show the old name.
    await expect.poll(() => countSyncEntries('u-ben')).toBe(0);
    expect(stand.records.all('projects')).toMatchObject([{ name, defaultUrl }]);
  }
  // Agents would test the old address.
  await appStore.set(renewProjectAction, 'p1');
  expect(appStore.get(projectByIdAtom)('p1')).toMatchObject({ name: 'Bulbs', defaultUrl });
  stand.demandRightUse();
});

test('agents wait for the address that a slow service tells', async () => {
  const project: ProjectRecord = { id: 'p2', name: 'Shop', defaultUrl: null, createdAt: 1, updatedAt: 1 };
  appStore.set(projectsAtom, [project]);
  const { projects } = getPlatform().data;
  const moved = { ...project, defaultUrl: 'https://new.shop.test' };
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  vi.spyOn(projects, 'get').mockReturnValue(
    new Promise(resolve => void setTimeout(() => resolve(moved), 8000)),
  );
  const renewing = appStore.set(renewProjectAction, 'p2');
  // The faked clock stands still unless it is moved, so the renewal has to be started before these
  // 8000 ms and awaited after them.
  await vi.advanceTimersByTimeAsync(8000);
  await renewing;
  vi.useRealTimers();
  expect(appStore.get(projectByIdAtom)('p2')).toEqual(moved);
});
