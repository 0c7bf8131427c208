/*
 * Looks up one run by its id and answers with its outcome and that of its steps and their
 * criteria. A run of another project gets the same answer as one that does not exist, so the model
 * cannot tell the two apart.
 */
import { runTitle, type TestPlanV2Run, type TestPlanV2StepResult } from '@zorvanta/shared-types';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { answer, textArgument } from '../../runtime/toolAnswer.ts';
import type { LeadAgent } from '../lead.ts';

export async function handleGetRunResults(
  runtime: LeadAgent,
  { args }: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  const run = await runtime.baseDeps.testPlanV2RunRepo?.get?.(textArgument(args.run_id));
  return answer(
    run?.projectId === session.projectId
      ? describeRun(run)
      : { status: 'error', error: 'Run not found. `list_runs` shows the runs of a plan.' },
  );
}

/** A record also holds the run's whole chat and what its grading learned. */
const describeRun = (run: TestPlanV2Run) => ({
  run_id: run.id,
  test_plan_id: run.testPlanId,
  status: run.status,
  verdict: runTitle(run),
  summary: run.summary,
  errorMessage: run.errorMessage,
  steps: run.stepResults?.map(describeStep) ?? [],
});

/**
 * Picks fields one by one, so a new field of the record stays hidden until it is added here. A
 * step without criteria results has `criteria` undefined, whereas a run without step results has
 * an empty list.
 */
const describeStep = ({ stepIndex, status, note, step, criteriaResults }: TestPlanV2StepResult) => ({
  step_index: stepIndex,
  text: step?.text,
  status,
  note,
  criteria: criteriaResults?.map(result => ({
    check: result.check,
    strict: result.strict,
    passed: result.passed,
    note: result.note,
    observed: result.observed,
  })),
});
