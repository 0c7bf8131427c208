// A findings card after which nobody has tested anything: the model has changed a plan on it, or shows it again.
import type { FindingsIssue, FindingsMessageArgs, TestedArea } from '../../contracts/checkpoints.ts';
import { keepStoredFields } from '../../plans/revisedSteps.ts';
import { shownVerdict } from '../chat/shownVerdict.ts';
import { matchesOfArea } from '../project/areaNames.ts';
import type { AreaClaim, FindingsClaims } from './claims.ts';

/** Results, issues and verdict stand. So do the user's decisions, except on plans that are other ones now. */
export function reviseCard(
  card: FindingsMessageArgs,
  title: string,
  claims: FindingsClaims,
): FindingsMessageArgs {
  const { data, issueDecisions = {}, savedPlanIdsByIndex = {} } = card;
  const revised = reviseDrafts(data.tested_areas, claims.areas);
  const isDismissed = ({ id }: FindingsIssue) => issueDecisions[id] === 'dismissed';
  const reported_issues = (data.reported_issues ?? [])
    .filter(issue => !isDismissed(issue))
    .map(issue => ({ ...issue, carriedForward: true }));
  const { failing_plans: failing } = data;
  const once_they_pass = failing && shownVerdict({ ...data, verdict: failing.once_they_pass }, isDismissed);
  const saved = Object.entries(savedPlanIdsByIndex).filter(
    ([index]) => revised[Number(index)] === data.tested_areas[Number(index)],
  );
  return {
    type: 'findings',
    title: title || card.title,
    data: {
      ...data,
      tested_areas: revised,
      reported_issues,
      verdict: shownVerdict(data, isDismissed),
      ...(once_they_pass && { failing_plans: { ...failing, once_they_pass } }),
      suggestions: claims.suggestions.length > 0 ? claims.suggestions : data.suggestions,
    },
    ...(saved.length > 0 && { savedPlanIdsByIndex: Object.fromEntries(saved) }),
  };
}

/** Untouched areas stay the same objects, and in their places. */
export function reviseDrafts(areas: readonly TestedArea[], claims: readonly AreaClaim[]): TestedArea[] {
  const revised = [...areas];
  for (const { name, draft_steps = [] } of claims) {
    if (draft_steps.length === 0) continue;
    const before = matchesOfArea(revised, name, area => area.name)[0];
    const plan = {
      name,
      draft_steps: keepStoredFields(draft_steps, before?.draft_steps ?? []),
      is_untried: true as const,
    };
    if (before) revised[revised.indexOf(before)] = { ...before, ...plan };
    else revised.push({ ...plan, status: 'blocked' });
  }
  return revised;
}
