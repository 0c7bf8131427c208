/*
 * Brings the application up in a fixed order: configuration and durable records first, then the
 * repositories, then the leftovers of earlier sessions and the agents, and the stored sign-in near
 * the end. The configuration picks between local data alone and a web service with an outbox, a
 * network watch and a sync drain. What those report is merged into `syncStatusAtom`. Screens learn
 * from `authReadyAtom` that the sign-in is known.
 */
import { switchOnByDefault } from '@zorvanta/engine-core';
import type { AuthConfig } from '@zorvanta/shared/records';
import { WEB_SERVICE_URL } from '@zorvanta/shared/settings';
import { llmAccessService } from '../account/llmAccess.ts';
import { startAgentNotifications } from '../agents/agentNotifications.ts';
import { LocalAgents } from '../agents/agentOrchestrator.ts';
import { browserInstallingAtom } from '../agents/chatActivity.ts';
import { returnLeavingDrafts } from '../agents/chatDrafts.ts';
import { canRunPlans, setRunners } from '../agents/runnerRegistry.ts';
import { endRunsCutOff } from '../agents/runsUnderWay.ts';
import { noteCutOffTurns } from '../agents/turnsUnderWay.ts';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { createPlatform, type PlatformContextValue } from '../bridge/PlatformProvider.ts';
import { setPlatform } from '../bridge/platformServices.ts';
import { getTelemetrySink } from '../bridge/telemetry.ts';
import { type ApiClient, createApiClient, setWebClient } from '../bridge/webClient.ts';
import {
  connectivityMonitor,
  countSyncEntries,
  createEntityRepositories,
  createLocalEntityRepositories,
  type EntityRepositories,
  onLocalDataProblem,
  startSyncDrain,
} from '../local/index.ts';
import { authConfigAtom, authReadyAtom, authStateAtom } from './account.ts';
import { appStore } from './appStore.ts';
import { getAgentOrchestrator, setAgentOrchestrator } from './chatAgents.ts';
import { deleteUnfinishedProjects } from './createProject.ts';
import { finishProjectDeletions } from './deleteProject.ts';
import { loadDurableRecords } from './durableRecords.ts';
import { loadProjectsAction } from './projects.ts';
import { syncStatusAtom } from './syncStatus.ts';
import { loadAllTestPlansAction } from './testPlans.ts';
import { showToast } from './toasts.ts';

/** Makes services and data ready for the first screen; the result goes to `PlatformProvider`. */
export async function startPlatform(): Promise<PlatformContextValue> {
  // A quote or a value that no page has shown was made up, and users would look for it in vain.
  switchOnByDefault('VALUE_GROUNDING_ENFORCE');
  // Listening starts before the stored records are read, so a problem reported during that read is
  // shown too. The id holds the kind of problem, so a repeated one adds no second toast while the
  // first is up.
  onLocalDataProblem(({ problem, message }) => {
    showToast(appStore, message, { id: `local-data-${problem}`, kind: 'error', durationMs: 0 });
  });

  const [config] = await Promise.all([readAuthConfig(), loadDurableRecords()]);
  appStore.set(authConfigAtom, config);
  const platform = createPlatform(config.webApiUrl ? openWebService(config.webApiUrl) : openLocalData());
  // Must come before the next line: the clearing that starts there calls `getPlatform()` at once
  // for the picture storage.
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
  await readSignIn(config);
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
  // Without a desktop host the built-in address decides alone: if there is none, sign-in is
  // switched off too.
  return host ? host.auth.getConfig() : { webApiUrl: WEB_SERVICE_URL, authDisabled: !WEB_SERVICE_URL };
}

/** Without a web service nothing ever leaves this machine, so there is no outbox and nobody watches the network. */
function openLocalData(): EntityRepositories {
  appStore.set(syncStatusAtom, status => ({ ...status, enabled: false, isOnline: false }));
  return createLocalEntityRepositories();
}

function openWebService(baseUrl: string): EntityRepositories {
  // The token comes through a function, so the client can pick up a renewed one without being
  // built anew.
  const apiClient = createApiClient(
    baseUrl,
    async () => (await getDesktopApi()?.auth.getData())?.accessToken,
  );
  setWebClient(apiClient);
  followNetwork(apiClient);
  startSyncDrain({
    apiClient,
    onQueueChange: () => void recountSyncQueue(),
    onStateChange: state => appStore.set(syncStatusAtom, status => ({ ...status, ...state })),
    onDrained() {
      void appStore.set(loadProjectsAction);
      void appStore.set(loadAllTestPlansAction);
    },
    telemetry: getTelemetrySink(),
  });
  // Counted once at the start, since changes from an earlier session may still be waiting.
  void recountSyncQueue();
  return createEntityRepositories(apiClient, undefined, () => void recountSyncQueue());
}

function followNetwork(apiClient: ApiClient): void {
  const show = (isOnline: boolean) => appStore.set(syncStatusAtom, status => ({ ...status, isOnline }));
  connectivityMonitor.onChange(show);
  connectivityMonitor.start(apiClient);
  // Set by hand once, so the status does not depend on a change being reported first.
  show(connectivityMonitor.online);
}

async function recountSyncQueue(): Promise<void> {
  const [pending, inFlight, failedCount] = await Promise.all(
    (['pending', 'in-flight', 'failed'] as const).map(status => countSyncEntries(status).catch(() => 0)),
  );
  // Three waiting and one being sent make a `pendingCount` of 4. A count that cannot be read
  // enters as 0, so the other two still get through.
  const pendingCount = pending! + inFlight!;
  appStore.set(syncStatusAtom, status => ({ ...status, pendingCount, failedCount: failedCount! }));
}

/** Who was signed in when the application was last open. Where there is no sign-in, nobody has to be. */
async function readSignIn({ authDisabled }: AuthConfig): Promise<void> {
  const stored = authDisabled ? null : await getDesktopApi()?.auth.getData();
  // A sign-in that has run out, even one that ends at this very millisecond, counts as signed out,
  // though its user and expiry are still passed on below.
  const isSignedIn = authDisabled || (stored ? stored.expiresAt > Date.now() : false);
  appStore.set(authStateAtom, {
    status: isSignedIn ? 'authenticated' : 'unauthenticated',
    user: stored?.user ?? null,
    expiresAt: stored?.expiresAt ?? null,
    error: null,
  });
  // Set last, so whoever waits for it finds the sign-in state already filled in.
  appStore.set(authReadyAtom, true);
}
