import type { IssueRecord } from '@zorvanta/shared-types';

type KnownIssue = Pick<IssueRecord, 'title' | 'severity' | 'category' | 'url' | 'status'>;

const UNTOUCHED = {
  heading: 'KNOWN ISSUES (do not re-report):',
  confirmed: 'Confirmed:',
  dismissed: 'Dismissed (false positives):',
};
/** A defect that everybody keeps quiet about would make the app look fine. */
const REPORTED_AGAIN = {
  heading: 'KNOWN ISSUES:',
  confirmed: 'Confirmed (report those that you meet again, each under its title here):',
  dismissed: 'Dismissed (false positives, do not report them):',
};

/** Some agent may have taken back in one chat what the user has confirmed in another: then it is confirmed. */
export function withoutContradictions<Issue extends Pick<IssueRecord, 'title' | 'status'>>(
  issues: readonly Issue[],
): Issue[] {
  const key = ({ title }: Issue) => title.trim().toLowerCase();
  const confirmed = new Set(issues.filter(({ status }) => status === 'confirmed').map(key));
  return issues.filter(issue => issue.status !== 'dismissed' || !confirmed.has(key(issue)));
}

/** What the user has already judged. Empty when there is nothing. */
export function buildKnownIssuesSection(
  known: readonly KnownIssue[],
  { areReportedAgain = false } = {},
): string {
  const issues = withoutContradictions(known);
  const texts = areReportedAgain ? REPORTED_AGAIN : UNTOUCHED;
  const groups = [
    ...listIssues(texts.confirmed, issues, 'confirmed'),
    ...listIssues(texts.dismissed, issues, 'dismissed'),
  ];
  return groups.length > 0 ? [texts.heading, ...groups, '', ''].join('\n') : '';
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
