// Everything that the Coordinator's model calls comes by here.
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { answer, answerFailures } from '../../runtime/toolAnswer.ts';
import { refuseLongArgs } from '../../tools/readToolArgs.ts';
import type { LeadAgent } from '../lead.ts';
import { handleAskUser } from './askUser.ts';
import { handleCallServiceEndpoint } from './callServiceEndpoint.ts';
import { handleGetRunResults } from './getRunResults.ts';
import { handleListRuns } from './listRuns.ts';
import { handleListTestPlans } from './listTestPlans.ts';
import { handleLoadTestPlan } from './loadTestPlan.ts';
import { handleCheckpoint } from './presentCheckpoint.ts';
import { handleReadAppMap } from './readAppMap.ts';
import { handleRememberForUser } from './rememberForUser.ts';
import { handleResolveIssue } from './resolveIssue.ts';
import { handleSaveTestPlan } from './saveTestPlan.ts';
import { handleSaveVerifiedMemory } from './saveVerifiedMemory.ts';
import { handleSpawnAgent } from './spawnAgent.ts';
import { handleUpdateAppMap } from './updateAppMap.ts';

/**
 * A handler may answer at once or with a promise. `dispatch` awaits either, so both kinds can
 * stand in the same table.
 */
type Handler = (
  runtime: LeadAgent,
  call: ToolCall,
  context: ToolCallContext,
) => ToolCallResult | Promise<ToolCallResult>;

/**
 * Keyed by the name that the model calls. In a `Map` a name like "constructor" finds nothing,
 * while a plain object would hand out an inherited function for it.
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

/** What the user may have asked to be another one afterwards. */
const CHANGES_RECORDS: ReadonlySet<string> = new Set([
  'save_test_plan',
  'remember_for_user',
  'save_verified_memory',
  'resolve_issue',
]);

/**
 * Lookup, length check and handler all run inside the callback for `answerFailures`, so what any
 * of them throws is left to that. Both refusals return before a handler has run.
 */
export function dispatch(
  runtime: LeadAgent,
  call: ToolCall,
  context: ToolCallContext,
): Promise<ToolCallResult> {
  return answerFailures(runtime, call, async () => {
    const handler = HANDLERS.get(call.name);
    if (!handler) return answer({ status: 'error', error: `Unknown tool: ${call.name}` });
    const tooLong = refuseLongArgs(call.name, call.args);
    if (tooLong) return answer({ status: 'error', error: tooLong });
    const result = await handler(runtime, call, context);
    // Read only after the handler has returned, so one that throws leaves the flag as it was. A
    // response without a status turns into the string "undefined" and counts as a change. The flag
    // is only ever set here: a later call that fails does not take back an earlier save.
    // `present_checkpoint` is not in the set, as its handler sets the flag itself when findings
    // bring draft steps.
    if (CHANGES_RECORDS.has(call.name) && !['error', 'unchanged'].includes(String(result.response.status)))
      runtime.turn.hasChangedRecords = true;
    return result;
  });
}
