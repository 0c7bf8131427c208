import { stopBatch } from '../agents/batches.ts';
import { removeRunners } from '../agents/runnerRegistry.ts';
import { turnsUnderWayAtom } from '../agents/turnsUnderWay.ts';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import {
  clearCachedLocalStorage,
  countSyncEntries,
  deleteCloudCache,
  deleteLocalDatabase,
  deleteSyncQueueDatabase,
} from '../local/index.ts';
import { appStore } from '../store/appStore.ts';
import { getAgentOrchestrator } from '../store/chatAgents.ts';
import { clearProjectDataAction } from '../store/deleteProject.ts';
import { projectsAtom } from '../store/projects.ts';
import { llmAccessService } from './llmAccess.ts';

/** What signing out would lose. Null when nobody can tell. */
export function countUnsyncedChanges(): Promise<number | null> {
  return countSyncEntries().catch(() => null);
}

/** Leaves nothing of the user on this machine. The caller has asked, and opens the window anew. */
export async function signOut(): Promise<void> {
  const host = getDesktopApi();
  const agents = getAgentOrchestrator();
  // Agents that went on would store their records anew.
  await stopBatch();
  await removeRunners(() => true);
  for (const id of Object.keys(appStore.get(turnsUnderWayAtom))) await agents?.getExistingAgent(id)?.stop();
  await host?.computerUse.cleanup();

  for (const { id } of appStore.get(projectsAtom)) {
    await appStore.set(clearProjectDataAction, id);
    await host?.computerUse.clearProjectProfile(id);
  }
  await llmAccessService.clear();
  await host?.secrets.clearAllSecrets();
  await Promise.all([deleteLocalDatabase(), deleteCloudCache(), deleteSyncQueueDatabase()]);
  clearCachedLocalStorage();
  // Last: until here, another attempt can finish what has failed.
  await host?.auth.clearData();
}
