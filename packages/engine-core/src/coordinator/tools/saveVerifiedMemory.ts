/*
 * Hands the model's claim, with the run, step and counts it cites, to the memory write and returns
 * the verdict as the tool's answer.
 */
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { runVerifiedMemoryWrite } from '../../memory/saveVerifiedMemory.ts';
import { answer } from '../../runtime/toolAnswer.ts';
import { saveVerifiedMemory } from '../../tools/coordinatorToolDefs.ts';
import { readToolArgs } from '../../tools/readToolArgs.ts';
import type { LeadAgent } from '../lead.ts';

/** What an agent has learned, if a run of the project proves it. */
export async function handleSaveVerifiedMemory(
  runtime: LeadAgent,
  call: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  const { args, refusal } = readToolArgs(saveVerifiedMemory, call.args);
  if (!args) return answer({ status: 'error', error: refusal });
  const { baseDeps, chat } = runtime;
  const { run_id, step_index, observed_fails, observed_total, ...claim } = args;
  // The session's ids come after the spread, so a field of the same name in the claim cannot
  // replace them.
  const { response, accepted } = await runVerifiedMemoryWrite(
    {
      ...claim,
      projectId: session.projectId,
      sessionId: session.id,
      enabled: chat.memoryWritebackEnabled,
      runId: run_id,
      stepIndex: step_index,
      observedFails: observed_fails,
      observedTotal: observed_total,
    },
    { memoryRepo: baseDeps.memoryRepo, testPlanV2RunRepo: baseDeps.testPlanV2RunRepo ?? {} },
    chat.memoryWriteback,
    diagnostic => runtime.log('info', 'QAModel', 'memory_write', diagnostic),
  );
  // A claim that was read but not accepted is "refused", while "error" above means that the
  // arguments could not be read. The response goes along in both cases.
  return answer({ status: accepted ? 'saved' : 'refused', message: response });
}
