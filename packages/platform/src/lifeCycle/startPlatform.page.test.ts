/*
 * Tries out the platform in a page with neither host nor web service, where records lie only in
 * the local databases. `startPlatform` runs once, so the tests share its repositories and
 * `appStore`, and each has its projects deleted afterwards. Failures come from repository methods
 * that are replaced for a single call, after which the real ones work again. A later start is
 * played by calling `finishProjectDeletions` or `deleteUnfinishedProjects` directly: both go by
 * notes that are stored apart from the records, and the tests read these notes to see what is
 * still to be done.
 */
import type { ProjectRecord } from '@zorvanta/shared-types';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import {
  loadProjectsAction,
  projectsAtom,
  projectsErrorAtom,
  upsertProjectAction,
} from '../projects/projects.ts';
import { createTestPlanAction, loadAllTestPlansAction, testPlansAtom } from '../projects/testPlans.ts';
import { UnfinishedDatabase } from '../records/localDatabase.ts';
import { readRecords } from '../records/recordStore.ts';
import { getPlatform } from '../services/platformServices.ts';
import { hasAuthSessionAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { durableRecordsAtom } from '../state/durableRecords.ts';
import { syncStatusAtom } from '../state/syncStatus.ts';
import { createWhole, deleteUnfinishedProjects } from './createProject.ts';
import { deleteProjectAction, finishProjectDeletions } from './deleteProject.ts';
import { startPlatform } from './startPlatform.ts';

// An ordinary browser without a web service: everything has to work on this machine alone.
const fetched = vi.spyOn(window, 'fetch');

beforeAll(async () => {
  await startPlatform();
});

afterEach(async () => {
  for (const { id } of appStore.get(projectsAtom)) await appStore.set(deleteProjectAction, id);
  vi.restoreAllMocks();
});

const project = (id: string, name = id): ProjectRecord => ({
  id,
  name,
  defaultUrl: 'https://shop.test',
  createdAt: 1,
  updatedAt: 1,
});

test('work in a browser stays on this machine and is there after a restart', async () => {
  await appStore.set(upsertProjectAction, project('p1'));
  await appStore.set(createTestPlanAction, { projectId: 'p1', title: 'Check out', steps: [] });
  const picture = { type: 'message', projectId: 'p1', sessionId: 's1', messageId: 'm1' } as const;
  await getPlatform().imageStorage.save({ ...picture, base64: 'AAAA' });

  // What the screens keep for their next start may be gone; the records themselves are not.
  appStore.set(projectsAtom, []);
  // With both lists emptied, whatever shows up again must come from the repositories.
  appStore.set(testPlansAtom, {});
  await Promise.all([appStore.set(loadProjectsAction), appStore.set(loadAllTestPlansAction)]);

  expect(appStore.get(projectsAtom)).toEqual([project('p1')]);
  expect(appStore.get(testPlansAtom).p1).toMatchObject([{ title: 'Check out' }]);
  expect(await getPlatform().imageStorage.get(picture)).toBe('AAAA');
  // Without a web service the start sets the state to authenticated with no user, which counts as
  // a session.
  expect(appStore.get(hasAuthSessionAtom)).toBe(true);
  expect(appStore.get(syncStatusAtom)).toMatchObject({ isOnline: false, pendingCount: 0 });
  // The spy was set before `startPlatform` ran, so it watches the start as well.
  expect(fetched).not.toHaveBeenCalled();
});

test('a project that cannot be saved leaves the list, and takes no other change with it', async () => {
  await appStore.set(upsertProjectAction, project('p1', 'old name'));
  const { projects } = getPlatform().data;
  // Only the next save fails; the one of `p2` further down reaches the real repository.
  vi.spyOn(projects, 'upsert').mockRejectedValueOnce(new Error('no space left'));

  const change = project('p1', 'new name');
  // Not awaited yet, so that the list can be seen while the save is under way. The expectation is
  // attached at once, so the rejection never goes unhandled.
  const failing = expect(appStore.set(upsertProjectAction, change)).rejects.toThrow('no space left');
  expect(appStore.get(projectsAtom)).toEqual([project('p1', 'new name')]);
  await appStore.set(upsertProjectAction, project('p2'));

  await failing;
  // Only `p1` goes back to its old name. Putting back the whole list as it was before the change
  // would have dropped `p2`.
  expect(appStore.get(projectsAtom)).toEqual([project('p1', 'old name'), project('p2')]);

  // What is thrown here is no `Error` and has no message, so the screen gets a general sentence
  // while the caller gets the thrown value itself.
  vi.spyOn(projects, 'upsert').mockRejectedValueOnce('?');
  await expect(appStore.set(upsertProjectAction, project('p3'))).rejects.toBe('?');
  expect(appStore.get(projectsAtom)).toHaveLength(2);
  expect(appStore.get(projectsErrorAtom)).toBe('Failed to save project');
});

test('a list that was read before a project was saved does not make it vanish', async () => {
  // The save is left under way while the list is answered as if it had been read before it.
  const saving = appStore.set(upsertProjectAction, project('p1'));
  vi.spyOn(getPlatform().data.projects, 'list').mockResolvedValueOnce([]);
  await appStore.set(loadProjectsAction);
  await saving;
  expect(appStore.get(projectsAtom)).toEqual([project('p1')]);
});

test('a project that was deleted elsewhere leaves the list, one that was saved meanwhile stays', async () => {
  await appStore.set(upsertProjectAction, project('p1'));
  // Goes past the action, so the screen's list still has `p1`, as after a deletion in another
  // window.
  await getPlatform().data.projects.delete('p1');
  const { promise: listed, resolve: answer } = Promise.withResolvers<ProjectRecord[]>();
  vi.spyOn(getPlatform().data.projects, 'list').mockReturnValueOnce(listed);
  const loading = appStore.set(loadProjectsAction);
  await appStore.set(upsertProjectAction, project('p2'));
  // The answer names neither project. `p1` was known before the loading began and goes; `p2` was
  // saved while it was under way and stays.
  answer([]);
  await loading;
  expect(appStore.get(projectsAtom)).toEqual([project('p2')]);
});

test('a deleted project leaves neither passwords nor a sign-in on the host, however often that fails', async () => {
  const accounts = ['ADMIN', 'BUYER'].map(name => ({ name, createdAt: 1, updatedAt: 1 }));
  // The first attempt fails and later ones succeed. The deletion resolves all the same, and
  // passwords and sign-in are cleared despite the failure.
  const clearProjectProfile = vi.fn(async () => {}).mockRejectedValueOnce(new Error('busy'));
  const deleteProjectCredential = vi.fn(async () => {});
  const setSiteSignIn = vi.fn(async () => {});
  vi.stubGlobal('desktopAPI', {
    computerUse: { clearProjectProfile },
    secrets: { listProjectCredentials: async () => accounts, deleteProjectCredential, setSiteSignIn },
  });
  await appStore.set(deleteProjectAction, 'p1');
  await expect.poll(() => deleteProjectCredential).toHaveBeenCalledTimes(2);
  expect(deleteProjectCredential.mock.calls).toEqual([
    ['p1', 'ADMIN'],
    ['p1', 'BUYER'],
  ]);
  await expect.poll(() => setSiteSignIn).toHaveBeenCalledWith('p1', null);

  // Tries again what is still noted, hence the second `p1` among the calls. The note goes once the
  // profile has been cleared.
  finishProjectDeletions();
  await expect.poll(() => clearProjectProfile.mock.calls).toEqual([['p1'], ['p1']]);
  await expect.poll(() => notedDeletions()).toEqual([]);
  vi.unstubAllGlobals();
});

/** What a later start learns of. */
async function notedProjects(wanted: string): Promise<string[]> {
  // Read from the database and not from an atom, since only what is stored outlives a window.
  const records = await readRecords<{ kind: string; id: string }>(UnfinishedDatabase, 'records');
  return records.filter(({ kind }) => kind === wanted).map(({ id }) => id);
}
const notedDeletions = () => notedProjects('deletedProjects');

test('what a closed window has left half-made goes with the next start, unless somebody has worked in it', async () => {
  const noted: string[][] = [];
  const note = async () => void noted.push(await notedProjects('unfinishedProjects'));
  // `createWhole` calls `note` while the project is still being made, so the first reading finds
  // `whole`. The second, after it is done, finds nothing.
  await createWhole(project('whole'), undefined, note);
  await note();
  expect(noted).toEqual([['whole'], []]);

  for (const id of ['half', 'used']) await appStore.set(upsertProjectAction, project(id));
  await appStore.set(createTestPlanAction, { projectId: 'used', title: 'Check out', steps: [] });
  // Marks both projects by hand as half-made, as a window closed too early would leave them.
  // `half` is empty and goes; `used` has a test plan and stays, and both notes are cleared.
  appStore.set(durableRecordsAtom<true>('unfinishedProjects'), { half: true, used: true });
  deleteUnfinishedProjects();
  await expect.poll(() => appStore.get(projectsAtom).map(({ id }) => id)).toEqual(['whole', 'used']);
  await expect.poll(() => notedProjects('unfinishedProjects')).toEqual([]);
  expect(await getPlatform().data.projects.list()).toHaveLength(2);
});

test('a deletion that fails in the middle is finished by the next start', async () => {
  await appStore.set(upsertProjectAction, project('p1'));
  const { projects } = getPlatform().data;
  // The inner call meets the same spy, but its single replacement is used up, so the record is
  // really deleted before the error comes.
  vi.spyOn(projects, 'delete').mockImplementationOnce(async id => {
    await projects.delete(id);
    throw new Error('locked');
  });
  await expect(appStore.set(deleteProjectAction, 'p1')).rejects.toThrow('locked');
  // The failure leaves the note in place, which is how the next start knows of the deletion.
  expect(await notedDeletions()).toEqual(['p1']);
  finishProjectDeletions();
  await expect.poll(() => notedDeletions()).toEqual([]);
  expect(appStore.get(projectsAtom)).toEqual([]);
});

test('the next start finishes a deletion that a closed window has cut off', async () => {
  await appStore.set(upsertProjectAction, project('p1'));
  let noted: string[] = [];
  // A promise that never settles stands for the closed window. Reading the notes in here proves
  // that the deletion is noted before the record is touched.
  vi.spyOn(getPlatform().data.projects, 'delete').mockImplementationOnce(async () => {
    noted = await notedDeletions();
    return new Promise(() => {});
  });
  // Awaiting this would hang the test, as it never ends.
  void appStore.set(deleteProjectAction, 'p1');
  await expect.poll(() => noted).toEqual(['p1']);

  finishProjectDeletions();
  await expect.poll(() => appStore.get(projectsAtom)).toEqual([]);
  expect(await getPlatform().data.projects.get('p1')).toBeNull();
});

test('deleting a project deletes its pictures, and fails aloud when it cannot', async () => {
  await appStore.set(upsertProjectAction, project('p1'));
  const picture = { type: 'issue', projectId: 'p1', issueId: 'i1' } as const;
  await getPlatform().imageStorage.save({ ...picture, base64: 'AAAA' });

  // Here the deletion fails before the record is gone, so the project stays in the list and can be
  // deleted again.
  vi.spyOn(getPlatform().data.projects, 'delete').mockRejectedValueOnce(new Error('locked'));
  await expect(appStore.set(deleteProjectAction, 'p1')).rejects.toThrow('locked');
  expect(appStore.get(projectsAtom)).toHaveLength(1);

  await appStore.set(deleteProjectAction, 'p1');
  expect(appStore.get(projectsAtom)).toEqual([]);
  // Polled, because the pictures may go only after the action has resolved.
  await expect.poll(() => getPlatform().imageStorage.get(picture)).toBeNull();
});
