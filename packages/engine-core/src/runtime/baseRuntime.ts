// biome-ignore-all lint/correctness/noUnusedFunctionParameters: a hook names what its overrides are given.
import type { ChatMessage, ChatSession, PlanStepType, TraceEntry } from '@zorvanta/shared-types';
import { withoutStatedPasswords } from '../accounts/statedPasswords.ts';
import { ActionPaths } from '../actions/actionPaths.ts';
import { BrowserActionExecutor } from '../actions/browserActionExecutor.ts';
import { MobileActionExecutor } from '../actions/mobileActionExecutor.ts';
import { ScreenCheckpoints } from '../actions/screenCheckpoints.ts';
import { TypedValues } from '../actions/typedValues.ts';
import { WrittenSecrets } from '../actions/writtenSecrets.ts';
import type { UserPlaces } from '../contracts/browserService.ts';
import type { TerminationReason } from '../contracts/guards.ts';
import type {
  IBrowserActionExecutor,
  IMobileActionExecutor,
  RunLoopOptions,
  RunLoopResult,
  ToolCall,
  ToolCallContext,
  ToolCallResult,
  ToolSetRequest,
} from '../contracts/loop.ts';
import type { MeteringContext } from '../contracts/metering.ts';
import type {
  AgentSessionEvents,
  BaseDeps,
  MessageAddedEvent,
  RuntimeHooks,
  SilenceNudge,
  StopReason,
} from '../contracts/runtime.ts';
import type { LogLevel } from '../contracts/sink.ts';
import { TypedEmitter } from '../ground/emitter.ts';
import { loopVisionEscalationChatEnabled, loopVisionEscalationEnabled } from '../ground/featureFlags.ts';
import type { LanguageModel, ToolChoice, ToolSet } from '../llm/modelClient.ts';
import { LoopEvidence } from '../loop/loopEvidence.ts';
import { runLoop } from '../loop/runLoop.ts';
import { LoopGuards } from '../supervision/loopGuards.ts';
import { onLoopExhausted } from '../supervision/runBackstop.ts';
import { SupervisorService } from '../supervision/supervisorService.ts';
import { ContextSummary } from '../trace/contextSummary.ts';
import { ensureConversationTraceLoaded, persistMessage } from './conversation.ts';
import { EmailState } from './emailState.ts';
import { forwardMessage } from './messageForwarding.ts';
import { sessionAuxMeter } from './metering.ts';
import { leavePhone } from './phoneLine.ts';
import { Recording } from './recording.ts';
import { RunState } from './runState.ts';
import { writeLog } from './runtimeLog.ts';
import { TurnFacts } from './turnFacts.ts';
import { readUserMessages, readUserPlaces } from './userWords.ts';
import { Workplaces } from './workplaces.ts';

/**
 * What the Explorer, the Runner and the Coordinator share. A turn is `beginRun`, `runLoop`, `endRun`.
 *
 * Only fields that subclasses work with stand here; all other state belongs to the collaborators. Each of them sees
 * the runtime through a small interface, so all members are public.
 */
export abstract class BaseRuntime<D extends BaseDeps = BaseDeps>
  extends TypedEmitter<AgentSessionEvents>
  implements RuntimeHooks
{
  readonly sessionId: string;
  readonly baseDeps: D;
  conversationTrace: TraceEntry[] = [];
  systemPromptText: string | null = null;
  /** Input and output tokens of the latest model call that reported any. */
  tokenCount = 0;
  /** A saved plan is running. Kept out of the session's configuration, from which later chats would inherit it. */
  unattendedRun = false;
  _currentTaskDescription: string | undefined;
  browserActionExecutor: IBrowserActionExecutor | null = null;
  mobileActionExecutor: IMobileActionExecutor | null = null;
  /** The periodic supervisor; the judges asked before a hard stop do not depend on it. */
  supervisorEnabled = true;

  readonly runState = new RunState(this);
  readonly emailState = new EmailState(this);
  readonly turnFacts = new TurnFacts(this);
  readonly recording = new Recording(this);
  readonly typedValues = new TypedValues();
  readonly secrets = new WrittenSecrets();
  readonly screenCheckpoints = new ScreenCheckpoints(this);
  readonly actionPaths = new ActionPaths(this);
  readonly summaryState = new ContextSummary(this);
  readonly loopEvidence = new LoopEvidence();
  readonly loopGuards = new LoopGuards();
  readonly workplaces = new Workplaces(this);

  /** Calls no hook: the fields of a subclass do not exist yet. */
  constructor(sessionId: string, baseDeps: D) {
    super();
    this.sessionId = sessionId;
    // Whoever wants no judge says so with an undefined one.
    this.baseDeps = { supervisorService: new SupervisorService(() => this.baseDeps.model), ...baseDeps };
    if (baseDeps.spawnedByCoordinator) this.supervisorEnabled = false;
    const { computerUseService, mobileMcpService, imageStorageService } = baseDeps;
    if (computerUseService) {
      this.browserActionExecutor = new BrowserActionExecutor(
        computerUseService,
        this,
        imageStorageService,
        this.secrets,
      );
    }
    if (computerUseService && mobileMcpService) {
      this.mobileActionExecutor = new MobileActionExecutor(
        this,
        mobileMcpService,
        imageStorageService,
        baseDeps.deviceManagementService,
        this.secrets,
      );
    }
    this.on('message:added', event => {
      const { role, actionName } = event.message;
      if (role !== 'user' || actionName || !this.readsUser) this.tellDiagnostics(event);
    });
  }

  /** Whoever reads the user's messages tells the diagnostics of each, as soon as its secrets are known. */
  get readsUser(): boolean {
    return false;
  }
  tellDiagnostics({ message, ...event }: MessageAddedEvent): void {
    const { text, actionArgs } = message;
    const told = withoutStatedPasswords(this.secrets.hideIn({ text, actionArgs }));
    forwardMessage(this.baseDeps.sink, { ...event, message: { ...message, ...told } });
  }

  /** Reports a tool's failure in its result: an error that it throws ends the turn. */
  abstract handleToolCall(call: ToolCall, context: ToolCallContext): Promise<ToolCallResult>;
  /** Asked anew in every iteration. */
  abstract getToolSet(request: ToolSetRequest): ToolSet;

  // ---- Hooks: RuntimeHooks says what they are for ----
  get model(): LanguageModel {
    return this.baseDeps.model;
  }
  loopVisionEscalationActive(): boolean {
    return this.baseDeps.spawnedByCoordinator
      ? loopVisionEscalationChatEnabled()
      : loopVisionEscalationEnabled();
  }
  toolChoiceForTurn(tools: ToolSet): ToolChoice {
    return 'auto';
  }
  async stop(reason?: StopReason): Promise<void> {
    return this.runState.stop(reason);
  }
  endRun(): void {
    leavePhone(this);
    this.runState.endRun();
  }
  async finalizeChatTurn(turnId: string, terminationReason: TerminationReason): Promise<void> {}
  onEndRun(): void {}
  activeRunIdForMessages(): string | undefined {
    return undefined;
  }
  async persistConversationTrace(session: ChatSession, trace: TraceEntry[]): Promise<void> {
    await this.baseDeps.chatRepo.updateSessionFields(session.id, { conversationTrace: trace });
  }
  currentPlanStepIndex(): number | undefined {
    return undefined;
  }
  onBrowserActionDispatched(toolName: string): void {}
  currentPlanStepType(): PlanStepType | undefined {
    return undefined;
  }
  currentPlanStepText(): string | undefined {
    return undefined;
  }
  onBrowserActionError(actionName: string, errorMessage: string): void {}
  isObservationCheckpointEnabled(context: ToolCallContext): boolean {
    return false;
  }
  async onIterationStart(trace: TraceEntry[], session: ChatSession, iteration: number): Promise<void> {
    const text = this.baseDeps.takeLaterWords?.();
    if (text) trace.push({ role: 'user', parts: [{ text }] });
  }
  async untilHeard(): Promise<void> {
    await this.baseDeps.untilHeard?.();
  }
  onIterationEnd(trace: TraceEntry[]): void {}
  getSupervisorTaskDescription(fallback: string): string {
    return fallback;
  }
  hasBackgroundWork(): boolean {
    return false;
  }
  async waitForBackgroundWork(): Promise<void> {}
  isWaitingForUser(): boolean {
    return false;
  }
  nudgeAfterSilence(): SilenceNudge {
    return {
      text: 'You stopped without responding. Here is the current page state. Please continue with your task, or if you are done, call assistant_v2_report with a summary.',
      showsApp: true,
    };
  }
  async onLoopExhausted(session: ChatSession, maxIterations: number): Promise<void> {
    await onLoopExhausted(this, maxIterations);
  }
  onLoopForceBlock(session: ChatSession, message: string, iteration: number): void {}
  async recordLoopBlockIssue(session: ChatSession, message: string, stepIndex: number): Promise<void> {}

  // ---- What every agent does all the time ----
  get isRunning(): boolean {
    return this.runState._isRunning;
  }
  get runAbortSignal(): AbortSignal | undefined {
    return this.runState.runAbortSignal;
  }
  beginRun(): void {
    this.turnFacts.startupMilestones.clear();
    this.runState.beginRun();
  }
  async runLoop(options: RunLoopOptions): Promise<RunLoopResult> {
    return runLoop(this, options);
  }
  async ensureConversationTraceLoaded(session: ChatSession): Promise<TraceEntry[]> {
    return ensureConversationTraceLoaded(this, session);
  }
  async persistMessage(message: ChatMessage, options?: { screenshotBase64?: string }): Promise<void> {
    await persistMessage(this, message, options);
  }
  readUserMessages(sessionId: string): Promise<string[]> {
    return readUserMessages(this, sessionId);
  }
  readUserPlaces(session: ChatSession): Promise<UserPlaces> {
    return readUserPlaces(this, session, this.getSupervisorTaskDescription(''));
  }
  sessionAuxMeter(): MeteringContext {
    return sessionAuxMeter(this);
  }
  /** Names the runtime in its logs. Subclasses say theirs: a built page shortens the names of classes. */
  get runtimeName(): string {
    return this.constructor.name;
  }
  log(level: LogLevel, source: string, msg: string, data?: unknown): void {
    writeLog(this, level, source, msg, data);
  }
}
