import {
  appStore,
  canReadRecordsAtom,
  loadAllTestPlansAction,
  loadProjectsAction,
  loadProjectTestPlansAction,
} from '@zorvanta/platform';
import { projectIdOfLocation } from '../../routePaths.ts';

const MIN_INTERVAL_MS = 5 * 60 * 1000;

/** Others may have changed the data while the user was elsewhere. */
export function refetchOnFocus(): void {
  // Nothing has been refetched yet, so the first return to the window does it.
  let lastStart = 0;
  const refetch = () => {
    if (!appStore.get(canReadRecordsAtom) || Date.now() - lastStart < MIN_INTERVAL_MS) return;
    lastStart = Date.now();
    refetchData();
  };
  window.addEventListener('focus', refetch);
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') refetch();
  });
}

function refetchData(): void {
  const projectId = projectIdOfLocation(location);
  void appStore.set(loadProjectsAction);
  if (projectId) void appStore.set(loadProjectTestPlansAction, projectId);
  else void appStore.set(loadAllTestPlansAction);
}
