import type { ProjectRecord } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { postUserActivity } from '../bridge/activityReports.ts';
import { getPlatform } from '../bridge/platformServices.ts';
import { chatRepo, chatRunRepo } from '../local/index.ts';
import { getAgentOrchestrator } from './chatAgents.ts';
import { failureText } from './failureText.ts';
import { persistedAtom } from './persistedAtom.ts';
import { putRecord } from './recordLists.ts';

export const projectsAtom = persistedAtom<ProjectRecord[]>('cache:projects', []);
/** True only while there is nothing to show yet. */
export const projectsLoadingAtom = atom(false);
export const projectsLoadedAtom = atom(false);
export const projectsErrorAtom = atom<string | null>(null);

/** A function: the project of an id, or null. */
export const projectByIdAtom = atom(get => {
  const projects = get(projectsAtom);
  return (id: string): ProjectRecord | null => projects.find(project => project.id === id) ?? null;
});

export const projectsByRecencyAtom = atom(get =>
  get(projectsAtom).toSorted((a, b) => b.updatedAt - a.updatedAt),
);

/** Projects on their way into the repository: a list that was read meanwhile may lack them. */
const beingSaved = new Map<string, ProjectRecord>();

/** Never fails; what went wrong stands in `projectsErrorAtom`. */
export const loadProjectsAction = atom(null, async (get, set) => {
  if (get(projectsAtom).length === 0) set(projectsLoadingAtom, true);
  set(projectsErrorAtom, null);
  try {
    const listed = await getPlatform().data.projects.list();
    set(projectsAtom, [...beingSaved.values()].reduce(putRecord, listed));
    set(projectsLoadedAtom, true);
  } catch (error) {
    set(projectsErrorAtom, failureText(error, 'Failed to load projects'));
  } finally {
    set(projectsLoadingAtom, false);
  }
});

/** The list shows the project at once. With `awaitCloud` a failed save is passed on, else it only shows as an error. */
export const upsertProjectAction = atom(
  null,
  async (get, set, change: ProjectRecord | { project: ProjectRecord; awaitCloud?: boolean }) => {
    const { project, awaitCloud = false } = 'project' in change ? change : { project: change };
    const before = get(projectByIdAtom)(project.id);
    set(projectsErrorAtom, null);
    set(projectsAtom, projects => putRecord(projects, project));
    postUserActivity('project_upserted', project.id, { title: project.name });

    beingSaved.set(project.id, project);
    try {
      await getPlatform().data.projects.upsert(project, { awaitCloud });
    } catch (error) {
      set(projectsErrorAtom, failureText(error, 'Failed to save project'));
      // This one project alone goes back: others may have changed while it was being saved.
      if (get(projectByIdAtom)(project.id) === project) {
        set(projectsAtom, projects =>
          before ? putRecord(projects, before) : projects.filter(({ id }) => id !== project.id),
        );
      }
      if (awaitCloud) throw error;
    } finally {
      if (beingSaved.get(project.id) === project) beingSaved.delete(project.id);
    }
  },
);

/** Deletes the project with its chats and pictures. */
export const deleteProjectAction = atom(null, async (_get, set, projectId: string) => {
  set(projectsErrorAtom, null);
  try {
    await getPlatform().data.projects.delete(projectId);
  } catch (error) {
    set(projectsErrorAtom, failureText(error, 'Failed to delete project'));
    throw error;
  }
  postUserActivity('project_deleted', projectId);
  getPlatform()
    .imageStorage.clearProject(projectId)
    .catch((error: unknown) => {
      console.warn('[deleteProjectAtom] Failed to clear project images:', error);
    });
  deleteChats(projectId).catch((error: unknown) => {
    console.warn('[deleteProjectAtom] Failed to clear local chat data:', error);
  });
  set(projectsAtom, projects => projects.filter(project => project.id !== projectId));
});

async function deleteChats(projectId: string): Promise<void> {
  // An agent that went on would store its chat anew.
  for (const { id } of await chatRepo.listSessions(projectId)) getAgentOrchestrator()?.removeAgent(id);
  await Promise.all([chatRepo.deleteSessionsForProject(projectId), chatRunRepo.deleteByProject(projectId)]);
}

/** True for a project that another member of the organisation owns. */
export function isProjectSharedWithUser(project: Pick<ProjectRecord, 'isOwner'> | null | undefined): boolean {
  return project?.isOwner === false;
}
