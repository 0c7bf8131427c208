// The verdict on one focused task follows from its child's result. No model has a say in it.
import type { FindingsIssue, FindingsVerdict } from '../../contracts/checkpoints.ts';
import { isSevere, worstFirst } from '../../issues/sameIssues.ts';
import { type EndedChild, hasTested } from '../sending/child/testedAreas.ts';
import { whyNotTested } from './notTested.ts';

/** Whether the loop detector alone speaks: that the test went in circles is no defect of the app. */
export const isTestingLimitation = ({ source, risk_path }: FindingsIssue): boolean =>
  source === 'LoopDetector' && risk_path === 'all_children_blocked';

function focusedTaskVerdictRecommendation(
  issues: readonly FindingsIssue[],
  childDidNotValidate: boolean,
): FindingsVerdict['recommendation'] {
  if (childDidNotValidate && issues.length > 0 && issues.every(isTestingLimitation)) return 'inconclusive';
  if (issues.some(isSevere)) return 'do_not_ship';
  return childDidNotValidate || issues.length > 0 ? 'conditional_ship' : 'ship';
}

const LOOPED =
  'Testing could not be completed — the loop detector stopped the run before validation finished. This is a testing limitation, not a confirmed product issue.';

export function focusedVerdict(
  child: EndedChild,
  issues: readonly FindingsIssue[],
): Pick<FindingsVerdict, 'recommendation' | 'rationale'> {
  const isTested = hasTested(child);
  const recommendation = focusedTaskVerdictRecommendation(issues, !isTested);
  if (recommendation === 'inconclusive') return { recommendation, rationale: LOOPED };
  // A summary begins as it likes, often with what works.
  const found = issues.length > 0 ? describeIssues(issues) : undefined;
  // It also tells what works, and what the test has left behind in the user's data.
  const outcome = isTested ? summaryOf(child) : whyNotTested(child);
  return { recommendation, rationale: found ? `${found} ${outcome}` : outcome };
}

/** The worst one by its title. */
export function describeIssues(issues: readonly FindingsIssue[]): string {
  const severe = issues.filter(isSevere);
  const [{ title } = { title: '' }, ...others] = worstFirst(severe.length > 0 ? severe : issues);
  const kind = severe.length > 0 ? 'blocking issue' : 'issue';
  if (others.length === 0) return `${severe.length > 0 ? 'A' : 'An'} ${kind} was found: ${title}.`;
  return `${others.length + 1} ${kind}s were found, among them: ${title}.`;
}

const MOST_CHARS = 800;

function summaryOf({ result }: EndedChild): string {
  const summary = result?.summary.trim() || 'Focused task completed.';
  return summary.length > MOST_CHARS ? `${summary.slice(0, MOST_CHARS).trimEnd()}…` : summary;
}
