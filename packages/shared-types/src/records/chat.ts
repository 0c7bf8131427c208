import type { SessionConfig } from './sessionConfig.ts';
import type { TraceEntry } from './trace.ts';
import type { TurnIntent } from './turnIntent.ts';

/** The child agent that a chat message is about. */
export interface ChildInfo {
  /** `child-<n>`, counted per chat. */
  id: string;
  label: string;
  type: 'explorer' | 'runner';
}

/** What a user message remembers of an attached file; the file itself has an `AttachmentMeta`. */
export interface ChatAttachment {
  id: string;
  originalName: string;
  mimeType: string;
  sizeBytes: number;
}

/** The secret itself stands in the message alone. */
export interface TypedPassword {
  start: number;
  length: number;
  login?: string;
  /** Under which the project keeps it. */
  account?: string;
  /** The app is to refuse it. */
  isWrong?: boolean;
}

/** `incremental` holds only what changed since the last full outline. */
export type SnapshotKind = 'full' | 'incremental';

export const MESSAGE_ROLES = ['user', 'model', 'system'] as const;

/** One message of a chat; a tool step is a message with an `actionName`. */
export interface ChatMessage {
  /** Unique within its session; also names the stored screenshot. */
  id: string;
  sessionId: string;
  role: (typeof MESSAGE_ROLES)[number];
  text?: string;
  /** Milliseconds. */
  timestamp: number;
  actionName?: string;
  /** Arguments of the step and, for cards, what the user did with them. Secrets are never in here. */
  actionArgs?: Record<string, unknown>;
  stepIndex?: number;
  attachments?: ChatAttachment[];
  /** In a message of the user that somebody has understood: where its passwords stand, and whose they are. */
  passwords?: TypedPassword[];
  /** Address of the page after the step. */
  url?: string;
  hasScreenshot?: boolean;
  /** Where the web service keeps it. Only on the copies that come with a run. */
  screenshotUrl?: string;
  /** Outline of the page after the step. */
  a11ySnapshotText?: string;
  a11ySnapshotKind?: SnapshotKind;
  /** Agent turn or plan run that wrote the message. */
  runId?: string;
  /** Set on messages that a child agent sent. */
  childAgent?: ChildInfo;
  traceId?: string;
}

/** The action of a message that tells how a turn ended. */
export const TURN_ENDED = 'turn_ended';

/** Its `endKind`, if the turn ended with the page that it ran in. No agent announces this one. */
export const CUT_OFF = 'cut_off';

export type ChatSessionKind = 'assistant_v2' | 'main' | 'self_test' | 'test_case_chat' | 'test_run';
export type ChatSessionStatus = 'idle' | 'running' | 'error';

/** What a chat waits for the user to repair before it goes on. */
export type SessionPauseState =
  | {
      reason: 'awaiting_url_correction';
      host?: string;
      raw: string;
      originalUserText?: string;
      pausedAt: number;
    }
  | { reason: 'awaiting_device_setup'; raw: string; originalUserText?: string; pausedAt: number };

/** How the chat's first turn starts. Writers merge their fields in and keep the others. */
export interface ChatRoutingContext {
  bootstrapSource?: 'welcome_url_form';
  bootstrapStartedAt?: number;
  bootstrapCompletedAt?: number;
  routingMode?: 'mapper_then_coordinator' | 'specific_task_via_coordinator';
}

/** A chat with the lead agent, or the session of one plan run. */
export interface ChatSession {
  id: string;
  projectId: string;
  title: string;
  /** Absent on a session that was created and not yet given its purpose. */
  kind?: ChatSessionKind;
  createdAt: number;
  updatedAt: number;
  isArchived: boolean;
  status: ChatSessionStatus;
  config: SessionConfig;
  /** Absent on the session of a child agent, which starts a conversation of its own. */
  conversationTrace?: TraceEntry[];
  /** Summary that stands for the part of the conversation no longer in the trace. */
  contextSummary?: string;
  /** Newest chat message that the summary covers. */
  summarizedUpToMessageId?: string;
  lastTokenCount?: number;
  activeRunId?: string | null;
  /** The plan that a `test_case_chat` belongs to. */
  testPlanId?: string;
  pauseState?: SessionPauseState;
  /** What no card has shown yet, and the wait for the user; written and read by the lead agent only. */
  unfinishedWork?: unknown;
  routingContext?: ChatRoutingContext;
  turnIntent?: TurnIntent;
  /** Remote engine session behind the chat, where there is one. */
  engineSessionId?: string;
  /** Signs of what that session knows of the project. */
  toldToEngine?: string[];
  credentialLeaseId?: string;
}

/** A run started from a chat, as the local database lists it. */
export interface ChatRun {
  id: string;
  projectId: string;
  sessionId: string;
  mode: string;
  status: string;
  title: string;
  createdAt: number;
  updatedAt: number;
  plan?: unknown;
  testPlanId?: string;
}
