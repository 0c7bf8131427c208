import { getDesktopApi } from '../bridge/desktopApi.ts';
import { getAgentOrchestrator } from '../chats/chatAgents.ts';
import { turnsUnderWayAtom } from '../chats/turnsUnderWay.ts';
import { llmAccessService } from '../llm/llmAccess.ts';
import { projectsAtom } from '../projects/projects.ts';
import {
  clearCachedLocalStorage,
  countSyncEntries,
  deleteCloudCache,
  deleteLocalDatabase,
  deleteSyncQueueDatabase,
} from '../records/index.ts';
import { stopBatch } from '../runs/batches.ts';
import { removeRunners } from '../runs/runnerRegistry.ts';
import { appStore } from '../state/appStore.ts';
import { signInServiceAtom } from '../state/signInService.ts';
import { clearProjectDataAction } from './deleteProject.ts';

/** What signing out would lose. Null when nobody can tell. */
export function countUnsyncedChanges(): Promise<number | null> {
  return countSyncEntries().catch(() => null);
}

/** Leaves nothing of the user on this machine. The caller has asked, and opens the window anew. */
export async function signOut(): Promise<void> {
  await appStore.get(signInServiceAtom)?.signOut(deleteEverything);
}

async function deleteEverything(): Promise<void> {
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
}
