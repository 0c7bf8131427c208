/*
 * Builds the lead agent of a chat and the runner of a plan for the desktop, and supplies both with
 * the same kind of dependencies: models, records, browser, phones, files, mail and reports. The
 * models spread into the result and the limit on children are fixed when an agent is built. Model
 * selection, key source and sign-in are functions that look at the current state when called, so
 * later changes reach an agent that already exists. The screencast service for browsers is kept in
 * this module and shared between agents.
 */
import {
  type AgentDependencies,
  CoordinatorRuntime,
  createJudges,
  type IComputerUseService,
  RunnerRuntime,
} from '@zorvanta/engine-core';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { ChatSession } from '@zorvanta/shared-types';
import { postAppCrash } from '../bridge/activityReports.ts';
import { getTelemetrySink } from '../bridge/telemetry.ts';
import { llmAccessService } from '../llm/llmAccess.ts';
import { selectSessionModels } from '../llm/sessionModel.ts';
import { PhoneScreencast } from '../media/phoneScreencast.ts';
import { ScreencastService } from '../media/screencast.ts';
import { findProject } from '../projects/chatSessionConfig.ts';
import { chatRepo } from '../records/index.ts';
import { noteChildRunner } from '../runs/runnerRegistry.ts';
import { createAgentPhones } from '../services/agentPhones.ts';
import { createDeviceManagement } from '../services/desktopServices.ts';
import { llmAccessAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { notificationService } from '../state/notifications.ts';
import { signInServiceAtom } from '../state/signInService.ts';
import { agentRepositories } from './agentRepositories.ts';
import { picturesFor } from './issuePictures.ts';
import { storesOfProject } from './storesOfProject.ts';
import { resolveEmailPolicy, testInbox } from './testInbox.ts';

export async function createLeadAgent(host: DesktopAPI, session: ChatSession): Promise<CoordinatorRuntime> {
  return new CoordinatorRuntime(session.id, await buildAgentDependencies(host, session));
}

/** A run uses the model that the user has chosen by now. */
export async function createPlanRunner(host: DesktopAPI, session: ChatSession): Promise<RunnerRuntime> {
  return new RunnerRuntime(session.id, await buildAgentDependencies(host, session));
}

/** What the lead agent of a chat works with, and hands on to the agents that it sends out. */
async function buildAgentDependencies(host: DesktopAPI, { id, projectId, config }: ChatSession) {
  // Kept as a function because the judges and `selectSessionModels` call it again later, when the
  // user may have chosen other models than those in `models`.
  const selectModels = () => selectSessionModels(projectId);
  const [models, maxConcurrentChildren] = await Promise.all([
    selectModels(),
    maxConcurrentChildrenForMemory(host),
  ]);
  return {
    ...models,
    ...storesOfProject(projectId, {
      ...agentRepositories,
      chatRepo,
      imageStorageService: picturesFor(id),
    }),
    ...createJudges(async () => (await selectModels()).model),
    // This `id` is the child's and hides the chat's `id` from the enclosing function. The runner
    // is registered as it is made, so that it can be found from outside the agent that sent it
    // out.
    createRunner: (id, deps) => noteChildRunner(id, new RunnerRuntime(id, deps)),
    selectSessionModels: selectModels,
    getProductInfo: () => host.app.getProductInfo(),
    maxConcurrentChildren,
    keySource: () => appStore.get(llmAccessAtom).mode,
    llmAccessService,
    authService: {
      // No service in the atom means that nobody can sign in here, so agents must not wait for it.
      isAuthRequired: () => appStore.get(signInServiceAtom) !== null,
      // Without a service the optional call gives undefined, which becomes true and lets the agent
      // go on. A false from the service stays false, since `??` replaces only null and undefined.
      ensureAuthenticated: async () => (await appStore.get(signInServiceAtom)?.ensureAuthenticated()) ?? true,
    },
    computerUseService: browserOf(host),
    screencastService: config.platform === 'mobile' ? new PhoneScreencast(host) : screencastOf(host),
    mobileMcpService: createAgentPhones(host),
    deviceManagementService: createDeviceManagement(host.device),
    // An unreadable manifest is answered with null, so a wrong path does not end the agent's step
    // with an exception.
    getExtensionManifest: path => host.extension.readManifest(path).catch(() => null),
    attachmentStorageService: host.attachments,
    testAssetStorageService: host.testAssetStorage,
    sampleFilesService: host.sampleFiles,
    fileReadService: { readFile: host.fileRead.read, readImage: host.fileRead.readImage },
    emailPolicyResolver: resolveEmailPolicy,
    emailService: testInbox,
    notificationService,
    sink: getTelemetrySink(),
    sessionMetaExtras: { platform: 'desktop' },
    errorReporter: { captureException: reportFailure },
  } satisfies AgentDependencies;
}

/** It runs on the user's own machine, so pages may lie there as well. */
const browserOf = ({ computerUse }: DesktopAPI): IComputerUseService => ({
  ...computerUse,
  // The members from here on stand after the spread and so replace those of the same name in
  // `computerUse`. Moved before it, they could be overwritten by the host's own.
  allowsLocalFileUrls: () => true,
  async saveProjectProfile(projectId, profile) {
    // Since this agent began, the user may have turned that off, or deleted the project.
    const project = await findProject(projectId);
    // Only an explicit false turns saving off; a project without the setting has its profile
    // saved.
    if (project && project.persistBrowserProfile !== false) {
      await computerUse.saveProjectProfile(projectId, profile);
    }
  },
});

let screencastService: ScreencastService | undefined;

/** One for all agents, because it hears the pictures of every browser. */
const screencastOf = ({ screencast }: DesktopAPI): ScreencastService => {
  // The first call makes the service with its host's screencast; later calls get that same one,
  // whatever host they pass.
  screencastService ??= new ScreencastService(screencast);
  return screencastService;
};

const GIBIBYTE = 1024 ** 3;

/** Each child has a browser of its own. */
async function maxConcurrentChildrenForMemory({ system }: Pick<DesktopAPI, 'system'>): Promise<number> {
  // One child is the least, and each limit that the memory reaches adds one: 8 GiB give 1, 16 give
  // 2, 24 give 3 and 32 give 4. A machine that reports slightly less than 32 GiB stays at 3.
  try {
    const gibibytes = (await system.getMemoryInfo()).totalMemBytes / GIBIBYTE;
    return 1 + [12, 20, 32].filter(limit => gibibytes >= limit).length;
  } catch {
    // Memory that cannot be read must not keep the agent from starting. Two children is also what
    // 12 to just under 20 GiB allow.
    return 2;
  }
}

/**
 * The default lets callers leave out the context, which would otherwise fail when `tags` is taken
 * from it.
 */
function reportFailure(error: unknown, { tags }: { tags?: Record<string, string> } = {}): void {
  console.error('[agent]', error);
  // Anything can be thrown in JavaScript. A thrown text such as "gone" is wrapped in an Error, so
  // that a message and a stack exist to report.
  const { message, stack } = error instanceof Error ? error : new Error(String(error));
  // The tags come last, so a tag named `platform` would replace "desktop".
  postAppCrash(message, stack, { platform: 'desktop', ...tags });
}
