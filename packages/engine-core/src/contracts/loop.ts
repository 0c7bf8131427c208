// One run of the agent loop: what it is given, what a tool call brings back, and what the loop remembers of it.
import type {
  ChatMessage,
  ChatSession,
  IssueEvidenceAction,
  SessionConfig,
  TracePart,
  VerbatimInputSource,
} from '@zorvanta/shared-types';
import type {
  BrowserSessionConfig,
  ClickTarget,
  DrainResult,
  EnvState,
  PageChange,
  PageEvents,
} from './browserService.ts';

/** What decides which tools the model is offered. */
export interface ToolSetRequest {
  isMobile: boolean;
  /** The model works from page outlines and gets no screenshots. */
  snapshotOnly: boolean;
  devicePlatform?: string;
}

export interface RunLoopOptions extends ToolSetRequest {
  session: ChatSession;
  maxIterations: number;
  /** The turn's objective, as the judges read it. */
  taskDescription?: string;
  supervisorHints?: string;
  preserveAllPageSnapshots?: boolean;
  /** What a loop warning about a repeated script does; "warn_response" unless given. */
  runJsLoopRecoveryPolicy?: RunJsLoopRecoveryPolicy;
}

/** "partial_sitemap_salvage" ends the loop with what the page shows instead of warning the model. */
export type RunJsLoopRecoveryPolicy = 'warn_response' | 'partial_sitemap_salvage';

/** Who ended a loop blocked. */
export type LoopBlockKind = 'backstop' | 'loop' | 'agent' | 'supervisor';

export interface RunLoopResult {
  /** The user has seen a final outcome: an answer, a stop message or a finished tool result. */
  reported: boolean;
  blocked: boolean;
  blockedReason?: string;
  blockKind?: LoopBlockKind;
  /** 0 when no iteration began. */
  lastIteration: number;
}

export interface ToolCall {
  name: string;
  args: Record<string, unknown>;
  /** The model's id of the call; absent on calls that a runtime makes by itself. */
  toolCallId?: string;
}

export interface ToolCallContext extends ToolSetRequest {
  /** From 1. */
  iteration: number;
  sessionId: string;
  session: ChatSession;
  /** Position in the model's answer, from 0. */
  callIndex: number;
  /** All calls of the answer. */
  calls: readonly ToolCall[];
  /** Positions of calls that need no screenshot because another call follows at once. */
  skipScreenshotSet: ReadonlySet<number>;
  /** The latest screenshot that any earlier call of this loop returned. */
  lastScreenshotBase64?: string;
  /** Calls of this loop so far, this one included. */
  stepIndex: number;
  /** Fixed for the loop, so that tokens keep their value throughout. */
  turnTimestamp: number;
}

/** What the model reads of a tool call. The loop and its guards read the named members. */
export interface ToolResponse {
  status?: string;
  error?: string;
  errorClass?: string;
  url?: string;
  /** The page as text. Old conversations have it under this name, too. */
  pageSnapshot?: string;
  /** The page did not keep the value that was typed. */
  valueMismatch?: boolean;
  clickTarget?: ClickTarget;
  events?: PageEvents;
  /** Why the agent says it cannot go on. */
  obstacle?: string;
  verbatimInputSource?: VerbatimInputSource;
  [member: string]: unknown;
}

/** What carrying out an action on the app brings. */
export interface ActionExecution {
  /** The app as the action has left it, for the engine itself. Screenshot and URL are empty after a failure. */
  observation: EnvState;
  /** The same in the form in which the model reads it. */
  response: ToolResponse;
  /** Stored and shown as the step's chat message. Absent when a mobile action failed. */
  message?: ChatMessage;
  /** Absent when the action waited for no writes. */
  drainResult?: DrainResult;
  /** What a check really looked for, its tokens filled in and nothing hidden. For comparisons, never to be stored. */
  awaitedText?: string;
}

/** Calls that have reached the app bring all that their action brought. */
export interface ToolCallResult extends Partial<ActionExecution> {
  response: ToolResponse;
  /** More for the model to see, such as the screenshot. */
  parts?: TracePart[];
  /** Ends the loop after this call. */
  done?: boolean;
  /** No action on the app: the guards take no notice of it. */
  isMetaTool?: boolean;
  /** A new step begins: the guards start counting afresh. */
  resetLoopDetector?: boolean;
  supervisorEntry?: SupervisorActionEntry;
  /** What the agent has found out and kept, in its own words: an accepted issue, or noted facts. */
  finding?: string;
}

/** One row of the action log that the judges read. */
export interface SupervisorActionEntry {
  action: string;
  intent?: string;
  screen?: string;
  /** A control's name, "ref=<ref>" or "(<x>,<y>)". */
  target?: string;
  outcome?: 'failed' | 'no effect';
  activeTab?: string;
  /** Milliseconds spent waiting for the page's outstanding writes. */
  drainMs?: number;
  /** Set when the call was answered without touching the page. */
  skipped?: 'meta';
  skippedReason?: string;
}

/** The answer to one tool call, as it goes into the trace. */
export interface ToolCallAnswer {
  name: string;
  response: ToolResponse;
  parts?: TracePart[];
}

// ---- What the loop remembers ----

/** A call that showed something worth citing, with what a stored issue keeps of it and what only gates read. */
export interface EvidenceAction extends IssueEvidenceAction {
  errorClass?: string;
  valueMismatch?: true;
  /** Kept only for verification waits and for pages that showed a passing message. */
  pageSnapshot?: string;
  /** The text or element that a verification wait looked for. */
  verificationTarget?: string;
  clickTarget?: ClickTarget;
  events?: PageEvents;
  /** What the agent called the control or field that it used. */
  label?: string;
  /** What it entered, without secrets. */
  typed?: string;
  /** The name of the stored secret that it entered. */
  credential?: string;
  /** The text was sent with the Enter key. */
  pressedEnter?: true;
  /** The address that it asked for, without secrets. The application may have led elsewhere. */
  requestedUrl?: string;
  /** Pressed together. */
  keys?: string[];
  /** Held during a click, such as Control. */
  heldKeys?: string[];
  /** False when the page did not react at once. */
  effectObserved?: boolean;
  /** What the browser told the agent besides, such as how it has answered a dialog. */
  note?: string;
  /** What the action did to the page, late effects included. Absent for actions that only look. */
  changes?: PageChange[];
  /** The page has not survived the action: how, and the last picture before that in base64. */
  loss?: { told: string; pictureBefore?: string };
}

export interface ClickRecord {
  toolName: string;
  url?: string;
  clickTarget: ClickTarget;
  noObservedEffect?: true;
  canvasDominant?: true;
  /** The server accepted a write that the click caused. */
  committedWrite?: true;
}

/** A text the agent typed and the page kept; plans can replay it word for word. */
export interface CapturedTypedInput {
  value: string;
  source: VerbatimInputSource;
}

// ---- Carrying out an action ----

export interface ActionContext {
  intent?: string;
  stepIndex: number;
  /** While a plan runs. */
  planStepIndex?: number;
  turnTimestamp: number;
  /** Ends the action and all waits for it. */
  signal?: AbortSignal;
}

export interface BrowserActionContext extends ActionContext {
  /** Show the model the whole page again, and not only what changed. */
  wholeOutline?: boolean;
  /** Other actions on the app come before it in the same answer. */
  goesOn?: boolean;
}

export interface MobileActionContext extends ActionContext {
  skipScreenshot: boolean;
  /** Other actions on the phone come before it in the same answer. */
  goesOn?: boolean;
  /** And others after it, written before anybody could see what this one brings. */
  isFollowed?: boolean;
  /** Beyond the app under test, where a stored secret may be typed. */
  secretHosts?: string[];
}

/** Ordinary failures come back as an error response; only errors that must end the turn are thrown. */
export interface IBrowserActionExecutor {
  execute(
    sessionId: string,
    actionName: string,
    actionArgs: Record<string, unknown>,
    projectId: string | undefined,
    config: BrowserSessionConfig,
    context: BrowserActionContext,
  ): Promise<ActionExecution>;
}

export interface IMobileActionExecutor {
  /** Throws only when its signal has ended it, or when the phone is gone. */
  execute(
    sessionId: string,
    actionName: string,
    actionArgs: Record<string, unknown>,
    projectId: string | undefined,
    config: SessionConfig,
    context: MobileActionContext,
  ): Promise<ActionExecution>;
  /** The screen as it is now. Throws when no picture can be had. `isUntouched` if nobody but the agent has had the phone. */
  look(
    session: Pick<ChatSession, 'id' | 'config'>,
    signal?: AbortSignal,
    isUntouched?: boolean,
  ): Promise<EnvState>;
}
