/*
 * Finds a plan first and then gives a short account of its runs, in the order in which the
 * repository lists them. The steps are only counted here; `get_run_results` tells them in full.
 */
import { runTitle } from '@zorvanta/shared-types';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { answer, textArgument } from '../../runtime/toolAnswer.ts';
import type { LeadAgent } from '../lead.ts';
import { findPlan, planNotFound } from '../project/savedPlans.ts';

const MOST_RUNS = 5;

export async function handleListRuns(
  runtime: LeadAgent,
  { args }: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  const plan = await findPlan(runtime, session, textArgument(args.test_plan_id));
  if (!plan) return answer({ status: 'error', error: planNotFound(args.test_plan_id) });
  const runs = (await runtime.baseDeps.testPlanV2RunRepo?.list?.(plan.id)) ?? [];
  // Without the floor of 0, a limit of -2 would make `slice` return all but the last two. A limit
  // of "3" is no number and gives 5.
  const limit = typeof args.limit === 'number' ? Math.max(args.limit, 0) : MOST_RUNS;
  return answer({
    runs: runs.slice(0, limit).map(run => ({
      id: run.id,
      status: run.status,
      verdict: runTitle(run),
      createdAt: run.createdAt,
      endedAt: run.endedAt,
      summary: run.summary,
      stepCount: run.stepResults?.length ?? 0,
    })),
  });
}
