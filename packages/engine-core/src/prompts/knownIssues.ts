import type { IssueRecord } from '@zorvanta/shared-types';

type KnownIssue = Pick<IssueRecord, 'title' | 'severity' | 'category' | 'url' | 'status'>;

/** What the user has already judged. Empty when there is nothing. */
export function buildKnownIssuesSection(issues: readonly KnownIssue[]): string {
  const groups = [
    ...listIssues('Confirmed:', issues, 'confirmed'),
    ...listIssues('Dismissed (false positives):', issues, 'dismissed'),
  ];
  return groups.length > 0 ? ['KNOWN ISSUES (do not re-report):', ...groups, '', ''].join('\n') : '';
}

function listIssues(heading: string, issues: readonly KnownIssue[], wanted: IssueRecord['status']): string[] {
  const lines = issues
    .filter(({ status }) => status === wanted)
    .map(
      ({ title, severity, category, url }) =>
        `- "${title}" (${severity}, ${category})${url ? ` at ${url}` : ''}`,
    );
  return lines.length > 0 ? [heading, ...lines] : [];
}
