// Some issues stand on a card alone, until somebody decides on them.
import { type IssueRecord, type IssueSeverity, knownSeverity } from '@zorvanta/shared-types';
import type { ReportedIssue } from '../contracts/explorer.ts';
import { textOf } from '../reading/words.ts';

/**
 * A severity that is missing or not a known one becomes "medium", so the record never goes
 * without.
 */
export const severityOf = ({ severity }: Partial<Pick<ReportedIssue, 'severity'>>): IssueSeverity =>
  knownSeverity(textOf(severity)) ?? 'medium';

/** The issue as its card tells it. */
export function issueFromCard(
  reported: ReportedIssue,
  { projectId, sessionId, seenAt = Date.now() }: { projectId: string; sessionId: string; seenAt?: number },
): IssueRecord {
  const { id, title, description, hasScreenshot, screenshotUrl, evidence, repro_steps } = reported;
  const { category = 'ux', url = '' } = reported;
  // The record keeps the id of the card and starts as pending. One moment, `seenAt`, serves as
  // time of detection, creation and last update; callers who convert an older card have to pass
  // it, or the present time is taken.
  return {
    id,
    projectId,
    status: 'pending',
    title,
    description,
    severity: severityOf(reported),
    category,
    confidence: 0,
    reproSteps: repro_steps,
    hasScreenshot,
    screenshotUrl,
    url,
    detectedAt: seenAt,
    detectedInSessionId: sessionId,
    evidence,
    createdAt: seenAt,
    updatedAt: seenAt,
  };
}
