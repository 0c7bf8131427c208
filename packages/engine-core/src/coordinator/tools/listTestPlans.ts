import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { answer } from '../../runtime/toolAnswer.ts';
import type { LeadAgent } from '../lead.ts';

export async function handleListTestPlans(
  runtime: LeadAgent,
  _call: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  const plans = (await runtime.baseDeps.testPlanV2Repo?.list?.(session.projectId)) ?? [];
  return answer({
    plans: plans.map(({ id, title, steps }) => ({ id, title, stepCount: steps?.length ?? 0 })),
  });
}
