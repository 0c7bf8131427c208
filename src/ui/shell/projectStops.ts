import type { TestPlanRecord } from '@zorvanta/shared-types';
import { routePaths } from '../routePaths.ts';

interface ProjectStops {
  projectId: string;
  plans: readonly Pick<TestPlanRecord, 'id' | 'title'>[];
  issues: readonly { id: string }[];
}

/** The pages that the keyboard walks through: the chat, each plan, each issue. */
function pathsOfStops({ projectId, plans, issues }: ProjectStops): string[] {
  const byTitle = plans.toSorted((a, b) => a.title.localeCompare(b.title, undefined, { numeric: true }));
  return [
    routePaths.projectAssistant(projectId),
    ...byTitle.map(plan => routePaths.testPlan(projectId, plan.id)),
    ...issues.map(issue => routePaths.issue(projectId, issue.id)),
  ];
}

/** The page before or after the one on the screen; behind the last comes the first. Null when there is no other. */
export function neighbourStop(stops: ProjectStops, pathname: string, step: 1 | -1): string | null {
  const paths = pathsOfStops(stops);
  if (paths.length < 2) return null;
  // A plan's history belongs to the plan, and any other page to the chat.
  const place = paths.findIndex(path => pathname === path || pathname.startsWith(`${path}/`));
  return paths[(Math.max(place, 0) + step + paths.length) % paths.length]!;
}
