// Sends out one agent: an Explorer for an area of the app, or a Runner for a saved plan.
import type { ChatSession } from '@zorvanta/shared-types';
import type { z } from 'zod';
import type { ToolCall, ToolCallContext, ToolCallResult, ToolResponse } from '../../contracts/loop.ts';
import { messageOf } from '../../errors/errorText.ts';
import { answer, endTurnWith } from '../../runtime/toolAnswer.ts';
import { type spawn_agent_schema, spawnAgent } from '../../tools/coordinatorToolDefs.ts';
import { readToolArgs } from '../../tools/readToolArgs.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';
import type { ChildState, CoordinatorTurn } from '../turn.ts';
import { startInBackground } from './background.ts';
import { explorerPayload, runnerPayload } from './childAnswer.ts';
import { runInForeground } from './foreground.ts';
import { spawnRunner } from './runnerChild.ts';
import { decideOrder } from './spawnGates.ts';

export type SpawnArgs = z.infer<typeof spawn_agent_schema>;

export interface SpawnRequest {
  session: ChatSession;
  args: SpawnArgs;
  /** The Coordinator's loop, for the trace ids of what the child announces; 1 outside of one. */
  iteration?: number;
  /** The model's own calls are held against what was seen, and a repeated one is taken for a slip. */
  isModelCall?: boolean;
  /** The child goes on with what this one left behind, in the same browser. */
  resumes?: ChildState;
}

export type SpawnOutcome =
  /** There is no child. The reason is for the model, and for the user under "not tested". */
  | { kind: 'refused'; reason: string }
  /** Works in the background; its result comes by `pendingChildResults`. */
  | { kind: 'started'; child: ChildState }
  /** `child` holds the whole result. `halted`: the turn waits for the user, or cannot go on, for the reason given. */
  | { kind: 'ended'; child: ChildState; halted: boolean; haltReason?: string };

/** Never throws, except when the turn is stopped before there is a child. */
export async function spawn(runtime: CoordinatorRuntime, request: SpawnRequest): Promise<SpawnOutcome> {
  const { turn } = runtime;
  turn.signal.throwIfAborted();
  try {
    return await turn.childWork.track(sendOut(runtime, turn, request));
  } catch (error) {
    turn.signal.throwIfAborted();
    const reason = messageOf(error);
    runtime.log('error', 'CoordinatorRuntime', 'spawn_agent failed', { label: request.args.label, reason });
    return { kind: 'refused', reason: `The agent could not be sent out: ${reason}` };
  }
}

async function sendOut(
  runtime: CoordinatorRuntime,
  turn: CoordinatorTurn,
  request: SpawnRequest,
): Promise<SpawnOutcome> {
  if (request.args.type === 'runner') return spawnRunner(runtime, turn, request);
  const order = await decideOrder(runtime, turn, request);
  if ('refusal' in order) return { kind: 'refused', reason: order.refusal };
  if (order.background) return startInBackground(runtime, turn, order);
  return turn.childWork.inSharedBrowser(() => {
    // The one before it may have taken long.
    turn.signal.throwIfAborted();
    return runInForeground(runtime, turn, order);
  });
}

/** The model's own call: `spawn` put into words for it. */
export async function handleSpawnAgent(
  runtime: CoordinatorRuntime,
  call: ToolCall,
  { session, iteration }: ToolCallContext,
): Promise<ToolCallResult> {
  // The plan says what a Runner does, and a task can name itself.
  const spared = call.args.type === 'runner' ? { label: '', prompt: '' } : { label: '' };
  const { args, refusal } = readToolArgs(spawnAgent, call.args, spared);
  if (!args) return answer({ status: 'failed', error: refusal });
  const outcome = await spawn(runtime, { session, args, iteration, isModelCall: true });
  switch (outcome.kind) {
    case 'refused':
      return answer({ status: 'failed', error: outcome.reason });
    case 'started':
      return answer({ status: 'spawned', childId: outcome.child.id, label: outcome.child.label });
    case 'ended': {
      const response = await describeEnd(runtime, outcome);
      return outcome.halted ? endTurnWith({ ...response, halted: true }) : answer(response);
    }
  }
}

const describeEnd = async (
  runtime: CoordinatorRuntime,
  { child, haltReason }: Extract<SpawnOutcome, { kind: 'ended' }>,
): Promise<ToolResponse> =>
  child.type === 'runner' ? runnerPayload(runtime, child) : { ...explorerPayload(child, haltReason) };
