// One run of the agent loop while it lasts: what it asks of its runtime, and what it keeps in mind.
import type { ChatMessage, ChatSession, TraceEntry, TracePart } from '@zorvanta/shared-types';
import type {
  ILoopDetector,
  JudgeContext,
  LoopForceBlock,
  RunBackstopJudgeVerdict,
  RunBackstopTermination,
  SupervisorActionEntry,
  SupervisorVerdict,
} from '../contracts/guards.ts';
import type {
  LoopBlockKind,
  RunLoopOptions,
  RunLoopResult,
  ToolCall,
  ToolCallAnswer,
  ToolCallContext,
  ToolCallResult,
  ToolSetRequest,
} from '../contracts/loop.ts';
import type { MeteringContext } from '../contracts/metering.ts';
import type {
  AgentSessionEvents,
  BaseDeps,
  ContextSummaryOptions,
  EndMechanism,
  PlanStepAttribution,
  RuntimeHooks,
  StartupPhase,
} from '../contracts/runtime.ts';
import type { AgentLifecycleEventName, AgentLifecycleSinkEvent, LogLevel } from '../contracts/sink.ts';
import type { TypedEmitter } from '../emitter.ts';
import type { ModelToolCall, ToolSet } from '../llm/modelClient.ts';
import type { LoopGuards } from '../supervision/loopGuards.ts';
import type { LoopEvidence } from './loopEvidence.ts';

/** What the loop needs of its runtime. */
export interface LoopHost
  extends Pick<TypedEmitter<AgentSessionEvents>, 'emit'>,
    Pick<
      RuntimeHooks,
      | 'model'
      | 'toolChoiceForTurn'
      | 'isExplorationMode'
      | 'persistConversationTrace'
      | 'onIterationStart'
      | 'onIterationEnd'
      | 'getSupervisorTaskDescription'
      | 'hasBackgroundWork'
      | 'waitForBackgroundWork'
      | 'onLoopExhausted'
      | 'handleRunBackstop'
      | 'onLoopForceBlock'
      | 'recordLoopBlockIssue'
    > {
  readonly sessionId: string;
  readonly baseDeps: BaseDeps;
  readonly conversationTrace: TraceEntry[];
  readonly systemPromptText: string | null;
  readonly supervisorEnabled: boolean;
  readonly isRunning: boolean;
  readonly runAbortSignal: AbortSignal | undefined;
  readonly lastCanvasDominant: boolean;
  readonly supervisorActionLog: readonly SupervisorActionEntry[];
  readonly runState: { _endMechanism: EndMechanism | undefined };
  readonly loopGuards: LoopGuards;
  readonly loopEvidence: LoopEvidence;
  readonly actionPaths: { _lastNavPageSettled: boolean | null; _lastCanvasDominant: boolean };
  tokenCount: number;
  _currentTaskDescription: string | undefined;

  handleToolCall(call: ToolCall, context: ToolCallContext): Promise<ToolCallResult>;
  getToolSet(request: ToolSetRequest): ToolSet;
  recordEndMechanism(mechanism: EndMechanism): void;
  getCurrentRunId(): string | undefined;

  updateLoopDetector(
    detector: ILoopDetector,
    result: ToolCallResult,
    skipScreenContent: boolean,
    actionName?: string,
  ): void;
  consultLoopBreaker(
    detector: ILoopDetector,
    stop: LoopForceBlock,
    context: JudgeContext,
  ): Promise<{ extend: boolean }>;
  consultRunBackstopJudge(
    decision: RunBackstopTermination,
    context: JudgeContext,
  ): Promise<RunBackstopJudgeVerdict>;
  applySupervisorVerdict(
    verdict: SupervisorVerdict,
    session: ChatSession,
    iteration: number,
    answers: ToolCallAnswer[],
  ): Promise<{ done: boolean; blockedReason?: string }>;

  persistMessage(message: ChatMessage, options?: { screenshotBase64?: string }): Promise<void>;
  withCanvasStrategy(trace: TraceEntry[], canvasDominant: boolean, iteration: number): TraceEntry[];
  stripOldScreenshots(trace: TraceEntry[]): void;
  stripOldPageSnapshots(trace: TraceEntry[], snapshotOnly?: boolean): void;
  maybeSummarizeContext(session: ChatSession, options: ContextSummaryOptions): Promise<boolean>;

  log(level: LogLevel, source: string, msg: string, data?: unknown): void;
  recordStartupMilestone(phase: StartupPhase, details: object): void;
  llmSourceMeta(): Pick<MeteringContext, 'keySource' | 'llmProvider'>;
  sessionAuxMeter(): MeteringContext;
  planStepAttribution(): PlanStepAttribution;
  quickHash(text: string): string;
}

/** A call as the model sent it. */
export type RequestedCall = ToolCall & Pick<ModelToolCall, 'malformedInput'>;

const END_MECHANISMS: Record<LoopBlockKind, EndMechanism> = {
  backstop: 'run_backstop',
  loop: 'loop_block',
  agent: 'agent_blocked',
  supervisor: 'supervisor_halted',
};

export class LoopRun {
  readonly host: LoopHost;
  readonly options: RunLoopOptions;
  readonly detector: ILoopDetector;
  /** The latest iteration begun. */
  iteration = 0;
  /** Tool calls so far, the refused ones included. */
  stepIndex = 0;
  /** Whole seconds: time tokens in typed texts keep their value for the whole loop. */
  readonly turnTimestamp = Math.floor(Date.now() / 1000);
  /** Answers in a row that had nothing in them. */
  emptyAnswers = 0;
  /** Base64; the latest that any tool call returned. */
  lastScreenshot: string | undefined;
  /** How the tool calls of the previous iteration went. */
  previousResults: { toolName: string; status: string }[] = [];
  /** Of the loop's own model calls. */
  cumulativeTokens = 0;
  /** How often a judge has let the run go on beyond its safety limits. */
  backstopExtensions = 0;
  /** The user was told something by the loop. */
  reported = false;
  #blocked: Pick<RunLoopResult, 'blockedReason' | 'blockKind'> | undefined;
  readonly #startedAt = performance.now();
  #waitedMs = 0;

  constructor(host: LoopHost, options: RunLoopOptions, detector: ILoopDetector) {
    this.host = host;
    this.options = options;
    this.detector = detector;
  }

  endBlocked(blockKind: LoopBlockKind, blockedReason: string): void {
    this.reported = true;
    this.#blocked = { blockKind, blockedReason };
    this.host.recordEndMechanism(END_MECHANISMS[blockKind]);
  }

  get result(): RunLoopResult {
    const { reported, iteration } = this;
    return { reported, blocked: this.#blocked !== undefined, ...this.#blocked, lastIteration: iteration };
  }

  /** The loop's own working time: a Coordinator may wait for its children much longer than it works. */
  get elapsedMs(): number {
    return performance.now() - this.#startedAt - this.#waitedMs;
  }

  discountWait(milliseconds: number): void {
    this.#waitedMs += milliseconds;
  }

  async waitFor(others: Promise<void>): Promise<void> {
    const started = performance.now();
    await others;
    this.discountWait(performance.now() - started);
  }

  get judgeContext(): JudgeContext {
    const { session, taskDescription, supervisorHints } = this.options;
    const { iteration, lastScreenshot } = this;
    return { session, iteration, lastScreenshot, taskDescription, supervisorHints };
  }

  reportLifecycle(event: AgentLifecycleEventName, details: AgentLifecycleSinkEvent['details']): void {
    const { sessionId, baseDeps } = this.host;
    const { iteration } = this;
    baseDeps.sink.emit({ kind: 'agent_lifecycle', ts: Date.now(), sessionId, event, iteration, details });
  }
}

/** The app as it looks now, for the model to see. `purpose` names the need in the error of a missing service. */
export async function captureScreen(
  { host, options }: LoopRun,
  purpose: string,
): Promise<{ screenshot?: string; url: string; aiSnapshot?: string; domChanges?: string }> {
  const { sessionId, baseDeps } = host;
  const { session, isMobile } = options;
  if (isMobile) {
    const picture = await baseDeps.mobileMcpService?.takeScreenshot(sessionId);
    return { screenshot: picture?.base64, url: '' };
  }
  if (!baseDeps.computerUseService) {
    throw new Error(`[BaseRuntime] ${purpose} not available — no computerUseService`);
  }
  return baseDeps.computerUseService.invoke({
    sessionId,
    action: 'screenshot',
    args: {},
    config: { ...session.config, projectId: session.projectId },
  });
}

/** None where the model works without pictures. */
export function pictureParts({ options }: LoopRun, screenshot: string | undefined): TracePart[] {
  if (options.snapshotOnly || !screenshot) return [];
  return [{ inlineData: { mimeType: 'image/png', data: screenshot } }];
}
