// The window with a project in it, for tests of the screens.
import {
  appStore,
  type PlatformContextValue,
  PlatformProvider,
  startPlatform,
  upsertProjectAction,
} from '@zorvanta/platform';
import { Provider as StoreProvider } from 'jotai';
import { createMemoryRouter, type RouteObject } from 'react-router';
import { RouterProvider } from 'react-router/dom';
import { expect } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import '../kit/base.css';
import { accessibilityFaults } from '../kit/accessibilityFaults.fixture.ts';
import { AppRoutes } from '../loadedRoutes.fixture.ts';

export const projectId = 'p1';

let services: PlatformContextValue;

export async function startStage(): Promise<void> {
  document.title = 'Zorvanta';
  await page.viewport(1200, 800);
  services = await startPlatform();
  const now = Date.now();
  const project = { id: projectId, name: 'Shop', defaultUrl: 'https://shop.test' };
  await appStore.set(upsertProjectAction, { ...project, createdAt: now, updatedAt: now });
}

export async function openWindow(path: string, routes: RouteObject[] = AppRoutes) {
  const router = createMemoryRouter(routes, { initialEntries: [path] });
  await render(
    <StoreProvider store={appStore}>
      <PlatformProvider {...services}>
        <RouterProvider router={router} />
      </PlatformProvider>
    </StoreProvider>,
  );
  return router;
}

/** A page that is just being drawn may lack a name for an instant, which keeps nobody from using it. */
export async function expectAccessible(): Promise<void> {
  await expect.poll(accessibilityFaults).toEqual([]);
}
