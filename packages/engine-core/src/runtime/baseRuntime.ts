// biome-ignore-all lint/correctness/noUnusedFunctionParameters: a hook names what its overrides are given.
import type {
  ChatMessage,
  ChatSession,
  PlanStepType,
  RevealedFact,
  SessionConfig,
  TraceEntry,
} from '@zorvanta/shared-types';
import { ActionPaths } from '../actions/actionPaths.ts';
import { BrowserActionExecutor } from '../actions/browserActionExecutor.ts';
import { MobileActionExecutor } from '../actions/mobileActionExecutor.ts';
import { ScreenCheckpoints } from '../actions/screenCheckpoints.ts';
import { TypedValues } from '../actions/typedValues.ts';
import type {
  ILoopDetector,
  JudgeContext,
  LoopForceBlock,
  LoopProgressSnapshot,
  RunBackstopJudgeVerdict,
  RunBackstopTerminateReason,
  RunBackstopTermination,
  SupervisorActionEntry,
  SupervisorVerdict,
} from '../contracts/guards.ts';
import type {
  CapturedTypedInput,
  ClickRecord,
  EvidenceAction,
  IBrowserActionExecutor,
  IMobileActionExecutor,
  RunLoopOptions,
  RunLoopResult,
  ToolCall,
  ToolCallAnswer,
  ToolCallContext,
  ToolCallResult,
  ToolResponse,
  ToolSetRequest,
} from '../contracts/loop.ts';
import type { KeySource, MeteringContext } from '../contracts/metering.ts';
import type {
  AgentSessionEvents,
  BaseDeps,
  ContextSummaryOptions,
  EndMechanism,
  PlanStepAttribution,
  RuntimeHooks,
  ScreencastState,
  SessionEndKind,
  SourceDocumentLlm,
  StartupPhase,
  StopReason,
  TerminationReason,
} from '../contracts/runtime.ts';
import type { LogLevel } from '../contracts/sink.ts';
import { TypedEmitter } from '../emitter.ts';
import { loopVisionEscalationChatEnabled, loopVisionEscalationEnabled } from '../featureFlags.ts';
import type { LanguageModel, ToolChoice, ToolSet } from '../llm/modelClient.ts';
import { updateLoopDetector } from '../loop/loopDetectorFeed.ts';
import { CLICK_TARGET_BUFFER_SIZE, EVIDENCE_BUFFER_SIZE, LoopEvidence } from '../loop/loopEvidence.ts';
import { runLoop } from '../loop/runLoop.ts';
import { withCanvasStrategy } from '../supervision/canvasStrategy.ts';
import { consultLoopBreaker } from '../supervision/loopBreaker.ts';
import { LoopGuards } from '../supervision/loopGuards.ts';
import { consultRunBackstopJudge, handleRunBackstop, onLoopExhausted } from '../supervision/runBackstop.ts';
import { applySupervisorVerdict } from '../supervision/verdictApplication.ts';
import { ContextSummary } from '../trace/contextSummary.ts';
import {
  countUserMessages,
  patchDanglingToolCalls,
  stripOldPageSnapshots,
  stripOldScreenshots,
  trimDanglingToolCalls,
} from '../trace/upkeep.ts';
import { ensureConversationTraceLoaded, persistMessage } from './conversation.ts';
import { EmailState } from './emailState.ts';
import { forwardMessage } from './messageForwarding.ts';
import {
  type LlmSourceMeta,
  llmSourceMeta,
  pinnedAuxMeter,
  resolveKeySource,
  sessionAuxMeter,
} from './metering.ts';
import { quickHash } from './quickHash.ts';
import { Recording } from './recording.ts';
import { RunState } from './runState.ts';
import { writeLog } from './runtimeLog.ts';
import { sourceDocumentLlm } from './sourceDocument.ts';
import { TurnFacts } from './turnFacts.ts';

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
  static readonly EVIDENCE_BUFFER_SIZE = EVIDENCE_BUFFER_SIZE;
  static readonly CLICK_TARGET_BUFFER_SIZE = CLICK_TARGET_BUFFER_SIZE;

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
  readonly screenCheckpoints = new ScreenCheckpoints(this);
  readonly actionPaths = new ActionPaths(this);
  readonly summaryState = new ContextSummary(this);
  readonly loopEvidence = new LoopEvidence();
  readonly loopGuards = new LoopGuards();

  /** Calls no hook: the fields of a subclass do not exist yet. */
  constructor(sessionId: string, baseDeps: D) {
    super();
    this.sessionId = sessionId;
    this.baseDeps = baseDeps;
    if (baseDeps.spawnedByCoordinator) this.supervisorEnabled = false;
    const { computerUseService, mobileMcpService, imageStorageService } = baseDeps;
    if (computerUseService) {
      this.browserActionExecutor = new BrowserActionExecutor(computerUseService, this, imageStorageService);
    }
    if (computerUseService && mobileMcpService) {
      const { secretsService, deviceManagementService } = baseDeps;
      this.mobileActionExecutor = new MobileActionExecutor(
        this,
        mobileMcpService,
        imageStorageService,
        secretsService,
        deviceManagementService,
      );
    }
    this.on('message:added', event => forwardMessage(baseDeps.sink, event));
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
    this.runState.endRun();
  }
  async finalizeChatTurn(turnId: string, terminationReason: TerminationReason): Promise<void> {}
  onEndRun(): void {}
  isExplorationMode(): boolean {
    return false;
  }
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
  async onIterationStart(trace: TraceEntry[], session: ChatSession, iteration: number): Promise<void> {}
  onIterationEnd(trace: TraceEntry[]): void {}
  getSupervisorTaskDescription(fallback: string): string {
    return fallback;
  }
  hasBackgroundWork(): boolean {
    return false;
  }
  async waitForBackgroundWork(): Promise<void> {}
  async onLoopExhausted(session: ChatSession, maxIterations: number): Promise<void> {
    await onLoopExhausted(this, maxIterations);
  }
  async handleRunBackstop(
    decision: RunBackstopTermination,
    session: ChatSession,
    iteration: number,
    taskDescription?: string,
    reason: RunBackstopTerminateReason = 'ceiling_cap',
  ): Promise<boolean> {
    return handleRunBackstop(this, decision, taskDescription, reason);
  }
  onLoopForceBlock(session: ChatSession, message: string, iteration: number): void {}
  async recordLoopBlockIssue(session: ChatSession, message: string, stepIndex: number): Promise<void> {}

  // ---- A turn's life ----
  get isRunning(): boolean {
    return this._isRunning;
  }
  get runAbortSignal(): AbortSignal | undefined {
    return this.runState.runAbortSignal;
  }
  beginRun(): void {
    this.turnFacts.startupMilestones.clear();
    this.runState.beginRun();
  }
  beginStop(reason?: StopReason): void {
    this.runState.beginStop(reason);
  }
  markRunErrored(): void {
    this.runState.markRunErrored();
  }
  getStopReason(): StopReason | undefined {
    return this.runState.getStopReason();
  }
  computeEndKind(reason: TerminationReason): SessionEndKind {
    return this.runState.computeEndKind(reason);
  }
  recordEndMechanism(mechanism: EndMechanism): void {
    this.runState.recordEndMechanism(mechanism);
  }
  getLastEndKind(): SessionEndKind {
    return this.runState.getLastEndKind();
  }
  getCurrentRunId(): string | undefined {
    return this._currentRunId;
  }

  // ---- The loop and its guards ----
  async runLoop(options: RunLoopOptions): Promise<RunLoopResult> {
    return runLoop(this, options);
  }
  get supervisorActionLog(): readonly SupervisorActionEntry[] {
    return this.loopGuards.progressBus.supervisorActionLog;
  }
  recentActionsSnapshot(): EvidenceAction[] {
    return this.loopEvidence.recentActionsSnapshot();
  }
  recentClickTargetsSnapshot(): ClickRecord[] {
    return this.loopEvidence.recentClickTargetsSnapshot();
  }
  recentLoopDrivenByNonCommittedWrites(): boolean {
    return this.loopEvidence.recentLoopDrivenByNonCommittedWrites();
  }
  currentLoopProgressState(): LoopProgressSnapshot | null {
    return this.loopGuards.currentLoopProgressState();
  }
  resetLoopVisionState(): void {
    this.loopGuards.resetLoopVisionState();
  }
  updateLoopDetector(
    detector: ILoopDetector,
    result: ToolCallResult,
    skipScreenContent: boolean,
    actionName?: string,
  ): void {
    updateLoopDetector(this, detector, result, skipScreenContent, actionName);
  }
  async applySupervisorVerdict(
    verdict: SupervisorVerdict,
    session: ChatSession,
    iteration: number,
    answers: ToolCallAnswer[],
  ): Promise<{ done: boolean; blockedReason?: string }> {
    return applySupervisorVerdict(this, verdict, iteration, answers);
  }
  async consultLoopBreaker(
    detector: ILoopDetector,
    stop: LoopForceBlock,
    context: JudgeContext,
  ): Promise<{ extend: boolean }> {
    return consultLoopBreaker(this, detector, stop, context);
  }
  async consultRunBackstopJudge(
    decision: RunBackstopTermination,
    context: JudgeContext,
  ): Promise<RunBackstopJudgeVerdict> {
    return consultRunBackstopJudge(this, decision, context);
  }
  withCanvasStrategy(trace: TraceEntry[], canvasDominant: boolean, iteration: number): TraceEntry[] {
    return withCanvasStrategy(this, trace, canvasDominant, iteration);
  }

  // ---- Actions on the app ----
  async executeAction(call: ToolCall, context: ToolCallContext): Promise<ToolCallResult> {
    return this.actionPaths.executeAction(call, context);
  }
  async executeBrowserAction(call: ToolCall, context: ToolCallContext): Promise<ToolCallResult> {
    return this.actionPaths.executeBrowserAction(call, context);
  }
  async executeMobileAction(call: ToolCall, context: ToolCallContext): Promise<ToolCallResult> {
    return this.actionPaths.executeMobileAction(call, context);
  }
  captureVerbatimTypedValue(call: ToolCall, response: ToolResponse, config: SessionConfig): void {
    this.typedValues.captureVerbatimTypedValue(call, response, config);
  }
  getCapturedTypedValues(): string[] {
    return this.typedValues.getCapturedTypedValues();
  }
  getCapturedTypedInputs(): CapturedTypedInput[] {
    return this.typedValues.getCapturedTypedInputs();
  }
  hasTypedCredentialThisRun(): boolean {
    return this.typedValues.hasTypedCredentialThisRun();
  }
  get lastCanvasDominant(): boolean {
    return this.actionPaths.lastCanvasDominant;
  }
  lastNavigationSettled(): boolean | null {
    return this.actionPaths.lastNavigationSettled();
  }
  updateObservationScreenState(url?: string, screenContent?: string): string[] {
    return this.screenCheckpoints.updateObservationScreenState(url, screenContent);
  }
  markObservationCheckpoint(): void {
    this.screenCheckpoints.markObservationCheckpoint();
  }
  maybeBlockForObservationCheckpoint(call: ToolCall, context: ToolCallContext): ToolCallResult | null {
    return this.screenCheckpoints.maybeBlockForObservationCheckpoint(call, context);
  }
  isObservationStateChangingAction(call: ToolCall, context: ToolCallContext): boolean {
    return this.screenCheckpoints.isObservationStateChangingAction(call, context);
  }
  necessityContextText(): string | undefined {
    return this.currentPlanStepText()?.trim() || this._currentTaskDescription?.trim() || undefined;
  }

  // ---- The conversation ----
  async persistMessage(message: ChatMessage, options?: { screenshotBase64?: string }): Promise<void> {
    await persistMessage(this, message, options);
  }
  async ensureConversationTraceLoaded(session: ChatSession): Promise<TraceEntry[]> {
    return ensureConversationTraceLoaded(this, session);
  }
  clearConversationTrace(): void {
    this.conversationTrace = [];
  }
  trimDanglingToolCalls(trace: TraceEntry[]): void {
    trimDanglingToolCalls(this, trace);
  }
  patchDanglingToolCalls(trace: TraceEntry[]): boolean {
    return patchDanglingToolCalls(this, trace);
  }
  countUserMessages(trace: TraceEntry[]): number {
    return countUserMessages(trace);
  }
  stripOldScreenshots(trace: TraceEntry[]): void {
    stripOldScreenshots(trace);
  }
  stripOldPageSnapshots(trace: TraceEntry[], snapshotOnly = false): void {
    stripOldPageSnapshots(this, trace, snapshotOnly);
  }
  async maybeSummarizeContext(session: ChatSession, options: ContextSummaryOptions): Promise<boolean> {
    return this.summaryState.maybeSummarizeContext(session, options);
  }
  async summarizeContext(session: ChatSession, messages: ChatMessage[]): Promise<string> {
    return this.summaryState.summarizeContext(session, messages);
  }
  async truncateBeforeResubmit(session: ChatSession, messageTimestamp: number): Promise<void> {
    await this.summaryState.truncateBeforeResubmit(session, messageTimestamp);
  }
  getTokenCount(): number {
    return this.tokenCount;
  }

  // ---- Recording, e-mail and facts ----
  async setupScreencast(session: ChatSession): Promise<ScreencastState> {
    return this.recording.setupScreencast(session);
  }
  signalActiveScreencastStopped(turnId: string): void {
    this.recording.signalActiveScreencastStopped(turnId);
  }
  async teardownScreencast(state: ScreencastState | undefined, turnId: string): Promise<string | undefined> {
    return this.recording.teardownScreencast(state, turnId);
  }
  async ensureTestingEmailPolicyAttached(
    session: ChatSession,
    options?: { forceRefresh?: boolean },
  ): Promise<ChatSession> {
    return this.emailState.ensureTestingEmailPolicyAttached(session, options);
  }
  async handleCheckEmail(call: ToolCall, context: ToolCallContext): Promise<ToolCallResult> {
    return this.emailState.handleCheckEmail(call, context);
  }
  recordRuntimeRevealedFact(fact: RevealedFact): void {
    this.turnFacts.recordRuntimeRevealedFact(fact);
  }
  getRuntimeRevealedFacts(): RevealedFact[] {
    return this.turnFacts.getRuntimeRevealedFacts();
  }
  recordStartupMilestone(phase: StartupPhase, details: object, options?: { once?: boolean }): void {
    this.turnFacts.recordStartupMilestone(phase, details, options);
  }
  sourceDocumentLlm(): SourceDocumentLlm {
    return sourceDocumentLlm(this);
  }

  // ---- Diagnostics and metering ----
  /** Names the runtime in its logs. Subclasses say theirs: a built page shortens the names of classes. */
  get runtimeName(): string {
    return this.constructor.name;
  }
  log(level: LogLevel, source: string, msg: string, data?: unknown): void {
    writeLog(this, level, source, msg, data);
  }
  resolveKeySource(): KeySource {
    return resolveKeySource(this);
  }
  llmSourceMeta(): LlmSourceMeta {
    return llmSourceMeta(this);
  }
  sessionAuxMeter(): MeteringContext {
    return sessionAuxMeter(this);
  }
  pinnedAuxMeter(): MeteringContext {
    return pinnedAuxMeter(this);
  }
  quickHash(text: string): string {
    return quickHash(text);
  }
  planStepAttribution(): PlanStepAttribution {
    const planStepType = this.currentPlanStepType();
    return planStepType ? { planStepIndex: this.currentPlanStepIndex(), planStepType } : {};
  }

  // ---- State of collaborators that subclasses read and set ----
  get _isRunning(): boolean {
    return this.runState._isRunning;
  }
  set _isRunning(value) {
    this.runState._isRunning = value;
  }
  get _currentRunId(): string | undefined {
    return this.runState._currentRunId;
  }
  set _currentRunId(value) {
    this.runState._currentRunId = value;
  }
  get _checkEmailCallCount(): number {
    return this.emailState._checkEmailCallCount;
  }
  set _checkEmailCallCount(value) {
    this.emailState._checkEmailCallCount = value;
  }
  get _lastCheckEmailCount(): number | null {
    return this.emailState._lastCheckEmailCount;
  }
  set _lastCheckEmailCount(value) {
    this.emailState._lastCheckEmailCount = value;
  }
  get _firstCheckEmailAt(): number | null {
    return this.emailState._firstCheckEmailAt;
  }
  set _firstCheckEmailAt(value) {
    this.emailState._firstCheckEmailAt = value;
  }
  get _emailVerificationExpected(): boolean {
    return this.emailState._emailVerificationExpected;
  }
  set _emailVerificationExpected(value) {
    this.emailState._emailVerificationExpected = value;
  }
  get _canonicalEmailWritten(): boolean {
    return this.emailState._canonicalEmailWritten;
  }
  set _canonicalEmailWritten(value) {
    this.emailState._canonicalEmailWritten = value;
  }
  get _canonicalEmailUsedForSignup(): boolean {
    return this.emailState._canonicalEmailUsedForSignup;
  }
  set _canonicalEmailUsedForSignup(value) {
    this.emailState._canonicalEmailUsedForSignup = value;
  }
}
