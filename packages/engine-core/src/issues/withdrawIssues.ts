import type { ChatSession } from '@zorvanta/shared-types';
import type { IssueHost } from './issueHost.ts';
import { withdrawn } from './oneDefect.ts';

interface Host {
  readonly baseDeps: Pick<IssueHost['baseDeps'], 'issuesRepo'>;
  readonly turn: Pick<IssueHost['turn'], 'reportedIssues'>;
}

/** Takes back what the agent has filed. What the user has confirmed meanwhile stays. */
export async function withdrawIssues(
  { turn, baseDeps: { issuesRepo } }: Host,
  { projectId }: Pick<ChatSession, 'projectId'>,
  ids: readonly string[],
): Promise<void> {
  // What others have found is not its own to take back.
  const own = turn.reportedIssues.map(({ id }) => id).filter(id => ids.includes(id));
  if (own.length === 0) return;
  for (const issue of (await issuesRepo.list(projectId)).filter(({ id }) => own.includes(id))) {
    let now = withdrawn(issue);
    if (issuesRepo.change) now = (await issuesRepo.change(issue.id, withdrawn)) ?? now;
    else await issuesRepo.upsert(now);
    if (now.status !== 'dismissed') continue;
    const place = turn.reportedIssues.findIndex(({ id }) => id === issue.id);
    if (place >= 0) turn.reportedIssues.splice(place, 1);
  }
}
