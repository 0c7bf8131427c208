// What one run of the agent loop keeps in mind while it lasts.
import type { TracePart } from '@zorvanta/shared-types';
import type { EnvState } from '../contracts/browserService.ts';
import type { EndMechanism, ILoopDetector, JudgeContext } from '../contracts/guards.ts';
import type {
  LoopBlockKind,
  RunLoopOptions,
  RunLoopResult,
  ToolCall,
  ToolCallAnswer,
} from '../contracts/loop.ts';
import type { AgentLifecycleEventName, AgentLifecycleSinkEvent } from '../contracts/sink.ts';
import { standstillMs } from '../ground/standstill.ts';
import { newTimestamp } from '../ground/textTokens.ts';
import type { ModelToolCall } from '../llm/modelClient.ts';
import { readsPictures } from '../llm/pictures.ts';
import type { LoopHost } from './loopHost.ts';

/** A call as the model sent it. */
export type RequestedCall = ToolCall & Pick<ModelToolCall, 'malformedInput'>;

const END_MECHANISMS: Record<LoopBlockKind, EndMechanism> = {
  backstop: 'run_backstop',
  loop: 'loop_block',
  agent: 'agent_blocked',
  supervisor: 'supervisor_halted',
};

/** The last that is said of a call, when the loop ends with it. */
export interface LoopEnd {
  /** Takes the place of the call's own. */
  answer: ToolCallAnswer;
  /** The agent's last word, where the loop speaks for it. */
  closingText?: string;
}

export class LoopRun {
  readonly runtime: LoopHost;
  readonly options: RunLoopOptions;
  readonly detector: ILoopDetector;
  /** The latest iteration begun. */
  iteration = 0;
  /** Tool calls so far, the refused ones included. */
  stepIndex = 0;
  /** Tokens in typed texts keep their value for the whole loop. */
  readonly turnTimestamp = newTimestamp();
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
  /** How short the texts of the conversation have to be for its model, from 0 for whole ones. */
  brevity = 0;
  /** The user was told something by the loop. */
  reported = false;
  #blocked: Pick<RunLoopResult, 'blockedReason' | 'blockKind'> | undefined;
  readonly #startedAt = performance.now() - standstillMs();
  readonly #signal: AbortSignal | undefined;
  #waitedMs = 0;

  constructor(runtime: LoopHost, options: RunLoopOptions, detector: ILoopDetector) {
    this.runtime = runtime;
    this.options = options;
    this.detector = detector;
    this.#signal = runtime.runAbortSignal;
  }

  /** Also when the runtime is at its next run already, while a store was still busy with this one. */
  get isStopped(): boolean {
    return !this.runtime.isRunning || this.#signal?.aborted === true;
  }

  endBlocked(blockKind: LoopBlockKind, blockedReason: string): void {
    this.reported = true;
    this.#blocked = { blockKind, blockedReason };
    this.runtime.runState.recordEndMechanism(END_MECHANISMS[blockKind]);
  }

  get result(): RunLoopResult {
    const { reported, iteration } = this;
    return { reported, blocked: this.#blocked !== undefined, ...this.#blocked, lastIteration: iteration };
  }

  /** The loop's own working time: a Coordinator may wait for its children much longer than it works. */
  get elapsedMs(): number {
    return performance.now() - standstillMs() - this.#startedAt - this.#waitedMs;
  }

  discountWait(milliseconds: number): void {
    this.#waitedMs += milliseconds;
  }

  async waitFor(others: Promise<void>): Promise<void> {
    const started = performance.now();
    await others;
    this.discountWait(performance.now() - started);
  }

  /** Also when the model has turned out to read text alone. */
  get snapshotOnly(): boolean {
    const { isMobile, snapshotOnly } = this.options;
    return snapshotOnly || (!isMobile && !readsPictures(this.runtime.model));
  }

  get judgeContext(): JudgeContext {
    const { session, taskDescription, supervisorHints } = this.options;
    const { iteration, lastScreenshot } = this;
    return { session, iteration, lastScreenshot, taskDescription, supervisorHints };
  }

  reportLifecycle(event: AgentLifecycleEventName, details: AgentLifecycleSinkEvent['details']): void {
    const { sessionId, baseDeps } = this.runtime;
    const { iteration } = this;
    baseDeps.sink.emit({ kind: 'agent_lifecycle', ts: Date.now(), sessionId, event, iteration, details });
  }
}

/** The app as it looks now, for the model to see. `purpose` names the need in the error of a missing service. */
export async function captureScreen(
  { runtime, options }: LoopRun,
  purpose: string,
): Promise<Partial<EnvState>> {
  const { baseDeps } = runtime;
  const { session, isMobile } = options;
  const { id: sessionId } = session;
  if (isMobile) {
    const picture = await baseDeps.mobileMcpService?.takeScreenshot(sessionId, runtime.runAbortSignal);
    return { screenshot: picture?.base64, url: '' };
  }
  if (!baseDeps.computerUseService) {
    throw new Error(`[BaseRuntime] ${purpose} not available — no computerUseService`);
  }
  const config = { ...session.config, projectId: session.projectId };
  const request = { sessionId, action: 'screenshot', args: {}, config } as const;
  return baseDeps.computerUseService.invoke(request, runtime.runAbortSignal);
}

/** None where the model works without pictures. */
export function pictureParts({ snapshotOnly }: LoopRun, screenshot: string | undefined): TracePart[] {
  if (snapshotOnly || !screenshot) return [];
  return [{ inlineData: { mimeType: 'image/png', data: screenshot } }];
}
