import type { FileAsset } from '@zorvanta/shared-types';
import type {
  BrowserActionRequest,
  EnvState,
  IComputerUseService,
  SeededCredential,
  StartupNavigateReporter,
} from '../contracts/browserService.ts';
import type { DiagnosticSink } from '../contracts/sink.ts';
import type { ActionCall, ActionOutcome } from './actions/action.ts';
import { ACTIONS, type EngineActionName } from './actions/index.ts';
import type { BoundaryJudge, ExternalLoginNecessityJudge } from './navigation/judges.ts';
import { openStartPage } from './navigation/startPage.ts';
import { installPageTools } from './pageTools.ts';
import { finishAction } from './performAction.ts';
import { BrowserProcess } from './sessions/browserProcess.ts';
import { BrowserSession, type SessionHost } from './sessions/session.ts';

export interface BrowserServiceOptions {
  sink: DiagnosticSink;
  /** Path of the Chromium to start. */
  findExecutable: () => Promise<string>;
}

/** Browser sessions for agents: one browser context for each session id, and everything an agent may do in it. */
export class BasePlaywrightService implements IComputerUseService, SessionHost {
  readonly sink: DiagnosticSink;
  boundaryJudge?: BoundaryJudge;
  externalLoginNecessityJudge?: ExternalLoginNecessityJudge;
  startupNavigateReporter?: StartupNavigateReporter;
  protected readonly browser: BrowserProcess;
  protected readonly sessions = new Map<string, BrowserSession>();
  private readonly credentials = new Map<string, SeededCredential[]>();

  constructor({ sink, findExecutable }: BrowserServiceOptions) {
    this.sink = sink;
    this.browser = new BrowserProcess(findExecutable);
  }

  async invoke(request: BrowserActionRequest): Promise<EnvState> {
    const session = this.sessions.get(request.sessionId) ?? (await this.openSession(request));
    session.remember(request.config);
    return finishAction(session, request, await this.dispatch(session, request));
  }

  /** The host overrides it for actions that only it can carry out. */
  protected dispatchPlatformAction(_call: ActionCall): Promise<ActionOutcome> | undefined {
    return undefined;
  }

  private async dispatch(session: BrowserSession, request: BrowserActionRequest): Promise<ActionOutcome> {
    const call: ActionCall = { session, action: request.action, args: request.args };
    const ofHost = this.dispatchPlatformAction(call);
    if (ofHost) return ofHost;
    if (!Object.hasOwn(ACTIONS, request.action)) throw new Error(`Unknown browser action: ${request.action}`);
    return ACTIONS[request.action as EngineActionName](call as never);
  }

  private async openSession({ sessionId, config }: BrowserActionRequest): Promise<BrowserSession> {
    const settings = {
      screenWidth: config.screenWidth ?? 1280,
      screenHeight: config.screenHeight ?? 720,
      headless: config.headless !== false,
    };
    const browser = await this.browser.running(settings.headless);
    const context = await browser.newContext({
      viewport: { width: settings.screenWidth, height: settings.screenHeight },
    });
    await installPageTools(context);
    await context.newPage();
    const session = new BrowserSession(sessionId, context, settings, config, this);
    this.sessions.set(sessionId, session);
    await openStartPage(session);
    return session;
  }

  async cleanupSession(sessionId: string): Promise<void> {
    const session = this.sessions.get(sessionId);
    this.sessions.delete(sessionId);
    this.credentials.delete(sessionId);
    await session?.context.close();
  }

  async cleanup(): Promise<void> {
    await Promise.all([...this.sessions.keys()].map(id => this.cleanupSession(id)));
    await this.browser.close();
  }

  async seedCredentials(sessionId: string, credentials: SeededCredential[]): Promise<void> {
    this.credentials.set(sessionId, credentials);
  }

  async clearCredentials(sessionId: string): Promise<void> {
    this.credentials.delete(sessionId);
  }

  credentialsOf(sessionId: string): SeededCredential[] {
    return this.credentials.get(sessionId) ?? [];
  }

  suggestFiles(_accept: string): string[] {
    return [];
  }

  refuseUpload(_path: string): string | undefined {
    return undefined;
  }

  async onFilesUploaded(_paths: string[]): Promise<FileAsset[]> {
    return [];
  }
}
