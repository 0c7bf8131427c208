import type { AuthCheck, FileAsset } from '@zorvanta/shared-types';
import type { BrowserContext, BrowserContextOptions } from 'playwright-core';
import type { StoredSecret } from '../accounts/typedAccounts.ts';
import type {
  BrowserActionRequest,
  BrowserSessionConfig,
  DrainResult,
  EnvState,
  IComputerUseService,
  ScreencastFrame,
  SeededCredential,
  SessionNotice,
  StartupNavigateReporter,
  StorageState,
} from '../contracts/browserService.ts';
import type { DiagnosticSink } from '../contracts/sink.ts';
import type { ActionCall, ActionOutcome } from './actions/action.ts';
import { waitForWrites } from './activity/writeDrain.ts';
import { withLimit } from './limits.ts';
import { knowSignIns } from './navigation/heldDocuments.ts';
import type { BoundaryJudge, ExternalLoginNecessityJudge } from './navigation/judges.ts';
import { type Patience, USUAL_PATIENCE } from './patience.ts';
import { performAction } from './performAction.ts';
import { BrowserProcess } from './sessions/browserProcess.ts';
import { HeldSession, type ServiceHooks, type SessionOfContext } from './sessions/heldSession.ts';
import { closeBrowser } from './sessions/openBrowser.ts';
import type { BrowserSession, SessionHost, UploadedFiles } from './sessions/session.ts';
import { isSignedIn, readStorageState } from './sessions/signInState.ts';

export interface BrowserServiceOptions {
  sink: DiagnosticSink;
  /** Path of the Chromium to start. */
  findExecutable: () => Promise<string>;
  /** What the browser gets to know of the host's environment; all of it when absent. */
  environment?: Record<string, string>;
  patience?: Partial<Patience>;
}

const EVALUATE_LIMIT_MS = 30_000;
const NOTHING_TO_DRAIN: DrainResult = {
  drained: true,
  waitedMs: 0,
  pendingAtStart: 0,
  pendingAtEnd: 0,
  oldestAgeMs: null,
  timedOut: false,
  aborted: false,
};

/**
 * Browser sessions for agents: one browser context for each session id, and everything an agent may do in it. A host
 * overrides the protected members for what only it can do.
 */
export class BasePlaywrightService implements IComputerUseService, SessionHost {
  readonly sink: DiagnosticSink;
  readonly patience: Readonly<Patience>;
  boundaryJudge?: BoundaryJudge;
  externalLoginNecessityJudge?: ExternalLoginNecessityJudge;
  startupNavigateReporter?: StartupNavigateReporter;
  protected readonly findExecutable: () => Promise<string>;
  protected readonly environment: Record<string, string> | undefined;
  private readonly browsers: { headless: BrowserProcess; visible: BrowserProcess };
  private readonly held = new Map<string, HeldSession>();
  /** Sessions on their way out. Who takes their id has to wait for them. */
  private readonly closing = new Map<string, Promise<void>>();

  constructor({ sink, findExecutable, environment, patience }: BrowserServiceOptions) {
    this.sink = sink;
    this.patience = { ...USUAL_PATIENCE, ...patience };
    this.findExecutable = findExecutable;
    this.environment = environment;
    // A change of the setting in one session must not close the browser of the others.
    this.browsers = {
      headless: new BrowserProcess(findExecutable, true, environment),
      visible: new BrowserProcess(findExecutable, false, environment),
    };
  }

  async invoke(request: BrowserActionRequest, signal?: AbortSignal): Promise<EnvState> {
    const sessionId = request.sessionId || 'default';
    const isOfPhone = request.config.platform === 'mobile' && request.action === 'screenshot';
    // Agents that test a phone look at the browser as well; that is no reason to start one.
    if (isOfPhone && !this.browserOf(sessionId)) return { screenshot: '', url: '' };
    return performAction(this.hold(sessionId), request, signal);
  }

  /** What is under way in the session ends with an error. */
  async cleanupSession(sessionId: string): Promise<void> {
    // Those of the agents that the session's own has sent out have its id before theirs.
    const children = [...this.held.keys()].filter(id => id.startsWith(`${sessionId}:`));
    await Promise.all([sessionId, ...children].map(id => this.closeSession(id)));
  }

  private async closeSession(sessionId: string): Promise<void> {
    const held = this.held.get(sessionId);
    this.held.delete(sessionId);
    if (!held) return this.closing.get(sessionId);
    held.end();
    const closing = held.opening.then(() => Promise.all([held.screencast.stop(), closeBrowser(held)]));
    const closed = closing.then(() => {
      if (this.closing.get(sessionId) === closed) this.closing.delete(sessionId);
    });
    this.closing.set(sessionId, closed);
    return closed;
  }

  async closeSessions(): Promise<void> {
    await Promise.all([...this.held.keys()].map(id => this.closeSession(id)));
  }

  async cleanup(): Promise<void> {
    await this.closeSessions();
    await Promise.all([this.browsers.headless.close(), this.browsers.visible.close()]);
  }

  async waitForWritesDrained(
    sessionId: string,
    timeoutMs: number,
    { signal }: { signal?: AbortSignal } = {},
  ): Promise<DrainResult> {
    const browser = this.browserOf(sessionId);
    return browser ? waitForWrites(browser, timeoutMs, signal) : NOTHING_TO_DRAIN;
  }

  async seedCredentials(sessionId: string, credentials: SeededCredential[]): Promise<void> {
    this.hold(sessionId).credentials = credentials;
  }

  async clearCredentials(sessionId: string): Promise<void> {
    const held = this.held.get(sessionId);
    if (held) held.credentials = [];
  }

  credentialsOf(sessionId: string): SeededCredential[] {
    return this.held.get(sessionId)?.credentials ?? [];
  }

  openVisitor({ id: sessionId, config, settings }: BrowserSession): Promise<BrowserContext> {
    const unseen = { ...settings, headless: true, extensionPath: undefined };
    return this.openContext({ sessionId, projectId: config.projectId, settings: unseen });
  }

  async checkAuthState(sessionId: string, check: AuthCheck): Promise<boolean> {
    return isSignedIn(this.browserOf(sessionId, `No session ${sessionId}`), check);
  }

  async getStorageState(sessionId: string): Promise<StorageState> {
    return readStorageState(this.browserOf(sessionId, `Session ${sessionId} not found`));
  }

  async getSessionNotices(sessionId: string): Promise<SessionNotice[]> {
    return this.browserOf(sessionId)?.route.notices ?? [];
  }

  async evaluate(sessionId: string, expression: string): Promise<unknown> {
    const { page } = this.browserOf(sessionId, `No session found: ${sessionId}`);
    return withLimit('evaluate', EVALUATE_LIMIT_MS, page.evaluate(expression));
  }

  setStartupNavigateReporter(reporter?: StartupNavigateReporter): void {
    this.startupNavigateReporter = reporter;
  }

  setBoundaryJudge(judge?: BoundaryJudge): void {
    this.boundaryJudge = judge;
  }

  setExternalLoginNecessityJudge(judge?: ExternalLoginNecessityJudge): void {
    this.externalLoginNecessityJudge = judge;
  }

  async startScreencast(sessionId: string): Promise<void> {
    const page = this.browserOf(sessionId)?.page;
    if (page) await this.held.get(sessionId)?.screencast.start(page);
  }

  async stopScreencast(sessionId: string): Promise<void> {
    await this.held.get(sessionId)?.screencast.stop();
  }

  onScreencastFrame(sessionId: string, callback: (frame: ScreencastFrame) => void): () => void {
    return this.held.get(sessionId)?.screencast.subscribe(callback) ?? (() => {});
  }

  async storedSecrets(_config: BrowserSessionConfig): Promise<StoredSecret[]> {
    return [];
  }

  suggestFiles(_accept: string): string[] {
    return [];
  }

  refuseUpload(_path: string): string | undefined {
    return undefined;
  }

  refuseAddress(_url: string): string | undefined {
    return undefined;
  }

  isMeantForAgents(_path: string): boolean {
    return true;
  }

  async filesForUpload(paths: string[]): Promise<UploadedFiles> {
    return paths;
  }

  async onFilesUploaded(_paths: string[]): Promise<FileAsset[]> {
    return [];
  }

  /** For actions that only the host can carry out; nothing for all others. */
  protected dispatchPlatformAction(_call: ActionCall): Promise<ActionOutcome> | undefined {
    return undefined;
  }

  /** Sessions with an extension need a browser of their own, with a profile that the host keeps. */
  protected async openContext(
    { settings, httpCredentials }: SessionOfContext,
    signInState?: BrowserContextOptions['storageState'],
  ): Promise<BrowserContext> {
    const { screenWidth: width, screenHeight: height, headless } = settings;
    const browser = headless ? this.browsers.headless : this.browsers.visible;
    const viewport = { width, height };
    const context = await browser.newContext({ viewport, storageState: signInState, httpCredentials });
    return knowSignIns(context, httpCredentials);
  }

  /** The session's browser context is closed for good, so what the host keeps for it can go. */
  protected async onSessionClosed(_session: SessionOfContext): Promise<void> {}

  /** Those that have a browser now, by their ids. */
  protected get sessions(): ReadonlyMap<string, BrowserSession> {
    return new Map([...this.held].flatMap(([id, { browser }]) => (browser ? [[id, browser]] : [])));
  }

  private hold(sessionId: string): HeldSession {
    const known = this.held.get(sessionId);
    if (known) return known;
    const hooks: ServiceHooks = {
      dispatchPlatformAction: call => this.dispatchPlatformAction(call),
      openContext: (session, signInState) => this.openContext(session, signInState),
      onSessionClosed: session => this.onSessionClosed(session),
    };
    const held = new HeldSession(sessionId, this, hooks, this.closing.get(sessionId) ?? Promise.resolve());
    this.held.set(sessionId, held);
    return held;
  }

  browserOf(sessionId: string): BrowserSession | undefined;
  browserOf(sessionId: string, complaint: string): BrowserSession;
  browserOf(sessionId: string, complaint?: string): BrowserSession | undefined {
    const browser = this.held.get(sessionId)?.browser;
    if (!browser && complaint) throw new Error(complaint);
    return browser;
  }
}
