import type { FileAsset } from '@zorvanta/shared-types';
import type { BrowserContext, Page } from 'playwright-core';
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
import { SessionTabs } from '../tabs/sessionTabs.ts';

/** What a session needs of the service that holds it. */
export interface SessionHost {
  readonly sink: DiagnosticSink;
  readonly boundaryJudge?: BoundaryJudge;
  readonly externalLoginNecessityJudge?: ExternalLoginNecessityJudge;
  readonly startupNavigateReporter?: StartupNavigateReporter;
  /** Sample files that fit a file input's accepted types, as absolute paths. */
  suggestFiles(accept: string): string[];
  /** Why agents must not upload this file, or nothing. */
  refuseUpload(path: string): string | undefined;
  /** Keeps copies of uploaded files, for plans that repeat the upload. */
  onFilesUploaded(paths: string[]): Promise<FileAsset[]>;
  /** Credentials live apart from the session, because they outlast its browser context. */
  credentialsOf(sessionId: string): SeededCredential[];
}

/** What a browser context was made for. Another size or extension needs another context. */
export interface SessionSettings {
  screenWidth: number;
  screenHeight: number;
  headless: boolean;
  extensionPath?: string;
  projectId?: string;
}

/** One agent's browser: its context, its tabs, and what each part of the service remembers about it. */
export class BrowserSession {
  readonly id: string;
  readonly context: BrowserContext;
  readonly settings: SessionSettings;
  readonly host: SessionHost;
  readonly tabs: SessionTabs;
  readonly activity: PageActivity;
  readonly view = new SessionView();
  readonly route = new SessionRoute();
  readonly guards = new SessionGuards();
  config: BrowserSessionConfig;
  private notes: string[] = [];

  constructor(
    id: string,
    context: BrowserContext,
    settings: SessionSettings,
    config: BrowserSessionConfig,
    host: SessionHost,
  ) {
    this.id = id;
    this.context = context;
    this.settings = settings;
    this.config = config;
    this.host = host;
    this.tabs = new SessionTabs(this);
    this.activity = new PageActivity(context);
  }

  /** The page that actions go to. */
  get page(): Page {
    return this.tabs.active;
  }

  /** A caller that leaves a field out means the last value. */
  remember(config: BrowserSessionConfig): void {
    const given = Object.entries(config).filter(([, value]) => value !== undefined);
    this.config = { ...this.config, ...Object.fromEntries(given) };
  }

  /** Tells the model something with the answer to the running action. */
  note(text: string): void {
    if (!this.notes.includes(text)) this.notes.push(text);
  }

  takeNotes(): string[] {
    return this.notes.splice(0);
  }

  /** For the diagnostic log. Callers keep secrets out of it. */
  log(msg: string, data?: Record<string, unknown>, level: LogLevel = 'info'): void {
    this.host.sink.emit({
      kind: 'log',
      ts: Date.now(),
      sessionId: this.id,
      level,
      source: 'browser',
      msg,
      data,
    });
  }
}
