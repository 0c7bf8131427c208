import { appStore, loadLabelsAction, loadProjectTestPlansAction } from '@zorvanta/platform';

/** The project's plans, and the labels without which they can be read as well. */
export function readPlans(projectId: string): Promise<void> {
  appStore.set(loadLabelsAction, projectId).catch(() => {});
  return appStore.set(loadProjectTestPlansAction, projectId);
}
