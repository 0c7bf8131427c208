/*
 * Declares, in types alone, what the loop needs from the agent it runs: hooks, message storage,
 * events, shared state and the execution of tool calls. LoopRun holds the agent under this type as
 * its `runtime`, and the loop's helpers reach it through there.
 */
import type { TraceEntry } from '@zorvanta/shared-types';
import type { ActionPaths } from '../actions/actionPaths.ts';
import type { WrittenSecrets } from '../actions/writtenSecrets.ts';
import type { ToolCall, ToolCallContext, ToolCallResult, ToolSetRequest } from '../contracts/loop.ts';
import type { AgentSessionEvents, BaseDeps, RuntimeHooks } from '../contracts/runtime.ts';
import type { TypedEmitter } from '../ground/emitter.ts';
import type { MessageHost } from '../ground/postMessage.ts';
import type { ToolSet } from '../llm/modelClient.ts';
import type { RunState } from '../runtime/runState.ts';
import type { TurnFacts } from '../runtime/turnFacts.ts';
import type { PeriodicSupervisorHost } from '../supervision/periodicSupervisor.ts';
import type { ContextSummary } from '../trace/contextSummary.ts';
import type { LoopEvidence } from './loopEvidence.ts';

/** The agent that the loop runs. */
export interface LoopHost
  extends RuntimeHooks,
    PeriodicSupervisorHost,
    Pick<MessageHost, 'persistMessage'>,
    Pick<TypedEmitter<AgentSessionEvents>, 'emit'> {
  readonly baseDeps: BaseDeps;
  readonly isRunning: boolean;
  /**
   * `readonly` protects the reference only; entries can still be added to the array.
   */
  readonly conversationTrace: TraceEntry[];
  readonly systemPromptText: string | null;
  /**
   * This and the task description are the only properties declared here that the loop may assign;
   * the other state is changed through the objects' own methods.
   */
  tokenCount: number;
  _currentTaskDescription: string | undefined;
  readonly runState: RunState;
  readonly turnFacts: TurnFacts;
  readonly actionPaths: ActionPaths;
  readonly summaryState: ContextSummary;
  readonly loopEvidence: LoopEvidence;
  readonly secrets: WrittenSecrets;
  getToolSet(request: ToolSetRequest): ToolSet;
  handleToolCall(call: ToolCall, context: ToolCallContext): Promise<ToolCallResult>;
}
