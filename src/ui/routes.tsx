import type { ComponentType } from 'react';
import { Navigate, type RouteObject, useParams } from 'react-router';
import { FIXED_ROUTES, routePaths } from './routePaths.ts';
import { AppShell } from './shell/AppShell.tsx';
import { RouteErrorScreen } from './shell/RouteErrorScreen.tsx';

/** Each screen has files of its own, which are loaded when it is first shown. Until then its place is empty. */
const screen = (load: () => Promise<ComponentType>) => ({
  lazy: async () => ({ Component: await load() }),
  hydrateFallbackElement: <></>,
});

export const AppRoutes: RouteObject[] = [
  {
    path: FIXED_ROUTES.HOME,
    element: <AppShell />,
    errorElement: <RouteErrorScreen />,
    children: [
      {
        index: true,
        ...screen(async () => (await import('./screens/start/StartPage.tsx')).StartPage),
      },
      {
        path: 'projects/new',
        ...screen(async () => (await import('./screens/start/NewProjectPage.tsx')).NewProjectPage),
      },
      { path: 'projects/:projectId', element: <ToProjectChat /> },
      {
        path: 'projects/:projectId/v2',
        ...screen(async () => (await import('./screens/chat/ChatRoutePage.tsx')).ChatRoutePage),
      },
      { path: '*', element: <Navigate to={FIXED_ROUTES.HOME} replace /> },
    ],
  },
];

function ToProjectChat() {
  const { projectId = '' } = useParams();
  return <Navigate to={routePaths.projectAssistant(projectId)} replace />;
}
