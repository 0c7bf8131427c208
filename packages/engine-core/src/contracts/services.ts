// What the hosting application gives its agents besides browser, phone, model and files. An operation throws when its
// store or service fails, unless it says otherwise. An absent optional member is a thing the host does not offer.
import type {
  AppMap,
  ChatMessage,
  ChatSession,
  IssueRecord,
  IssueStatus,
  JournalEntry,
  JudgedRun,
  LabelRecord,
  ProjectMemoryItem,
  ProjectRecord,
  TestingEmailPolicy,
  TestPlanRecord,
  TestPlanV2Run,
} from '@zorvanta/shared-types';
import type { ScreencastFrame } from './browserService.ts';
import type { LoopBreakerDifferential, LoopBreakerOutcome, SupervisorVerdict } from './guards.ts';
import type { SupervisorActionEntry } from './loop.ts';
import type { MeteringContext } from './metering.ts';
import type { Rectangle } from './mobileService.ts';

// ---- Stored records

export interface ChatRepo {
  getSession(id: string): Promise<ChatSession | null>;
  upsertSession(session: ChatSession): Promise<void>;
  /** Merges the fields in and stamps `updatedAt`. Does nothing when the session is gone. */
  updateSessionFields(id: string, fields: Partial<ChatSession>): Promise<void>;
  /** Replaces a message with the same id. Remote hosts store the screenshot along with it. */
  addMessage(message: ChatMessage, options?: { screenshotBase64?: string }): Promise<void>;
  /**
   * Oldest first; whoever reads no page outlines leaves them out, since they are most of a chat. `newest`: only the end
   * of the chat, that many messages.
   */
  listMessages(
    sessionId: string,
    options?: { withOutlines?: boolean; newest?: number },
  ): Promise<ChatMessage[]>;
}

export interface MemoryRepo {
  /** Empty when the store cannot be read. */
  list(projectId: string): Promise<ProjectMemoryItem[]>;
  upsert(item: ProjectMemoryItem): Promise<void>;
  /** An item with the same text, blanks around it aside, is renewed instead of doubled. */
  upsertUnique(
    projectId: string,
    text: string,
    source: ProjectMemoryItem['source'],
  ): Promise<ProjectMemoryItem>;
  delete(id: string): Promise<void>;
  /** Stores a fact with the proof that a run gave for it. Without this member agents save no verified facts. */
  upsertVerified?(item: ProjectMemoryItem, proof: VerifiedMemoryProof): Promise<void>;
}

export interface VerifiedMemoryProof {
  runId: string;
  sessionId: string;
  gateEvidence: Record<string, unknown>;
}

export interface IssuesRepo {
  /** Empty when the store cannot be read; with `mustBeRead` it fails then. */
  list(
    projectId: string,
    options?: { status?: IssueStatus | IssueStatus[]; mustBeRead?: boolean },
  ): Promise<IssueRecord[]>;
  upsert(issue: IssueRecord): Promise<void>;
  /** Changes an issue as it is stored at this moment: the user may be deciding on it. Null when it is gone. */
  change?(id: string, edit: (stored: IssueRecord) => IssueRecord): Promise<IssueRecord | null>;
}

export interface AppMapRepo {
  get(projectId: string): Promise<AppMap | null>;
  save(projectId: string, map: AppMap): Promise<void>;
}

export interface JournalRepo {
  /** Replaces an entry with the same id. */
  append(projectId: string, entry: JournalEntry): Promise<void>;
  /** Newest first, 20 unless told otherwise. Empty when the store cannot be read. */
  list(projectId: string, limit?: number): Promise<JournalEntry[]>;
  /** Newest first. */
  listForSession?(projectId: string, sessionId: string, limit: number): Promise<JournalEntry[]>;
}

export interface ProjectsRepo {
  get(projectId: string): Promise<ProjectRecord | null | undefined>;
  /** Throws when the project does not exist. */
  updateDefaultUrl?(projectId: string, url: string): Promise<void>;
}

export interface TestPlanRepo {
  /** Empty when the store cannot be read. */
  list?(projectId: string): Promise<TestPlanRecord[]>;
  /** All of the project: plans have only their ids. */
  listLabels?(projectId: string): Promise<Pick<LabelRecord, 'id' | 'name'>[]>;
  get?(id: string): Promise<TestPlanRecord | null | undefined>;
  upsert(plan: TestPlanRecord): Promise<void>;
  /** Changes a plan as it is stored at this moment. Null when it is gone. */
  change(id: string, edit: (stored: TestPlanRecord) => TestPlanRecord): Promise<TestPlanRecord | null>;
}

export interface TestPlanRunRepo {
  /** `requireFresh` refuses an id that was used before, where the store can tell. */
  upsert(run: TestPlanV2Run, options?: { requireFresh?: boolean }): Promise<void>;
  get?(id: string): Promise<TestPlanV2Run | null | undefined>;
  /** Newest first; all unless told otherwise. */
  list?(testPlanId: string, limit?: number): Promise<TestPlanV2Run[]>;
}

/** Who has written what a project's records say. */
export interface IAuthorship {
  /** Whether others write in the project as well. */
  isShared(projectId: string): Promise<boolean>;
  /** The project's address, unless somebody else has put it there since the user stored accounts for it. */
  ownAddress(projectId: string): Promise<string | undefined>;
  /** Whether stored accounts are for this app, which somebody else may have named. Absent where there are no phones. */
  isOwnPhoneApp?(projectId: string, identifier: string): Promise<boolean>;
  /** Those of the texts that the user has written in the project's records by hand, or has allowed agents to write there. */
  writtenAmong(projectId: string, texts: readonly string[]): Promise<string[]>;
  noteWritten(projectId: string, texts: readonly string[]): Promise<void>;
}

// ---- Pictures and video

export interface IImageStorageService {
  /** Answers with the picture's remote address where there is one. */
  // biome-ignore lint/suspicious/noConfusingVoidType: a store on this machine answers nothing.
  save(image: StoredImageRef & { base64: string }): Promise<{ url?: string } | void>;
  /** Base64, or none. */
  get?(image: StoredImageRef): Promise<string | null | undefined>;
}

/** A picture belongs to a chat message or to an issue. */
export type StoredImageRef =
  | { type: 'message'; projectId: string; sessionId: string; messageId: string }
  | { type: 'issue'; projectId: string; issueId: string };

/** The live picture of a session's browser or phone. */
export interface IScreencastService {
  /** Returns a function that removes the callback. */
  onFrame(sessionId: string, callback: (frame: ScreencastFrame) => void): () => void;
  startScreencast(sessionId: string, signal?: AbortSignal): Promise<void>;
  /** Drops the session's callbacks too. */
  stopScreencast(sessionId: string): Promise<void>;
  stopDeviceRecording?(sessionId: string): Promise<unknown>;
  setActionMarkers?(markers: ActionMarker[]): void;
  /** 0 to 1000 in both axes. */
  showTapIndicator?(normX: number, normY: number): void;
  /** A phone is asked for each picture, which would get in the way of some actions. */
  pausePolling?(): void;
  /** With boxes over what no picture may show, as shares of the screen's sides. */
  resumePolling?(boxes: readonly Rectangle[]): void;
}

/** Where in a recording an action began. */
export interface ActionMarker {
  /** Milliseconds since the recording was set up. */
  timestamp: number;
  actionName: string;
  /** For people: what the action was for. */
  label: string;
  /** Counted from 1; only while a plan runs. */
  planStepIndex?: number;
}

/** Makes a video file from one turn's frames. */
export interface VideoRecorder {
  start(sessionId: string): void;
  addFrame(data: string, timestamp: number): void;
  /** Nothing when no file came about. */
  stop(): Promise<{ filePath: string; sizeBytes: number } | null | undefined>;
  /** Removes the file. */
  cleanup(): void;
  /** True when this machine cannot encode. */
  isUnavailable?(): boolean;
  getLastError?(): string | null | undefined;
}

export type CreateVideoRecorder = () => VideoRecorder;

/** Gives the stored video's address, or nothing when it was not stored. */
export type UploadVideo = (filePath: string, key: string) => Promise<string | null | undefined>;

// ---- Accounts, keys and mail

export interface ISecretsService {
  /** Without secrets. */
  listProjectCredentials?(projectId: string): Promise<CredentialSummary[]>;
  getProjectCredentialsWithSecrets?(projectId: string): Promise<(CredentialSummary & { secret: string })[]>;
  /** Throws when the project has no credential of that name. */
  getProjectCredentialSecret?(projectId: string, name: string): Promise<string>;
  /** Those that stand in a text of the user. */
  findProjectSecrets?(projectId: string, text: string): Promise<{ name: string; secret: string }[]>;
  /** Does nothing when an argument is empty. The secret that stands there is kept as `replacedAs`, if that is given. */
  upsertProjectCredential?(
    projectId: string,
    name: string,
    secret: string,
    replacedAs?: string,
  ): Promise<void>;
  /** Only the agents' browser gets to know it. */
  setSiteSignIn?(projectId: string, signIn: ServerSignIn): Promise<void>;
  hasGeminiKey?(): Promise<boolean>;
}

/** What a server asks for before it shows any page. */
export interface ServerSignIn {
  origin: string;
  username: string;
  password: string;
}

/** A project's test account, as a model may see it. */
export interface CredentialSummary {
  name: string;
  login?: string;
}

export interface IAuthService {
  /** False when this installation works without signing in. */
  isAuthRequired(): boolean;
  /** Renews the sign-in when it is due. True when the agent may work. */
  ensureAuthenticated(): Promise<boolean>;
}

export interface ILlmAccessService {
  /** Whether model calls can be paid for by any key. */
  hasApiKey(): Promise<boolean>;
}

export interface IEmailService {
  /** Empty when the inbox is. */
  fetchRecentEmails(address: string): Promise<InboxEmail[]>;
}

/** The model reads the whole record, whatever else the inbox tells. */
export interface InboxEmail {
  subject?: string;
  text?: string;
  html?: string;
  links?: string[];
  [field: string]: unknown;
}

/** The address that a session's agents may sign up with; null when there is no inbox. */
export type EmailPolicyResolver = (sessionId: string) => Promise<TestingEmailPolicy | null>;

// ---- Word to the outside

export interface INotificationService {
  showAgentTurnComplete(sessionId: string, projectName: string, projectId?: string): void;
  showAgentBlocked(sessionId: string, projectName: string, projectId?: string): void;
  showTestRunComplete(
    sessionId: string,
    planTitle: string,
    run: JudgedRun,
    link?: { projectId: string; testPlanId: string },
  ): void;
}

export interface ErrorReporter {
  captureException?(error: unknown, context?: { tags?: Record<string, string> }): void;
}

// ---- The judge of an agent at work

/** Reads what an agent did last. Neither operation ever fails. */
export interface ISupervisorService {
  /** A failed evaluation counts as "continue". Screenshots are base64. */
  evaluate(
    actionLog: readonly SupervisorActionEntry[],
    taskDescription: string,
    screenshot?: string,
    hints?: string,
    meter?: MeteringContext,
  ): Promise<SupervisorVerdict>;
  /** A failed consult keeps the stop. */
  evaluateLoopBreaker(
    actionLog: readonly SupervisorActionEntry[],
    taskDescription: string,
    screenshot?: string,
    hints?: string,
    timeoutMs?: number,
    differential?: LoopBreakerDifferential,
    meter?: MeteringContext,
  ): Promise<LoopBreakerOutcome>;
}
