import { appStore, projectByIdAtom, upsertProjectAction } from '@zorvanta/platform';
import type { ProjectRecord } from '@zorvanta/shared-types';

/** Writes them over the project as it is by now. Fails when they could not be stored; the web service may get them later. */
export async function changeProject(
  id: string,
  changes: Partial<ProjectRecord>,
  { awaitCloud = false } = {},
): Promise<void> {
  const project = appStore.get(projectByIdAtom)(id);
  if (!project) throw new Error('This project has been deleted.');
  await appStore.set(upsertProjectAction, {
    project: { ...project, ...changes, updatedAt: Date.now() },
    awaitCloud,
  });
}
