// Makes what the channels call. The stores are small; the agents' browser loads when somebody first asks for it,
// because its driver would double the time until the window shows.
import type { IBrowserHostService } from '@zorvanta/engine-core/host';
import type { TextEncryption } from '../shell/keychain.ts';
import { AttachmentStorageService } from './attachmentStorage/attachmentStorageService.ts';
import { AuthStore } from './authStore.ts';
import type { AgentFileAccess } from './fileRead/refuseAgentFile.ts';
import type { AppInfo } from './ipc/app.ts';
import type { Emit } from './ipc/register.ts';
import type { WindowControl } from './ipc/window.ts';
import { getSampleFilesDir } from './sampleFiles/sampleFiles.ts';
import { SecretsStore } from './secretsStore.ts';
import { TestAssetStorageService } from './testAssetStorage/testAssetStorageService.ts';

export interface HostSurroundings {
  /** The folder for everything that the application keeps. */
  userData: string;
  encryption: TextEncryption;
  app: AppInfo;
  window: WindowControl;
  emit: Emit;
}

export interface HostServices extends HostSurroundings {
  auth: AuthStore;
  secrets: SecretsStore;
  attachments: AttachmentStorageService;
  testAssets: TestAssetStorageService;
  agentFiles: AgentFileAccess;
  /** Starts nothing but the service; Chromium comes with the first session. */
  loadBrowser(): Promise<IBrowserHostService>;
  /** Ends what the services have started. */
  end(): Promise<void>;
}

export function createHostServices(surroundings: HostSurroundings): HostServices {
  const { userData, encryption, app, emit } = surroundings;
  const auth = new AuthStore({ folder: userData, encryption, openExternal: app.openExternal });
  const secrets = new SecretsStore({ folder: userData, encryption });
  const attachments = new AttachmentStorageService({ folder: userData, auth });
  const testAssets = new TestAssetStorageService({ folder: userData });
  const agentFiles = {
    userData,
    openStores: [attachments.folder, testAssets.folder, getSampleFilesDir()],
  };

  const startBrowserService = async (): Promise<IBrowserHostService> => {
    const [{ DesktopPlaywrightService }, { LocalCollectorSink }] = await Promise.all([
      import('./computerUse/desktopPlaywrightService.ts'),
      import('@zorvanta/engine-core/host'),
    ]);
    const service = new DesktopPlaywrightService({
      sink: new LocalCollectorSink(),
      secrets,
      encryption,
      attachments,
      fileAccess: agentFiles,
      emitBrowserInstallStatus: installing => emit('computer-use:browser-install-status', installing),
    });
    service.cleanupOrphanedProfiles();
    return service;
  };
  let browser: Promise<IBrowserHostService> | undefined;

  return {
    ...surroundings,
    auth,
    secrets,
    attachments,
    testAssets,
    agentFiles,
    loadBrowser() {
      browser ??= startBrowserService();
      return browser;
    },
    async end() {
      await (await browser)?.cleanup();
    },
  };
}
