import type { AgentDependencies } from '../contracts/coordinator.ts';
import type { ToolSet } from '../llm/modelClient.ts';
import type { BaseRuntime } from '../runtime/baseRuntime.ts';
import type { ChatState } from './chatState.ts';
import type { Patience } from './patience.ts';
import type { CoordinatorTurn } from './turn.ts';

/** The lead agent as all functions in these folders see it: what it is given, and what it remembers. */
export interface LeadAgent extends BaseRuntime<AgentDependencies> {
  /** The latest one. Between two turns it is over. */
  turn: CoordinatorTurn;
  readonly chat: ChatState;
  readonly maxConcurrentChildren: number;
  /** With all that is waited for outside of this agent. */
  readonly patience: Patience;
  getToolSet(): ToolSet;
}
