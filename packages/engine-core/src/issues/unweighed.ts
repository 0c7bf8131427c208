// Reports that nobody has compared with what the pages showed. Most false ones would not have stood up to that.
import type { ReportedIssue } from '../contracts/explorer.ts';

export const isUnweighed = ({ evidence }: Pick<ReportedIssue, 'evidence'>): boolean =>
  evidence?.isUnweighed === true;

/** Also read while a judge is still at it. */
const NOT_COMPARED =
  'Nobody has compared this report with what the pages showed yet. Look at it yourself before you confirm it.';

/** For whoever decides on it. */
export const withDoubtNoted = <Issue extends Pick<ReportedIssue, 'evidence' | 'description'>>(
  issue: Issue,
): Issue =>
  isUnweighed(issue) && !issue.description.includes(NOT_COMPARED)
    ? { ...issue, description: `${issue.description}\n\n${NOT_COMPARED}` }
    : issue;
