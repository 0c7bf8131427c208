/** The addresses of all screens. Links are built here and nowhere else. */
export const FIXED_ROUTES = { HOME: '/', SETTINGS: '/settings', NEW_PROJECT: '/projects/new' } as const;

const project = (projectId: string) => `/projects/${projectId}`;
const testPlan = (projectId: string, planId: string) => `${project(projectId)}/test-plans-v2/${planId}`;

export const routePaths = {
  project,
  projectAssistant: (projectId: string) => `${project(projectId)}/v2`,
  projectSettings: (projectId: string) => `${project(projectId)}/settings`,
  globalSettings: (projectId: string) => `${project(projectId)}/global-settings`,
  dashboard: (projectId: string) => `${project(projectId)}/dashboard`,
  activity: (projectId: string) => `${project(projectId)}/activity`,
  testPlans: (projectId: string) => `${project(projectId)}/test-plans-v2`,
  testPlan,
  testPlanHistory: (projectId: string, planId: string) => `${testPlan(projectId, planId)}/history`,
  testPlanRunDetail: (projectId: string, planId: string, runId: string) =>
    `${testPlan(projectId, planId)}/history/${runId}`,
  batchRun: (projectId: string, batchId: string) => `${project(projectId)}/batch-runs/${batchId}`,
  /** For whoever works on the agents. No control leads there: it is opened by its address. */
  selfTest: (projectId: string) => `${project(projectId)}/self-test`,
  issues: (projectId: string) => `${project(projectId)}/issues`,
  issue: (projectId: string, issueId: string) => `${project(projectId)}/issues/${issueId}`,
  resolvedIssues: (projectId: string) => `${project(projectId)}/issues/resolved`,
};

/** The project that a path inside the application belongs to, or null. */
export function projectIdOfPath(path: string): string | null {
  const id = /^\/projects\/([^/?#]+)/.exec(path)?.[1];
  return id && id !== 'new' ? id : null;
}

/** The project on the screen, for code that knows no routes: the page's path stands behind the "#". */
export function projectIdOfLocation({ hash, pathname }: Pick<Location, 'hash' | 'pathname'>): string | null {
  return projectIdOfPath(hash.replace(/^#/, '')) ?? projectIdOfPath(pathname);
}
