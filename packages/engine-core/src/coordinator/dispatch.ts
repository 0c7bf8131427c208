// Everything that the Coordinator's model calls comes by here.
import type { ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import { answer, answerFailures } from '../runtime/toolAnswer.ts';
import { refuseLongArgs } from '../tools/readToolArgs.ts';
import { handleCheckpoint } from './checkpoints/present.ts';
import { handleSpawnAgent } from './children/spawn.ts';
import type { CoordinatorRuntime } from './coordinatorRuntime.ts';
import { handleReadAppMap, handleUpdateAppMap } from './knowledge/appMapTools.ts';
import { handleAskUser } from './knowledge/askUser.ts';
import { handleResolveIssue } from './knowledge/issueTools.ts';
import { handleRememberForUser, handleSaveVerifiedMemory } from './knowledge/memoryTools.ts';
import {
  handleGetRunResults,
  handleListRuns,
  handleListTestPlans,
  handleLoadTestPlan,
} from './knowledge/planTools.ts';
import { handleSaveTestPlan } from './knowledge/savePlan.ts';
import { handleCallServiceEndpoint } from './knowledge/serviceEndpoint.ts';

/**
 * A handler may answer at once or later; `dispatch` awaits both alike.
 */
type Handler = (
  runtime: CoordinatorRuntime,
  call: ToolCall,
  context: ToolCallContext,
) => ToolCallResult | Promise<ToolCallResult>;

/**
 * The names have to match those in the tool sets the model is offered, or a call ends as an
 * unknown tool. `save_verified_memory` always has its handler here, though the model is offered it
 * only while memory writeback is enabled. Being a Map, it finds no inherited names such as
 * `toString`.
 */
const HANDLERS: ReadonlyMap<string, Handler> = new Map<string, Handler>([
  ['spawn_agent', handleSpawnAgent],
  ['present_checkpoint', handleCheckpoint],
  ['ask_user', handleAskUser],
  ['list_test_plans', handleListTestPlans],
  ['load_test_plan', handleLoadTestPlan],
  ['save_test_plan', handleSaveTestPlan],
  ['list_runs', handleListRuns],
  ['get_run_results', handleGetRunResults],
  ['read_app_map', handleReadAppMap],
  ['update_app_map', handleUpdateAppMap],
  ['call_service_endpoint', handleCallServiceEndpoint],
  ['remember_for_user', handleRememberForUser],
  ['save_verified_memory', handleSaveVerifiedMemory],
  ['resolve_issue', handleResolveIssue],
]);

/**
 * Lookup, length check and handler all run inside the callback, so whatever one of them throws
 * reaches `answerFailures` as a rejection.
 */
export function dispatch(
  runtime: CoordinatorRuntime,
  call: ToolCall,
  context: ToolCallContext,
): Promise<ToolCallResult> {
  return answerFailures(runtime, call, async () => {
    const handler = HANDLERS.get(call.name);
    // The model can invent a name. It gets an error to read, and the turn goes on.
    if (!handler) return answer({ status: 'error', error: `Unknown tool: ${call.name}` });
    // Checked before the handler runs, so a refused call has had no effect yet.
    const tooLong = refuseLongArgs(call.name, call.args);
    return tooLong ? answer({ status: 'error', error: tooLong }) : handler(runtime, call, context);
  });
}
