import type { ProjectRecord } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { postUserActivity } from '../bridge/activityReports.ts';
import { getPlatform } from '../services/platformServices.ts';
import { failureText } from '../state/failureText.ts';
import { persistedAtom } from '../state/persistedAtom.ts';
import { mergeListed, type PerProject, putRecord, whileBeingSaved } from '../state/recordLists.ts';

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

/** When the user last looked into a project: what they do in its chats changes no project record. */
export const projectVisitsAtom = persistedAtom<PerProject<number>>('cache:projectVisits', {});

export const noteProjectVisitAction = atom(null, (_get, set, projectId: string) => {
  set(projectVisitsAtom, visits => ({ ...visits, [projectId]: Date.now() }));
});

/** A function: when a project was last changed or used, in milliseconds since the epoch. */
export const lastUseOfProjectAtom = atom(get => {
  const visits = get(projectVisitsAtom);
  return ({ id, updatedAt }: ProjectRecord): number => Math.max(updatedAt, visits[id] ?? 0);
});

export const projectsByRecencyAtom = atom(get => {
  const lastUseOf = get(lastUseOfProjectAtom);
  return get(projectsAtom).toSorted((a, b) => lastUseOf(b) - lastUseOf(a));
});

/** Never fails; what went wrong stands in `projectsErrorAtom`. */
export const loadProjectsAction = atom(null, async (get, set) => {
  const before = get(projectsAtom);
  if (before.length === 0) set(projectsLoadingAtom, true);
  set(projectsErrorAtom, null);
  try {
    const listed = await getPlatform().data.projects.list();
    set(projectsAtom, projects => mergeListed(listed, before, projects));
    set(projectsLoadedAtom, true);
  } catch (error) {
    set(projectsErrorAtom, failureText(error, 'Failed to load projects'));
  } finally {
    set(projectsLoadingAtom, false);
  }
});

/** Before agents begin: others may have given the project another address since the list was read. Never fails. */
export const renewProjectAction = atom(null, async (get, set, projectId: string): Promise<void> => {
  const before = get(projectsAtom);
  const newest = await getPlatform()
    .data.projects.get(projectId, { bypassCache: true })
    .catch(() => null);
  if (!newest) return;
  const renewed = before.map(known => (known.id === projectId ? newest : known));
  set(projectsAtom, projects => mergeListed(renewed, before, projects));
});

export interface Saving {
  /** Until the web service has taken it, too. Else it gets the change when it is back. */
  awaitCloud?: boolean;
  /** What was changed. The list may be older than what this machine has heard of the project since. */
  from?: ProjectRecord;
}

/** The list shows the project at once. When it cannot be saved, this fails and the list is as before. */
export const upsertProjectAction = atom(
  null,
  async (get, set, project: ProjectRecord, saving: Saving = {}) => {
    const before = get(projectByIdAtom)(project.id);
    set(projectsErrorAtom, null);
    set(projectsAtom, projects => putRecord(projects, project));
    postUserActivity('project_upserted', project.id, { title: project.name });

    try {
      await whileBeingSaved(project, getPlatform().data.projects.upsert(project, saving));
    } catch (error) {
      set(projectsErrorAtom, failureText(error, 'Failed to save project'));
      // This one project alone goes back: others may have changed while it was being saved.
      if (get(projectByIdAtom)(project.id) === project) {
        set(projectsAtom, projects =>
          before ? putRecord(projects, before) : projects.filter(({ id }) => id !== project.id),
        );
      }
      throw error;
    }
  },
);

/** True for a project that another member of the organisation owns. */
export function isProjectSharedWithUser(project: Pick<ProjectRecord, 'isOwner'> | null | undefined): boolean {
  return project?.isOwner === false;
}
