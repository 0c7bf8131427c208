import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { answer, textArgument } from '../../runtime/toolAnswer.ts';
import type { LeadAgent } from '../lead.ts';
import { findPlan, planNotFound, showPlan } from '../project/savedPlans.ts';

export async function handleLoadTestPlan(
  runtime: LeadAgent,
  { args }: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  const plan = await findPlan(runtime, session, textArgument(args.id));
  if (!plan) return answer({ status: 'error', error: planNotFound(args.id) });
  return answer(showPlan(runtime, plan));
}
