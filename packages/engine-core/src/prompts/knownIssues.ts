import type { IssueRecord, IssueStatus } from '@zorvanta/shared-types';

type KnownIssue = Pick<IssueRecord, 'title' | 'severity' | 'category' | 'url' | 'status' | 'dismissedAt'>;

/** A defect that everybody keeps quiet about would make the app look fine. */
const HEADINGS = {
  confirmed: 'Confirmed (report those that you meet again, each under its title here):',
  pending:
    'Reported before, and not judged yet (report those that you meet again, each under its title here):',
  dismissed: 'Dismissed (false positives, do not report them):',
};

/** Those of which agents are told. A draft belongs to a test that still goes on. */
export const TOLD_STATUSES = Object.keys(HEADINGS) as (keyof typeof HEADINGS)[] satisfies IssueStatus[];

/**
 * What the user thinks of them. An agent that has taken an issue back was wrong about one moment, which makes no later
 * report of the same false. And what was dismissed in one chat may be confirmed in another: then it is confirmed.
 */
export function withoutContradictions<Issue extends Pick<IssueRecord, 'title' | 'status' | 'dismissedAt'>>(
  issues: readonly Issue[],
): Issue[] {
  const key = ({ title }: Issue) => title.trim().toLowerCase();
  const confirmed = new Set(issues.filter(({ status }) => status === 'confirmed').map(key));
  return issues.filter(
    issue => issue.status !== 'dismissed' || (issue.dismissedAt !== 0 && !confirmed.has(key(issue))),
  );
}

/** Empty when there is nothing. */
export function buildKnownIssuesSection(known: readonly KnownIssue[]): string {
  const issues = withoutContradictions(known);
  const groups = TOLD_STATUSES.flatMap(status => listIssues(HEADINGS[status], issues, status));
  return groups.length > 0 ? ['KNOWN ISSUES:', ...groups, '', ''].join('\n') : '';
}

function listIssues(heading: string, issues: readonly KnownIssue[], wanted: IssueStatus): string[] {
  const lines = issues
    .filter(({ status }) => status === wanted)
    .map(
      ({ title, severity, category, url }) =>
        `- "${title}" (${severity}, ${category})${url ? ` at ${url}` : ''}`,
    );
  return lines.length > 0 ? [heading, ...lines] : [];
}
