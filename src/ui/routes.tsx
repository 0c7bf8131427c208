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
  lazy: async () => ({ Component: await load() }),
  hydrateFallbackElement: <></>,
});

/** With a project's sidebar beside it, or without. */
const globalSettings = screen(async () => (await import('./screens/settings/SettingsPage.tsx')).SettingsPage);

export const AppRoutes: RouteObject[] = [
  {
    path: FIXED_ROUTES.HOME,
    element: <AppShell />,
    errorElement: <RouteErrorScreen />,
    children: [
      { index: true, element: <StartPage /> },
      {
        path: 'projects/new',
        ...screen(async () => (await import('./screens/start/NewProjectPage.tsx')).NewProjectPage),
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
      { path: 'projects/:projectId', element: <ToProjectChat /> },
      {
        path: 'projects/:projectId/v2',
        ...screen(async () => (await import('./screens/chat/ChatRoutePage.tsx')).ChatRoutePage),
      },
      {
        path: 'projects/:projectId/test-plans-v2/:planId',
        ...screen(async () => (await import('./screens/test-plans/TestPlanPage.tsx')).TestPlanRoutePage),
      },
      { path: '*', element: <Navigate to={FIXED_ROUTES.HOME} replace /> },
    ],
  },
];

function ToProjectChat() {
  const { projectId = '' } = useParams();
  return <Navigate to={routePaths.projectAssistant(projectId)} replace />;
}
