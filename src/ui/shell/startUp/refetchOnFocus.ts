import {
  appStore,
  authStateAtom,
  canReadRecordsAtom,
  loadAllTestPlansAction,
  loadCredentialsAction,
  loadIssuesAction,
  loadLabelsAction,
  loadMemoryAction,
  loadProjectsAction,
  loadProjectTestPlansAction,
  syncStatusAtom,
} from '@zorvanta/platform';
import { projectIdOfLocation } from '../../routePaths.ts';

const MIN_INTERVAL_MS = 5 * 60 * 1000;

const PROJECT_LISTS = [
  loadProjectTestPlansAction,
  loadIssuesAction,
  loadLabelsAction,
  loadCredentialsAction,
  loadMemoryAction,
];

/** Others may have changed the data while the user was elsewhere, or the web service was out of reach. */
export function refetchOnFocus(): void {
  // Nothing has been refetched yet, so the first return to the window does it.
  let lastStart = 0;
  let isWaiting = false;
  const refetch = () => {
    // With the old sign-in the web service would refuse.
    isWaiting = appStore.get(authStateAtom).status === 'refreshing';
    if (isWaiting || !appStore.get(canReadRecordsAtom) || Date.now() - lastStart < MIN_INTERVAL_MS) return;
    lastStart = Date.now();
    void refetchData();
  };
  window.addEventListener('focus', refetch);
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') refetch();
  });
  appStore.sub(authStateAtom, () => {
    if (isWaiting) refetch();
  });
  const syncedAt = () => appStore.get(syncStatusAtom).lastSyncedAt;
  let known = syncedAt();
  appStore.sub(syncStatusAtom, () => {
    if (syncedAt() === known) return;
    known = syncedAt();
    lastStart = 0;
    refetch();
  });
}

/** What could not be loaded stands in the lists' own errors; those of the last time stay. */
async function refetchData(): Promise<void> {
  const projectId = projectIdOfLocation(location);
  await Promise.allSettled([
    appStore.set(loadProjectsAction),
    ...(projectId
      ? PROJECT_LISTS.map(load => appStore.set(load, projectId))
      : [appStore.set(loadAllTestPlansAction)]),
  ]);
}
