import type { ChatSession } from '@zorvanta/shared-types';
import type { LeadAgent } from '../lead.ts';
import { forgetWorkSince } from './unfinishedWork.ts';

/** The user takes back a message with all that came after it. A pending scope goes with its card. */
export async function takeBackFrom(
  runtime: LeadAgent,
  given: ChatSession,
  messageTimestamp: number,
): Promise<void> {
  const { chat, baseDeps } = runtime;
  const { chatRepo } = baseDeps;
  const session = (await chatRepo.getSession(runtime.sessionId)) ?? given;
  await runtime.summaryState.truncateBeforeResubmit(session, messageTimestamp);
  await forgetWorkSince(runtime, session, messageTimestamp);
  chat.newRequests.clear();
  chat.isInterrupted = runtime.conversationTrace.some(({ _pausedTurnObjective }) => _pausedTurnObjective);
  const { pauseState } = session;
  const isPauseLater = pauseState !== undefined && pauseState.pausedAt >= messageTimestamp;
  // Fails when it cannot be stored: the chat then keeps its messages, too.
  await chatRepo.updateSessionFields(runtime.sessionId, {
    conversationTrace: runtime.conversationTrace,
    ...(isPauseLater && { pauseState: undefined }),
  });
}
