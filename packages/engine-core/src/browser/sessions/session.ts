import type { FileAsset } from '@zorvanta/shared-types';
import type { BrowserContext, Page } from 'playwright-core';
import type { StoredSecret } from '../../accounts/typedAccounts.ts';
import type {
  BrowserSessionConfig,
  SeededCredential,
  StartupNavigateReporter,
} from '../../contracts/browserService.ts';
import type { DiagnosticSink, LogLevel } from '../../contracts/sink.ts';
import { PageActivity } from '../activity/pageActivity.ts';
import { SessionView } from '../capture/sessionView.ts';
import { SessionGuards } from '../guards/sessionGuards.ts';
import type { BoundaryJudge, ExternalLoginNecessityJudge } from '../navigation/judges.ts';
import { SessionRoute } from '../navigation/sessionRoute.ts';
import type { Patience } from '../patience.ts';
import { SessionTabs } from '../tabs/sessionTabs.ts';
import type { SessionSettings } from './settings.ts';

export type { SessionSettings };

export type UploadedFiles = string[] | { name: string; mimeType: string; buffer: Buffer }[];

/** What a session needs of the service that holds it. */
export interface SessionHost {
  readonly sink: DiagnosticSink;
  readonly patience: Readonly<Patience>;
  readonly boundaryJudge?: BoundaryJudge;
  readonly externalLoginNecessityJudge?: ExternalLoginNecessityJudge;
  readonly startupNavigateReporter?: StartupNavigateReporter;
  /** Sample files that fit a file input's accepted types, as absolute paths. */
  suggestFiles(accept: string): string[];
  /** Why agents must not upload this file, or nothing. */
  refuseUpload(path: string): string | undefined;
  /** Why agents must not see what is at this address of the user's own machine, or nothing. */
  refuseAddress(url: string): string | undefined;
  /** Whether the host keeps this file for agents: a sample, or one that the user attached. */
  isMeantForAgents(path: string): boolean;
  /** As the browser takes them: by their paths, or with another name than they have on the disk. */
  filesForUpload(paths: string[]): Promise<UploadedFiles>;
  /** Keeps copies of uploaded files, for plans that repeat the upload. */
  onFilesUploaded(paths: string[]): Promise<FileAsset[]>;
  /** What agents must read in no picture. */
  storedSecrets(config: BrowserSessionConfig): Promise<StoredSecret[]>;
  /** Credentials live apart from the session, because they outlast its browser context. */
  credentialsOf(sessionId: string): SeededCredential[];
  /** For somebody who has never been to the session's app, in a browser without a window. */
  openVisitor(session: BrowserSession): Promise<BrowserContext>;
}

/** One agent's browser: its context, its tabs, and what each part of the service remembers about it. */
export class BrowserSession {
  readonly id: string;
  readonly context: BrowserContext;
  /** What the context was made for. */
  readonly settings: SessionSettings;
  readonly host: SessionHost;
  readonly tabs: SessionTabs;
  readonly activity: PageActivity;
  readonly view = new SessionView();
  readonly route: SessionRoute;
  readonly guards: SessionGuards;
  config: BrowserSessionConfig;
  /** Ends when nobody waits for the running action any more. Whatever takes long has to heed it. */
  signal = new AbortController().signal;
  private notes: string[] = [];
  private readonly lostPages = new WeakSet<Page>();

  /** With `before`, the session goes on from one whose browser context is gone. */
  constructor(
    id: string,
    context: BrowserContext,
    settings: SessionSettings,
    config: BrowserSessionConfig,
    host: SessionHost,
    before?: BrowserSession,
  ) {
    this.id = id;
    this.context = context;
    this.settings = settings;
    this.config = config;
    this.host = host;
    this.route = before?.route ?? new SessionRoute();
    this.guards = before?.guards ?? new SessionGuards();
    this.notes = before?.takeNotes() ?? [];
    const watch = (page: Page) => page.on('crash', () => this.giveUp(page));
    context.pages().forEach(watch);
    context.on('page', watch);
    this.tabs = new SessionTabs(this);
    this.activity = new PageActivity(context, before?.activity);
  }

  /** The page that actions go to. */
  get page(): Page {
    return this.tabs.active;
  }

  /** The agent did nothing to make the page go away, so it wants it back. */
  giveUp(page: Page): void {
    this.lostPages.add(page);
  }

  hasLost(page: Page): boolean {
    return this.lostPages.has(page);
  }

  /** Only the requests of an agent's turn say what the turn is about. Others leave that as it was. */
  remember(config: BrowserSessionConfig): void {
    const { projectId, unattendedRun, planStepText, userPlaces } = this.config;
    this.config = {
      ...config,
      projectId: config.projectId ?? projectId,
      unattendedRun: config.unattendedRun ?? unattendedRun,
      planStepText: config.planStepText ?? planStepText,
      userPlaces: config.userPlaces ?? userPlaces,
    };
  }

  /** Tells the model something with the answer to the running action. */
  note(text: string): void {
    // A line break would begin a note of its own, and pages put them into what is quoted here.
    const line = text.replace(/\s*[\n\r\u2028\u2029]\s*/g, ' ');
    if (!this.notes.includes(line)) this.notes.push(line);
  }

  takeNotes(): string[] {
    return this.notes.splice(0);
  }

  /** For the diagnostic log. Forms without a script of their own put what was typed into the address of the next page. */
  log(msg: string, data?: Record<string, unknown>, level?: LogLevel): void {
    logTo(this.host, this.id, msg, this.guards.secrets.hideIn(data), level);
  }
}

export function logTo(
  { sink }: SessionHost,
  sessionId: string,
  msg: string,
  data?: Record<string, unknown>,
  level: LogLevel = 'info',
): void {
  sink.emit({ kind: 'log', ts: Date.now(), sessionId, level, source: 'browser', msg, data });
}
