import { switchOnByDefault } from '@zorvanta/engine-core';
import type { AuthConfig } from '@zorvanta/shared/records';
import { WEB_SERVICE_URL } from '@zorvanta/shared/settings';
import { LocalAgents } from '../agents/agentOrchestrator.ts';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { startAgentNotifications } from '../chats/agentNotifications.ts';
import { browserInstallingAtom } from '../chats/chatActivity.ts';
import { getAgentOrchestrator, setAgentOrchestrator } from '../chats/chatAgents.ts';
import { returnLeavingDrafts } from '../chats/chatDrafts.ts';
import { noteCutOffTurns } from '../chats/turnsUnderWay.ts';
import { llmAccessService } from '../llm/llmAccess.ts';
import {
  createLocalEntityRepositories,
  type EntityRepositories,
  onLocalDataProblem,
} from '../records/index.ts';
import { canRunPlans, setRunners } from '../runs/runnerRegistry.ts';
import { endRunsCutOff } from '../runs/runsUnderWay.ts';
import { createPlatform, type PlatformContextValue } from '../services/PlatformProvider.ts';
import { setPlatform } from '../services/platformServices.ts';
import { authConfigAtom, authReadyAtom, authStateAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { loadDurableRecords } from '../state/durableRecords.ts';
import { syncStatusAtom } from '../state/syncStatus.ts';
import { showToast } from '../state/toasts.ts';
import { deleteUnfinishedProjects } from './createProject.ts';
import { finishProjectDeletions } from './deleteProject.ts';

/** Makes services and data ready for the first screen; the result goes to `PlatformProvider`. */
export async function startPlatform(): Promise<PlatformContextValue> {
  // A quote or a value that no page has shown was made up, and users would look for it in vain.
  switchOnByDefault('VALUE_GROUNDING_ENFORCE');
  onLocalDataProblem(({ problem, message }) => {
    showToast(appStore, message, { id: `local-data-${problem}`, kind: 'error', durationMs: 0 });
  });

  const [config] = await Promise.all([readAuthConfig(), loadDurableRecords()]);
  appStore.set(authConfigAtom, config);
  if (config.authDisabled) goWithoutSignIn();
  const platform = createPlatform(await openRecords(config));
  setPlatform(platform.service);
  finishProjectDeletions();
  deleteUnfinishedProjects();
  startAgents();
  getDesktopApi()?.computerUse.onBrowserInstallStatus(isInstalling =>
    appStore.set(browserInstallingAtom, isInstalling),
  );
  returnLeavingDrafts();
  void noteCutOffTurns();
  endRunsCutOff();
  void llmAccessService.initialize();
  return platform;
}

/** Agents need the host for browser and model. Whoever has brought agents of another kind keeps them. */
function startAgents(): void {
  const host = getDesktopApi();
  if (host && !getAgentOrchestrator()) setAgentOrchestrator(new LocalAgents(host));
  if (host && !canRunPlans()) {
    // The first screen needs none of the engine.
    setRunners(async session =>
      (await import('../agents/agentDependencies.ts')).createPlanRunner(host, session),
    );
  }
  startAgentNotifications();
}

async function readAuthConfig(): Promise<AuthConfig> {
  const host = getDesktopApi();
  return host ? host.auth.getConfig() : { webApiUrl: WEB_SERVICE_URL, authDisabled: !WEB_SERVICE_URL };
}

async function openRecords(config: AuthConfig): Promise<EntityRepositories> {
  if (!config.webApiUrl) return openLocalData();
  const { openWebService } = await import('./openWebService.ts');
  return openWebService(config);
}

/** Without a web service nothing ever leaves this machine, so there is no outbox and nobody watches the network. */
function openLocalData(): EntityRepositories {
  appStore.set(syncStatusAtom, status => ({ ...status, enabled: false, isOnline: false }));
  return createLocalEntityRepositories();
}

/** Nobody has to be signed in. */
function goWithoutSignIn(): void {
  appStore.set(authStateAtom, { status: 'authenticated', user: null, expiresAt: null, error: null });
  appStore.set(authReadyAtom, true);
}
