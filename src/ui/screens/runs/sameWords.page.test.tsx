/*
 * Each entry of CASES is seeded as a plan with its runs, and the test then follows the plan from
 * screen to screen: list, sidebar, dashboard, detail, history and run detail. Each screen must
 * show the wording the case names, either for the plan as a whole or for its last run. The second
 * test feeds the last run of each case to the notification service and compares the titles it
 * raises. Both tests read the same table, so a change of wording shows up in both.
 */
import { appStore, createTestPlanAction, getPlatform, notificationService } from '@zorvanta/platform';
import type { PlanStep, TestPlanV2Run, TestPlanV2StepResult } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { routePaths } from '../../routePaths.ts';
import { sampleResults, sampleRun } from '../design/sampleRuns.ts';
import { openWindow, projectId, startStage } from '../stage.fixture.tsx';

const MINUTE = 60_000;
const steps: PlanStep[] = ['Open the cart', 'The total is right'].map(text => ({ text, type: 'action' }));
/**
 * A transcript of one model message. Asked and Reported share oldBlock and differ only in the
 * action named here: exploration_blocked leads to "Run stopped", report_issue to "Blocked by a
 * reported issue".
 */
const said = (actionName: string, actionArgs?: Record<string, unknown>) => [
  { id: 'm', role: 'model' as const, timestamp: 1, text: 'That is all.', actionName, actionArgs },
];
/** As earlier versions wrote them, without their steps. */
const bare: TestPlanV2StepResult[] = [1, 2].map(stepIndex => ({
  stepIndex,
  status: 'skipped',
  synthesized: true,
}));
const oldBlock = { status: 'blocked', terminationReason: 'blocked_by_issue', stepResults: bare } as const;

interface Case {
  /** Oldest first. */
  runs: Partial<TestPlanV2Run>[];
  /**
   * The shared two steps stand in when this is absent. Longer gives three, while its run has
   * results for two, which is what makes the plan count as changed since.
   */
  planSteps?: PlanStep[];
  /** Of the plan, wherever it stands beside others. */
  plan: string;
  /** Of its last run. */
  run?: string;
  /**
   * The exact title of the notification, with its closing sign.
   */
  notified: string;
}

const CASES: Record<string, Case> = {
  Fine: { runs: [{ stepResults: sampleResults(steps) }], plan: 'Test passed', notified: 'Test passed ✓' },
  Doubtful: {
    runs: [{ stepResults: sampleResults(steps, 'warning') }],
    plan: 'Test passed with warnings',
    notified: 'Test passed with warnings !',
  },
  Broken: {
    runs: [
      { status: 'failed', stepResults: sampleResults(steps, 'failed', 'It shows "0 euros".') },
      { status: 'cancelled', terminationReason: 'user_stopped' },
    ],
    plan: 'Test failed',
    run: 'Run stopped',
    notified: 'Run stopped !',
  },
  Asked: {
    runs: [{ ...oldBlock, messages: said('exploration_blocked') }],
    plan: 'Run stopped',
    notified: 'Run stopped !',
  },
  Longer: {
    runs: [{ stepResults: sampleResults(steps) }],
    planSteps: [...steps, { text: 'Pay', type: 'action' }],
    plan: 'Passed before the plan was changed',
    run: 'Test passed',
    notified: 'Test passed ✓',
  },
  Blind: {
    runs: [
      {
        ...{ status: 'blocked', terminationReason: 'browser_unobservable', stepResults: [] },
        messages: said('run_complete', { status: 'blocked', terminationReason: 'browser_unobservable' }),
      },
    ],
    plan: 'Run stopped — our browser lost the page',
    notified: 'Run stopped — our browser lost the page !',
  },
  Reported: {
    runs: [{ ...oldBlock, messages: said('report_issue') }],
    plan: 'Blocked by a reported issue',
    notified: 'Test was blocked !',
  },
};

// All plans and runs are stored before the window opens, so every screen starts from the full
// data.
test('the same words tell how a plan stands, wherever it is shown', async () => {
  await startStage();
  await page.viewport(1440, 900);
  // Ends up with the last run of each case, as later runs overwrite earlier ones under the same
  // title.
  const newest: Record<string, TestPlanV2Run> = {};
  for (const [title, { runs, planSteps = steps }] of Object.entries(CASES)) {
    const { id: testPlanId } = await appStore.set(createTestPlanAction, {
      projectId,
      title,
      steps: planSteps,
    });
    for (const [place, fields] of runs.entries()) {
      // Puts the runs a minute apart with the last one newest. With the two runs of Broken, place
      // 0 lies two minutes back and place 1 one minute back, which also fits the "\dm ago" looked
      // for below.
      const createdAt = Date.now() - (runs.length - place) * MINUTE;
      const id = `${title}-${place}`;
      newest[title] = sampleRun({
        id,
        projectId,
        testPlanId,
        createdAt,
        endedAt: createdAt + 1000,
        ...fields,
      });
      await getPlatform().data.testPlanRuns.upsert(newest[title]);
    }
  }

  const router = await openWindow(routePaths.testPlans(projectId));
  const list = page.getByRole('list', { name: 'Test plans' });
  for (const [title, { plan }] of Object.entries(CASES)) {
    const row = list.getByRole('listitem').filter({ hasText: title });
    // Exact matching matters, since "Test passed" is also the beginning of "Test passed with
    // warnings".
    await expect.element(row.getByRole('img', { name: plan, exact: true })).toBeVisible();
    await expect.element(row.getByText(plan, { exact: true })).toBeVisible();
    await expect.element(row.getByText(/^(just now|\dm ago)$/)).toBeVisible();
  }
  // The rows of the main list are list items too; the test id inside tells the sidebar's apart.
  const inSidebar = page.getByRole('listitem').filter({ has: page.getByTestId('sidebar-test-plan') });
  for (const row of inSidebar.elements()) {
    // Finds the case by its title in the row's text, so no title in CASES may contain another.
    const title = Object.keys(CASES).find(each => row.textContent?.includes(each))!;
    await expect.poll(() => row.querySelector('[data-mark]')?.ariaLabel).toBe(CASES[title]!.plan);
  }

  await router.navigate(routePaths.dashboard(projectId));
  for (const [title, { plan }] of Object.entries(CASES)) {
    const card = page.getByTestId(`plan-history-${newest[title]!.testPlanId}`);
    await expect.element(card.getByText(plan, { exact: true })).toBeVisible();
  }
  for (const title of ['Broken', 'Asked', 'Longer', 'Blind']) {
    // Where a case names no wording for the run, the run must read like the plan. Broken differs:
    // its plan still says "Test failed" from the older run, while its last run says "Run stopped".
    const { plan, run = plan } = CASES[title]!;
    const { testPlanId, id } = newest[title]!;
    await router.navigate(routePaths.testPlan(projectId, testPlanId));
    await expect.poll(() => page.getByTestId('test-plan-detail').element().textContent).toContain(plan);
    await router.navigate(routePaths.testPlanHistory(projectId, testPlanId));
    await expect.element(page.getByTestId(`run-${id}`).getByText(run, { exact: true })).toBeVisible();
    await router.navigate(routePaths.testPlanRunDetail(projectId, testPlanId, id));
    const headings = page.getByRole('heading', { name: run, exact: true });
    await expect.element(headings.first()).toBeVisible();
    // The agent's last word in the transcript has one as well.
    if (title === 'Blind')
      await expect.element(page.getByTestId('run-complete-title')).toHaveTextContent(run);
  }
});

test('who looks elsewhere is told the same', () => {
  const titles: string[] = [];
  const Notification = Object.assign(
    class {
      constructor(title: string) {
        titles.push(title);
      }
    },
    { permission: 'granted' },
  );
  vi.stubGlobal('Notification', Notification);
  notificationService.setPreferences({ enabled: true });
  for (const [title, { runs }] of Object.entries(CASES)) {
    // A run of today says why it was blocked.
    const reason = title === 'Asked' ? { terminationReason: 'supervisor_halted' as const } : {};
    // The spread order counts: reason comes last and so replaces the termination reason that Asked
    // takes from oldBlock.
    const run = sampleRun({ id: title, testPlanId: title, createdAt: 1, ...runs.at(-1), ...reason });
    notificationService.showTestRunComplete('chat', title, run, undefined);
  }
  // Of the four outcomes just 'pass' counts as passed; 'warned' does not, hence 1/4.
  notificationService.showBatchRunComplete(['pass', 'warned', 'fail', 'inconclusive']);
  // Comes before the comparison, so that a mismatch does not leave the stub in place.
  vi.unstubAllGlobals();
  expect(titles).toEqual([
    ...Object.values(CASES).map(({ notified }) => notified),
    'Batch complete: 1/4 passed',
  ]);
});
