/*
 * Answers the model's call to send out an agent: it checks the arguments, then the limit for the
 * turn, then spawns, and puts the outcome into a tool answer. Bad arguments, a reached limit and a
 * refused spawn all come back as `failed` with a reason that the model can act on.
 */
import type { ToolCall, ToolCallContext, ToolCallResult, ToolResponse } from '../../contracts/loop.ts';
import { answer, endTurnWith } from '../../runtime/toolAnswer.ts';
import { spawnAgent } from '../../tools/coordinatorToolDefs.ts';
import { readToolArgs } from '../../tools/readToolArgs.ts';
import type { LeadAgent } from '../lead.ts';
import { explorerPayload, runnerPayload } from '../sending/child/childResult.ts';
import type { SpawnOutcome } from '../sending/order.ts';
import { spawn } from '../sending/spawn.ts';
import { refuseOneTooMany } from './spawnLimits.ts';

/** The model's own call: `spawn` put into words for it. */
export async function handleSpawnAgent(
  runtime: LeadAgent,
  call: ToolCall,
  { session, iteration }: ToolCallContext,
): Promise<ToolCallResult> {
  // The plan says what a Runner does, and a task can name itself.
  const spared = call.args.type === 'runner' ? { label: '', prompt: '' } : { label: '' };
  const { args, refusal } = readToolArgs(spawnAgent, call.args, spared);
  if (!args) return answer({ status: 'failed', error: refusal });
  // Checked before `spawn`, so a call over the limit starts nothing. Without approved areas 20
  // Explorers may go out, not counting discovery, and the 21st is refused here.
  const tooMany = refuseOneTooMany(runtime, call);
  if (tooMany) return answer({ status: 'failed', error: tooMany });
  const outcome = await spawn(runtime, { session, args, iteration, isModelCall: true });
  switch (outcome.kind) {
    case 'refused':
      return answer({ status: 'failed', error: outcome.reason });
    case 'started':
      return answer({ status: 'spawned', childId: outcome.child.id, label: outcome.child.label });
    case 'ended': {
      const response = await describeEnd(runtime, outcome);
      // A halt ends the turn together with the answer; otherwise the model goes on from the
      // result.
      return outcome.halted ? endTurnWith({ ...response, halted: true }) : answer(response);
    }
  }
}

const describeEnd = async (
  runtime: LeadAgent,
  { child, haltReason }: Extract<SpawnOutcome, { kind: 'ended' }>,
): Promise<ToolResponse> =>
  child.type === 'runner' ? runnerPayload(runtime, child) : { ...explorerPayload(child, haltReason) };
