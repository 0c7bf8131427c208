/*
 * Answers with the saved plans of the session's project; the call's arguments are not read, so
 * nothing can narrow the list down.
 */
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { answer } from '../../runtime/toolAnswer.ts';
import type { LeadAgent } from '../lead.ts';
import { listPlans } from '../project/savedPlans.ts';

export async function handleListTestPlans(
  runtime: LeadAgent,
  _call: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  return answer({ plans: await listPlans(runtime.baseDeps, session.projectId) });
}
