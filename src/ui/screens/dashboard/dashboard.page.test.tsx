/*
 * Drives the dashboard in a real browser against the platform's store, with runs written straight
 * into the data layer. The first test is one long story whose steps build on each other: the plans
 * fail to load, a retry brings them, the keyboard leads to a run, and then the runs fail to load
 * while a new one is stored. The second checks that an old failure is not crowded out by many
 * newer runs.
 */
import { appStore, createTestPlanAction, getPlatform, storeRun, testPlansAtom } from '@zorvanta/platform';
import type { PlanStep } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { routePaths } from '../../routePaths.ts';
import { sampleResults, sampleRun } from '../design/sampleRuns.ts';
import { expectAccessible, openWindow, projectId, startStage } from '../stage.fixture.tsx';

const HOUR = 3_600_000;
/**
 * Two steps, so that a failed run can have one that passed and one that did not.
 */
const steps: PlanStep[] = ['Open the cart', 'The total is right'].map(text => ({ text, type: 'action' }));

test('it says which plan broke, leads there by keyboard, follows new runs, and keeps what it knows', async () => {
  await startStage();
  const now = Date.now();
  const checkout = await appStore.set(createTestPlanAction, { projectId, title: 'Checkout', steps });
  const search = await appStore.set(createTestPlanAction, { projectId, title: 'Search', steps });
  const run = { projectId, stepResults: sampleResults(steps) };
  // Spread after `run` below, so its stepResults replace the passing ones.
  const failed = { status: 'failed' as const, stepResults: sampleResults(steps, 'failed', 'It is 0') };
  // Checkout passed and then failed, Search passed: exactly one plan is broken, and r2 is the
  // newest bar of Checkout.
  await getPlatform().data.testPlanRuns.bulkUpsert([
    sampleRun({ ...run, id: 'r1', testPlanId: checkout.id, createdAt: now - 3 * HOUR }),
    sampleRun({ ...run, id: 'r2', testPlanId: checkout.id, createdAt: now - 2 * HOUR, ...failed }),
    sampleRun({ ...run, id: 'r3', testPlanId: search.id, createdAt: now - HOUR }),
  ]);
  // What was saved in this window is in the list already, and is not all there is.
  appStore.set(testPlansAtom, { [projectId]: [search] });
  const listPlans = vi.spyOn(getPlatform().data.testPlans, 'list');
  // Lasts until the click on "Try again", so every read of the list before that fails.
  listPlans.mockRejectedValue(new Error('The plans are gone'));
  const router = await openWindow(routePaths.dashboard(projectId));

  // Nobody can tell that nothing is broken, or that a plan was deleted, who does not know the plans.
  const failure = page.getByText('The plans are gone', { exact: false });
  await expect.element(failure).toBeVisible();
  // Checked after the failure is visible; earlier, the words could be absent just because nothing
  // had been drawn.
  await expect.element(page.getByText(/is broken|Deleted test plan/)).not.toBeInTheDocument();
  // The history of a plan shows its runs although the plans cannot be read, and the failure stays
  // in sight there and on the way back.
  await router.navigate(routePaths.testPlanHistory(projectId, checkout.id));
  await expect.element(page.getByTestId('run-r2')).toBeVisible();
  await expect.element(failure).toBeVisible();
  await router.navigate(routePaths.dashboard(projectId));
  await expect.element(page.getByText('The dashboard could not be loaded')).toBeVisible();
  await expect.element(failure).toBeVisible();
  // Not before the click: a window that gets the focus reads the plans by itself, and the button would be gone.
  window.addEventListener('click', () => listPlans.mockRestore(), { capture: true, once: true });
  // The capturing listener on window runs before the button's own handler, so this very click
  // already reads a list that works.
  await page.getByRole('button', { name: 'Try again' }).click();

  await expect.element(page.getByRole('heading', { name: '1 test plan is broken' })).toBeVisible();
  const broken = page.getByTestId(`broken-plan-${checkout.id}`);
  // Two hours ago may lie before midnight, so both words are right.
  await expect.element(broken.getByText(/^Broke (today|yesterday) at /)).toBeVisible();
  // The step that passed in r1 and failed in r2.
  await expect.element(broken.getByText('The total is right')).toBeVisible();
  await expectAccessible();

  // The chart is one stop of the Tab key, and begins with the newest run.
  const bars = page.getByRole('list', { name: 'Run history for Checkout' }).getByRole('link');
  // Focus is set directly on the newest bar, so the arrow key has a known place to start from.
  (bars.last().element() as HTMLElement).focus();
  await expect.element(bars.last()).toHaveAccessibleName(/— Test failed; 1 passed \/ 1 failed$/);
  // One bar to the left is r1, the run that passed.
  await userEvent.keyboard('{ArrowLeft}{Enter}');
  await expect.element(page.getByRole('heading', { name: 'Test passed' })).toBeVisible();
  expect(router.state.location.pathname).toMatch(/\/history\/r1$/);

  const listRuns = vi.spyOn(getPlatform().data.testPlanRuns, 'list');
  // Unlike the first failure, this one comes when the runs are known already, so the broken plan
  // must stay beside the message.
  listRuns.mockRejectedValue(new Error('The disk is gone'));
  await router.navigate(routePaths.dashboard(projectId));
  await expect.element(page.getByTestId('refresh-failure')).toBeVisible();
  await expect.element(broken).toBeVisible();
  // The list still rejects, so the heading can change only if the stored run reaches the page by
  // another way.
  await storeRun(sampleRun({ ...run, id: 'r4', testPlanId: checkout.id, createdAt: Date.now() }));
  await expect.element(page.getByRole('heading', { name: 'No test plan is broken' })).toBeVisible();
  // Put back at the end, because the next test opens the dashboard with the same platform.
  listRuns.mockRestore();
});

test('a plan that failed long ago is still broken, however often others have run since', async () => {
  const now = Date.now();
  const old = await appStore.set(createTestPlanAction, { projectId, title: 'Refunds', steps });
  const busy = await appStore.set(createTestPlanAction, { projectId, title: 'Search again', steps });
  const failed = { status: 'failed' as const, stepResults: sampleResults(steps, 'failed', 'It is 0') };
  // The failure is 30 days old, and the 500 newest runs, a millisecond apart, belong to the other
  // plan. Reading just those 500 would lose it.
  await getPlatform().data.testPlanRuns.bulkUpsert([
    sampleRun({ id: 'old', projectId, testPlanId: old.id, createdAt: now - 30 * 24 * HOUR, ...failed }),
    ...Array.from({ length: 500 }, (_, age) =>
      sampleRun({ id: `busy-${age}`, projectId, testPlanId: busy.id, createdAt: now - age }),
    ),
  ]);
  await openWindow(routePaths.dashboard(projectId));
  await expect.element(page.getByTestId(`broken-plan-${old.id}`)).toBeVisible();
});
