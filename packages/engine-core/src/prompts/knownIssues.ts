import type { IssueRecord, IssueStatus } from '@zorvanta/shared-types';

type KnownIssue = Pick<
  IssueRecord,
  'title' | 'severity' | 'category' | 'url' | 'status' | 'dismissedAt' | 'detectedAt'
>;

/** A defect that everybody keeps quiet about would make the app look fine. */
const GROUPS: { heading: string; statuses: IssueStatus[] }[] = [
  {
    heading: 'Confirmed (report those that you meet again, each under its title here):',
    statuses: ['confirmed'],
  },
  {
    heading:
      'Reported before, and not judged yet (report those that you meet again, each under its title here):',
    statuses: ['pending', 'draft'],
  },
  { heading: 'Dismissed (false positives, do not report them):', statuses: ['dismissed'] },
];
/** Some users never judge any. */
const MOST_OF_A_GROUP = 50;

/** Those of which agents are told. */
export const TOLD_STATUSES = GROUPS.flatMap(({ statuses }) => statuses);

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
  const groups = GROUPS.flatMap(({ heading, statuses }) => {
    const lines = listIssues(issues.filter(({ status }) => statuses.includes(status)));
    return lines.length > 0 ? [heading, ...lines] : [];
  });
  return groups.length > 0 ? ['KNOWN ISSUES:', ...groups, '', ''].join('\n') : '';
}

const listIssues = (issues: readonly KnownIssue[]): string[] =>
  issues
    .toSorted((one, other) => other.detectedAt - one.detectedAt)
    .slice(0, MOST_OF_A_GROUP)
    .map(
      ({ title, severity, category, url }) =>
        `- "${title}" (${severity}, ${category})${url ? ` at ${url}` : ''}`,
    );
