/*
 * Maps addresses to screens. Those for daily use are children of the root route, so they appear
 * inside `AppShell` and share its error screen; the design pages stand beside it and have neither.
 * A screen's code is fetched through `screen` on the first visit. The paths repeat by hand what
 * `routePaths` builds, so an address has to change in both places.
 */
import type { ComponentType } from 'react';
import { Navigate, type RouteObject, useParams } from 'react-router';
import { FIXED_ROUTES, routePaths } from './routePaths.ts';
import { StartPage } from './screens/start/StartPage.tsx';
import { AppShell } from './shell/AppShell.tsx';
import { RouteErrorScreen } from './shell/RouteErrorScreen.tsx';

/**
 * Has files of its own, which are loaded when the screen is first shown. Until then its place is empty. Only the start
 * page comes with the application itself, because every window opens with it.
 */
const screen = (load: () => Promise<ComponentType>) => ({
  // The router waits for this promise before it shows the route, and takes `Component` from the
  // result as if it had been written in the route itself. The pages are named exports, so each
  // `load` picks its own out of the imported module.
  lazy: async () => ({ Component: await load() }),
  hydrateFallbackElement: <></>,
});

/** With a project's sidebar beside it, or without. */
const globalSettings = screen(async () => (await import('./screens/settings/SettingsPage.tsx')).SettingsPage);

/**
 * The router ranks paths by how specific they are, not by their order here. So `projects/new` wins
 * over `projects/:projectId`, and `issues/resolved` over `issues/:issueId`, which would otherwise
 * take "resolved" for an id. For the same reason `*` gets only what no other path matches, and
 * sends it to the start page.
 */
export const AppRoutes: RouteObject[] = [
  {
    path: FIXED_ROUTES.HOME,
    element: <AppShell />,
    errorElement: <RouteErrorScreen />,
    children: [
      { index: true, element: <StartPage /> },
      {
        path: 'projects/new',
        ...screen(
          async () => (await import('./screens/project-editor/ProjectEditorPage.tsx')).ProjectEditorPage,
        ),
      },
      { path: 'settings', ...globalSettings },
      { path: 'projects/:projectId/global-settings', ...globalSettings },
      {
        path: 'projects/:projectId/settings',
        ...screen(
          async () =>
            (await import('./screens/project-settings/ProjectSettingsPage.tsx')).ProjectSettingsPage,
        ),
      },
      {
        path: 'projects/:projectId/issues',
        ...screen(async () => (await import('./screens/issues/IssuesPage.tsx')).IssuesPage),
      },
      {
        path: 'projects/:projectId/issues/resolved',
        ...screen(async () => (await import('./screens/issues/ResolvedIssuesPage.tsx')).ResolvedIssuesPage),
      },
      {
        path: 'projects/:projectId/issues/:issueId',
        ...screen(async () => (await import('./screens/issues/IssueDetailPage.tsx')).IssueDetailPage),
      },
      {
        path: 'projects/:projectId/test-plans-v2/:planId/history',
        ...screen(async () => (await import('./screens/runs/RunHistoryPage.tsx')).RunHistoryPage),
      },
      {
        path: 'projects/:projectId/test-plans-v2/:planId/history/:runId',
        ...screen(async () => (await import('./screens/runs/RunPage.tsx')).RunPage),
      },
      {
        path: 'projects/:projectId/batch-runs/:batchId',
        ...screen(async () => (await import('./screens/runs/BatchRunPage.tsx')).BatchRunPage),
      },
      {
        path: 'projects/:projectId/self-test',
        ...screen(async () => (await import('./screens/self-test/SelfTestPage.tsx')).SelfTestPage),
      },
      {
        path: 'projects/:projectId/dashboard',
        ...screen(async () => (await import('./screens/dashboard/DashboardPage.tsx')).DashboardPage),
      },
      {
        path: 'projects/:projectId/activity',
        ...screen(async () => (await import('./screens/activity/ActivityPage.tsx')).ActivityPage),
      },
      { path: 'projects/:projectId', element: <ToProjectChat /> },
      {
        path: 'projects/:projectId/v2',
        ...screen(async () => (await import('./screens/chat/ChatRoutePage.tsx')).ChatRoutePage),
      },
      {
        path: 'projects/:projectId/test-plans-v2',
        ...screen(async () => (await import('./screens/test-plans/TestPlansPage.tsx')).TestPlansPage),
      },
      {
        path: 'projects/:projectId/test-plans-v2/:planId',
        ...screen(async () => (await import('./screens/test-plans/TestPlanPage.tsx')).TestPlanRoutePage),
      },
      { path: '*', element: <Navigate to={FIXED_ROUTES.HOME} replace /> },
    ],
  },
  // For the people who design the screens. No control leads here.
  {
    path: '/design/results',
    ...screen(async () => (await import('./screens/design/ResultsDesign.tsx')).ResultsDesign),
  },
  {
    path: '/design/findings',
    ...screen(async () => (await import('./screens/design/FindingsDesign.tsx')).FindingsDesign),
  },
  {
    path: '/design/dashboard',
    ...screen(async () => (await import('./screens/design/DashboardDesign.tsx')).DashboardDesign),
  },
  {
    path: '/design/batch-run',
    ...screen(async () => (await import('./screens/design/BatchRunDesign.tsx')).BatchRunDesign),
  },
];

/**
 * Sends the bare address of a project on to its chat: `/projects/p1` becomes `/projects/p1/v2`.
 */
function ToProjectChat() {
  // The only route that shows this has a `:projectId` segment, so the default merely satisfies the
  // type.
  const { projectId = '' } = useParams();
  // Replaces the history entry, because going back to the bare address would only lead forward to
  // the chat again.
  return <Navigate to={routePaths.projectAssistant(projectId)} replace />;
}
