// The whole page of the window, with agents that play recorded runs.
import {
  appStore,
  createTestPlanAction,
  getPlatform,
  PlatformProvider,
  startPlatform,
  upsertProjectAction,
} from '@zorvanta/platform';
import type { PlanStep } from '@zorvanta/shared-types';
import { Provider as StoreProvider } from 'jotai';
import { createMemoryRouter, RouterProvider } from 'react-router';
import { expect } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { installReplayAgents } from '../../../../tests/stand/replay/replayAgent.ts';
import { installReplayRunners } from '../../../../tests/stand/replay/replayRunner.ts';
import '../../kit/base.css';
import { accessibilityFaults } from '../../kit/accessibilityFaults.fixture.ts';
import { routePaths } from '../../routePaths.ts';
import { AppRoutes } from '../../routes.tsx';

export const projectId = 'p1';
export const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });

let services: Awaited<ReturnType<typeof startPlatform>>;

export async function startStage(): Promise<void> {
  await page.viewport(1200, 800);
  services = await startPlatform();
  installReplayAgents({ stepMs: 10 });
  installReplayRunners({ stepMs: 40 });
  const now = Date.now();
  const project = { id: projectId, name: 'Shop', defaultUrl: 'https://shop.test' };
  await appStore.set(upsertProjectAction, { ...project, createdAt: now, updatedAt: now });
}

export async function savePlan(title: string, steps: PlanStep[], labels?: string[]): Promise<string> {
  return (await appStore.set(createTestPlanAction, { projectId, title, steps, labels })).id;
}

export async function openWindow(path: string) {
  const router = createMemoryRouter(AppRoutes, { initialEntries: [path] });
  await render(
    <StoreProvider store={appStore}>
      <PlatformProvider {...services}>
        <RouterProvider router={router} />
      </PlatformProvider>
    </StoreProvider>,
  );
  return router;
}

export async function openPlan(title: string, steps: PlanStep[]) {
  const id = await savePlan(title, steps);
  const path = routePaths.testPlan(projectId, id);
  const router = await openWindow(path);
  return { id, router, path, stored: () => getPlatform().data.testPlans.get(id) };
}

export async function expectAccessible() {
  expect(await accessibilityFaults()).toEqual([]);
}
