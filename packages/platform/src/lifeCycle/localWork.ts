// What somebody made on this machine before there was a web service. It lies here and nowhere else, and the screens show the
// records of the service alone.
import type { ProjectRecord } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { projectsAtom, projectsLoadedAtom } from '../projects/projects.ts';
import { createLocalEntityRepositories, type EntityRepositories } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';
import { canReadRecordsAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { persistedAtom } from '../state/persistedAtom.ts';
import { dismissToastAction, showToast } from '../state/toasts.ts';
import { noteNews } from './outbox.ts';

const storedHereAtom = atom<readonly ProjectRecord[]>([]);

/** Ids of those that are on their way into the account. Where the window was closed in the middle, the rest lies only here. */
const halfAddedAtom = persistedAtom<readonly string[]>('zorvanta:halfAddedProjects', []);

/** Projects that are on this machine and not wholly in the user's account. */
export const localProjectsAtom = atom(get => {
  const added = new Set(get(projectsAtom).map(({ id }) => id));
  for (const id of get(halfAddedAtom)) added.delete(id);
  return get(projectsLoadedAtom) ? get(storedHereAtom).filter(({ id }) => !added.has(id)) : [];
});

const TOLD = 'local-work';
const isToldAtom = persistedAtom<number>('zorvanta:localWorkTold', 0);

/** For whoever signs in, or has: says once that their earlier work is not lost. */
export async function findLocalProjects(): Promise<void> {
  appStore.set(storedHereAtom, await createLocalEntityRepositories().projects.list());
  const tell = () => {
    const projects = appStore.get(localProjectsAtom);
    if (projects.length === 0) appStore.set(dismissToastAction, TOLD);
    if (projects.length === 0 || appStore.get(isToldAtom) || !appStore.get(canReadRecordsAtom)) return;
    appStore.set(isToldAtom, 1);
    const names = projects.map(({ name }) => `“${name}”`).join(', ');
    const message = `What you made here before you signed in is still on this machine: ${names}. “Sync” in the global settings adds it to your account.`;
    showToast(appStore, message, { id: TOLD, durationMs: 0 });
  };
  appStore.sub(localProjectsAtom, tell);
  tell();
}

const BELONGINGS = [
  'testPlans',
  'labels',
  'issues',
  'memory',
  'appMap',
  'testPlanRuns',
  'journal',
  'credentials',
] as const satisfies (keyof EntityRepositories)[];

/** Puts a project with all that belongs to it into the account. Its chats and passwords are on this machine, and stay. */
export async function addToAccount(project: ProjectRecord): Promise<void> {
  const { id } = project;
  const local = createLocalEntityRepositories();
  const { data } = getPlatform();
  const isHalfAdded = appStore.get(halfAddedAtom).includes(id);
  if (!isHalfAdded) appStore.set(halfAddedAtom, ids => [...ids, id]);
  if (!isInAccount(id)) await data.projects.upsert(project);
  for (const kind of BELONGINGS) {
    const listed = await local[kind].list({ projectId: id });
    // What came there the first time may have been changed since.
    const added = isHalfAdded ? await data[kind].list({ projectId: id }) : [];
    const missing = listed.filter(record => added.every(other => other.id !== record.id));
    // Lists leave out what is large.
    const whole = await Promise.all(missing.map(record => local[kind].get(record.id)));
    await data[kind].bulkUpsert(whole.filter(record => record !== null) as never[]);
  }
  if (!isInAccount(id)) appStore.set(projectsAtom, projects => [...projects, project]);
  appStore.set(halfAddedAtom, ids => ids.filter(other => other !== id));
  noteNews();
}

const isInAccount = (projectId: string): boolean =>
  appStore.get(projectsAtom).some(({ id }) => id === projectId);
