import { appStore, loadProjectsAction, PlatformProvider, startPlatform } from '@zorvanta/platform';
import { Provider as StoreProvider } from 'jotai';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { createHashRouter } from 'react-router';
import { RouterProvider } from 'react-router/dom';
import './kit/base.css';
import { AppRoutes } from './routes.tsx';
import { installDebuggingHandle } from './shell/startUp/debuggingHandle.ts';
import { refetchOnFocus } from './shell/startUp/refetchOnFocus.ts';
import { watchErrors } from './shell/startUp/watchErrors.ts';

installDebuggingHandle();
watchErrors();
// The path stands behind the "#", because the window's address is always that of the one built page. The first screen
// begins to load here, while the services get ready.
const router = createHashRouter(AppRoutes);
const platform = await startPlatform();
refetchOnFocus();
void appStore.set(loadProjectsAction);

createRoot(document.getElementById('root') as HTMLElement).render(
  <StrictMode>
    <StoreProvider store={appStore}>
      <PlatformProvider {...platform}>
        <RouterProvider router={router} />
      </PlatformProvider>
    </StoreProvider>
  </StrictMode>,
);
