// Makes what the channels call. The stores are small; the agents' browser and the phones load when somebody first asks
// for them, because the browser's driver alone takes more memory than all the rest of the host.
import type { IBrowserHostService } from '@zorvanta/engine-core';
import { PACKAGED } from '../shell/app.ts';
import type { TextEncryption } from '../shell/keychain.ts';
import { openUpdateFeed } from '../shell/updateFeed.ts';
import { AttachmentStorageService } from './attachmentStorage/attachmentStorageService.ts';
import { AuthStore } from './authStore.ts';
import { emitMainDiag } from './diagnostics.ts';
import { removeDeadProfiles } from './driverLeftovers.ts';
import type { AgentFileAccess } from './fileRead/refuseAgentFile.ts';
import { GeminiClient } from './gemini/client.ts';
import { ImageStorageService } from './imageStorage/imageStorageService.ts';
import type { AppInfo } from './ipc/app.ts';
import { LanguageModelProxy } from './ipc/llm.ts';
import { ProvenModels } from './ipc/provenModels.ts';
import type { Emit } from './ipc/register.ts';
import type { WindowControl } from './ipc/window.ts';
import type { Phones } from './phones/phones.ts';
import { getSampleFilesDir } from './sampleFiles/sampleFiles.ts';
import { filesWritten } from './sealedFile.ts';
import { SecretsStore } from './secretsStore.ts';
import { AutoUpdaterService } from './services/autoUpdater.ts';
import { shellPathFixed } from './shellPath.ts';
import { TestAssetStorageService } from './testAssetStorage/testAssetStorageService.ts';
import { UserDialogs } from './userDialogs.ts';
import type { SaveDialog } from './videoStorage/handleVideoSave.ts';
import { VideoStorageService } from './videoStorage/videoStorageService.ts';

/** Dialogs of the system. */
export interface HostDialogs extends SaveDialog {
  /** Nothing when the user cancels. */
  pickFolder(): Promise<string | undefined>;
  /** The path of a file with one of these endings (".json"); nothing when the user cancels. */
  pickFile(endings: string[]): Promise<string | undefined>;
}

export interface HostSurroundings {
  /** The folder for everything that the application keeps. */
  userData: string;
  encryption: TextEncryption;
  app: AppInfo;
  window: WindowControl;
  dialogs: HostDialogs;
  emit: Emit;
}

export interface HostServices extends HostSurroundings {
  questions: UserDialogs;
  auth: AuthStore;
  secrets: SecretsStore;
  attachments: AttachmentStorageService;
  testAssets: TestAssetStorageService;
  agentFiles: AgentFileAccess;
  images: ImageStorageService;
  videos: VideoStorageService;
  models: LanguageModelProxy;
  updater: AutoUpdaterService;
  /** Starts nothing but the service; Chromium comes with the first session. */
  loadBrowser(): Promise<IBrowserHostService>;
  /** Starts nothing; the device server comes with the first phone. */
  loadPhones(): Promise<Phones>;
  /** Ends what belonged to a page that has gone: its questions, and the browsers and phones of its agents. */
  forgetPage(): void;
  /** Ends what the services have started. */
  end(): Promise<void>;
}

export function createHostServices(surroundings: HostSurroundings): HostServices {
  const { userData, encryption, app, window, emit } = surroundings;
  const questions = new UserDialogs(emit);
  const auth = new AuthStore({ folder: userData, encryption, openExternal: app.openExternal });
  const secrets = new SecretsStore({ folder: userData, encryption });
  const attachments = new AttachmentStorageService({ folder: userData, auth });
  const testAssets = new TestAssetStorageService({ folder: userData });
  const agentFiles = {
    userData,
    openStores: [attachments.folder, testAssets.folder, getSampleFilesDir()],
  };
  const models = new LanguageModelProxy({
    gemini: new GeminiClient(secrets),
    diagnose: emitMainDiag,
    proven: new ProvenModels({ folder: userData }),
    announceWait: wait => emit('llm:waiting', wait),
  });
  const updater = new AutoUpdaterService({
    feed: openUpdateFeed(app.version, userData),
    app,
    emit,
    showMessage: (title, text) => void questions.ask({ title, text }),
    quit: () => void window.close(),
  });

  const startBrowserService = async (): Promise<IBrowserHostService> => {
    const [{ DesktopPlaywrightService }, { LocalCollectorSink, NoOpSink }] = await Promise.all([
      import('./computerUse/desktopPlaywrightService.ts'),
      import('@zorvanta/engine-core/sinks'),
    ]);
    const service = new DesktopPlaywrightService({
      // On a user's machine any program may have the collector's port.
      sink: PACKAGED ? new NoOpSink() : new LocalCollectorSink(),
      secrets,
      encryption,
      attachments,
      fileAccess: agentFiles,
      emitBrowserInstallStatus: installing => emit('computer-use:browser-install-status', installing),
    });
    service.cleanupOrphanedProfiles();
    removeDeadProfiles().catch(error => console.warn('[main] Cannot tidy the temporary folder:', error));
    return service;
  };
  const startPhones = async (): Promise<Phones> => {
    const [{ createPhones }] = await Promise.all([import('./phones/phones.ts'), shellPathFixed()]);
    return createPhones(secrets);
  };
  let browser: Promise<IBrowserHostService> | undefined;
  let phones: Promise<Phones> | undefined;

  return {
    ...surroundings,
    questions,
    auth,
    secrets,
    attachments,
    testAssets,
    agentFiles,
    images: new ImageStorageService({ folder: userData }),
    videos: new VideoStorageService({ folder: userData }),
    models,
    updater,
    loadBrowser() {
      browser ??= startBrowserService();
      return browser;
    },
    loadPhones() {
      phones ??= startPhones();
      return phones;
    },
    forgetPage() {
      questions.dismissAll();
      browser
        ?.then(service => service.closeSessions())
        .catch(error => console.warn('[main] Cannot close the browsers of a page that has gone:', error));
      phones
        ?.then(loaded => loaded.end())
        .catch(error => console.warn('[main] Cannot leave the phones of a page that has gone:', error));
    },
    async end() {
      await Promise.all([
        updater.installOnQuit(),
        browser?.then(service => service.cleanup()),
        phones?.then(loaded => loaded.end()),
        // A key may have been saved right before the window was closed.
        filesWritten(),
      ]);
    },
  };
}
