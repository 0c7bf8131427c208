// A project is made in several steps, and a window that is closed between them leaves nothing half-made behind.
import { within } from '@zorvanta/engine-core';
import type { SiteSignIn } from '@zorvanta/shared/records';
import type { ProjectRecord } from '@zorvanta/shared-types';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import type { RequestError } from '../bridge/webClient.ts';
import { upsertProjectAction } from '../projects/projects.ts';
import { noteApp, noteFiles } from '../projects/written.ts';
import { chatRepo } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { durableRecordsAtom, durableRecordsSaved } from '../state/durableRecords.ts';
import { deleteProjectAction } from './deleteProject.ts';

/** By id: the projects that are being made. */
const unfinishedProjectsAtom = durableRecordsAtom<true>('unfinishedProjects');

/** Stores a project with all that belongs to it. Fails as a whole. */
export async function createWhole(
  project: ProjectRecord,
  signIn: SiteSignIn | undefined,
  addBelongings: () => Promise<void>,
): Promise<void> {
  const { id } = project;
  // The browser takes the lock from a page that goes away.
  await navigator.locks.request(lockOf(id), async () => {
    appStore.set(unfinishedProjectsAtom, projects => ({ ...projects, [id]: true }));
    await durableRecordsSaved();
    try {
      await store(project);
      await noteApp(id, project);
      await noteFiles(id, project);
      await addAll(id, signIn, addBelongings);
    } finally {
      // Stored before anybody works in the project.
      await forget(id);
    }
  });
}

const SERVICE_PATIENCE_MS = 5000;

/** The service takes nothing of a project that it does not know. While it is away, all of it waits on this machine. */
async function store(project: ProjectRecord): Promise<void> {
  const storing = appStore.set(upsertProjectAction, project, { awaitCloud: true }).then(() => true);
  try {
    if (await within(SERVICE_PATIENCE_MS, storing)) return;
  } catch (error) {
    // It has looked at the project, and does not want it.
    if ((error as Partial<RequestError>).status !== undefined) throw error;
  }
  // Not the same object, which goes from the list when the first attempt fails in the end.
  await appStore.set(upsertProjectAction, { ...project });
}

async function addAll(
  projectId: string,
  signIn: SiteSignIn | undefined,
  addBelongings: () => Promise<void>,
): Promise<void> {
  try {
    if (signIn) await getDesktopApi()?.secrets.setSiteSignIn(projectId, signIn);
    await addBelongings();
  } catch (error) {
    await appStore.set(deleteProjectAction, projectId).catch(() => {});
    throw error;
  }
}

/** For the start: deletes what closed windows have left half-made. */
export function deleteUnfinishedProjects(): void {
  for (const id of Object.keys(appStore.get(unfinishedProjectsAtom))) {
    navigator.locks
      .request(lockOf(id), async () => {
        // Another window may have made it whole by now.
        if (!appStore.get(unfinishedProjectsAtom)[id]) return;
        if (!(await hasWork(id))) await appStore.set(deleteProjectAction, id);
        await forget(id);
      })
      .catch((error: unknown) => console.warn('[projects] A half-made project is still there:', error));
  }
}

/** Whatever a note says, nothing that somebody has made is deleted. */
async function hasWork(projectId: string): Promise<boolean> {
  const chats = await chatRepo.listSessions(projectId);
  const plans = await getPlatform().data.testPlans.list({ projectId });
  return plans.length > 0 || (await chatRepo.countMessages(chats.map(({ id }) => id))) > 0;
}

function forget(projectId: string): Promise<void> {
  appStore.set(unfinishedProjectsAtom, ({ [projectId]: _whole, ...others }) => others);
  return durableRecordsSaved();
}

const lockOf = (projectId: string): string => `zorvanta:${projectId}`;
