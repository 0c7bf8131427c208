import { getWebClient } from '@zorvanta/platform';
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { routePaths } from '../../routePaths.ts';

/** Where the things on the dashboard lead. In a sample they lead nowhere. */
export interface DashboardPaths {
  plan?: (planId: string) => string;
  run?: (run: TestPlanV2Run) => string;
  batch?: (batchRunId: string) => string;
}

export const NO_PATHS: DashboardPaths = {};

export const dashboardPaths = (projectId: string): DashboardPaths => ({
  plan: planId => routePaths.testPlanHistory(projectId, planId),
  run: ({ testPlanId, id }) => routePaths.testPlanRunDetail(projectId, testPlanId, id),
  // Only a web service knows batches.
  batch: getWebClient() && (id => routePaths.batchRun(projectId, id)),
});
