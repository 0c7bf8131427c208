import { messageOf } from '../../errors/errorText.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { startInBackground } from './background.ts';
import { decideOrder } from './decideOrder.ts';
import { runInForeground } from './foreground.ts';
import type { SpawnOutcome, SpawnRequest } from './order.ts';
import { spawnRunner } from './runnerChild.ts';

/** Never throws, except when the turn is stopped before there is a child. */
export async function spawn(runtime: LeadAgent, request: SpawnRequest): Promise<SpawnOutcome> {
  const { turn } = runtime;
  turn.signal.throwIfAborted();
  try {
    return await turn.childWork.track(sendAgent(runtime, turn, request));
  } catch (error) {
    turn.signal.throwIfAborted();
    const reason = messageOf(error);
    runtime.log('error', 'CoordinatorRuntime', 'spawn_agent failed', { label: request.args.label, reason });
    return { kind: 'refused', reason: `The agent could not be sent out: ${reason}` };
  }
}

async function sendAgent(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  request: SpawnRequest,
): Promise<SpawnOutcome> {
  if (request.args.type === 'runner') return spawnRunner(runtime, turn, request);
  const order = await decideOrder(runtime, turn, request);
  if ('refusal' in order) return { kind: 'refused', reason: order.refusal };
  if (order.background) return startInBackground(runtime, turn, order);
  const run = () => {
    // The one before it may have taken long.
    turn.signal.throwIfAborted();
    return runInForeground(runtime, turn, order);
  };
  // Whoever goes on in a browser of its own is in nobody's way, and the user has just answered it.
  return order.resumes?.browserId ? run() : turn.childWork.inSharedBrowser(run);
}
