import { within } from '@zorvanta/engine-core';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { getWebClient } from '../bridge/webClient.ts';
import { getAgentOrchestrator } from '../chats/chatAgents.ts';
import { turnsUnderWayAtom } from '../chats/turnsUnderWay.ts';
import { llmAccessService } from '../llm/llmAccess.ts';
import { projectsAtom } from '../projects/projects.ts';
import {
  clearCachedLocalStorage,
  clearSyncEntries,
  countSyncEntries,
  deleteAccountRecords,
  deleteCloudCache,
  drainSyncQueue,
  leavePlace,
} from '../records/index.ts';
import { stopBatch } from '../runs/batches.ts';
import { removeRunners } from '../runs/runnerRegistry.ts';
import { appStore } from '../state/appStore.ts';
import { signInServiceAtom } from '../state/signInService.ts';
import { clearProjectDataAction } from './deleteProject.ts';

const userId = () => getWebClient()?.userId?.() ?? null;

/** What signing out would lose. Null when nobody can tell. */
export function countUnsyncedChanges(): Promise<number | null> {
  return countSyncEntries(userId()).catch(() => null);
}

/** Leaves nothing of the user on this machine, and all that is there of others. The caller has asked, and opens the window anew. */
export async function signOut(): Promise<void> {
  const service = appStore.get(signInServiceAtom);
  if (!service) return;
  await endAgents();
  // Where the web service never learns how a run has ended, it keeps the project locked for the whole team.
  await within(LAST_CHANGES_PATIENCE_MS, drainSyncQueue()).catch(() => {});
  await service.signOut(deleteEverything);
}

const LAST_CHANGES_PATIENCE_MS = 5000;

async function endAgents(): Promise<void> {
  const agents = getAgentOrchestrator();
  // Agents that went on would store their records anew.
  await stopBatch();
  await removeRunners(() => true);
  for (const id of Object.keys(appStore.get(turnsUnderWayAtom))) await agents?.getExistingAgent(id)?.stop();
  await getDesktopApi()?.computerUse.cleanup();
}

async function deleteEverything(): Promise<void> {
  const host = getDesktopApi();
  const projects = appStore.get(projectsAtom).map(({ id }) => id);
  for (const id of projects) {
    await appStore.set(clearProjectDataAction, id);
    await host?.computerUse.clearProjectProfile(id);
  }
  await llmAccessService.clear();
  await host?.secrets.clearAllSecrets();
  await Promise.all([deleteAccountRecords(projects), deleteCloudCache(), clearSyncEntries(userId())]);
  const user = userId();
  if (user) await leavePlace(user);
  clearCachedLocalStorage();
}
