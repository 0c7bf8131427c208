// Messages that are answered before any work begins, because the work would be a waste.
import type { ChatSession } from '@zorvanta/shared-types';
import type { UserRequest } from '../chatState.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import { addUserEntry } from '../conversation/openConversation.ts';
import type { LeadAgent } from '../lead.ts';
import { refusedGenericTarget, tellGenericTargetSkipped } from './genericTarget.ts';
import { asksToGoOn } from './goOn.ts';
import { isStopReply } from './stopReply.ts';

/** True when the message has its answer and no turn begins. */
export async function answeredByGuardrail(
  runtime: LeadAgent,
  session: ChatSession,
  { text, otherAddresses = [] }: UserRequest,
): Promise<boolean> {
  if (isStopReply(text)) return false;
  if (asksToGoOn(text)) forgetCircles(runtime);
  // One of them may be the user's own app.
  return otherAddresses.length === 0 && skipsGenericTarget(runtime, session, text);
}

async function skipsGenericTarget(runtime: LeadAgent, session: ChatSession, text: string): Promise<boolean> {
  const host = refusedGenericTarget(runtime, session);
  if (!host) return false;
  if (asksToGoOn(text)) {
    runtime.chat.genericTargetOverridden = true;
    runtime.log('info', 'CoordinatorRuntime', 'generic-target skip overridden by user', { host });
    return false;
  }
  await addUserEntry(runtime, session, text);
  await tellGenericTargetSkipped(runtime, session, host);
  return true;
}

// ---- Agents that went in circles

const SESSION_STRUCTURAL_LOOP_BLOCK_THRESHOLD = 2;
const STRUCTURAL_LOOP_BLOCK_PREFIX = 'Structural loop:';

/** For the agent's own loop. Children that end like that are counted when they end. */
export function countStructuralLoopBlock(runtime: LeadAgent, message: string): void {
  if (!message.startsWith(STRUCTURAL_LOOP_BLOCK_PREFIX)) return;
  runtime.chat.structuralLoopBlocks += 1;
  const details = {
    count: runtime.chat.structuralLoopBlocks,
    threshold: SESSION_STRUCTURAL_LOOP_BLOCK_THRESHOLD,
  };
  runtime.log('warn', 'CoordinatorRuntime', 'session structural loop-block recorded', details);
}

/** What was in vain so often is not done once more before the user has insisted. Anything new may get further. */
export const goesInCircles = ({ chat }: LeadAgent): boolean =>
  chat.structuralLoopBlocks >= SESSION_STRUCTURAL_LOOP_BLOCK_THRESHOLD;

export async function askAboutCircles(runtime: LeadAgent, session: ChatSession): Promise<void> {
  const { chat, sessionId, baseDeps } = runtime;
  const count = chat.structuralLoopBlocks;
  baseDeps.sink.emit({
    kind: 'agent_lifecycle',
    ts: Date.now(),
    sessionId,
    event: 'session_loop_block_cap',
    iteration: 0,
    details: `structuralLoopBlockCount=${count}`,
  });
  const question = `This session has hit the structural-loop guardrail ${count} times. Continuing may not converge and can spend a lot of tokens. Reply "continue anyway" to override for this session, or start a fresh session with a narrower target or credentials.`;
  await emitCoordinatorMessage(runtime, session, question, {
    actionName: 'exploration_blocked',
    actionArgs: {
      reason: 'session_loop_block_cap',
      structuralLoopBlockCount: count,
      threshold: SESSION_STRUCTURAL_LOOP_BLOCK_THRESHOLD,
    },
  });
}

function forgetCircles(runtime: LeadAgent): void {
  const priorCount = runtime.chat.structuralLoopBlocks;
  if (priorCount < SESSION_STRUCTURAL_LOOP_BLOCK_THRESHOLD) return;
  runtime.chat.structuralLoopBlocks = 0;
  runtime.log('info', 'CoordinatorRuntime', 'session loop-block cap overridden by user', { priorCount });
}
