import type { ChatSession } from '@zorvanta/shared-types';
import type { RunLoopResult } from '../../contracts/loop.ts';
import type { LeadAgent } from '../lead.ts';
import { addInstruction, ensureCoordinatorTraceLoaded } from './openConversation.ts';

/** How many answers the model gets for a kind of work. */
const ITERATIONS = { work: 50, afterDiscovery: 20, presentFindings: 15, drain: 10 } as const;

/** The model works with the Coordinator's tools until it presents something, asks or answers. */
export async function runModelLoop(
  runtime: LeadAgent,
  session: ChatSession,
  taskDescription: string,
  work: keyof typeof ITERATIONS = 'work',
): Promise<RunLoopResult> {
  await ensureCoordinatorTraceLoaded(runtime, session);
  // Some providers refuse a conversation in which the agent itself spoke last.
  if (runtime.conversationTrace.at(-1)?.role === 'model') {
    await addInstruction(runtime, session, taskDescription);
  }
  return runtime.runLoop({
    session,
    maxIterations: ITERATIONS[work],
    taskDescription,
    isMobile: false,
    snapshotOnly: false,
  });
}
