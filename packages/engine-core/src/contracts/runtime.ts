// What an agent runtime is built from, what it announces, and where a subclass shapes it.
import type {
  ChatMessage,
  ChatSession,
  ChildInfo,
  PlanStepType,
  TestPlanRecord,
  TestPlanV2Run,
  TraceEntry,
} from '@zorvanta/shared-types';
import type { LanguageModel, ToolChoice, ToolSet } from '../llm/modelClient.ts';
import type { IComputerUseService } from './browserService.ts';
import type { GetExtensionManifest, IAttachmentStorageService, ISampleFilesService } from './files.ts';
import type { SessionEndKind, TerminationReason } from './guards.ts';
import type { ToolCallContext } from './loop.ts';
import type { IDeviceManagementService, IMobileMcpService, Rectangle } from './mobileService.ts';
import type {
  ActionMarker,
  ChatRepo,
  CreateVideoRecorder,
  EmailPolicyResolver,
  ErrorReporter,
  IAuthorship,
  IAuthService,
  IEmailService,
  IImageStorageService,
  ILlmAccessService,
  INotificationService,
  IScreencastService,
  ISecretsService,
  ISupervisorService,
  IssuesRepo,
  MemoryRepo,
  UploadVideo,
  VideoRecorder,
} from './services.ts';
import type { DiagnosticSink, KeySource } from './sink.ts';

/** What every runtime is built from. A missing service switches off what needs it. */
export interface BaseDeps {
  sink: DiagnosticSink;
  chatRepo: ChatRepo;
  model: LanguageModel;
  /** A function is asked on every use, since the key may be resolved after the runtime was built. */
  keySource?: KeySource | (() => KeySource);
  llmProvider?: string;
  /** The runtime is a child of a Coordinator, which supervises it in place of the periodic supervisor. */
  spawnedByCoordinator?: boolean;
  /** Asked while the agent works: what the user has written to others since. */
  takeLaterWords?: () => string | undefined;
  /** Before each action: the user may just have written that it must not happen. Throws when the work is over for that. */
  untilHeard?: () => PromiseLike<unknown>;
  computerUseService?: IComputerUseService;
  /** Mobile sessions need the browser service too. */
  mobileMcpService?: IMobileMcpService;
  deviceManagementService?: IDeviceManagementService;
  screencastService?: IScreencastService;
  /** This and the upload are for hosts without a window: ours records its videos from the events. */
  createVideoRecorder?: CreateVideoRecorder;
  uploadVideo?: UploadVideo;
  /** Asks the session's model unless another one is given. */
  supervisorService?: ISupervisorService;
  emailService?: IEmailService;
  emailPolicyResolver?: EmailPolicyResolver;
  imageStorageService?: IImageStorageService;
  secretsService?: ISecretsService;
  /** Without it, nobody but the user writes in the projects. */
  authorship?: IAuthorship;
}

/** What the agents that test an app themselves are given besides. */
export interface TesterDeps extends BaseDeps {
  authService: IAuthService;
  memoryRepo: MemoryRepo;
  issuesRepo: IssuesRepo;
  /** Without it a model key is taken to exist. */
  llmAccessService?: ILlmAccessService;
  notificationService?: INotificationService;
  /** Without it the user's attachments cannot reach the agent. */
  attachmentStorageService?: IAttachmentStorageService;
  sampleFilesService?: ISampleFilesService;
  getExtensionManifest?: GetExtensionManifest;
  errorReporter?: ErrorReporter;
  /** Go with the diagnostics of every session start. */
  sessionMetaExtras?: Record<string, unknown>;
}

/** Why a turn is stopped from outside; a stop by the system itself names none. */
export type StopReason =
  | 'user_stopped'
  /** The user wrote again while the Coordinator was working. */
  | 'user_followup'
  /** A parent stops a failing child. */
  | 'error';

// ---- Events ----

interface SessionEvent {
  sessionId: string;
}

/** Set when a Coordinator announces a child's event again under its own session id. */
interface ChildEvent extends SessionEvent {
  childAgent?: ChildInfo;
  traceId?: string;
}

export type SessionStatusEvent = SessionEvent &
  ({ status: 'running' } | { status: 'idle'; terminationReason: TerminationReason; endKind: SessionEndKind });

export interface MessageAddedEvent extends ChildEvent {
  message: ChatMessage;
  screenshotBase64?: string;
  durationMs?: number;
  tokenCount?: number;
}

export interface ActionProgress {
  actionName: string;
  /** What the action is for, in words for the user. */
  intent: string;
  status: 'started' | 'draining' | 'completed' | 'error';
  stepIndex: number;
  planStepIndex?: number;
  /** While draining: the wait for the page's outstanding writes, and how many there were. */
  waitedMs?: number;
  pendingCount?: number;
  error?: string;
  errorClass?: string;
}

export type StartupPhase =
  | 'context_loaded'
  | 'initial_state_ready'
  | 'first_llm_completed'
  | 'first_browser_tool_dispatched'
  | 'first_browser_tool_completed';

/** When a turn reached a phase of its start, with details of the phase. */
export interface StartupMilestone extends ChildEvent {
  ts: number;
  phase: StartupPhase;
  /** Class name of the runtime. */
  source: string;
  [detail: string]: unknown;
}

export interface ScreencastStoppedEvent extends ChildEvent {
  turnId: string;
  actionMarkers: ActionMarker[];
  /** Comes with a second event, once the video is stored. */
  videoUrl?: string;
}

/** What the Runner announces about its runs. */
export interface RunnerRuntimeEvents {
  'run:started': ChildEvent & { runId: string; startedAt: number };
  /** May come more than once for a run; the last one carries the final record. */
  'run:completed': ChildEvent & { run: TestPlanV2Run; runMemory: Record<string, string> };
  'message:added': MessageAddedEvent;
  /** `error` is written for the user. */
  'session:error': SessionEvent & { error: string };
  'auth:required': SessionEvent & { action: 'start_run' | 'send_message' };
  'session:coverage-requested': SessionEvent & { projectId: string };
}

/** Everything a runtime may announce. The Runner's events are among them: a Coordinator passes them on. */
export interface AgentSessionEvents extends RunnerRuntimeEvents {
  'session:status-changed': SessionStatusEvent;
  'session:stopped': SessionEvent;
  /** An Explorer's turn ended blocked. */
  'session:blocked': SessionEvent;
  /** A Coordinator stops its turn for a new message of the user. */
  'session:interrupt-requested': SessionEvent & { reason: 'user-followup' };
  'context:updated': SessionEvent & { tokenCount: number };
  'test_plan:saved': SessionEvent & { projectId: string; plan: TestPlanRecord };
  'action:progress': ChildEvent & { action: ActionProgress };
  'benchmark:milestone': StartupMilestone;
  'screencast:started': ChildEvent;
  /** `data` is the picture as base64. */
  'screencast:frame': ChildEvent & { data: string; timestamp: number };
  'screencast:stopped': ScreencastStoppedEvent;
  /** Position on the 0-1000 scale. */
  'tap:indicator': SessionEvent & { normX: number; normY: number };
  /** A mobile action needs the device to itself. */
  'screencast:pause-polling': SessionEvent;
  /** Boxes are for what no picture may show, as shares of the screen's sides. */
  'screencast:resume-polling': SessionEvent & { boxes: readonly Rectangle[] };
}

/** The recording of one turn, from set-up to tear-down. */
export interface ScreencastState {
  /** Whose browser it shows: in a batch, each plan has a session of its own. */
  sessionId: string;
  /** Null when no screencast was started. */
  unsubscribe: (() => void) | null;
  actionProgressHandler: (event: AgentSessionEvents['action:progress']) => void;
  tapIndicatorHandler: (event: AgentSessionEvents['tap:indicator']) => void;
  pausePollingHandler: () => void;
  resumePollingHandler: (event: AgentSessionEvents['screencast:resume-polling']) => void;
  actionMarkers: ActionMarker[];
  /** Milliseconds; the markers count from here. */
  screencastStartTime: number;
  projectId?: string;
  frameCounter: { count: number };
  videoRecorder?: VideoRecorder;
}

// ---- Services of the runtime ----

export interface ContextSummaryOptions {
  /** Name under which the summary is logged. */
  source: string;
  /** 0 when a turn starts. */
  iteration: number;
  /** The session's last count when absent. */
  tokenCount?: number;
  /** The model has just refused the conversation as too long, whatever the count says. */
  isRefused?: boolean;
}

/** The plan step that a model call is counted for; empty outside a plan. */
export interface PlanStepAttribution {
  planStepIndex?: number;
  planStepType?: PlanStepType;
}

/** Asks the session's model about one document. `data` is base64. */
export type SourceDocumentLlm = (
  prompt: string,
  file: { data: string; mediaType: string },
) => Promise<string>;

/** What a model reads that has answered nothing in the middle of its work. */
export interface SilenceNudge {
  text: string;
  showsApp: boolean;
}

// ---- Hooks ----

/**
 * Where a subclass shapes the shared loop. A hook's comment tells first what the base does or answers, then who
 * overrides it. Modules of the runtime call hooks through the runtime alone, or an override would be missed.
 */
export interface RuntimeHooks {
  /** The session's model. Coordinator: its own orchestration model, when given one. */
  readonly model: LanguageModel;
  /** A flag, one for chats and one for the rest: may a judge look at the screen before a loop block is final? */
  loopVisionEscalationActive(): boolean;
  /** "auto". Runner and Explorer: force a tool that must come next. */
  toolChoiceForTurn(tools: ToolSet): ToolChoice;
  /** Ends the turn at once and resolves when its clean-up is done. Coordinator: stops its children first. */
  stop(reason?: StopReason): Promise<void>;
  /** Settles the turn; every entry point calls it last. Coordinator: logs the transition. */
  endRun(): void;
  /** Nothing. Explorer and Coordinator: close the turn's usage record. Not awaited, so failures are theirs to log. */
  finalizeChatTurn(turnId: string, terminationReason: TerminationReason): Promise<void>;
  /** Nothing. Explorer and Runner: take back the credentials seeded into the browser session. */
  onEndRun(): void;
  /** None. Runner: the run in progress, stamped on every message it stores. */
  activeRunIdForMessages(): string | undefined;
  /** Writes the trace into the session record. Coordinator: never fails. */
  persistConversationTrace(session: ChatSession, trace: TraceEntry[]): Promise<void>;
  /** None. Runner: the active plan step, from 1. */
  currentPlanStepIndex(): number | undefined;
  /** Nothing. Runner: counts what really reaches the browser. Phones do not come by here. */
  onBrowserActionDispatched(toolName: string): void;
  /** None. Runner: of that step. */
  currentPlanStepType(): PlanStepType | undefined;
  /** None. Runner: of that step. */
  currentPlanStepText(): string | undefined;
  /** Nothing. Explorer and Runner: remember the failure for the turn's outcome. */
  onBrowserActionError(actionName: string, errorMessage: string): void;
  /** False. Explorer, outside discovery runs: a screen must be noted down before it is left. */
  isObservationCheckpointEnabled(context: ToolCallContext): boolean;
  /** Nothing. Runner: takes in a waiting user message. Coordinator: takes in its children's results. */
  onIterationStart(trace: TraceEntry[], session: ChatSession, iteration: number): Promise<void>;
  /** Nothing. Explorer: removes old attachments. The trace is stored already. */
  onIterationEnd(trace: TraceEntry[]): void;
  /** The fallback. Runner: the plan with its current step. */
  getSupervisorTaskDescription(fallback: string): string;
  /** False. Coordinator: a background child is running, so an answer does not end the loop. */
  hasBackgroundWork(): boolean;
  /** Resolves at once. Coordinator: with the next child's result. */
  waitForBackgroundWork(): Promise<void>;
  /** False. Coordinator: a child's end has left the next word to the user, so the loop is over. */
  isWaitingForUser(): boolean;
  /** With the app as it looks now. Coordinator: without, since it has no browser. */
  nudgeAfterSilence(): SilenceNudge;
  /** Tells the user about the step limit. Runner: ends the run as blocked. */
  onLoopExhausted(session: ChatSession, maxIterations: number): Promise<void>;
  /** Nothing. Coordinator: counts the loop blocks of its session. */
  onLoopForceBlock(session: ChatSession, message: string, iteration: number): void;
  /** Nothing. Explorer: may file an issue, at most one a step. */
  recordLoopBlockIssue(session: ChatSession, message: string, stepIndex: number): Promise<void>;
}
