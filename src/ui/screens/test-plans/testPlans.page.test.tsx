import {
  appStore,
  createTestPlanAction,
  getPlatform,
  PlatformProvider,
  startPlatform,
  testPlansAtom,
  upsertProjectAction,
} from '@zorvanta/platform';
import type { PlanStep } from '@zorvanta/shared-types';
import axe from 'axe-core';
import { Provider as StoreProvider } from 'jotai';
import { createMemoryRouter, RouterProvider } from 'react-router';
import { beforeAll, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import '../../kit/base.css';
import { PlanSteps } from '../../parts/plan/PlanSteps.tsx';
import { routePaths } from '../../routePaths.ts';
import { AppRoutes } from '../../routes.tsx';

const projectId = 'p1';
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
let services: Awaited<ReturnType<typeof startPlatform>>;

beforeAll(async () => {
  await page.viewport(1200, 800);
  services = await startPlatform();
  const now = Date.now();
  await appStore.set(upsertProjectAction, {
    id: projectId,
    name: 'Shop',
    defaultUrl: 'https://shop.test',
    createdAt: now,
    updatedAt: now,
  });
});

async function openPlan(title: string, steps: PlanStep[]) {
  const { id } = await appStore.set(createTestPlanAction, { projectId, title, steps });
  const path = routePaths.testPlan(projectId, id);
  const router = createMemoryRouter(AppRoutes, { initialEntries: [path] });
  await render(
    <StoreProvider store={appStore}>
      <PlatformProvider {...services}>
        <RouterProvider router={router} />
      </PlatformProvider>
    </StoreProvider>,
  );
  return { router, path, stored: () => getPlatform().data.testPlans.get(id) };
}

async function expectAccessible() {
  const { violations } = await axe.run();
  expect(violations.map(({ id, nodes }) => [id, nodes.map(({ html }) => html)])).toEqual([]);
}

test('a plan is rewritten as text, and neither leaving the page nor a full disk takes what was written', async () => {
  const typed: PlanStep = { text: 'Type the name', type: 'action', verbatimInput: 'Ann' };
  const { router, path, stored } = await openPlan('Guest checkout', [
    { text: '[Save] is enabled', type: 'action' },
    typed,
  ]);
  await userEvent.click(button('Edit steps'));
  const text = page.getByRole('textbox', { name: 'Steps', exact: true });
  await expect.element(text).toHaveFocus();
  await userEvent.keyboard('{Control>}{End}{/Control}{Enter}3. Verify it{Enter}- It is saved');
  await expectAccessible();

  await router.navigate('/');
  await expect.element(text).not.toBeInTheDocument();
  await router.navigate(path);
  await expect
    .element(text)
    .toHaveValue('1. [Save] is enabled\n2. Type the name\n3. Verify it\n- It is saved');

  vi.spyOn(getPlatform().data.testPlans, 'change').mockRejectedValueOnce(new Error('The disk is full'));
  await userEvent.click(button('Save'));
  await expect.element(page.getByText('The disk is full', { exact: false })).toBeVisible();
  await userEvent.click(button('Save'));
  await expect.element(button('Edit steps')).toHaveFocus();
  expect((await stored())?.steps).toEqual([
    { text: '[Save] is enabled', type: 'action' },
    typed,
    { text: 'Verify it', type: 'verify', criteria: [{ check: 'It is saved', strict: true }] },
  ]);

  await userEvent.click(button('Edit steps'));
  await userEvent.clear(text);
  await userEvent.click(button('Save'));
  await expect.element(page.getByText('A plan needs at least one step', { exact: false })).toBeVisible();
  await userEvent.click(button('Cancel'));
  await expect.element(page.getByText('It is saved')).toBeVisible();
});

test('a plan gets a label and a name by keyboard, and gives way to the chat when the sidebar deletes it', async () => {
  const { router, stored } = await openPlan('Newsletter', [{ text: 'Open the shop', type: 'action' }]);
  await userEvent.click(button('Edit labels'));
  await expect.element(page.getByRole('textbox', { name: 'Search or create label' })).toHaveFocus();
  await userEvent.keyboard('Smoke');
  await expectAccessible();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('checkbox', { name: 'Smoke' })).toBeChecked();
  await expect.poll(async () => (await stored())?.labels).toHaveLength(1);
  await userEvent.keyboard('{Escape}');

  await userEvent.click(button('Newsletter'));
  await userEvent.keyboard('Sign-up{Enter}');
  await expect.element(page.getByTestId('sidebar-test-plan').getByText('Sign-up')).toBeVisible();
  await expectAccessible();

  await userEvent.click(button('Delete test plan "Sign-up"'));
  await userEvent.click(button('Delete'));
  await expect.poll(() => router.state.location.pathname).toBe(routePaths.projectAssistant(projectId));
  expect(await stored()).toBeNull();
  expect(appStore.get(testPlansAtom)[projectId]?.map(({ title }) => title)).not.toContain('Sign-up');
});

test('while a plan runs, a failed step is never ticked', async () => {
  const steps = ['Open', 'Search', 'Buy', 'Pay'].map((text): PlanStep => ({ text, type: 'action' }));
  const failed = { stepIndex: 2, status: 'failed', note: 'Nothing was found' } as const;
  const shown = await render(
    <PlanSteps steps={steps} projectId={projectId} stepResults={[failed]} activeStepIndex={3} />,
  );
  const marks = () =>
    shown
      .getByRole('img')
      .elements()
      .map(mark => mark.ariaLabel);
  expect(marks()).toEqual(['Done, not judged yet', 'Failed', 'Running']);
  await expect.element(shown.getByText('Nothing was found')).toBeVisible();
});
