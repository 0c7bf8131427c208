import type { FindingsCheckpointData, FindingsIssue, FindingsVerdict } from '../../contracts/checkpoints.ts';

/**
 * The verdict after what the user has said of the issues. It turns to the good only when nothing else speaks against a
 * release: what was not tested does not become fine because the issues of the rest were none.
 */
export function shownVerdict(
  { verdict, tested_areas, reported_issues = [] }: FindingsCheckpointData,
  isDismissed: (issue: FindingsIssue) => boolean,
): FindingsVerdict {
  const { recommendation, not_tested, other_concerns } = verdict;
  const isSettled = recommendation === 'ship' || recommendation === 'inconclusive';
  if (isSettled || reported_issues.length === 0 || !reported_issues.every(isDismissed)) return verdict;
  if (other_concerns) {
    const rationale = `All reported issues were dismissed. ${other_concerns}`;
    return { ...verdict, recommendation: 'conditional_ship', rationale };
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
