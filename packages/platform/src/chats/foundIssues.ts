// What agents had found when their window was closed. It would come with the findings, which nobody writes any more.
import { type ChatMessage, type IssueRecord, severityRank } from '@zorvanta/shared-types';
import { chatRepo } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';
import { chatNotes } from './turnEndings.ts';

/** Puts each issue into the chat, for the user to confirm or dismiss. Never fails. */
export async function showFoundIssues(
  sessionId: string,
  since: number,
  messages: readonly ChatMessage[],
): Promise<void> {
  try {
    const session = await chatRepo.getSession(sessionId);
    if (!session) return;
    const issues = await getPlatform().data.issues.list({ projectId: session.projectId });
    const told = messages
      .filter(({ childAgent }) => !childAgent)
      .map(({ actionArgs }) => JSON.stringify(actionArgs));
    const isNews = ({ id, status, detectedAt, detectedInSessionId: place }: IssueRecord) =>
      (status === 'draft' || status === 'pending') &&
      detectedAt >= since &&
      (place === sessionId || place.startsWith(`${sessionId}:`)) &&
      !told.some(args => args?.includes(`"${id}"`));
    const found = issues.filter(isNews).sort((a, b) => severityRank(b.severity) - severityRank(a.severity));
    const now = Date.now();
    for (const [place, issue] of found.entries()) {
      const message = toMessage(sessionId, issue, now - found.length + place);
      chatNotes.emit('message:added', { sessionId, message });
      await chatRepo.addMessage(message);
    }
  } catch (error) {
    console.warn('[chat] What was found before the window closed could not be shown:', error);
  }
}

function toMessage(sessionId: string, issue: IssueRecord, timestamp: number): ChatMessage {
  const {
    id: issueId,
    title,
    description,
    severity,
    confidence,
    reproSteps,
    evidence,
    screenshotUrl,
  } = issue;
  return {
    // Whoever is interrupted here as well writes the same message again.
    id: `${issueId}_found`,
    sessionId,
    role: 'model',
    text: '',
    timestamp,
    actionName: 'report_issue',
    actionArgs: { issueId, title, description, severity, confidence, reproSteps, evidence, screenshotUrl },
  };
}
