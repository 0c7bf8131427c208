import { within } from '@zorvanta/engine-core';
import { MODEL_PROVIDERS } from '@zorvanta/shared-types';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { getWebClient } from '../bridge/webClient.ts';
import { getAgentOrchestrator } from '../chats/turns/chatAgents.ts';
import { turnsUnderWayAtom } from '../chats/turns/turnsUnderWay.ts';
import { llmAccessService } from '../llm/llmAccess.ts';
import { projectsAtom } from '../projects/projects.ts';
import {
  clearCachedLocalStorage,
  clearSyncEntries,
  countSyncEntries,
  createLocalEntityRepositories,
  deleteAccountRecords,
  deleteCloudCache,
  drainSyncQueue,
  forgetSent,
  leavePlace,
} from '../records/index.ts';
import { stopBatch } from '../runs/batches.ts';
import { stopPlanRun } from '../runs/planRuns.ts';
import { removeRunners } from '../runs/runnerRegistry.ts';
import { runsUnderWayAtom } from '../runs/whatRuns.ts';
import { appStore } from '../state/appStore.ts';
import { signInServiceAtom } from '../state/signInService.ts';
import { clearProjectDataAction, deletePasswords } from './deleteProject.ts';

const userId = () => getWebClient()?.userId?.() ?? null;

/** Null when nobody can tell. */
export function countUnsyncedChanges(): Promise<number | null> {
  return countSyncEntries(userId()).catch(() => null);
}

/**
 * What is the user's stays here for when they come back, and nobody else gets to see it. The caller opens the window anew,
 * also after `signOutAndDelete`.
 */
export function signOut(): Promise<void> {
  return leave(forgetCopies);
}

/** Leaves nothing of the user on this machine, and all that is there of others. The caller has asked. */
export function signOutAndDelete(): Promise<void> {
  return leave(deleteEverything);
}

async function leave(work: () => Promise<void>): Promise<void> {
  const service = appStore.get(signInServiceAtom);
  if (!service) return;
  await endAgents();
  // Where the web service never learns how a run has ended, it keeps the project locked for the whole team.
  await within(LAST_CHANGES_PATIENCE_MS, drainSyncQueue()).catch(() => {});
  await service.signOut(work);
}

const LAST_CHANGES_PATIENCE_MS = 5000;

async function endAgents(): Promise<void> {
  const agents = getAgentOrchestrator();
  // Agents that went on would store their records anew.
  await stopBatch();
  await removeRunners(() => true);
  // What is left runs in other windows, which are signed out as well, and could not stop it then.
  const plans = new Set(Object.values(appStore.get(runsUnderWayAtom)));
  await Promise.all([...plans].map(id => id && stopPlanRun(id)));
  for (const id of Object.keys(appStore.get(turnsUnderWayAtom))) {
    const agent = agents?.areElsewhere ? await agents.getOrCreateAgent(id) : agents?.getExistingAgent(id);
    await agent?.stop();
  }
  await getDesktopApi()?.computerUse.cleanup();
}

/** The web service has all of it, and the user may not be the next one here. */
async function forgetCopies(): Promise<void> {
  await llmAccessService.clear();
  await deleteCloudCache();
  for (const key of Object.keys(localStorage)) {
    if (key.startsWith('cache:') && key !== 'cache:owner') localStorage.removeItem(key);
  }
}

async function deleteEverything(): Promise<void> {
  const host = getDesktopApi();
  const projects = appStore.get(projectsAtom).map(({ id }) => id);
  for (const id of projects) {
    await appStore.set(clearProjectDataAction, id);
    await host?.computerUse.clearProjectProfile(id);
  }
  await llmAccessService.clear();
  await deleteSecrets(projects);
  const user = userId();
  await Promise.all([
    deleteAccountRecords(projects),
    deleteCloudCache(),
    clearSyncEntries(user),
    forgetSent(user),
  ]);
  if (user) await leavePlace(user);
  clearCachedLocalStorage();
}

/** But for those of projects that somebody made here before there was a web service: they lie nowhere else. */
async function deleteSecrets(accountProjects: readonly string[]): Promise<void> {
  const local = await createLocalEntityRepositories().projects.list();
  if (local.every(({ id }) => accountProjects.includes(id))) {
    await getDesktopApi()?.secrets.clearAllSecrets();
    return;
  }
  for (const id of accountProjects) await deletePasswords(id);
  for (const provider of MODEL_PROVIDERS) await llmAccessService.clearProviderApiKey(provider);
  await llmAccessService.setOpenaiBaseUrl('');
}
