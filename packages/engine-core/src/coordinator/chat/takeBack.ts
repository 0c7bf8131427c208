import type { ChatSession, ProjectMemoryItem, SessionConfig } from '@zorvanta/shared-types';
import type { Move } from '../../contracts/coordinator.ts';
import { withdrawn } from '../../issues/oneDefect.ts';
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
  const move = await forgetWorkSince(runtime, session, messageTimestamp);
  chat.newRequests.clear();
  chat.isInterrupted = runtime.conversationTrace.some(({ _pausedTurnObjective }) => _pausedTurnObjective);
  const { pauseState } = session;
  const isPauseLater = pauseState !== undefined && pauseState.pausedAt >= messageTimestamp;
  // Fails when it cannot be stored: the chat then keeps its messages, too.
  await chatRepo.updateSessionFields(runtime.sessionId, {
    conversationTrace: runtime.conversationTrace,
    ...(isPauseLater && { pauseState: undefined }),
    ...(move && { config: movedBack(session.config, move) }),
  });
  await withdrawIssuesSince(runtime, session, messageTimestamp);
  await restoreNotesBefore(runtime, messageTimestamp);
}

const movedBack = (config: SessionConfig, { initialUrl, replacedUrl }: Move): SessionConfig => ({
  ...config,
  initialUrl,
  replacedUrl,
});

/** What the message said of all later tests. The word on what is kept of it, and what is not any more, stands behind it. */
async function restoreNotesBefore({ sessionId, baseDeps }: LeadAgent, time: number): Promise<void> {
  const { chatRepo, memoryRepo } = baseDeps;
  const messages = await chatRepo.listMessages(sessionId, { withOutlines: false });
  // The latest first: a later message may have taken back what an earlier one has noted.
  for (const { timestamp, actionArgs } of messages.toReversed()) {
    if (timestamp < time) continue;
    const forgotten = actionArgs?.forgottenNote as ProjectMemoryItem | undefined;
    if (forgotten) await memoryRepo.upsert({ ...forgotten, updatedAt: Date.now() });
    if (actionArgs?.keptNote) await memoryRepo.delete(String(actionArgs.keptNote));
  }
}

/** Their cards go with the messages, and nobody could judge them any more. */
async function withdrawIssuesSince(
  { sessionId, baseDeps: { issuesRepo } }: LeadAgent,
  { projectId }: ChatSession,
  time: number,
): Promise<void> {
  const isOfChat = (id = '') => id === sessionId || id.startsWith(`${sessionId}:`);
  const issues = await issuesRepo.list(projectId, { status: ['draft', 'pending'] });
  const filed = issues.filter(
    ({ detectedInSessionId, detectedAt }) => detectedAt >= time && isOfChat(detectedInSessionId),
  );
  for (const { id } of filed) await issuesRepo.change?.(id, withdrawn);
}
