import type {
  AttachmentMeta,
  ChatSession,
  FileAsset,
  PlanStepType,
  TestPlanRecord,
} from '@zorvanta/shared-types';
import type { UserPlaces } from '../contracts/browserService.ts';
import type { ToolCall, ToolCallContext, ToolCallResult, ToolSetRequest } from '../contracts/loop.ts';
import type { RunnerDeps, StartRunOptions } from '../contracts/runner.ts';
import type { SilenceNudge, StopReason } from '../contracts/runtime.ts';
import { messageOf } from '../errors/errorText.ts';
import { unlessAborted, within } from '../ground/abort.ts';
import type { ToolChoice, ToolSet } from '../llm/modelClient.ts';
import { Admission } from '../runtime/admission.ts';
import { BaseRuntime } from '../runtime/baseRuntime.ts';
import { sendMessage } from './chat/planChat.ts';
import { dispatch } from './dispatch.ts';
import { outcomeOfExhaustion } from './end/unfinishedRun.ts';
import type { PlanChat, PlanRun, PlanTurn, Runner } from './planRun.ts';
import { describeProgress } from './progress.ts';
import { book } from './runRecord.ts';
import { startRun } from './start/startRun.ts';
import { noteActionError } from './steps/currentStep.ts';
import { toolChoiceFor, toolSetFor } from './toolSet.ts';

const CLEANUP_PATIENCE_MS = 5000;

/** Executes saved plans, one after the other, and talks about them in between. */
export class RunnerRuntime extends BaseRuntime<RunnerDeps> implements Runner {
  run: PlanRun | null = null;
  chat: PlanChat | null = null;
  readonly attachedFiles: FileAsset[] = [];
  readonly admission = new Admission(this, 'Gemini API key not set');
  browserSessionId = this.sessionId;

  get turn(): PlanTurn {
    const turn = this.run ?? this.chat;
    if (!turn) throw new Error('No run and no conversation is in progress.');
    return turn;
  }

  // ---- What others ask for

  startRun(session: ChatSession, testPlan: TestPlanRecord, options: StartRunOptions = {}): Promise<void> {
    return startRun(this, session, testPlan, options);
  }

  /** Joins whatever is in progress; starts a run when the user just says so; otherwise answers. */
  sendMessage(
    session: ChatSession,
    testPlan: TestPlanRecord,
    text: string,
    attachments: AttachmentMeta[] = [],
  ): Promise<void> {
    return sendMessage(this, session, testPlan, text, attachments);
  }

  override async stop(reason?: StopReason): Promise<void> {
    this.admission.cancel();
    await super.stop(reason);
  }

  /**
   * Ends a run that makes no progress, with these words for the user. For services that watch the runs they host: in the
   * window whatever a run waits for has a limit of its own, and the user can stop it.
   */
  async failStalledRun(summary: string): Promise<void> {
    if (this.run) this.run.givenUp = summary;
    await this.stop('error');
  }

  /**
   * Between two plans: nobody shall find what the last one has left behind. For services that run several plans with one
   * Runner; the window gives each plan its own.
   */
  async resetForNextPlan(): Promise<void> {
    if (this.isRunning) {
      throw new Error('resetForNextPlan: cannot reset while a run is in progress — stop() first');
    }
    this.log('info', 'RunnerRuntime', 'reset_for_next_plan', { traceLength: this.conversationTrace.length });
    this.unattendedRun = false;
    this.conversationTrace = [];
    this.onEndRun();
    try {
      const { computerUseService } = this.baseDeps;
      await within(CLEANUP_PATIENCE_MS, computerUseService.cleanupSession(this.browserSessionId));
    } catch (error) {
      const details = { error: messageOf(error) };
      this.log('warn', 'RunnerRuntime', 'reset_for_next_plan:cleanup_session_failed', details);
    }
  }

  // ---- What the loop asks of an agent

  override get runtimeName(): string {
    return 'RunnerRuntime';
  }
  override get readsUser(): boolean {
    return true;
  }
  override getToolSet(request: ToolSetRequest): ToolSet {
    return toolSetFor(this, request);
  }
  override toolChoiceForTurn(tools: ToolSet): ToolChoice {
    return toolChoiceFor(this, tools);
  }
  override handleToolCall(call: ToolCall, context: ToolCallContext): Promise<ToolCallResult> {
    return dispatch(this, call, context);
  }
  /** The project's passwords leave the browser with the turn. */
  override onEndRun(): void {
    const { computerUseService } = this.baseDeps;
    computerUseService.clearCredentials?.(this.browserSessionId).catch((error: unknown) => {
      const details = { error: messageOf(error) };
      this.log('error', 'RunnerRuntime', 'clear_credentials_failed', details);
    });
  }
  override async onIterationStart(...when: Parameters<BaseRuntime['onIterationStart']>): Promise<void> {
    await super.onIterationStart(...when);
    const [trace] = when;
    for (const parts of this.turn.userMessages.splice(0)) trace.push({ role: 'user', parts });
  }
  /** A model reads what the user has written, which another one may still be searching for passwords. */
  override async readUserPlaces(session: ChatSession): Promise<UserPlaces> {
    await unlessAborted(this.runAbortSignal, async () => (this.run ?? this.chat)?.joining);
    return super.readUserPlaces(session);
  }
  override getSupervisorTaskDescription(fallback: string): string {
    return this.run ? describeProgress(this.run) : fallback;
  }
  override activeRunIdForMessages(): string | undefined {
    return this.run?.record.id;
  }
  override currentPlanStepIndex(): number | undefined {
    return this.run?.currentStep?.index;
  }
  override currentPlanStepType(): PlanStepType | undefined {
    return this.run?.currentStep?.step.type;
  }
  override currentPlanStepText(): string | undefined {
    return this.run?.currentStep?.step.text;
  }
  override onBrowserActionDispatched(): void {
    if (this.run?.currentStep) this.run.currentStep.actions += 1;
  }
  override onBrowserActionError(actionName: string, errorMessage: string): void {
    if (this.run) noteActionError(this.run, actionName, errorMessage);
  }
  override async onLoopExhausted(session: ChatSession, maxIterations: number): Promise<void> {
    if (this.run) await book(this.run, outcomeOfExhaustion(this.run, maxIterations));
    else await super.onLoopExhausted(session, maxIterations);
  }
  override nudgeAfterSilence(): SilenceNudge {
    const text = this.run
      ? 'You stopped without responding. Here is the current page state. Go on with the next step of the plan, or call run_complete if you have carried out all of them.'
      : 'You stopped without responding. Please answer the user.';
    return { text, showsApp: this.run !== null };
  }
}
