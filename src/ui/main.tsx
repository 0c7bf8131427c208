import { appStore, loadProjectsAction, PlatformProvider, startPlatform } from '@zorvanta/platform';
import { Provider as StoreProvider } from 'jotai';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { createHashRouter } from 'react-router';
import { RouterProvider } from 'react-router/dom';
import './kit/base.css';
import { AppRoutes } from './routes.tsx';
import { installDebuggingHandle } from './shell/startUp/debuggingHandle.ts';
import { openNotified } from './shell/startUp/openNotified.ts';
import { refetchOnFocus } from './shell/startUp/refetchOnFocus.ts';
import { watchErrors } from './shell/startUp/watchErrors.ts';

installDebuggingHandle();
watchErrors();
// The path stands behind the "#", because the window's address is always that of the one built page. The first screen
// begins to load here, while the services get ready.
const router = createHashRouter(AppRoutes);
const platform = await startPlatform();
refetchOnFocus();
openNotified(path => void router.navigate(path));
const projects = appStore.set(loadProjectsAction);
// Read from this machine they are there at once, and the start page is drawn a single time, complete. From a web service
// they may take longer than a window should stay empty.
await Promise.race([projects, new Promise(resolve => setTimeout(resolve, 100))]);

createRoot(document.getElementById('root') as HTMLElement).render(
  <StrictMode>
    <StoreProvider store={appStore}>
      <PlatformProvider {...platform}>
        <RouterProvider router={router} />
      </PlatformProvider>
    </StoreProvider>
  </StrictMode>,
);
