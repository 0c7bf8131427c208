import type { ChatSession, IssueRecord } from '@zorvanta/shared-types';
import type { ReportedIssue } from '../../contracts/explorer.ts';
import { toReportedIssue } from '../../issues/reportIssue.ts';
import type { LeadAgent } from '../lead.ts';
import { cardsOf } from './cards.ts';

export interface KnownIssue extends ReportedIssue {
  /** Missing for a broken control or a doubt, which stand on their cards alone until the user confirms them. */
  stored?: IssueRecord;
}

export async function findKnownIssue(
  { baseDeps, turn }: LeadAgent,
  { projectId }: Pick<ChatSession, 'projectId'>,
  id: string,
): Promise<KnownIssue | undefined> {
  const stored = (await baseDeps.issuesRepo.list(projectId)).find(each => each.id === id);
  if (stored) return { ...toReportedIssue(stored), stored };
  const shown = cardsOf(turn.messages, 'findings').flatMap(({ data }) => data.reported_issues ?? []);
  return shown.findLast(each => each.id === id);
}
