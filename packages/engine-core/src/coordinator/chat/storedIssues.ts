// People release by what a list of issues lacks. One that nobody could read is no empty one.
import type { IssueRecord } from '@zorvanta/shared-types';
import { messageOf } from '../../errors/errorText.ts';
import type { LeadAgent } from '../lead.ts';

export const UNREAD_ISSUES = 'What earlier tests have found could not be read.';

interface StoredIssues {
  stored: IssueRecord[];
  isUnread?: true;
}

/** All of the project. */
export async function readIssues(runtime: LeadAgent, projectId: string): Promise<StoredIssues> {
  try {
    return { stored: await runtime.baseDeps.issuesRepo.list(projectId, { mustBeRead: true }) };
  } catch (error) {
    runtime.turn.signal.throwIfAborted();
    runtime.log('warn', 'CoordinatorRuntime', 'Issues not read', { error: messageOf(error) });
    return { stored: [], isUnread: true };
  }
}
