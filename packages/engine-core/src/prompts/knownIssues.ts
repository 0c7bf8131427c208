import type { IssueRecord, IssueStatus } from '@zorvanta/shared-types';
import { clipped } from '../reading/words.ts';

type KnownIssue = Pick<
  IssueRecord,
  'title' | 'description' | 'severity' | 'category' | 'url' | 'status' | 'dismissedAt' | 'detectedAt'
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
  {
    heading:
      'Dismissed by the user, only as told here and on that server: do not report that again, but say in your summary if your task asks about it. What fails in another way is a defect, with a title of its own:',
    statuses: ['dismissed'],
  },
];
/** Some users never judge any. */
const MOST_OF_A_GROUP = 50;
/** What "Saving fails" was, before the user dismissed it. */
const MOST_CHARS = 300;

/** Those of which agents are told. */
export const TOLD_STATUSES = GROUPS.flatMap(({ statuses }) => statuses);

/**
 * What the user thinks of them. An agent that has taken an issue back was wrong about one moment, which makes no later
 * report of the same false. And each chat has a record of its own for one defect: what was confirmed in any of them is
 * confirmed, and else the user may have dismissed it in one of them.
 */
export function withoutContradictions<
  Issue extends Pick<IssueRecord, 'title' | 'status' | 'dismissedAt' | 'url'>,
>(issues: readonly Issue[]): Issue[] {
  const key = ({ title }: Issue) => title.trim().toLowerCase();
  const keyOnPage = (issue: Issue) => `${key(issue)} ${issue.url}`;
  const confirmed = new Set(issues.filter(({ status }) => status === 'confirmed').map(key));
  const counts = issues.filter(
    issue => issue.status !== 'dismissed' || (issue.dismissedAt !== 0 && !confirmed.has(key(issue))),
  );
  const isJudged = ({ status }: Issue) => status === 'confirmed' || status === 'dismissed';
  const judged = new Set(counts.filter(isJudged).map(keyOnPage));
  return counts.filter(issue => isJudged(issue) || !judged.has(keyOnPage(issue)));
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

const listIssues = (issues: readonly KnownIssue[]): string[] => {
  const lines = issues
    .toSorted((one, other) => other.detectedAt - one.detectedAt)
    .map(({ title, severity, category, url, status, description }) => {
      const place = url ? ` at ${url}` : '';
      const told = status === 'dismissed' ? `: ${clipped(description.replace(/\s+/g, ' '), MOST_CHARS)}` : '';
      return `- "${title}" (${severity}, ${category})${place}${told}`;
    });
  return [...new Set(lines)].slice(0, MOST_OF_A_GROUP);
};
