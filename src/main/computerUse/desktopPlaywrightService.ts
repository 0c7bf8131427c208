/*
 * Joins the shared browser engine to what the desktop application keeps: stored credentials,
 * attachments, rules for file access and profile folders on disk. An action enters through
 * `invoke`, which first collects the project's secrets, then runs the action through `#act` and
 * the base class, and takes those secrets out of the texts or the error that comes back. A session
 * without an extension gets its context from the base class. One with an extension gets a browser
 * of its own, recorded by session id, and the template methods and the closing of the session work
 * from that record.
 */
import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import {
  type ActionCall,
  type ActionOutcome,
  BasePlaywrightService,
  type BrowserActionRequest,
  type BrowserSessionConfig,
  type DiagnosticSink,
  type EnvState,
  type ExtensionBrowser,
  type IBrowserHostService,
  isNamedAddress,
  mapTexts,
  type ProjectProfile,
  type SessionOfContext,
  type StoredSecret,
  startExtensionBrowser,
  typeCredential,
  type UploadedFiles,
  withoutSecret,
  withoutStored,
} from '@zorvanta/engine-core/browser';
import type { FileAsset } from '@zorvanta/shared-types';
import type { BrowserContext, BrowserContextOptions } from 'playwright-core';
import { browserEnvironment } from '../../shell/browserEnvironment.ts';
import type { TextEncryption } from '../../shell/keychain.ts';
import { type AttachmentStorageService, UPLOADS } from '../attachmentStorage/attachmentStorageService.ts';
import { mimeTypeOf } from '../attachmentStorage/fileTypes.ts';
import {
  type AgentFileAccess,
  isMeantForAgents,
  refuseAgentAddress,
  refuseAgentFile,
} from '../fileRead/refuseAgentFile.ts';
import { suggestSampleFiles } from '../sampleFiles/sampleFiles.ts';
import type { SecretsStore } from '../secretsStore.ts';
import { ChromiumInstallation } from './chromiumInstallation.ts';
import { type ExtensionOfProject, ExtensionProfiles } from './extensionProfiles.ts';
import { ProjectProfiles } from './projectProfiles.ts';

export interface DesktopBrowserOptions {
  sink: DiagnosticSink;
  /**
   * `place` is not read in this class; the whole object is handed to `ProjectProfiles` as `owner`,
   * which reads it.
   */
  secrets: Pick<
    SecretsStore,
    'getProjectCredentialSecret' | 'getSiteSignIns' | 'listProjectSecrets' | 'place'
  >;
  encryption: TextEncryption;
  attachments: Pick<AttachmentStorageService, 'isAttachmentPath' | 'originalNameOf' | 'storeFromPath'>;
  /** What agents may upload. */
  fileAccess: AgentFileAccess;
  /** Tells the window whether the testing browser is being installed. */
  emitBrowserInstallStatus: (installing: boolean) => void;
}

/** The browser driver takes no more of them at once. */
const MOST_RENAMED_BYTES = 50 * 2 ** 20;

/**
 * Exists from the start of an extension browser until its session closes. `extension` decides
 * which template the profile is saved to.
 */
interface ExtensionSession {
  browser: ExtensionBrowser;
  extension: ExtensionOfProject;
  /** Later sessions are to start from its profile. */
  isTemplate: boolean;
}

/** The agents' browser on the user's own machine: with the user's secrets and files, and with extensions under test. */
export class DesktopPlaywrightService extends BasePlaywrightService implements IBrowserHostService {
  readonly #options: DesktopBrowserOptions;
  readonly #installation: ChromiumInstallation;
  readonly #projectProfiles: ProjectProfiles;
  readonly #extensionProfiles: ExtensionProfiles;
  /**
   * Keyed by session id. Only sessions with an extension have an entry, so a missing one means
   * that there is no template to save and no profile folder to remove here.
   */
  readonly #extensionSessions = new Map<string, ExtensionSession>();

  constructor(options: DesktopBrowserOptions) {
    // A local constant, because `this` cannot be used before `super` returns, while
    // `findExecutable` needs the same installation that `cleanup` stops later.
    const installation = new ChromiumInstallation({ onInstalling: options.emitBrowserInstallStatus });
    super({
      sink: options.sink,
      findExecutable: () => installation.findOrInstall(),
      environment: browserEnvironment(),
    });
    const { userData } = options.fileAccess;
    this.#options = options;
    this.#installation = installation;
    this.#projectProfiles = new ProjectProfiles({
      userData,
      encryption: options.encryption,
      owner: options.secrets,
    });
    this.#extensionProfiles = new ExtensionProfiles(userData);
  }

  override async cleanup(): Promise<void> {
    this.#installation.stop();
    await super.cleanup();
  }

  allowsLocalFileUrls(): boolean {
    return true;
  }

  // ---- Sign-in state of projects

  getProjectProfile(projectId: string): Promise<ProjectProfile | null> {
    return this.#projectProfiles.read(projectId);
  }

  saveProjectProfile(projectId: string, profile: ProjectProfile): Promise<void> {
    return this.#projectProfiles.save(projectId, profile);
  }

  clearProjectProfile(projectId: string): Promise<void> {
    return this.#projectProfiles.clear(projectId);
  }

  // ---- Credentials

  override async invoke(request: BrowserActionRequest, signal?: AbortSignal): Promise<EnvState> {
    const { config } = request;
    // Read before the action starts, so that the list is at hand when the action fails too. If the
    // secrets cannot be read, the action does not run.
    const stored = await this.storedSecrets(config);
    try {
      // The screenshot is set apart because the replacement works on texts; it goes back as it
      // came.
      const { screenshot, ...texts } = await this.#act(request, signal);
      return { screenshot, ...withoutStored(texts, stored, config) };
    } catch (error) {
      // The message is changed on the same object, so callers can still tell errors apart by their
      // class.
      if (error instanceof Error) error.message = withoutStored(error.message, stored, config);
      throw error;
    }
  }

  /**
   * Puts project secrets and site passwords into one list, where a password goes under its user
   * name. Without a project the list is empty and the store is not asked.
   */
  override async storedSecrets({ projectId }: BrowserSessionConfig): Promise<StoredSecret[]> {
    if (!projectId) return [];
    const { secrets } = this.#options;
    const signIns = await secrets.getSiteSignIns(projectId);
    // Error pages of test servers tell with which password somebody has come.
    const ofSites = signIns.map(({ username, password }) => ({ name: username, secret: password }));
    return [...(await secrets.listProjectSecrets(projectId)), ...ofSites];
  }

  /**
   * Adds a project credential to an HTTP request. Other actions, and sessions that lack a
   * credential name or a project, go straight to the base class.
   */
  async #act(request: BrowserActionRequest, signal?: AbortSignal): Promise<EnvState> {
    const { authorizationCredential: name, projectId, userPlaces } = request.config;
    if (request.action !== 'http_request' || !name || !projectId) return super.invoke(request, signal);
    const { secretHosts: hosts = [] } = userPlaces ?? {};
    // The address is compared before the secret is fetched, so a refused request never loads the
    // key.
    if (!isNamedAddress({ hosts }, String(request.args.url)))
      throw new Error(`"${name}" is not for this address, so nothing was sent.`);
    const key = await this.#options.secrets.getProjectCredentialSecret({ projectId, name });
    // `headers` comes after the spread and replaces any headers among the arguments instead of
    // merging with them.
    const args = { ...request.args, headers: { Authorization: key } };
    const { metadata, ...state } = await super.invoke({ ...request, args }, signal);
    // Some servers repeat what they were sent.
    return { ...state, metadata: mapTexts(metadata, text => withoutSecret(text, key)) };
  }

  /**
   * `undefined` means that the action is not one handled here.
   */
  protected override dispatchPlatformAction(call: ActionCall): Promise<ActionOutcome> | undefined {
    return isCredentialCall(call) ? this.#typeProjectCredential(call) : undefined;
  }

  async #typeProjectCredential(call: CredentialCall): Promise<ActionOutcome> {
    const { projectId, credentialName } = call.args;
    if (!isText(projectId)) throw new Error('projectId is required');
    if (!isText(credentialName)) throw new Error('credentialName is required');
    const seeded = this.credentialsOf(call.session.id).find(({ name }) => name === credentialName);
    const stored = { projectId, name: credentialName };
    // With `||` instead of `??`, a seeded credential whose secret is empty also falls through to
    // the store. A seeded one with a secret wins over a stored one of the same name.
    const secret = seeded?.secret || (await this.#options.secrets.getProjectCredentialSecret(stored));
    return typeCredential(call, secret);
  }

  // ---- Files

  override suggestFiles(accept: string): string[] {
    return suggestSampleFiles(accept);
  }

  override refuseUpload(path: string): string | undefined {
    return refuseAgentFile(path, this.#options.fileAccess);
  }

  override refuseAddress(url: string): string | undefined {
    return refuseAgentAddress(url, this.#options.fileAccess);
  }

  override isMeantForAgents(path: string): boolean {
    // The bare name is the imported function, not this method, so the call does not recurse.
    return isMeantForAgents(path, this.#options.fileAccess);
  }

  /** The app under test gets the files under the user's own names for them. */
  override async filesForUpload(paths: string[]): Promise<UploadedFiles> {
    const { attachments } = this.#options;
    const names = await Promise.all(paths.map(path => attachments.originalNameOf(path)));
    // Sizes are looked up before any content is read, so a batch that is too large never gets into
    // memory.
    const sizes = await Promise.all(paths.map(async path => (await stat(path)).size));
    // One differing name switches the whole batch to loaded contents. A file `/store/7f.png` that
    // was originally `cat.png` counts as renamed; a file without an original name does not.
    const isRenamed = names.some((name, index) => name && name !== basename(paths[index]!));
    // The limit applies to the sum, 50 * 1,048,576 = 52,428,800 bytes, and a batch of exactly that
    // size still gets its original names. Above it the plain paths are returned, and with them the
    // names on disk.
    if (!isRenamed || sizes.reduce((sum, size) => sum + size, 0) > MOST_RENAMED_BYTES) return paths;
    return Promise.all(
      paths.map(async (path, index) => {
        // `names` has the order of `paths`, so the index pairs them. The MIME type follows the
        // original name, whose extension may differ from that of the stored file.
        const name = names[index] ?? basename(path);
        return { name, mimeType: mimeTypeOf(name), buffer: await readFile(path) };
      }),
    );
  }

  override async onFilesUploaded(paths: string[]): Promise<FileAsset[]> {
    // `#keepUpload` catches its own failures, so a file that cannot be stored drops out below
    // while the others keep their order.
    const stored = await Promise.all(paths.map(path => this.#keepUpload(path)));
    return stored.filter(asset => asset !== undefined);
  }

  async #keepUpload(path: string): Promise<FileAsset | undefined> {
    const { attachments } = this.#options;
    try {
      const originalName = (await attachments.originalNameOf(path)) ?? basename(path);
      // A file that already lies in attachment storage is referred to by its own path and not
      // stored a second time.
      if (await attachments.isAttachmentPath(path)) return { storedPath: path, originalName };
      // When the storage returns no `localPath`, the id takes its place as the stored path.
      const { id, localPath = id } = await attachments.storeFromPath(UPLOADS, path);
      return { storedPath: localPath, originalName };
    } catch (error) {
      console.warn(`[DesktopPlaywright] Failed to store ${path} in attachment storage:`, error);
      return undefined;
    }
  }

  // ---- Extensions under test

  async saveExtensionTemplate(sessionId: string): Promise<void> {
    const session = this.#extensionSessions.get(sessionId);
    if (!session) return;
    // The flag outlasts this save: `onSessionClosed` saves once more after the browser has ended.
    session.isTemplate = true;
    await this.#saveTemplate(sessionId, session);
  }

  async clearExtensionTemplate(extensionPath: string, projectId?: string): Promise<void> {
    // The flags fall before the deletion is queued, so a session that closes meanwhile does not
    // put a save behind it. Without a `projectId`, only sessions without a project match.
    for (const session of this.#extensionSessions.values()) {
      const { extension } = session;
      // Closing it would bring back what is cleared now.
      if (extension.extensionPath === extensionPath && extension.projectId === projectId)
        session.isTemplate = false;
    }
    await this.#extensionProfiles.clearTemplate({ extensionPath, projectId });
  }

  cleanupOrphanedProfiles(): void {
    // Not awaited. A session opened meanwhile keeps its folder, because `ExtensionProfiles` lets
    // `open` wait for its turn behind the removal.
    void this.#extensionProfiles.removeOrphans();
  }

  /**
   * Site sign-ins and `signInState` go only to contexts of the base class. An extension session
   * starts from its profile folder instead.
   */
  protected override async openContext(
    session: SessionOfContext,
    signInState?: BrowserContextOptions['storageState'],
  ): Promise<BrowserContext> {
    const { sessionId, projectId, settings } = session;
    if (!settings.extensionPath) {
      const httpCredentials = projectId ? await this.#options.secrets.getSiteSignIns(projectId) : undefined;
      return super.openContext({ ...session, httpCredentials }, signInState);
    }
    const before = this.#extensionSessions.get(sessionId);
    // Two browsers cannot share a profile.
    await before?.browser.end();
    const extension = { extensionPath: settings.extensionPath, projectId };
    // A session that is opened again gets its existing folder back and continues with the data in
    // it; only a new folder begins from the template.
    const profile = await this.#extensionProfiles.open(sessionId, extension);
    const browser = await startExtensionBrowser(
      await this.findExecutable(),
      settings,
      profile,
      this.environment,
    );
    // The template flag is carried over, or opening the session again would undo an earlier
    // `saveExtensionTemplate`.
    this.#extensionSessions.set(sessionId, { browser, extension, isTemplate: before?.isTemplate ?? false });
    return browser.context;
  }

  protected override async onSessionClosed({ sessionId }: SessionOfContext): Promise<void> {
    const session = this.#extensionSessions.get(sessionId);
    if (!session) return;
    // Taken out before the first wait, so a second call for the same session returns early. After
    // that the order counts: end the browser, copy its profile, and only then delete the folder.
    this.#extensionSessions.delete(sessionId);
    await session.browser.end();
    // Chromium writes a part of what it knows, cookies above all, only half a minute later or when it ends.
    if (session.isTemplate) await this.#saveTemplate(sessionId, session);
    await this.#extensionProfiles.remove(sessionId);
  }

  /**
   * A failed copy is logged and not thrown, so `onSessionClosed` still goes on to remove the
   * session's folder.
   */
  async #saveTemplate(sessionId: string, { extension }: ExtensionSession): Promise<void> {
    try {
      await this.#extensionProfiles.saveTemplate(sessionId, extension);
    } catch (error) {
      console.warn('[DesktopPlaywright] Cannot save the profile of an extension:', error);
    }
  }
}

type CredentialCall = ActionCall<'type_project_credential_at'>;

function isCredentialCall(call: ActionCall): call is CredentialCall {
  return call.action === 'type_project_credential_at';
}

/**
 * Text of nothing but white space counts as missing. Other text is accepted as it is, without
 * being trimmed.
 */
function isText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}
