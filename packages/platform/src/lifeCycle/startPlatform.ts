import { noteStandstill, switchOnByDefault } from '@zorvanta/engine-core';
import type { AuthConfig } from '@zorvanta/shared/records';
import { LocalAgents } from '../agents/agentOrchestrator.ts';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { pageSettings } from '../bridge/pageSettings.ts';
import { startAgentNotifications } from '../chats/news/agentNotifications.ts';
import { returnLeavingDrafts } from '../chats/sending/chatDrafts.ts';
import { browserInstallingAtom, modelWaitAtom } from '../chats/turns/chatActivity.ts';
import { getAgentOrchestrator, setAgentOrchestrator } from '../chats/turns/chatAgents.ts';
import { noteCutOffTurns } from '../chats/turns/turnsUnderWay.ts';
import { llmAccessService } from '../llm/llmAccess.ts';
import {
  createLocalEntityRepositories,
  type EntityRepositories,
  onLocalDataProblem,
} from '../records/index.ts';
import { resumeRemoteWork, startRemoteEngine } from '../remoteEngine/startRemoteEngine.ts';
import { takeOverBatch } from '../runs/batches.ts';
import { canRunPlans, setRunners } from '../runs/runnerRegistry.ts';
import { endLostRun, endRunsCutOff, takeOverRuns } from '../runs/runsUnderWay.ts';
import { createPlatform, type PlatformContextValue } from '../services/PlatformProvider.ts';
import { setPlatform } from '../services/platformServices.ts';
import { authConfigAtom, authReadyAtom, authStateAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { loadDurableRecords } from '../state/durableRecords.ts';
import { syncStatusAtom } from '../state/syncStatus.ts';
import { showToast } from '../state/toasts.ts';
import { deleteUnfinishedProjects } from './createProject.ts';
import { finishProjectDeletions } from './deleteProject.ts';
import { findLocalProjects } from './localWork.ts';
import { catchUp, openWebService } from './openWebService.ts';
import { whenWindowsGo } from './otherWindows.ts';

/** Makes services and data ready for the first screen; the result goes to `PlatformProvider`. */
export async function startPlatform(): Promise<PlatformContextValue> {
  // A quote or a value that no page has shown was made up, and users would look for it in vain.
  switchOnByDefault('VALUE_GROUNDING_ENFORCE');
  onLocalDataProblem(({ problem, message }) => {
    showToast(appStore, message, { id: `local-data-${problem}`, kind: 'error', durationMs: 0 });
  });

  const config = await readAuthConfig();
  appStore.set(authConfigAtom, config);
  if (config.authDisabled) goWithoutSignIn();
  // Not in a file of its own: that would wait for the page's first file, which waits for this start.
  const platform = createPlatform(config.webApiUrl ? await openWebService(config) : openLocalData());
  setPlatform(platform.service);
  // Only now: what the user has left unfinished lies where the sign-in says.
  await loadDurableRecords();
  finishProjectDeletions();
  deleteUnfinishedProjects();
  catchUp();
  if (config.webApiUrl) void findLocalProjects().catch(() => {});
  startAgents(config);
  getDesktopApi()?.computerUse.onBrowserInstallStatus(isInstalling =>
    appStore.set(browserInstallingAtom, isInstalling),
  );
  getDesktopApi()?.llm.onWaiting(wait => {
    noteStandstill(wait?.isStandstill === true);
    appStore.set(modelWaitAtom, wait?.text);
  });
  void returnLeavingDrafts();
  void llmAccessService.initialize();
  return platform;
}

/**
 * Agents need the host for browser and model, or an engine elsewhere that has both. Whoever has brought agents of another kind
 * keeps them.
 */
function startAgents({ webApiUrl }: AuthConfig): void {
  const host = getDesktopApi();
  if (host && !getAgentOrchestrator()) setAgentOrchestrator(new LocalAgents(host));
  if (host && !canRunPlans()) {
    // The first screen needs none of the engine.
    setRunners(async session =>
      (await import('../agents/agentDependencies.ts')).createPlanRunner(host, session),
    );
  }
  startAgentNotifications();
  if (!host && webApiUrl && !getAgentOrchestrator()) {
    startRemoteEngine({ url: pageSettings.engineUrl, token: pageSettings.engineToken });
    resumeRemoteWork();
    whenWindowsGo(resumeRemoteWork);
    return;
  }
  // Whatever ran in a window has ended with it.
  void noteCutOffTurns();
  endRunsCutOff();
  takeOverBatch();
  whenWindowsGo(() => {
    void noteCutOffTurns();
    takeOverBatch();
    takeOverRuns(async id => void (await endLostRun(id, 'cut_off', ITS_WINDOW_WAS_CLOSED)));
  });
}

const ITS_WINDOW_WAS_CLOSED = 'The window that ran the plan was closed.';

async function readAuthConfig(): Promise<AuthConfig> {
  const host = getDesktopApi();
  const { webApiUrl } = pageSettings;
  return host ? host.auth.getConfig() : { webApiUrl, authDisabled: !webApiUrl };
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
