// An agent often learns a step later that a defect of its own is none. The user must not have to find that out again.
import { withdrawn } from '../issues/oneDefect.ts';
import type { ReportGate } from './reportGates.ts';

export const withdrawIssues: ReportGate = async ({ turn, baseDeps }, { withdrawnIssues, context }) => {
  const { issuesRepo } = baseDeps;
  const isMeant = ({ id }: { id: string }) => withdrawnIssues.includes(id);
  if (!turn.reportedIssues.some(isMeant)) return undefined;
  for (const issue of (await issuesRepo.list(context.session.projectId)).filter(isMeant)) {
    let now = withdrawn(issue);
    if (issuesRepo.change) now = (await issuesRepo.change(issue.id, withdrawn)) ?? now;
    else await issuesRepo.upsert(now);
    // The user may have confirmed it at this moment.
    if (now.status === 'dismissed') {
      turn.reportedIssues = turn.reportedIssues.filter(({ id }) => id !== issue.id);
    }
  }
  return undefined;
};
