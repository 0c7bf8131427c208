import type {
  FindingsCheckpointData,
  FindingsIssue,
  FindingsMessageArgs,
  FindingsVerdict,
} from '../../contracts/checkpoints.ts';
import { inSentences } from '../../reading/words.ts';
import { describeIssues, isBlocker, isTestingLimitation, listIssues, STILL_OPEN } from './issuesInWords.ts';

/** A card after what the user has said of its issues. */
export function findingsAsShown({ data, issueDecisions = {} }: FindingsMessageArgs): FindingsCheckpointData {
  const isDismissed = ({ id }: FindingsIssue) => issueDecisions[id] === 'dismissed';
  return {
    ...data,
    ...(data.verdict && { verdict: shownVerdict(data, isDismissed) }),
    reported_issues: data.reported_issues?.filter(issue => !isDismissed(issue)),
  };
}

/**
 * The verdict after what has become of the issues since: one that was dismissed is no reason any more. It turns to the good
 * only when nothing else speaks against a release: what was not tested does not become fine because the issues of the rest
 * were none. Nor has anybody tested the app since an issue was mended in it.
 */
export function shownVerdict(
  { verdict, tested_areas, reported_issues = [] }: FindingsCheckpointData,
  isDismissed: (issue: FindingsIssue) => boolean,
  isResolved: (issue: FindingsIssue) => boolean = () => false,
): FindingsVerdict {
  const { recommendation, not_tested, other_concerns, is_held_back } = verdict;
  const standing = reported_issues.filter(issue => !isDismissed(issue));
  const left = standing.filter(issue => !isResolved(issue));
  const isSettled = recommendation === 'ship' || recommendation === 'inconclusive';
  if (isSettled || left.length === reported_issues.length) return verdict;
  const resolved = listIssues('Resolved since', standing.filter(isResolved));
  if (left.length > 0) return withoutSettled(verdict, left, resolved);
  if (other_concerns || resolved) {
    const rationale = inSentences([resolved || ALL_DISMISSED, other_concerns, resolved && TESTED_BEFORE]);
    return { ...verdict, recommendation: is_held_back ? 'do_not_ship' : 'conditional_ship', rationale };
  }
  const hasGaps =
    not_tested.length > 0 ||
    tested_areas.some(({ status }) => status === 'partial' || status === 'blocked') ||
    // Such an issue doubts the test itself.
    reported_issues.some(({ risk_path }) => risk_path);
  return hasGaps
    ? { recommendation: 'inconclusive', rationale: ALL_DISMISSED_WITH_GAPS, not_tested }
    : { recommendation: 'ship', rationale: ALL_DISMISSED, not_tested };
}

const ALL_DISMISSED = 'All reported issues were dismissed.';
const ALL_DISMISSED_WITH_GAPS = 'All reported issues were dismissed, but not everything could be tested.';
const TESTED_BEFORE = 'The rest was tested before that.';

/** The old reason may name any of them, in words of its own. */
function withoutSettled(
  verdict: FindingsVerdict,
  left: readonly FindingsIssue[],
  resolved: string,
): FindingsVerdict {
  const { recommendation, other_concerns, is_held_back } = verdict;
  const found = left.filter(({ carriedForward }) => !carriedForward);
  const old = left.filter(({ carriedForward }) => carriedForward);
  const rationale = inSentences([
    found.length > 0 && describeIssues(found),
    listIssues(STILL_OPEN, old),
    other_concerns,
    resolved,
  ]);
  if (!is_held_back && left.every(isTestingLimitation)) {
    return { ...verdict, recommendation: 'inconclusive', rationale };
  }
  const isBlocked = is_held_back || found.some(isBlocker);
  const isSofter = recommendation === 'do_not_ship' && !isBlocked;
  return { ...verdict, recommendation: isSofter ? 'conditional_ship' : recommendation, rationale };
}
