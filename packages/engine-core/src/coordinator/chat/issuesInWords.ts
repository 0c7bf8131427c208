import type { FindingsIssue } from '../../contracts/checkpoints.ts';
import { isSevere, worstFirst } from '../../issues/sameIssues.ts';
import { isUnweighed } from '../../issues/unweighed.ts';

/** Whether the loop detector alone speaks: that the test went in circles is no defect of the app. */
export const isTestingLimitation = ({ source, risk_path }: FindingsIssue): boolean =>
  source === 'LoopDetector' && risk_path === 'all_children_blocked';

/** That a network, somebody else's service or an agent has failed is no fault of the app. */
export const isBlocker = (issue: FindingsIssue): boolean =>
  isSevere(issue) && !isUnweighed(issue) && issue.category !== 'environment' && !isTestingLimitation(issue);

/** What a guard's own issue means for a release. */
const DOUBTS: Partial<Record<NonNullable<FindingsIssue['risk_path']>, string>> = {
  all_children_blocked: 'The agents got stuck before they could test anything to its end.',
  verification_unsatisfied:
    'An agent called its work done although a check had failed. Look at that before you release.',
  completion_ungrounded:
    'An agent reports a value that no page has shown. Look at it yourself before you release.',
};

/** The worst one by its title. */
export function describeIssues(issues: readonly FindingsIssue[]): string {
  const doubt = issues.flatMap(({ risk_path }) => (risk_path && DOUBTS[risk_path]) || [])[0];
  if (doubt) return doubt;
  const blockers = issues.filter(isBlocker);
  const [{ title } = { title: '' }, ...others] = worstFirst(blockers.length > 0 ? blockers : issues);
  const kind = blockers.length > 0 ? 'blocking issue' : 'issue';
  if (others.length === 0) return `${blockers.length > 0 ? 'A' : 'An'} ${kind} was found: ${title}.`;
  return `${others.length + 1} ${kind}s were found, among them: ${title}.`;
}

export const tellGone = (titles: readonly string[]): string => `No longer there: ${titles.join('; ')}.`;

/** Found by an earlier test, which says less than to meet it now. */
export const STILL_OPEN = 'Still open from earlier, and not shown to be fixed';

/** `host` is where it was seen, if the latest test was not there. */
export function listIssues(
  opening: string,
  [first, ...others]: readonly (FindingsIssue & { host?: string })[],
): string {
  if (!first) return '';
  const place = first.host ? ` (at ${first.host})` : '';
  const more = others.length > 0 ? ` (and ${others.length} more)` : '';
  return `${opening}: ${first.title}${place}${more}.`;
}
