import type { FindingsCheckpointData, FindingsIssue, FindingsVerdict } from '../../contracts/checkpoints.ts';
import { isBlocker } from '../../issues/sameIssues.ts';
import { describeIssues, isTestingLimitation, listIssues, STILL_OPEN } from './issuesInWords.ts';

/**
 * The verdict after what the user has said of the issues: one that was dismissed is no reason any more. It turns to the
 * good only when nothing else speaks against a release: what was not tested does not become fine because the issues of
 * the rest were none.
 */
export function shownVerdict(
  { verdict, tested_areas, reported_issues = [] }: FindingsCheckpointData,
  isDismissed: (issue: FindingsIssue) => boolean,
): FindingsVerdict {
  const { recommendation, not_tested, other_concerns, is_held_back } = verdict;
  const left = reported_issues.filter(issue => !isDismissed(issue));
  const isSettled = recommendation === 'ship' || recommendation === 'inconclusive';
  if (isSettled || left.length === reported_issues.length) return verdict;
  if (left.length > 0) return withoutDismissed(verdict, left);
  if (other_concerns) {
    const rationale = `All reported issues were dismissed. ${other_concerns}`;
    return { ...verdict, recommendation: is_held_back ? 'do_not_ship' : 'conditional_ship', rationale };
  }
  const hasGaps =
    not_tested.length > 0 ||
    tested_areas.some(({ status }) => status === 'partial' || status === 'blocked') ||
    // Such an issue doubts the test itself.
    reported_issues.some(({ risk_path }) => risk_path);
  return hasGaps
    ? { recommendation: 'inconclusive', rationale: ALL_DISMISSED_WITH_GAPS, not_tested }
    : { recommendation: 'ship', rationale: 'All reported issues were dismissed.', not_tested };
}

const ALL_DISMISSED_WITH_GAPS = 'All reported issues were dismissed, but not everything could be tested.';

/** The old reason may name any of them, in words of its own. */
function withoutDismissed(verdict: FindingsVerdict, left: readonly FindingsIssue[]): FindingsVerdict {
  const { recommendation, other_concerns, is_held_back } = verdict;
  const found = left.filter(({ carriedForward }) => !carriedForward);
  const old = left.filter(({ carriedForward }) => carriedForward);
  const rationale = [
    found.length > 0 ? describeIssues(found) : '',
    listIssues(STILL_OPEN, old),
    other_concerns,
  ]
    .filter(Boolean)
    .join(' ');
  if (!is_held_back && left.every(isTestingLimitation)) {
    return { ...verdict, recommendation: 'inconclusive', rationale };
  }
  const isBlocked = is_held_back || found.some(isBlocker);
  const isSofter = recommendation === 'do_not_ship' && !isBlocked;
  return { ...verdict, recommendation: isSofter ? 'conditional_ship' : recommendation, rationale };
}
