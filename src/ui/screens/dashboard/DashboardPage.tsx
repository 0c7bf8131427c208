/*
 * Gathers what the dashboard of one project needs and hands it to DashboardView, which draws it.
 * The project comes from the route, and its plans and runs from their own hooks. Both then go on
 * to useOlderRuns, together with whether the runs reached their limit.
 */
import { deletedPlanTitlesAtom, projectsAtom, startNewChat } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { useMemo } from 'react';
import { useNavigate, useParams } from 'react-router';
import { useGoBack } from '../../parts/page/useGoBack.ts';
import { usePlans } from '../../parts/plan/usePlans.ts';
import { useProjectRuns } from '../../parts/run/useRuns.ts';
import { routePaths } from '../../routePaths.ts';
import { DashboardView } from './DashboardView.tsx';
import { dashboardPaths } from './dashboardPaths.ts';
import { useOlderRuns } from './useOlderRuns.ts';

const MOST_RUNS = 500;

/** How the plans of a project have fared. */
export function DashboardPage() {
  const { projectId = '' } = useParams();
  const navigate = useNavigate();
  const goBack = useGoBack(routePaths.projectAssistant(projectId));
  const known = usePlans(projectId);
  const deletedTitles = useAtomValue(deletedPlanTitlesAtom)[projectId];
  const { defaultUrl } = useAtomValue(projectsAtom).find(({ id }) => id === projectId) ?? {};
  const { runs, asOf, failure, isLoading, reload } = useProjectRuns(projectId, MOST_RUNS);
  // Reaching the limit counts as truncated, even if the project has exactly 500 runs. Runs that
  // are not known yet count as 0.
  const isTruncated = (runs?.length ?? 0) >= MOST_RUNS;
  const olderRuns = useOlderRuns(known.plans, runs, isTruncated);
  const paths = useMemo(() => dashboardPaths(projectId), [projectId]);
  const retry = () => {
    reload();
    known.reload();
  };
  const startChat = async () => {
    // Leaves the page only if startNewChat resolves to something truthy; otherwise the user stays
    // here.
    if (await startNewChat(projectId)) await navigate(routePaths.projectAssistant(projectId));
  };
  // The key gives each project a fresh view, so the chosen days don't carry over. A failure is
  // held back while runs are loading.
  return (
    <DashboardView
      key={projectId}
      projectId={projectId}
      appUrl={defaultUrl ?? undefined}
      plans={known.plans}
      deletedTitles={deletedTitles}
      runs={runs}
      now={asOf}
      olderRuns={olderRuns}
      isTruncated={isTruncated}
      failure={isLoading ? undefined : (failure ?? known.failure)}
      paths={paths}
      onRetry={retry}
      onBack={goBack}
      onNewChat={() => void startChat()}
    />
  );
}
