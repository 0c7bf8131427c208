import type { ProjectRecord } from '@zorvanta/shared-types';
import { chatRepo } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { concernsAgents, configOfProject } from './chatSessionConfig.ts';
import { projectByIdAtom, type Saving, upsertProjectAction } from './projects.ts';
import { isSharedProject, noteApp, noteFiles } from './written.ts';

/**
 * Writes a few fields over the project as it is by now: users and agents change it at the same time. What agents have to
 * know of it holds in every chat from the next message on.
 */
export async function changeProject(
  projectId: string,
  edit: (newest: ProjectRecord) => Partial<ProjectRecord>,
  saving?: Saving,
): Promise<void> {
  // What is listed may not be stored yet. Nothing waits between this look and the change: what came between would be lost.
  const listed = appStore.get(projectByIdAtom)(projectId);
  const newest = listed ?? (await getPlatform().data.projects.get(projectId));
  if (!newest) throw new Error('This project has been deleted.');
  const changes = edit(newest);
  const project = { ...newest, ...changes, updatedAt: Date.now() };
  await appStore.set(upsertProjectAction, project, { ...saving, from: newest });
  await noteApp(projectId, changes, newest);
  await noteFiles(projectId, changes, newest);
  // To be remembered when this has ended it.
  await isSharedProject(newest);
  if (concernsAgents(changes)) await chatRepo.changeConfigs(projectId, await configOfProject(project));
}
