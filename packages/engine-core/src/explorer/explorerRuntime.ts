import type { AttachmentMeta, ChatMessage, ChatSession, TraceEntry } from '@zorvanta/shared-types';
import type { ExplorerDeps, ExplorerResult } from '../contracts/explorer.ts';
import type { ToolCall, ToolCallContext, ToolCallResult, ToolSetRequest } from '../contracts/loop.ts';
import type { StopReason } from '../contracts/runtime.ts';
import { type ClassifiedBrowserError, classifyBrowserError } from '../errors/browserErrors.ts';
import type { DeviceInitError } from '../errors/deviceErrors.ts';
import { messageOf } from '../errors/errorText.ts';
import { isProviderLocationUnsupportedErrorMessage } from '../errors/modelErrors.ts';
import type { ToolChoice, ToolSet } from '../llm/modelClient.ts';
import { Admission } from '../runtime/admission.ts';
import { stripOldFileAttachments } from '../runtime/attachments.ts';
import { BaseRuntime } from '../runtime/baseRuntime.ts';
import { dispatch, toolChoiceForTurn } from './dispatch.ts';
import { recordLoopBlockIssue } from './loopBlock.ts';
import { getResult } from './result.ts';
import { toolSetFor } from './toolSet.ts';
import { endTurn } from './turnEnd.ts';
import { settleFailedTurn } from './turnFailure.ts';
import { runTurn } from './turnStart.ts';
import { type Explorer, ExplorerTurn } from './types.ts';

/**
 * The agent that explores one area of the app under test. The class holds what an Explorer remembers; the
 * functions beside it take the runtime as their first argument and do the work.
 */
export class ExplorerRuntime extends BaseRuntime<ExplorerDeps> implements Explorer {
  turn = new ExplorerTurn();

  currentProjectId: string | null = null;
  currentProjectName: string | null = null;
  currentSessionKind: string | null = null;
  readonly deeds = new Set<string>();
  readonly moves = new Set<string>();
  knownAttachments: AttachmentMeta[] = [];

  lastClassifiedError: ClassifiedBrowserError | undefined;
  lastProviderRegionUnsupported = false;
  lastDeviceInitError: DeviceInitError | undefined;

  readonly #admission = new Admission(this);

  override get runtimeName(): string {
    return 'ExplorerRuntime';
  }

  /** Explores, reports and settles `getResult`. Throws only when the turn cannot begin. */
  async sendMessage(session: ChatSession, text: string, attachments: AttachmentMeta[] = []): Promise<void> {
    const { hasBegun, refusal } = await this.#admission.admit('send_message', () => {
      this.turn = new ExplorerTurn(this.turn);
      this.beginRun();
    });
    if (refusal) throw new Error(refusal);
    if (!hasBegun) return;
    try {
      await runTurn(this, session, text, attachments);
    } catch (error) {
      await settleFailedTurn(this, error);
    } finally {
      await endTurn(this);
    }
  }

  override async stop(reason?: StopReason): Promise<void> {
    this.#admission.cancel();
    await super.stop(reason);
  }

  getResult(): ExplorerResult {
    return getResult(this);
  }
  getLastClassifiedError(): ClassifiedBrowserError | undefined {
    return this.lastClassifiedError;
  }
  getLastUnreachableToolError(): ClassifiedBrowserError | undefined {
    return this.turn.lastUnreachableToolError;
  }
  getLastProviderRegionUnsupported(): boolean {
    return this.lastProviderRegionUnsupported || this.turn.lastToolProviderRegionUnsupported;
  }
  getLastDeviceInitError(): DeviceInitError | undefined {
    return this.lastDeviceInitError;
  }

  // ---- What the loop asks of an agent
  override getToolSet(request: ToolSetRequest): ToolSet {
    return toolSetFor(this, request);
  }
  override toolChoiceForTurn(tools: ToolSet): ToolChoice {
    return toolChoiceForTurn(this, tools);
  }
  override async handleToolCall(call: ToolCall, context: ToolCallContext): Promise<ToolCallResult> {
    return dispatch(this, call, context);
  }
  override isObservationCheckpointEnabled(): boolean {
    return !this.baseDeps.isDiscoveryRun;
  }
  override onIterationEnd(trace: TraceEntry[]): void {
    stripOldFileAttachments(trace);
  }
  override async recordLoopBlockIssue(
    session: ChatSession,
    message: string,
    stepIndex: number,
  ): Promise<void> {
    await recordLoopBlockIssue(this, session, message, stepIndex);
  }

  /** Kept even when the turn goes on: the model may end it with a verdict on a site that it never saw. */
  override onBrowserActionError(_actionName: string, errorMessage: string): void {
    const error = classifyBrowserError(errorMessage);
    if (error.errorClass === 'permanent_network') this.turn.lastUnreachableToolError = error;
    if (isProviderLocationUnsupportedErrorMessage(errorMessage)) {
      this.turn.lastToolProviderRegionUnsupported = true;
    }
  }

  /** A message that cannot be stored is still shown: a full disk must not cost what the agent has found. */
  override async persistMessage(
    message: ChatMessage,
    options?: { screenshotBase64?: string },
  ): Promise<void> {
    try {
      await super.persistMessage(message, options);
    } catch (error) {
      const details = { messageId: message.id, error: messageOf(error) };
      this.log('error', 'ExplorerRuntime', 'A chat message could not be stored', details);
    }
  }

  /** Takes the project's secrets back from the browser. */
  override onEndRun(): void {
    const sessionId = this.turn._lastSeededSessionId ?? this.sessionId;
    this.turn._lastSeededSessionId = null;
    this.baseDeps.computerUseService?.clearCredentials?.(sessionId).catch(error => {
      this.log('warn', 'ExplorerRuntime', 'clearCredentials failed', { error: messageOf(error) });
    });
  }
}

/** The same class under the name that hosts of a single agent use. */
export { ExplorerRuntime as AgentRuntime };
