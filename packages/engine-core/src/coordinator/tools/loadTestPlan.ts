/*
 * Finds a saved plan and shows it to the model, with the criteria of each `verify` step written
 * out. Steps of other types go out just as `showPlan` gives them.
 */
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { criteriaOf } from '../../plans/planCriteria.ts';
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
  // Taken out of the rest, so that the completed steps can go back in under the same name.
  const { steps, ...shown } = showPlan(runtime, plan);
  // Whoever adds a check to a step that is one itself would take that away.
  const told = steps.map(step => (step.type === 'verify' ? { ...step, criteria: criteriaOf(step) } : step));
  return answer({ ...shown, steps: told });
}
