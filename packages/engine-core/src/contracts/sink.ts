// Where agents report what they do. Analytics and debugging read it; no agent ever does.
import type { ChatMessage, VerbatimInputSource } from '@zorvanta/shared-types';
import type { SessionEndKind, SupervisorVerdict, TaskUnitProgress } from './guards.ts';

export interface DiagnosticSink {
  /** Returns at once and never throws: delivery is the sink's own business. Secrets must be gone by now. */
  emit(event: SinkEvent): void;
  /** Resolves when everything buffered has been handed on. */
  flush(): Promise<void>;
  destroy(): void;
}

export type SinkEvent =
  | ToolCallSinkEvent
  | AccessBlockedSinkEvent
  | MessageSinkEvent
  | LogSinkEvent
  | LlmUsageSinkEvent
  | AgentLifecycleSinkEvent
  | SupervisorVerdictSinkEvent
  | SessionStartSinkEvent
  | SessionEndSinkEvent
  | UserActionSinkEvent
  | SnapshotStripSinkEvent;

interface SinkEventBase {
  /** Milliseconds since the epoch: when emitted, or the chat message's own time where one is reported. */
  ts: number;
  sessionId: string;
}

export interface ToolCallSinkEvent extends SinkEventBase {
  kind: 'tool_call';
  /** The child agent that made the call; for a spawn, the child it made. */
  childId?: string;
  toolName: string;
  /** Redacted. */
  args: Record<string, unknown>;
  result: ToolCallSinkResult;
  /** The step in its chat, to which the picture belongs. */
  messageId?: string;
  screenshotBase64?: string;
  url?: string;
  stepIndex?: number;
  durationMs?: number;
  tokenCount?: number;
}

export interface ToolCallSinkResult {
  /** "success" when the step carries none. */
  status: string;
  error?: string;
  errorClass?: string;
  url?: string;
  verbatimInputSource?: VerbatimInputSource;
  runJsResultStatus?: string;
  runJsResult?: unknown;
  runJsResultNote?: string;
}

/** A turn that ended because the site lets no test in. */
export interface AccessBlockedSinkEvent extends SinkEventBase {
  kind: 'tool_call';
  tool: 'exploration_blocked';
  args: {
    /** "cloudflare_challenge", "credentials_rejected", "captcha_gated" or a child agent's own reason. */
    reason: string;
    host?: string;
    signals?: string[];
    evidence?: string;
    provider?: string;
    obstacle?: string;
  };
}

export interface MessageSinkEvent extends SinkEventBase {
  kind: 'message';
  childId?: string;
  role: ChatMessage['role'];
  text: string;
  url?: string;
}

export type LogLevel = 'info' | 'warn' | 'error';

/** Either a component's message with its data, or one line of text. */
export type LogSinkEvent = SinkEventBase & { kind: 'log'; level: LogLevel } & (
    | { source: string; msg: string; data?: unknown }
    | { message: string }
  );

/** Whose key pays for a model call: the user's own ("byok") or one that comes with the product. */
export type KeySource = 'managed' | 'byok';

export interface LlmUsageSinkEvent extends SinkEventBase {
  kind: 'llm_usage';
  /** Absent outside a turn or run. */
  runId?: string;
  /** One "agent_step" for each iteration of an agent's loop; every other model call is "auxiliary". */
  callKind: 'agent_step' | 'auxiliary';
  keySource: KeySource;
  llmProvider?: string;
  model: string;
  promptTokens: number;
  completionTokens: number;
  /** Part of `promptTokens`. */
  cachedInputTokens: number;
  totalTokens: number;
  durationMs?: number;
  finishReason?: string;

  // Agent steps only:
  planStepIndex?: number;
  planStepType?: string;
  billedUnits?: number;
  tokenCount?: number;
  /** Entries of the conversation before the answer. */
  messageCount?: number;
  systemPromptHash?: string;
  /** Results of the previous iteration, which this call answered to. */
  lastToolResults?: { toolName: string; status: string }[];
  chosenActions?: { toolName: string; intent?: string }[];
  /** Beginning of the answer's text. */
  textResponse?: string;
}

export type AgentLifecycleEventName =
  | 'context_summarized'
  | 'empty_response'
  | 'steering_veto'
  | 'loop_warning'
  | 'loop_block'
  | 'progress_milestone'
  | 'run_js_loop_salvage'
  | 'run_backstop'
  | 'supervisor_verdict_stale'
  | 'propose_update_rejected'
  | 'generic_target_skipped'
  | 'session_loop_block_cap';

export interface AgentLifecycleSinkEvent extends SinkEventBase {
  kind: 'agent_lifecycle';
  event: AgentLifecycleEventName;
  /** 0 outside the loop. */
  iteration: number;
  details?: string | Record<string, unknown>;
}

export interface SupervisorVerdictSinkEvent extends SinkEventBase {
  kind: 'supervisor_verdict';
  verdict: SupervisorVerdict['action'];
  message?: string;
  iteration: number;
  actionLogSize: number;
  /** Progress that the judge read off the screen; only when it was asked about a loop. */
  progress?: TaskUnitProgress | null;
  /** Set when the judge had granted an extension before and had to name progress since. */
  differential?: {
    grantIndex: number;
    priorDone: number | null;
    done: number | null;
    delta: number | null;
    deltaPresent: boolean;
  };
}

export interface SessionStartSinkEvent extends SinkEventBase {
  kind: 'session_start';
  sessionMeta: SessionStartMeta;
}

/** What is tested and how. A field that the session lacks is absent. */
export interface SessionMeta {
  projectId?: string;
  sessionKind?: string;
  title?: string;
  model?: string;
  layoutPreset?: string;
  screenWidth?: number;
  screenHeight?: number;
  testCoverage: 'full' | 'happy_path';
  targetPlatform: string;
  initialUrl?: string;
  testPlanId?: string;
  agentMode?: string;
  deviceMode?: string;
  appIdentifier?: string;
  snapshotOnly?: boolean;
  headless?: boolean;
  /** Absent, never false, without an extension. */
  hasExtension?: true;
  maxIterations?: number;
  /** What the hosting process adds, such as the platform it runs on. */
  [extra: string]: unknown;
}

export interface SessionStartMeta extends SessionMeta {
  keySource: KeySource;
  llmProvider?: string;
  /** Texts. */
  memoryItems: string[];
  /** Names only. */
  credentialNames: string[];
}

export interface SessionEndSinkEvent extends SinkEventBase {
  kind: 'session_end';
  status: 'completed' | 'error' | 'cancelled';
  endKind: SessionEndKind;
}

export interface UserActionSinkEvent extends SinkEventBase {
  kind: 'user_action';
  /** For example "run_test_plan". */
  action: string;
  targetId?: string;
  metadata?: Record<string, unknown>;
}

/** How far the page outlines of a conversation were cut down in one pass; lengths in characters. */
export interface SnapshotStripSinkEvent extends SinkEventBase {
  kind: 'pageSnapshot.structuralStrip';
  originalLen: number;
  finalLen: number;
  droppedNodeCount: number;
  foldedRunCount: number;
  /** An outline was so long that whole parts of it had to go. */
  capHit: boolean;
}
