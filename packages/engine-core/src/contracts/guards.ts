// What keeps an agent from going in circles: the loop detector, the supervisor's judges and the run backstop,
// and how a turn ends.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ToolCall, ToolCallResult } from './loop.ts';

// ---- Loop detector ----

/** The ways of being stuck that the loop detector ends a run for. */
export type LoopBlockMechanism =
  /** The tested application's backend stopped answering writes. */
  | 'infra'
  /** Many actions that brought nothing new. */
  | 'structural'
  | 'consecutive_sameaction';

/** The run has to end, unless a judge who sees the screen grants an extension. */
export interface LoopForceBlock {
  action: 'force_block';
  mechanism: LoopBlockMechanism;
  message: string;
}

export type LoopCheckResult =
  { action: 'proceed' } | { action: 'warn'; mechanism: LoopBlockMechanism; message: string } | LoopForceBlock;

export interface LoopProgressSnapshot {
  actionsSinceProgress: number;
  /** How often the app did something, by itself or not. */
  screenChanges: number;
}

/** What an agent can bring about for the first time. */
export type ProgressMilestone =
  | 'novel_url'
  /** A control that did something. */
  | 'novel_target'
  /** The app answered a value that the agent had not entered before. */
  | 'novel_value'
  /** The server accepted another kind of request. */
  | 'novel_write'
  /** A phone showed another screen. */
  | 'novel_screen'
  /** An issue was accepted or a fact noted down. */
  | 'novel_finding';

/** What the loop and its judges ask of a loop detector. One detector serves one loop run. */
export interface ILoopDetector {
  /** Hears of every call and what came of it, and tells whether the agent may go on. */
  observe(call: ToolCall, result: ToolCallResult): LoopCheckResult;
  /** Room for `extraActions` more; without effect for the mechanisms that no judge may overrule. */
  grantExtension(mechanism: LoopBlockMechanism, extraActions: number): void;
  resetForNewStep(): void;
  progressSnapshot(): LoopProgressSnapshot;
}

// ---- Supervisor ----

/** `rawText` is the model's answer as received: logged, never shown. */
export type SupervisorVerdict =
  | { action: 'continue'; rawText?: string }
  | { action: 'redirect'; message: string; rawText?: string }
  | { action: 'wrap_up'; message: string; rawText?: string }
  | { action: 'block'; reason: string; rawText?: string }
  /** Only the same-goal escalation gives this one; no model can. */
  | { action: 'abort'; reason: string; rawText?: string };

/** What a verdict does to the loop. */
export interface SupervisorVerdictEffect {
  done: boolean;
  /** Replaces the result of the latest tool call, so that the model reads the correction. */
  injectedFunctionResponseError?: string;
  blockedReason?: string;
}

/** Countable progress that a judge reads off the screen, such as 12 of 15 notes. */
export interface TaskUnitProgress {
  unit: string;
  done: number;
  /** Null when the task names no fixed target. */
  total: number | null;
  /** What on the screen shows the count. */
  delta_evidence: string;
}

export type KeepBlockReason = 'block' | 'redirect' | 'wrap_up' | 'unparseable' | 'timeout' | 'error';

/** Whether a hard stop was a false alarm. Anything but a clear "continue" keeps the stop. */
export type LoopBreakerOutcome =
  | { decision: 'continue'; rawText?: string; progress: TaskUnitProgress | null }
  | { decision: 'keep_block'; reason: KeepBlockReason; rawText?: string; progress: TaskUnitProgress | null };

/** State at the previous consult of the same step, for a judge who has already granted an extension. */
export interface LoopBreakerDifferential {
  /** Base64. */
  priorScreenshot?: string;
  priorProgress: TaskUnitProgress | null;
}

/** The latest consult of the current loop run; the stop message quotes it. */
export interface LoopBreakerConsult {
  consulted: true;
  keepBlockReason?: KeepBlockReason;
  deltaEvidence?: string;
}

/** What the loop tells a judge about itself. */
export interface JudgeContext {
  session: ChatSession;
  iteration: number;
  /** Base64. */
  lastScreenshot?: string;
  taskDescription?: string;
  supervisorHints?: string;
}

/** The evidence that an evaluation started from; a verdict on outdated evidence is dropped. */
export interface VerdictFreshnessSnapshot {
  progressEpoch: number;
  actionCount: number;
}

// ---- Run backstop ----

export interface RunBackstopThresholds {
  wallClockMs: number;
  maxIterations: number;
  maxCumulativeTokens: number;
}

export interface RunBackstopInput {
  /** The loop run's own working time: waiting for children does not count. */
  elapsedMs: number;
  iteration: number;
  /** Input and output tokens of the loop's own model calls. */
  cumulativeTokens: number;
}

export type RunBackstopCeiling = 'wall_clock' | 'iterations' | 'cumulative_tokens';

export type RunBackstopTermination = { kind: 'terminate'; ceiling: RunBackstopCeiling } & RunBackstopInput;

export type RunBackstopDecision = { kind: 'proceed' } | RunBackstopTermination;

export type RunBackstopJudgeVerdict =
  | 'progressing'
  /** There is enough to report. */
  | 'finished'
  | 'wandering'
  | 'unavailable';

export type RunBackstopTerminateReason = 'ceiling_cap' | 'wander' | 'no_judge';

export type RunBackstopAction =
  { action: 'extend' } | { action: 'wrap_up' } | { action: 'terminate'; reason: RunBackstopTerminateReason };

// ---- How a turn ends ----

export type TerminationReason = 'completed' | 'user_stopped' | 'error';

/** The guard that ended the latest loop of a turn. */
export type EndMechanism =
  | 'run_backstop'
  | 'loop_block'
  /** The agent itself reported that it cannot go on. */
  | 'agent_blocked'
  | 'supervisor_halted'
  | 'max_iterations';

/** A stop by the user and an error outweigh any guard. */
export type SessionEndKind = TerminationReason | EndMechanism;
